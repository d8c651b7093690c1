// Feeds whole archives to the reader and reads everything that they claim to hold.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

#include "mutate.h"
#include "random_map/catalog.h"

using namespace qv::random_map;

namespace {

// A new one for each input: to write over a file again and again makes the file system wait for the
// disk.
struct ScratchFile {
  ScratchFile() {
    static const auto kName = "archive_fuzz_" + std::to_string(std::random_device()()) + ".qvr";
    path = std::filesystem::temp_directory_path() / kName;
  }
  ~ScratchFile() { std::filesystem::remove(path); }
  std::filesystem::path path;
};

}  // namespace

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  std::vector<uint8_t> archive;
  if (!ReadFile(SYNTHETIC_GAME "/Data/updates.qvr", archive)) std::abort();
  // Two entries more: an alias of the first, and one of itself.
  std::vector<uint8_t> aliases = archive;
  const uint32_t directory = aliases[4] | aliases[5] << 8;
  aliases[directory] = 3;
  for (const char* name : {"trees", "loop!"}) {
    const std::string_view target = name[0] == 'l' ? "loop!" : "adv_object.trees.pine.small.qvd";
    aliases.insert(aliases.end(), 16, 0);
    aliases.insert(aliases.end(), {5, 0});
    aliases.insert(aliases.end(), name, name + 5);
    aliases.insert(aliases.end(), {0, 0, static_cast<uint8_t>(target.size()), 0});
    aliases.insert(aliases.end(), target.begin(), target.end());
    aliases.insert(aliases.end(), 4, 0);
  }
  return {archive, aliases};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const ScratchFile file;
  std::ofstream(file.path, std::ios::binary)
      .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
  Resources res;
  std::string error;
  const bool opened = res.Open(
      [&file](const std::string& path) {
        return path == "data/varnholt.qvr" ? file.path.string() : std::string();
      },
      &error);
  if (opened == !error.empty()) std::abort();
  std::vector<uint8_t> out;
  for (const std::string& name : res.Names("")) {
    res.Read(name, out, 100);
    res.Read(name, out, 1 << 20);
    if (res.Spelling(name).size() != name.size()) std::abort();
  }
  return 0;
}
