// What a window has to paint anew. The game draws through DirectDraw, so nothing is drawn here.
#include "hle/answer.h"
#include "hle/user32/host.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {

// The rectangle is not clipped to the window.
void Invalidate(Window& window, const std::optional<Rect>& rect) {
  // Without a rectangle the whole picture is added, beginning at the corner 0,0.
  const Rect added = rect.value_or(RectAt({}, window.PictureSize()));
  if (added.empty()) return;
  // While a paint is pending, the new area joins the old in one rectangle. Otherwise inv is left
  // over from a paint that has already begun and has to be replaced.
  window.inv = window.paint ? gfx::Union(window.inv, added) : added;
  window.paint = true;
}

namespace {

// Written to the guest as it stands, so order and sizes of the fields must not change: 4 + 4 + 16
// + 40 bytes make 64.
struct PaintStruct {
  uint32_t dc, erase;
  Rect rect;
  uint32_t reserved[10];
};
static_assert(sizeof(PaintStruct) == 64);

constexpr uint32_t kTextHeight = 16;

// Window 0 stands for all.
uint64_t hle_InvalidateRect(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  const gaddr address = Arg(c, 1);
  // A null address asks for the whole picture of each window that matches.
  const auto rect = address ? std::optional(Rd<Rect>(address)) : std::nullopt;
  const std::lock_guard lock(g_mu);
  for (auto& [handle, window] : g_windows) {
    if (!hwnd || handle == hwnd) Invalidate(window, rect);
  }
  return 1;
}
const Registrar r_InvalidateRect("user32.dll", "InvalidateRect", 3, hle_InvalidateRect);

uint64_t hle_BeginPaint(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  const gaddr out = Arg(c, 1);
  PaintStruct paint{.dc = DcForWindow(hwnd)};
  const std::lock_guard lock(g_mu);
  if (Window* const window = Win(hwnd)) {
    // With nothing pending the guest gets the painting rectangle instead. Only the flag is cleared
    // afterwards, since the next Invalidate overwrites inv once paint is false.
    paint.rect = window->paint ? window->inv : window->painting;
    window->paint = false;
  }
  Wr(out, paint);
  return paint.dc;
}
const Registrar r_BeginPaint("user32.dll", "BeginPaint", 2, hle_BeginPaint);

uint64_t hle_GetDC(Ctx& c) {
  return DcForWindow(Arg32(c, 0));
}
const Registrar r_GetDC("user32.dll", "GetDC", 1, hle_GetDC);

// Nothing is left to do for these. BeginPaint has already cleared the pending paint, so EndPaint
// changes no state.
const Registrar r_ReleaseDC("user32.dll", "ReleaseDC", 2, Answer<1>);
const Registrar r_EndPaint("user32.dll", "EndPaint", 2, Answer<1>);
const Registrar r_UpdateWindow("user32.dll", "UpdateWindow", 1, Answer<1>);
const Registrar r_FillRect("user32.dll", "FillRect", 3, Answer<1>);
const Registrar r_DrawFrameControl("user32.dll", "DrawFrameControl", 4, Answer<1>);
const Registrar r_DrawTextA("user32.dll", "DrawTextA", 5, Answer<kTextHeight>);

}  // namespace
}  // namespace recomp::hle::user32
