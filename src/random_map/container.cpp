/*
 * Turns a generated map into bytes in two separate steps. EncodeScenario writes rules, objects and
 * tiles one after another into a raw payload, and PackScenario compresses such a payload behind a
 * fixed head. Both build their result in a local vector and move it to the caller on success
 * alone.
 */
#include "random_map/container.h"

#include <zlib.h>

#include <array>
#include <utility>

namespace qv::random_map {
namespace {

constexpr std::array<uint8_t, 15> kHead = {'Q', 'V', 'C',  'A', 'M', 'P', 'A', 'I',
                                           'G', 'N', 0x16, 0,   0,   0,   0};
// 15 is zlib's largest window, 32 KiB; the added 16 asks for a gzip wrapper instead of zlib's own.
constexpr int kGzipWindow = 15 + 16;
constexpr int kMemoryLevel = 8;
constexpr int kGzipSystem = 10;  // zlib alone would name the system that it was built on.

class Deflater {
 public:
  Deflater() {
    ready_ = deflateInit2(&stream_, Z_BEST_COMPRESSION, Z_DEFLATED, kGzipWindow, kMemoryLevel,
                          Z_DEFAULT_STRATEGY) == Z_OK;
  }
  ~Deflater() {
    if (ready_) deflateEnd(&stream_);
  }
  Deflater(const Deflater&) = delete;
  Deflater& operator=(const Deflater&) = delete;

  // Appends one gzip member that holds all of `body`.
  bool Append(std::span<const uint8_t> body, std::vector<uint8_t>& output) {
    gz_header header{};
    // zlib keeps a pointer to this header, so it has to live until the last deflate call below.
    header.os = kGzipSystem;
    if (!ready_ || deflateSetHeader(&stream_, &header) != Z_OK) return false;
    stream_.next_in = const_cast<Bytef*>(body.data());
    stream_.avail_in = static_cast<uInt>(body.size());
    int result = Z_OK;
    // Z_OK means that the piece filled up before the end: 40000 compressed bytes take rounds of
    // 16384, 16384 and 7232.
    while (result == Z_OK) {
      std::array<uint8_t, 16384> piece;
      stream_.next_out = piece.data();
      stream_.avail_out = piece.size();
      result = deflate(&stream_, Z_FINISH);
      output.insert(output.end(), piece.data(), stream_.next_out);
    }
    return result == Z_STREAM_END;
  }

 private:
  z_stream stream_{};
  bool ready_ = false;
};

}  // namespace

bool EncodeScenario(const ScenarioRules& rules, std::span<const MapObject> objects,
                    std::span<const Tile> tiles, std::span<const uint8_t> heights,
                    std::vector<uint8_t>& output) {
  std::vector<uint8_t> payload;
  if (!EncodeScenarioRules(rules, payload) ||
      !AppendObjects(rules.size, rules.levels, objects, payload) ||
      !AppendTiles(rules.size, rules.levels, tiles, heights, payload)) {
    return false;
  }
  output = std::move(payload);
  return true;
}

bool PackScenario(std::span<const uint8_t> body, std::vector<uint8_t>& output) {
  // Append hands the body over in one go, and zlib counts its input in 32 bits.
  if (body.size() > UINT32_MAX) return false;
  std::vector<uint8_t> file(kHead.begin(), kHead.end());
  if (!Deflater().Append(body, file)) return false;
  output = std::move(file);
  return true;
}

}  // namespace qv::random_map
