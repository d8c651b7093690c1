/*
 * Turns a resource of palette-based layers into ARGB images keyed by name. ReadLayers has
 * TakeLayer slice one layer after another off a Reader, then Decode writes the pixels out. Layers
 * follow each other without an index, so each must be taken exactly to its end, even one that is
 * then dropped, for the next to be found. A StoredLayer holds views of the resource, so the buffer
 * must outlive it.
 */
#include "game_data/layers.h"

#include <algorithm>
#include <cstddef>
#include <optional>
#include <vector>

#include "base/ascii.h"
#include "base/little_endian.h"

namespace qv::random_map {
namespace {

using Bytes = std::span<const uint8_t>;

// Keeps w * h at 16777216 or less, so the product fits an int32_t.
constexpr int32_t kLargestSide = 4096;
// Eight bytes describe an empty row of any width, so a small resource could ask for all memory.
constexpr size_t kMostPixels = size_t{4} * kLargestSide * kLargestSide;
constexpr uint8_t kFirstFormatWithAlpha = 4;
constexpr size_t kColorSize = 3;  // blue, green, red
constexpr size_t kRunSize = 8;

// Once something did not fit, all that follows is empty or 0.
class Reader {
 public:
  explicit Reader(Bytes bytes) : rest_(bytes) {}

  bool ok() const { return ok_; }
  // A failure sticks, so TakeLayer can read all its fields and ask ok() once at the end.
  Bytes Take(size_t size) {
    ok_ = ok_ && size <= rest_.size();
    if (!ok_) return {};
    const Bytes taken = rest_.first(size);
    rest_ = rest_.subspan(size);
    return taken;
  }
  template <class Number>
  Number Take() {
    uint32_t value = 0;
    const Bytes bytes = Take(sizeof(Number));
    for (size_t i = 0; i < bytes.size(); ++i) value |= uint32_t{bytes[i]} << (8 * i);
    return static_cast<Number>(value);
  }

 private:
  Bytes rest_;
  bool ok_ = true;
};

// The columns of a row that have pixels, and where those lie in the planes.
struct Run {
  uint16_t first, end;
  uint32_t offset;
};

struct StoredLayer {
  std::string name;
  int32_t w = 0, h = 0;
  Bytes palette, runs;
  Bytes indices;
  Bytes alphas;  // four bits for each index, or none

  // `row` must be from 0 to h - 1, and runs not empty.
  Run RunOf(int32_t row) const {
    const uint8_t* const run = &runs[static_cast<size_t>(row) * kRunSize];
    return {le::ReadU16(run), le::ReadU16(run + 2), le::ReadU32(run + 4)};
  }

  // Gives 0, fully transparent, for an index beyond the palette. Without alphas, index 0 is
  // transparent and the rest opaque.
  uint32_t Pixel(size_t number) const {
    const size_t index = indices[number];
    if (index >= palette.size() / kColorSize) return 0;
    uint32_t alpha = index == 0 ? 0 : 255;
    // The even pixel has the low four bits, the odd one the high: of the byte 0xF8, pixel 0 gets 8
    // * 17 = 136 and pixel 1 gets 255.
    if (!alphas.empty()) alpha = (alphas[number / 2] >> (number % 2 * 4) & 0xF) * 17u;
    const uint8_t* const color = &palette[index * kColorSize];
    return alpha << 24 | uint32_t{color[2]} << 16 | uint32_t{color[1]} << 8 | color[0];
  }
};

std::optional<StoredLayer> TakeLayer(Reader& in) {
  StoredLayer layer;
  const auto colors = in.Take<uint16_t>();
  const auto flags = in.Take<uint16_t>();
  layer.palette = in.Take(colors * kColorSize);
  const Bytes name = in.Take(in.Take<uint16_t>());
  layer.name.assign(name.begin(), name.end());
  const auto format = in.Take<uint8_t>();
  const auto left = in.Take<uint32_t>(), top = in.Take<uint32_t>();
  const auto right = in.Take<uint32_t>(), bottom = in.Take<uint32_t>();
  // The edges may be negative: the subtraction wraps, so left -2 and right 3 give 5. Reversed
  // edges give an empty layer.
  layer.w = std::max(static_cast<int32_t>(right - left), 0);
  layer.h = std::max(static_cast<int32_t>(bottom - top), 0);
  if (layer.w > kLargestSide || layer.h > kLargestSide) return std::nullopt;

  layer.runs = in.Take(static_cast<size_t>(layer.h) * kRunSize);
  if (!layer.runs.empty()) {
    // The planes have no stored size; the last row's run tells it: offset 90, first 2 and end 12
    // make 100 pixels.
    const Run last = layer.RunOf(layer.h - 1);
    layer.indices = in.Take(uint32_t{last.offset + last.end - last.first});
  }
  if (const size_t count = layer.indices.size(); count > 0 && format >= kFirstFormatWithAlpha) {
    layer.alphas = in.Take((count + 1) / 2);
    if (flags != 0) in.Take((count + 131) / 128);  // a block whose meaning is unknown
  }
  return in.ok() ? std::optional(layer) : std::nullopt;
}

Image Decode(const StoredLayer& layer) {
  Image image = Image::Filled(layer.w, layer.h, 0);
  for (int32_t y = 0; y < layer.h; ++y) {
    const Run run = layer.RunOf(y);
    const int32_t end = std::min<int32_t>(run.end, layer.w);
    size_t number = run.offset;
    // The other rows' offsets are unchecked until here, as only the last one set the size of the
    // plane.
    for (int32_t x = run.first; x < end && number < layer.indices.size(); ++x) {
      image.At(x, y) = layer.Pixel(number++);
    }
  }
  return image;
}

}  // namespace

Layers ReadLayers(std::span<const uint8_t> resource) {
  Layers layers;
  Reader in(resource);
  size_t pixels = 0;
  for (auto count = in.Take<uint16_t>(); count > 0; --count) {
    const std::optional<StoredLayer> layer = TakeLayer(in);
    if (!layer) break;
    const std::string key = ascii::Lower(layer->name);
    if (layers.contains(key)) continue;
    pixels += static_cast<size_t>(layer->w * layer->h);
    // Tested before Decode allocates the image.
    if (pixels > kMostPixels) break;
    layers.emplace(key, Decode(*layer));
  }
  return layers;
}

Layers ReadLayers(const Resources& res, std::string_view name) {
  std::vector<uint8_t> resource;
  return res.Read(name, resource) ? ReadLayers(resource) : Layers{};
}

}  // namespace qv::random_map
