#include "hle/binkw32/pixels.h"

#include <array>
#include <cstring>

namespace recomp::hle::bink {
namespace {

// Where a channel's top bits go in a little-endian pixel.
struct Field {
  int bits = 0;
  int shift = 0;

  constexpr uint32_t Of(uint32_t channel) const { return channel >> (8 - bits) << shift; }
};

struct Packing {
  uint32_t bytes;
  Field r, g, b;
  Field a = {};
  uint32_t always = 0;
};

constexpr uint32_t kOpaque = 0xFF000000;

template <Packing kPacking>
void ConvertRow(const Bgra* from, uint32_t pixels, uint8_t* to) {
  for (const Bgra* p = from; p != from + pixels; ++p, to += kPacking.bytes) {
    const uint32_t value = kPacking.r.Of(p->r) | kPacking.g.Of(p->g) | kPacking.b.Of(p->b) |
                           kPacking.a.Of(p->a) | kPacking.always;
    std::memcpy(to, &value, kPacking.bytes);
  }
}

template <Packing kPacking>
constexpr PixelLayout kLayout{kPacking.bytes, ConvertRow<kPacking>};

// By surface type, from 1.
constexpr std::array kLayouts = {
    kLayout<Packing{3, {8, 16}, {8, 8}, {8, 0}}>,               // B G R
    kLayout<Packing{3, {8, 0}, {8, 8}, {8, 16}}>,               // R G B
    kLayout<Packing{4, {8, 16}, {8, 8}, {8, 0}, {}, kOpaque}>,  // B G R 255
    kLayout<Packing{4, {8, 0}, {8, 8}, {8, 16}, {}, kOpaque}>,  // R G B 255
    kLayout<Packing{4, {8, 16}, {8, 8}, {8, 0}, {8, 24}}>,      // B G R A
    kLayout<Packing{4, {8, 0}, {8, 8}, {8, 16}, {8, 24}}>,      // R G B A
    kLayout<Packing{2, {4, 8}, {4, 4}, {4, 0}, {4, 12}}>,       // A4R4G4B4
    kLayout<Packing{2, {5, 10}, {5, 5}, {5, 0}, {1, 15}}>,      // A1R5G5B5
    kLayout<Packing{2, {5, 10}, {5, 5}, {5, 0}}>,               // X1R5G5B5
    kLayout<Packing{2, {5, 11}, {6, 5}, {5, 0}}>,               // R5G6B5
};

}  // namespace

const PixelLayout* FindLayout(uint32_t surface_type) {
  return surface_type >= 1 && surface_type <= kLayouts.size() ? &kLayouts[surface_type - 1]
                                                              : nullptr;
}

}  // namespace recomp::hle::bink
