/*
 * Draws parchment, frames, dividers and buttons from pieces of the game's pictures, and scales
 * pictures smoothly. Each target pixel is traced back to a source pixel by a small mapping:
 * mirrored tiles for the parchment, fixed ends with a repeated stretch between them for frames and
 * buttons. DrawParchment makes the canvas anew, so it comes before the frame and the divider,
 * which draw on what is there.
 */
#include "port/ui/dialog_art.h"

#include <algorithm>
#include <array>
#include <cstddef>

#include "port/ui/palette.h"
#include "port/ui/shapes.h"

namespace qv::random_map {
namespace {

constexpr uint32_t kOpaque = 0xFF000000;
constexpr std::array<int, 3> kColorShifts = {16, 8, 0};

constexpr uint32_t kParchmentTint = 0xF4E8C8;

// One direction of the game's dialog picture: its size, and where the stretch of its frame begins
// that can be repeated without a seam.
struct DialogAxis {
  int32_t size;
  int32_t repeat_from;
};
constexpr DialogAxis kAcross = {800, 30};
constexpr DialogAxis kDown = {600, 100};
constexpr int32_t kRepeatLength = 380;
constexpr int32_t kDividerColumn = 440, kDividerWidth = 22;

// From the outside in.
constexpr std::array<uint32_t, 6> kPlainFrame = {0xFF3A2208, kEdge, 0xFFD8A840,
                                                 0xFFD8A840, kEdge, 0xFF3A2208};

uint32_t Channel(uint32_t pixel, int shift) {
  return pixel >> shift & 0xFF;
}
uint32_t Alpha(uint32_t pixel) {
  return pixel >> 24;
}

// Every other tile is mirrored, which hides the seams.
int32_t InMirroredTiles(int32_t at, int32_t tile) {
  // With tiles of 4, the places 0 to 7 read 0 1 2 3 3 2 1 0.
  return at / tile % 2 == 0 ? at % tile : tile - 1 - at % tile;
}

// 9 parts of the picture to 11 of the tint: a red of 255 becomes (9 * 255 + 11 * 244) / 20 = 248.
// The parts add up to 20, so a channel never spills into the next one.
uint32_t Tinted(uint32_t pixel) {
  uint32_t tinted = kOpaque;
  for (const int shift : kColorShifts) {
    tinted |= (9 * Channel(pixel, shift) + 11 * Channel(kParchmentTint, shift)) / 20 << shift;
  }
  return tinted;
}

// The columns and rows in the constants are measured in a picture of exactly this size, so another
// one is treated like none.
bool IsDialog(const Image* picture) {
  return picture && picture->w == kAcross.size && picture->h == kDown.size;
}

// The two ends are taken as they are, and the stretch between them repeats. On a canvas 1000 wide
// with a border of 30, column 29 reads 29, columns 30 and 410 both read 30, and column 970 reads
// 770.
int32_t InDialog(int32_t at, int32_t canvas_size, int32_t border, DialogAxis axis) {
  if (at < border) return at;
  if (at >= canvas_size - border) return at - canvas_size + axis.size;
  return axis.repeat_from + (at - border) % kRepeatLength;
}

void DrawPlainFrame(Image& canvas) {
  int32_t inset = 0;
  for (const uint32_t color : kPlainFrame) {
    app_ui::DrawOutline(canvas, {0, 0, canvas.w, canvas.h}, color, inset++);
  }
}

// The two source columns or rows that a scaled one lies between, with their weights.
struct Tap {
  int32_t at;
  float weight;
};
// Measured between the centres of pixels. At k = 2 the scaled column 1 lies at 1.5 / 2 - 0.5 =
// 0.25, so column 0 weighs 0.75 and column 1 weighs 0.25. Places beyond the edge are clamped to
// it. `k` must be above zero.
std::array<Tap, 2> TapsOf(int32_t scaled, float k, int32_t size) {
  const float place = std::clamp((static_cast<float>(scaled) + 0.5f) / k - 0.5f, 0.0f,
                                 static_cast<float>(size - 1));
  const auto first = static_cast<int32_t>(place);
  const float fraction = place - static_cast<float>(first);
  return {{{first, 1 - fraction}, {std::min(first + 1, size - 1), fraction}}};
}

uint32_t RoundedByte(float value) {
  return std::min(static_cast<uint32_t>(value + 0.5f), 255u);
}

// Colours count by their alpha, so that what is transparent leaves no fringe.
uint32_t Mixed(const Image& src, const std::array<Tap, 2>& columns,
               const std::array<Tap, 2>& rows) {
  // The weights add up to 1, so this stays within 0 to 255. Opaque red mixed evenly with a
  // transparent pixel gives an alpha of 128 and still a red of 255.
  float alpha = 0;
  std::array<float, kColorShifts.size()> sums{};
  for (const Tap& row : rows) {
    for (const Tap& column : columns) {
      const uint32_t pixel = src.At(column.at, row.at);
      const float share = column.weight * row.weight * static_cast<float>(Alpha(pixel));
      alpha += share;
      for (size_t i = 0; i < sums.size(); ++i) {
        sums[i] += share * static_cast<float>(Channel(pixel, kColorShifts[i]));
      }
    }
  }
  // Nothing but transparent pixels: there is no colour, and the division below would be by zero.
  if (alpha <= 0) return 0;
  uint32_t mixed = RoundedByte(alpha) << 24;
  for (size_t i = 0; i < sums.size(); ++i) mixed |= RoundedByte(sums[i] / alpha) << kColorShifts[i];
  return mixed;
}

}  // namespace

void DrawParchment(Image& canvas, int32_t w, int32_t h, const Image* back) {
  canvas = Image::Filled(w, h, kBack);
  if (!back || back->empty() || canvas.empty()) return;
  // Only the first tile is tinted; the others are copies of it.
  for (int32_t y = 0; y < h; ++y) {
    const int32_t row = InMirroredTiles(y, back->h);
    // Beyond the first tile the mirrored row always lies further up, where it is finished already.
    // The same holds for the columns below.
    if (row < y) {
      std::copy_n(&canvas.At(0, row), w, &canvas.At(0, y));
      continue;
    }
    for (int32_t x = 0; x < w; ++x) {
      canvas.At(x, y) =
          x < back->w ? Tinted(back->At(x, y)) : canvas.At(InMirroredTiles(x, back->w), y);
    }
  }
}

void DrawDialogFrame(Image& canvas, const Image* dialog, int32_t border) {
  if (!IsDialog(dialog)) return DrawPlainFrame(canvas);
  // No more than the shorter side of the picture, or InDialog would give rows below zero at the
  // far end.
  border = std::clamp(border, 0, kDown.size);
  for (int32_t y = 0; y < canvas.h; ++y) {
    const bool whole_row = y < border || y >= canvas.h - border;
    const int32_t row = InDialog(y, canvas.h, border, kDown);
    for (int32_t x = 0; x < canvas.w; ++x) {
      if (!whole_row && x >= border && x < canvas.w - border) continue;
      canvas.At(x, y) = dialog->At(InDialog(x, canvas.w, border, kAcross), row) | kOpaque;
    }
  }
}

bool DrawDialogDivider(Image& canvas, const Image* dialog, int32_t border, int32_t x0) {
  if (!IsDialog(dialog)) return false;
  for (int32_t y = 0; y < canvas.h; ++y) {
    // The same rows as in the frame, so that the bar meets it at the top and bottom.
    const int32_t row = InDialog(y, canvas.h, std::clamp(border, 0, kDown.size), kDown);
    for (int32_t x = 0; x < kDividerWidth; ++x) {
      canvas.Set(x0 + x, y, dialog->At(kDividerColumn + x, row) | kOpaque);
    }
  }
  return true;
}

void DrawButtonArt(Image& canvas, int32_t x0, int32_t w, const Image& art, int32_t y0) {
  if (art.empty()) return;
  // At most a third of the width, which leaves a middle of at least one column to repeat. Art of
  // 90 x 30 has caps of 12: at a width of 200, columns 12 and 78 both read 12, and column 188
  // reads 78.
  const int32_t cap = std::min(art.h * 2 / 5, art.w / 3);
  const auto column_of = [&](int32_t x) {
    if (x < cap) return x;
    return x >= w - cap ? art.w - (w - x) : cap + (x - cap) % (art.w - 2 * cap);
  };
  for (int32_t y = 0; y < art.h; ++y) {
    for (int32_t x = 0; x < w; ++x) {
      const uint32_t pixel = art.At(column_of(x), y);
      if (y0 == 0) {
        canvas.Set(x0 + x, y, pixel);
      } else if (Alpha(pixel) >= 128) {
        canvas.Set(x0 + x, y0 + y, pixel | kOpaque);
      }
    }
  }
}

Image ScaleImage(const Image& src, float k) {
  if (src.empty()) return {};
  const auto scaled_size = [k](int32_t size) {
    return std::max(static_cast<int32_t>(static_cast<float>(size) * k + 0.5f), 1);
  };
  Image scaled = Image::Filled(scaled_size(src.w), scaled_size(src.h), 0);
  for (int32_t y = 0; y < scaled.h; ++y) {
    const std::array<Tap, 2> rows = TapsOf(y, k, src.h);
    for (int32_t x = 0; x < scaled.w; ++x) scaled.At(x, y) = Mixed(src, TapsOf(x, k, src.w), rows);
  }
  return scaled;
}

}  // namespace qv::random_map
