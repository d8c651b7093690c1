// Feeds the readers of the game's files: the first byte of an input says which one.
#include <cstdlib>

#include "mutate.h"
#include "random_map/catalog.h"

using namespace qv::random_map;

namespace {

using Bytes = std::vector<uint8_t>;

// kReaders stays last because it is the divisor that maps any first byte to a reader: with four
// readers, byte 6 gives 6 % 4 = 2, which is kHeroes.
enum Reader : uint8_t { kFootprint, kExecutable, kHeroes, kGzip, kReaders };

// Puts the reader's number before the resource, so that LLVMFuzzerTestOneInput sends the seed to
// the reader it was made for. A seed that cannot be read aborts, since fuzzing would otherwise
// start without it unnoticed.
Bytes Resource(Reader reader, std::string_view name) {
  Resources res;
  Bytes bytes;
  if (!res.Open(SYNTHETIC_GAME "/Data", nullptr) || !res.Read(name, bytes)) std::abort();
  bytes.insert(bytes.begin(), reader);
  return bytes;
}

}  // namespace

std::vector<Bytes> FuzzSeeds() {
  Bytes exe;
  if (!ReadFile(SYNTHETIC_GAME "/varnholt.exe", exe)) std::abort();
  exe.insert(exe.begin(), kExecutable);
  return {
      exe,
      Resource(kFootprint, "adv_object.castle.random town.qvd"),
      Resource(kFootprint, "adv_object.power ups.opal.qvd"),
      Resource(kHeroes, "table.heroes.qvd"),
      {kGzip, 0x1F, 0x8B, 8, 0, 0, 0, 0, 0, 0, 3, 0x4B, 4, 0, 0x43, 0xBE, 0xB7, 0xE8, 1, 0, 0, 0}};
}

// An empty input has no byte to choose a reader by. The rest is copied because the readers take a
// vector.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  const Bytes bytes(data + 1, data + size);
  switch (data[0] % kReaders) {
    case kFootprint: {
      Footprint fp;
      if (!ParseFootprint(bytes, fp)) break;
      if (fp.blocked.size() != static_cast<size_t>(fp.w * fp.h)) std::abort();
      // Entries may lie one cell outside the footprint, so for w = 3 an x from -1 to 3 passes.
      for (const auto& [x, y] : fp.entry) {
        if (x < -1 || x > fp.w || y < -1 || y > fp.h) std::abort();
      }
      break;
    }
    case kExecutable:
      for (const auto& [name, faction] : ExePortraits(bytes)) {
        if (faction < 0 || faction >= static_cast<int>(kFactionCount)) std::abort();
      }
      break;
    case kHeroes:
      ReadHeroes(ReadTable(bytes), {{"edwin", kMight}});
      break;
    case kGzip: {
      Bytes out;
      Gunzip(bytes.data(), bytes.size(), out, 1 << 20);
      break;
    }
  }
  return 0;
}
