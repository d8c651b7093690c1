// The way into ddraw.dll, and IDirectDraw7 with its window and its display modes. Any number of
// these objects share the one state.
#include <algorithm>
#include <cstddef>

#include "hle/ddraw/common.h"
#include "hle/ddraw/direct3d.h"
#include "hle/ddraw/pixel_format.h"
#include "hle/ddraw/state.h"
#include "hle/ddraw/surface.h"
#include "hle/user32/display.h"
#include "hle/user32/host.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::ddraw {
namespace {

// Shared by the mode descriptions and GetMonitorFrequency, so that the two agree.
constexpr uint32_t kRefreshRate = 60;

// Slot order again: CreateSurface is slot 6, at byte 24. Each name joins the interface name to
// form the key used by the Export entries here and the table of fallbacks.
uint32_t DirectDrawVtable() {
  // clang-format off
  return com::Vtable("ddraw.dll", "IDirectDraw7", {
      "QueryInterface", "AddRef", "Release", "Compact", "CreateClipper", "CreatePalette",
      "CreateSurface", "DuplicateSurface", "EnumDisplayModes", "EnumSurfaces", "FlipToGDISurface",
      "GetCaps", "GetDisplayMode", "GetFourCCCodes", "GetGDISurface", "GetMonitorFrequency",
      "GetScanLine", "GetVerticalBlankStatus", "Initialize", "RestoreDisplayMode",
      "SetCooperativeLevel", "SetDisplayMode", "WaitForVerticalBlank", "GetAvailableVidMem",
      "GetSurfaceFromDC", "RestoreAllSurfaces", "TestCooperativeLevel", "GetDeviceIdentifier",
      "StartModeTest", "EvaluateMode"});
  // clang-format on
}

// Reports a single display by calling back once. Its GUID pointer is null, which in DirectDraw
// means the primary display, and the monitor handle is 0. The callback's wish to go on or stop is
// ignored, as there is nothing more to list.
uint64_t hle_DirectDrawEnumerateExA(Ctx& c) {
  struct Names {
    char description[32] = "Primary Display Driver";
    char name[32] = "display";
  };
  const uint32_t callback = Arg32(c, 0);
  const uint32_t context = Arg32(c, 1);
  const CallbackRecord<Names> record;
  const gaddr names = record.Put({});
  // Both strings lie in one guest record: the description at its start, the name 32 bytes in.
  CallGuest(c, callback, {0, names, names + offsetof(Names, name), context, 0});
  return kDD_OK;
}
const Export r_DirectDrawEnumerateExA("DirectDrawEnumerateExA", 3, hle_DirectDrawEnumerateExA);

uint64_t hle_DirectDrawCreateEx(Ctx& c) {
  constexpr uint32_t kLastPseudoDisplay = 2;  // "hardware only" and "emulation only" are 1 and 2
  const uint32_t display = Arg32(c, 0);
  const uint32_t out = Arg32(c, 1);
  const uint32_t id = Arg32(c, 2);
  // The argument is null, a small number or the address of a GUID, so values up to 2 must be
  // sorted out before anything is read through it. A GUID whose first word is 0 also passes as the
  // primary display.
  if (display > kLastPseudoDisplay && com::ReadGuid(display).Data1 != 0) {
    return Refuse(out, kDDERR_INVALIDPARAMS);
  }
  if (!com::GuidEq(id, kIID_IDirectDraw7)) return com::kE_NOINTERFACE;
  // A bare com::Object is enough, because window, mode and flags live in St() and the object is
  // needed only for its identity and its life.
  Wr32(out, com::Publish(std::make_shared<com::Object>(), DirectDrawVtable()));
  return kDD_OK;
}
const Export r_DirectDrawCreateEx("DirectDrawCreateEx", 4, hle_DirectDrawCreateEx);

// Besides answering for itself, this is how the game gets from DirectDraw to Direct3D. Each
// request for IDirect3D7 makes a new object that holds this one.
uint64_t hle_DD7_QueryInterface(Ctx& c) {
  const uint32_t self = Arg32(c, 0);
  const uint32_t id = Arg32(c, 1);
  const uint32_t out = Arg32(c, 2);
  if (com::GuidEq(id, kIID_IDirectDraw7)) return HandOut(self, out);
  if (com::GuidEq(id, kIID_IDirect3D7)) {
    Wr32(out, D3D7For(self));
    return kDD_OK;
  }
  WarnF("IDirectDraw7::QueryInterface({%08X-...}): no interface\n", com::ReadGuid(id).Data1);
  return Refuse(out, com::kE_NOINTERFACE);
}
const Export r_QueryInterface("IDirectDraw7::QueryInterface", 3, hle_DD7_QueryInterface);
const Export r_AddRef("IDirectDraw7::AddRef", 1, hle_AddRef);
const Export r_Release("IDirectDraw7::Release", 1, hle_Release);

uint64_t hle_DD7_SetCooperativeLevel(Ctx& c) {
  const uint32_t window = Arg32(c, 1);
  const uint32_t flags = Arg32(c, 2);
  // A call without a window keeps the one given before, while the flags are replaced every time.
  if (window) St().hwnd = window;
  St().coop_flags = flags;
  if (g_trace) TraceF("  SetCooperativeLevel(hwnd %X, flags %X)\n", window, flags);
  return kDD_OK;
}
const Export r_SetCooperativeLevel("IDirectDraw7::SetCooperativeLevel", 3,
                                   hle_DD7_SetCooperativeLevel);

guest::DDSURFACEDESC2 FillModeDesc(int width, int height, int bits) {
  // The pitch is the bytes in a row: 800 pixels of 16 bits make 16 × 800 / 8 = 1600. The product
  // is formed in 64 bits so that it cannot overflow before the division. The refresh rate goes
  // into dwMipMapCount, and kDDSD_REFRESHRATE tells the game to read it so.
  return {
      .dwSize = sizeof(guest::DDSURFACEDESC2),
      .dwFlags = kDDSD_HEIGHT | kDDSD_WIDTH | kDDSD_PITCH | kDDSD_PIXELFORMAT | kDDSD_REFRESHRATE,
      .dwHeight = static_cast<uint32_t>(height),
      .dwWidth = static_cast<uint32_t>(width),
      .lPitch = static_cast<int32_t>(int64_t{bits} * width / 8),
      .dwMipMapCount = kRefreshRate,
      .ddpfPixelFormat = PixelFormatFromFormat(ScreenFormat(bits))};
}

uint64_t hle_DD7_GetDisplayMode(Ctx& c) {
  const uint32_t out = Arg32(c, 1);
  const State& st = St();
  EnsureSdlVideo();
  // A zero in the state means no mode was chosen. Width, height and depth each fall back on their
  // own, to the size of the display and to 32 bits.
  Wr(out, FillModeDesc(st.mode_w ? st.mode_w : g_display_w.load(),
                       st.mode_h ? st.mode_h : g_display_h.load(), st.mode_bpp ? st.mode_bpp : 32));
  return kDD_OK;
}
const Export r_GetDisplayMode("IDirectDraw7::GetDisplayMode", 2, hle_DD7_GetDisplayMode);

// Goes through all sizes at 16 bits, then through the same sizes at 32.
uint64_t hle_DD7_EnumDisplayModes(Ctx& c) {
  const uint32_t context = Arg32(c, 3);
  const uint32_t callback = Arg32(c, 4);
  const CallbackRecord<guest::DDSURFACEDESC2> record;
  for (const int bits : {16, 32}) {
    for (const ModeSize& size : DisplayModeSizes()) {
      const gaddr mode = record.Put(FillModeDesc(size.w, size.h, bits));
      // A callback that returns 0 asks to stop. That ends the listing early but still counts as
      // success.
      if (CallGuest(c, callback, {mode, context}) == 0) return kDD_OK;
    }
  }
  return kDD_OK;
}
const Export r_EnumDisplayModes("IDirectDraw7::EnumDisplayModes", 5, hle_DD7_EnumDisplayModes);

// The primary surface, if it has memory and is as large as the device's pictures.
Surface* PrimaryOfMode() {
  // ChangeMode asks this twice and may get different answers, because the frame it compares with
  // can change in between.
  Surface* primary = St().primary;
  return primary && primary->mem && primary->bounds() == St().frame() ? primary : nullptr;
}

// A new mode wipes the device's pictures, so the primary surface waits it out in guest memory.
void ChangeMode(int width, int height, int bits) {
  State& st = St();
  // Has to come before ResetSwapChain, while the device still has the picture to copy out.
  if (Surface* primary = PrimaryOfMode()) primary->Pull(primary->bounds());
  st.mode_w = width;
  st.mode_h = height;
  st.mode_bpp = bits;
  SetExclusiveMode(st.hwnd, width, height);
  // With no drawing device yet, recording the mode and telling the window is all there is to do.
  if (!st.gfx) return;
  const gfx::Rect frame = st.frame();
  st.gfx->ResetSwapChain(frame.width(), frame.height(), st.vsync);
  // Asked again against the new frame. A primary surface of 640 x 480 fails the test once the
  // frame is 800 x 600, and its old picture is then not shown; one that fits is copied from guest
  // memory to the front and presented.
  if (Surface* primary = PrimaryOfMode()) {
    primary->Settle(frame);
    st.gfx->BlitFront(GPtr(primary->mem), primary->pitch, primary->fmt, frame, frame);
    st.gfx->PresentFront();
  }
}

uint64_t hle_DD7_SetDisplayMode(Ctx& c) {
  const auto width = static_cast<int>(Arg32(c, 1));
  const auto height = static_cast<int>(Arg32(c, 2));
  const auto bits = static_cast<int>(Arg32(c, 3));
  if (g_trace) TraceF("  SetDisplayMode(%d x %d x %d)\n", width, height, bits);
  // Runs before any state changes, so a refused mode leaves the old one in force. A width of
  // FFFFFFFF arrives as -1 and is refused, while kMaxDeviceSide itself is allowed. Zero passes
  // too, and GetDisplayMode then reports the display's own size.
  if (std::min(width, height) < 0 || std::max(width, height) > kMaxDeviceSide) {
    return kDDERR_INVALIDPARAMS;
  }
  ChangeMode(width, height, bits);
  return kDD_OK;
}
const Export r_SetDisplayMode("IDirectDraw7::SetDisplayMode", 6, hle_DD7_SetDisplayMode);

// The host's screen is never switched or taken away, and the game never waits for its beam.
const Export r_RestoreDisplayMode("IDirectDraw7::RestoreDisplayMode", 1, Answer<kDD_OK>);
// The answer never says that surfaces were lost, so a game has no cause to restore them.
const Export r_TestCooperativeLevel("IDirectDraw7::TestCooperativeLevel", 1, Answer<kDD_OK>);
const Export r_RestoreAllSurfaces("IDirectDraw7::RestoreAllSurfaces", 1, Answer<kDD_OK>);
const Export r_FlipToGDISurface("IDirectDraw7::FlipToGDISurface", 1, Answer<kDD_OK>);
const Export r_Compact("IDirectDraw7::Compact", 1, Answer<kDD_OK>);
const Export r_WaitForVerticalBlank("IDirectDraw7::WaitForVerticalBlank", 3, Answer<kDD_OK>);
// Answers that the beam is in the vertical blank, so a loop that polls for the blank ends at its
// first look.
const Export r_GetVerticalBlankStatus("IDirectDraw7::GetVerticalBlankStatus", 2,
                                      AnswerThroughPointer<1>);
const Export r_GetScanLine("IDirectDraw7::GetScanLine", 2, AnswerThroughPointer<0>);
const Export r_GetMonitorFrequency("IDirectDraw7::GetMonitorFrequency", 2,
                                   AnswerThroughPointer<kRefreshRate>);

}  // namespace
}  // namespace recomp::ddraw
