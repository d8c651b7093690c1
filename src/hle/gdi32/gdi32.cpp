// The game draws through DirectDraw, and asks GDI only about fonts and the screen. An object here
// is a number that means nothing, and every font is 16 pixels high with characters 7 wide.
#include <atomic>
#include <utility>

#include "hle/answer.h"
#include "hle/user32/display.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"

namespace recomp::hle {
namespace {

constexpr uint32_t kStockObjects = 0x00E00000;
constexpr uint32_t kOpaque = 2;
constexpr uint32_t kBlack = 0, kWhite = 0xFFFFFF;
constexpr int32_t kDpi = 96;
constexpr int32_t kCharWidth = 7;

// The handlers take no lock, so the counter is atomic. Fonts, brushes and bitmaps all draw on it,
// and the first one gets 0x00E00020.
std::atomic<uint32_t> g_next_gdi = kStockObjects + 0x10;

uint64_t hle_CreateObject(Ctx&) {
  return g_next_gdi += 0x10;
}
// One handler serves all of these because it reads no arguments. The number before it is the count
// of arguments, which differs from function to function.
const Registrar r_CreateFontA("gdi32.dll", "CreateFontA", 14, hle_CreateObject);
const Registrar r_CreateFontIndirectA("gdi32.dll", "CreateFontIndirectA", 1, hle_CreateObject);
const Registrar r_CreateHatchBrush("gdi32.dll", "CreateHatchBrush", 2, hle_CreateObject);
const Registrar r_CreateSolidBrush("gdi32.dll", "CreateSolidBrush", 1, hle_CreateObject);
const Registrar r_CreateCompatibleBitmap("gdi32.dll", "CreateCompatibleBitmap", 3,
                                         hle_CreateObject);

uint64_t hle_GetStockObject(Ctx& c) {
  // Only the low byte is kept, so the index cannot spill into the base: 5 gives 0x00E00005. The
  // result is never 0.
  const auto index = static_cast<uint8_t>(Arg32(c, 0));
  return kStockObjects | index;
}
const Registrar r_GetStockObject("gdi32.dll", "GetStockObject", 1, hle_GetStockObject);

// Each gives what was set before.
const Registrar r_SetBkMode("gdi32.dll", "SetBkMode", 2, Answer<kOpaque>);
// The new colour is not kept. The answer is what a fresh device context has: black text on a white
// background.
const Registrar r_SetTextColor("gdi32.dll", "SetTextColor", 2, Answer<kBlack>);
const Registrar r_SetBkColor("gdi32.dll", "SetBkColor", 2, Answer<kWhite>);

// Text output reports success and draws nothing.
const Registrar r_TextOutW("gdi32.dll", "TextOutW", 5, Answer<1>);
const Registrar r_ExtTextOutA("gdi32.dll", "ExtTextOutA", 8, Answer<1>);
const Registrar r_GetPixel("gdi32.dll", "GetPixel", 3, Answer<kBlack>);
const Registrar r_DPtoLP("gdi32.dll", "DPtoLP", 3, Answer<1>);

uint64_t hle_GetDIBits(Ctx&) {
  WarnF("GetDIBits: no GDI surfaces; returning 0 lines\n");
  return 0;
}
const Registrar r_GetDIBits("gdi32.dll", "GetDIBits", 7, hle_GetDIBits);

uint64_t hle_GetDeviceCaps(Ctx& c) {
  const uint32_t index = Arg32(c, 1);
  // The size is asked for at each call, so the answer follows the display's current size.
  const auto [w, h] = DisplaySize();
  const std::pair<uint32_t, int> capabilities[] = {
      {4, 320},      // millimetres across
      {6, 240},      // and down
      {8, w},        // pixels across
      {10, h},       // and down
      {12, 32},      // bits to a pixel
      {14, 1},       // planes
      {24, -1},      // colours: too many for a table
      {38, 0x7E99},  // raster operations
      {88, kDpi},    // across
      {90, kDpi},    // and down
      {116, 60},     // frames a second
  };
  for (const auto& [known, value] : capabilities) {
    // The -1 for colours becomes 0xFFFFFFFF, which the game reads as -1 again.
    if (known == index) return static_cast<uint32_t>(value);
  }
  WarnF("GetDeviceCaps(%u): returning 0\n", index);
  return 0;
}
const Registrar r_GetDeviceCaps("gdi32.dll", "GetDeviceCaps", 2, hle_GetDeviceCaps);

// TEXTMETRICA
struct TextMetrics {
  // The height must stay the sum of ascent and descent, here 13 + 3.
  int32_t height = 16, ascent = 13, descent = 3, internal_leading = 0, external_leading = 0;
  int32_t average_width = kCharWidth, max_width = 2 * kCharWidth, weight = 400, overhang = 0;
  int32_t aspect_x = kDpi, aspect_y = kDpi;
  uint8_t first_char = ' ', last_char = 255, default_char = '?', break_char = ' ';
  uint8_t italic = 0, underlined = 0, struck_out = 0, pitch_and_family = 0x26, char_set = 0;
  // The fields before it take 53 bytes. Naming the last three makes them zero in the guest's copy,
  // where unnamed padding would have no certain value.
  uint8_t padding[3] = {};
};
static_assert(sizeof(TextMetrics) == 56);

uint64_t hle_GetTextMetricsA(Ctx& c) {
  // The same numbers are given for every context, whatever font is selected.
  Wr(Arg(c, 1), TextMetrics{});
  return 1;
}
const Registrar r_GetTextMetricsA("gdi32.dll", "GetTextMetricsA", 2, hle_GetTextMetricsA);

uint64_t hle_GetCharWidthA(Ctx& c) {
  const uint64_t first = Arg32(c, 1), last = Arg32(c, 2);
  const gaddr widths = Arg(c, 3);
  // Both ends are included: 65 to 67 writes three widths, 12 bytes. The sum is 64 bits wide, since
  // a 32-bit one would wrap and never pass a last character of 0xFFFFFFFF. If the last comes
  // before the first, nothing is written.
  for (uint64_t i = 0; first + i <= last; ++i) Wr(widths + i * sizeof kCharWidth, kCharWidth);
  return 1;
}
const Registrar r_GetCharWidthA("gdi32.dll", "GetCharWidthA", 4, hle_GetCharWidthA);

}  // namespace
}  // namespace recomp::hle
