/*
 * Converts pixels between their stored form and ARGB. A single pixel passes through RawPixel and
 * Decode, or through Encode and PutRawPixel. The row functions take short cuts for some formats
 * and fall back on the single-pixel path for the rest. DecodeRow looks 16-bit colours up in tables
 * that Decode16Table builds at first use; these are the only shared state, and are published
 * atomically so that threads may decode side by side.
 */
#include "gfx/format.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstring>
#include <memory>

#include "base/little_endian.h"

namespace recomp::gfx {
namespace {

using enum Format;

// Sizes the bit table and the slots for decode tables, so A32B32G32R32F has to stay the last
// format.
constexpr size_t kFormats = static_cast<size_t>(A32B32G32R32F) + 1;
constexpr uint32_t kMagenta = 0xFFFF00FF;

constexpr uint32_t Argb(uint32_t a, uint32_t r, uint32_t g, uint32_t b) {
  return a << 24 | r << 16 | g << 8 | b;
}

// The low bits of a value as eight, by repeating them.
constexpr uint32_t Widen4(uint32_t x) {
  // 17 is 0x11, so 0xA becomes 0xAA.
  return (x & 15) * 17;
}
constexpr uint32_t Widen5(uint32_t x) {
  // The top bits fill the gap below, so that 31 gives 255 and 0 gives 0; 16 gives 128 | 4 = 132.
  return (x & 31) << 3 | (x & 31) >> 2;
}
constexpr uint32_t Widen6(uint32_t x) {
  return (x & 63) << 2 | (x & 63) >> 4;
}

uint32_t Decode(uint32_t v, Format f) {
  switch (f) {
    case X8R8G8B8:
    case R8G8B8:
      return v | 0xFF000000;
    case A8R8G8B8:
      return v;
    case R5G6B5:
      // The shifts leave higher channels in place, and Widen5 and Widen6 mask them off: 0xF800
      // gives 0xFFFF0000.
      return Argb(255, Widen5(v >> 11), Widen6(v >> 5), Widen5(v));
    case X1R5G5B5:
      return Argb(255, Widen5(v >> 10), Widen5(v >> 5), Widen5(v));
    case A1R5G5B5:
      return Argb(v & 0x8000 ? 255 : 0, Widen5(v >> 10), Widen5(v >> 5), Widen5(v));
    case A4R4G4B4:
      return Argb(Widen4(v >> 12), Widen4(v >> 8), Widen4(v >> 4), Widen4(v));
    case X4R4G4B4:
      return Argb(255, Widen4(v >> 8), Widen4(v >> 4), Widen4(v));
    case R3G3B2:
      return Argb(255, (v >> 5) * 36, (v >> 2 & 7) * 36, (v & 3) * 85);
    case A8:
      return v << 24;
    case L8:
      return Argb(255, v, v, v);
    case A8L8:
      return Argb(v >> 8, v & 255, v & 255, v & 255);
    default:
      return kMagenta;
  }
}

constexpr uint32_t Encode565(uint32_t argb) {
  // Each channel loses its low bits without rounding: 0xFFFF8040 becomes 0xFC08.
  return (argb >> 8 & 0xF800) | (argb >> 5 & 0x07E0) | (argb >> 3 & 0x001F);
}

// Each lock of the screen comes through here. Runs of a fixed length become vector code.
void EncodeRow565(uint8_t* p, const uint32_t* argb, size_t count) {
  std::array<uint16_t, 32> run;
  for (; count >= run.size(); count -= run.size(), argb += run.size(), p += sizeof run) {
    for (size_t i = 0; i < run.size(); ++i) run[i] = static_cast<uint16_t>(Encode565(argb[i]));
    // The run is built aside and copied as bytes, because `p` need not be aligned for 16-bit
    // writes.
    std::memcpy(p, run.data(), sizeof run);
  }
  // Fewer than 32 pixels are left here, so they fit into the same buffer.
  for (size_t i = 0; i < count; ++i) run[i] = static_cast<uint16_t>(Encode565(argb[i]));
  std::copy_n(reinterpret_cast<const uint8_t*>(run.data()), count * sizeof run[0], p);
}

uint32_t Encode(uint32_t argb, Format f) {
  const uint32_t a = argb >> 24, r = argb >> 16 & 255, g = argb >> 8 & 255, b = argb & 255;
  // The weights add up to 256, so a grey keeps its value and white stays 255.
  const uint32_t luminance = (77 * r + 150 * g + 29 * b) >> 8;
  switch (f) {
    case X8R8G8B8:
    case A8R8G8B8:
    case R8G8B8:
      return argb;
    case R5G6B5:
      return Encode565(argb);
    case X1R5G5B5:
    case A1R5G5B5:
      // Alpha is cut to its top bit: 127 gives 0, 128 gives 1. X1R5G5B5 gets the bit too, but
      // decoding ignores it.
      return (a >> 7) << 15 | (r >> 3) << 10 | (g >> 3) << 5 | b >> 3;
    case A4R4G4B4:
    case X4R4G4B4:
      return (a >> 4) << 12 | (r >> 4) << 8 | (g >> 4) << 4 | b >> 4;
    case R3G3B2:
      return (r & 0xE0) | (g >> 5) << 2 | b >> 6;
    case A8:
      return a;
    case L8:
      return luminance;
    case A8L8:
      return a << 8 | luminance;
    default:
      return 0;
  }
}

size_t RawSize(Format f) {
  const uint32_t bits = BitsPerPixel(f);
  // Wider pixels do not fit into 32 bits. Size 0 keeps the loops of RawPixel and PutRawPixel from
  // running.
  return bits <= 32 ? bits / 8 : 0;
}

}  // namespace

uint32_t BitsPerPixel(Format f) {
  // In the order of the Format enum; a format added there needs its entry here at the same place.
  // The DXT entries are a block's bits shared among its 16 pixels.
  constexpr std::array<uint8_t, kFormats> kBits = {0, 32, 32, 24, 16, 16, 16, 16, 16, 8,
                                                   8, 8,  16, 8,  16, 32, 32, 32, 16, 4,
                                                   8, 8,  8,  8,  16, 32, 64, 32, 64, 128};
  const auto index = static_cast<size_t>(f);
  return index < kFormats ? kBits[index] : 0;
}

uint32_t RowPitch(Format f, uint32_t width) {
  // A part of a block takes a whole one: a DXT1 row 5 pixels wide has 2 blocks, 16 bytes.
  if (IsCompressed(f)) return (width + 3) / 4 * (f == DXT1 ? 8 : 16);
  return width * (BitsPerPixel(f) / 8);
}

uint32_t RowCount(Format f, uint32_t height) {
  return IsCompressed(f) ? (height + 3) / 4 : height;
}

uint32_t RawPixel(const uint8_t* p, Format f) {
  uint32_t value = 0;
  // Goes from the last byte to the first, so p[0] ends up lowest whatever the host's byte order.
  for (size_t i = RawSize(f); i-- > 0;) value = value << 8 | p[i];
  return value;
}

void PutRawPixel(uint8_t* p, Format f, uint32_t value) {
  for (size_t i = 0, size = RawSize(f); i < size; ++i) p[i] = static_cast<uint8_t>(value >> 8 * i);
}

uint32_t DecodePixel(const uint8_t* p, Format f) {
  return Decode(RawPixel(p, f), f);
}

void EncodePixel(uint8_t* p, Format f, uint32_t argb) {
  PutRawPixel(p, f, Encode(argb, f));
}

void DecodeRow(const uint8_t* p, Format f, uint32_t* argb, size_t count) {
  if (const uint32_t* table = Decode16Table(f)) {
    for (size_t i = 0; i < count; ++i) argb[i] = table[le::ReadU16(p + 2 * i)];
  } else if (f == A8R8G8B8) {
    std::memcpy(argb, p, 4 * count);
  } else if (f == X8R8G8B8) {
    for (size_t i = 0; i < count; ++i) argb[i] = le::ReadU32(p + 4 * i) | 0xFF000000;
  } else {
    const size_t step = std::max(BitsPerPixel(f) / 8, 1u);
    for (size_t i = 0; i < count; ++i) argb[i] = DecodePixel(p + step * i, f);
  }
}

void EncodeRow(uint8_t* p, Format f, const uint32_t* argb, size_t count) {
  if (f == A8R8G8B8 || f == X8R8G8B8) {
    // The unused byte of X8R8G8B8 receives the alpha as it is; decoding overwrites it with 255.
    std::memcpy(p, argb, 4 * count);
  } else if (f == R5G6B5) {
    EncodeRow565(p, argb, count);
  } else {
    const size_t step = std::max(BitsPerPixel(f) / 8, 1u);
    for (size_t i = 0; i < count; ++i) EncodePixel(p + step * i, f, argb[i]);
  }
}

const uint32_t* Decode16Table(Format f) {
  using Table = std::array<uint32_t, 0x10000>;
  static constinit std::array<std::atomic<const Table*>, kFormats> tables{};
  // An unknown format has 0 bits and leaves here, which keeps the index below in range. R16F
  // passes, and gets a table full of magenta.
  if (BitsPerPixel(f) != 16 || f == D16 || f == D15S1) return nullptr;

  std::atomic<const Table*>& slot = tables[static_cast<size_t>(f)];
  if (!slot.load()) {
    auto table = std::make_unique<Table>();
    for (uint32_t value = 0; value < table->size(); ++value) (*table)[value] = Decode(value, f);
    const Table* none = nullptr;
    // Several threads may build the same table at once. The first to store it wins, and the others
    // free theirs and use the winner's. It is then never freed, so returned pointers stay valid.
    if (slot.compare_exchange_strong(none, table.get())) table.release();
  }
  return slot.load()->data();
}

}  // namespace recomp::gfx
