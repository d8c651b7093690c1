// A guest with a DirectDraw object, and a window that fills a screen of its own. The device is
// chosen once in a process, so each test needs one for itself, as CTest gives it.
#pragma once

#include <SDL3/SDL.h>
#include <stdlib.h>

#include <optional>
#include <string>
#include <vector>

#include "display.h"
#include "gfx/present_state.h"
#include "hle/ddraw/d3d_types.h"
#include "hle/ddraw/pixel_format.h"
#include "hle/ddraw/present.h"
#include "hle/ddraw/state.h"
#include "hle/ddraw/surface.h"
#include "hle/user32/host.h"
#include "runtime/guest_process.h"
#include "runtime/process/process.h"

namespace recomp::ddraw {

// The calls build on one another: Open fills dd, CreateScreen fills primary and back, and
// CreateDevice fills d3d and device. The helpers share out for their answers, so a result there
// must be read before the next helper runs.
class Stage {
 public:
  using Desc = guest::DDSURFACEDESC2;

  // Without a device's name there is no screen and no window.
  void Open(const char* device = nullptr, int w = 320, int h = 240, int bits = 16) {
    guest.Call("ddraw.dll", "DirectDrawCreateEx", 0, out, guest.Put(kIID_IDirectDraw7), 0);
    dd = Rd32(out);
    if (!device) return;
    ::setenv("QV_GFX", device, 1);
    ::setenv("LP_NUM_THREADS", "0", 1);  // on a busy machine Mesa's threads mostly wait
    g_proc->game.fullscreen = GameConfig::Fullscreen::Window;
    // A display that a test has made beforehand, or that an earlier Open made, is kept whatever
    // its size.
    if (!display) display.emplace(w, h);
    EnsureSdlVideo();
    SDL_Window* host = nullptr;
    const uint32_t window = CreateSdl2Window("", w, h, hle::GfxWindowFlags(), &host);
    SDL_HideCursor();  // a capture would have it
    // The window goes in before the mode is set. Tests may call this again with other flags.
    DD("SetCooperativeLevel", window, 8);
    DD("SetDisplayMode", w, h, bits, 0, 0);
  }
  // Graphics and SDL are shut down here, while the guest and the display still exist; the members
  // go only after this body.
  ~Stage() {
    DestroyGfx();
    SDL_Quit();
  }

  template <class... Args>
  uint32_t Method(const std::string& name, const Args&... args) {
    return guest.Call("ddraw.dll", name.c_str(), args...);
  }
  // Puts the object in front of the arguments, as its methods expect. Open must have run; On and
  // D3D do the same for a surface and the device.
  template <class... Args>
  uint32_t DD(const std::string& name, const Args&... args) {
    return Method("IDirectDraw7::" + name, dd, args...);
  }
  template <class... Args>
  uint32_t On(uint32_t surface, const std::string& name, const Args&... args) {
    return Method("IDirectDrawSurface7::" + name, surface, args...);
  }
  template <class... Args>
  uint32_t D3D(const std::string& name, const Args&... args) {
    return Method("IDirect3DDevice7::" + name, device, args...);
  }

  static Desc Describe(uint32_t caps, uint32_t w, uint32_t h,
                       gfx::Format format = gfx::Format::Unknown) {
    // Without a format the flag is left out too, and the surface gets the one that CreateSurface
    // chooses, such as the screen's.
    const uint32_t has_format = format == gfx::Format::Unknown ? 0 : kDDSD_PIXELFORMAT;
    return {.dwFlags = kDDSD_CAPS | kDDSD_WIDTH | kDDSD_HEIGHT | has_format,
            .dwHeight = h,
            .dwWidth = w,
            .ddpfPixelFormat = PixelFormatFromFormat(format),
            .ddsCaps = {caps}};
  }
  // Gives the new surface, or 0 when it is refused, since a failed call clears out. The reference
  // belongs to the test.
  uint32_t Create(const Desc& desc) {
    DD("CreateSurface", guest.Put(desc), out, 0);
    return Rd32(out);
  }
  // Caps of 0 match whatever is attached, and 0 comes back if nothing is. The found surface has
  // gained a reference, which counts in tests of lifetimes.
  uint32_t Attached(uint32_t surface, uint32_t caps) {
    On(surface, "GetAttachedSurface", guest.Put(guest::DDSCAPS2{caps}), out);
    return Rd32(out);
  }
  void CreateScreen() {
    primary = Create({.dwFlags = kDDSD_CAPS | kDDSD_BACKBUFFERCOUNT,
                      .dwBackBufferCount = 1,
                      .ddsCaps = {kDDSCAPS_PRIMARYSURFACE | kDDSCAPS_3DDEVICE}});
    back = Attached(primary, kDDSCAPS_BACKBUFFER);
  }
  // Needs the back buffer as its target. A Z buffer must be attached before this for the depth
  // test to start switched on.
  void CreateDevice(const guest::GUID& kind = kIID_IDirect3DTnLHalDevice) {
    DD("QueryInterface", guest.Put(kIID_IDirect3D7), out);
    d3d = Rd32(out);
    Method("IDirect3D7::CreateDevice", d3d, guest.Put(kind), back, out);
    device = Rd32(out);
  }

  // A rectangle as an argument; 0 for none.
  uint32_t Arg(std::optional<gfx::Rect> rect) { return rect ? guest.Put(*rect) : 0; }

  Desc Lock(uint32_t surface, std::optional<gfx::Rect> rect = {}, uint32_t flags = 0) {
    // Cleared first, so that a refused lock gives an empty description and not the remains of an
    // earlier answer.
    Wr(out, Desc{});
    On(surface, "Lock", Arg(rect), out, flags, 0);
    return Rd<Desc>(out);
  }
  uint32_t Unlock(uint32_t surface) { return On(surface, "Unlock", 0); }
  // The value and the flags are separate, so that a test can also ask for a depth fill with the
  // same structure.
  uint32_t Fill(uint32_t surface, std::optional<gfx::Rect> rect, uint32_t value,
                uint32_t flags = kDDBLT_COLORFILL) {
    return On(surface, "Blt", Arg(rect), 0, 0, flags,
              guest.Put(guest::DDBLTFX{.dwFillColor = value}));
  }

  // The pitch may be wider than the pixels, so rows are counted by it. Bits are multiplied before
  // the division: x = 3 at 16 bits is byte 6.
  static uint8_t* At(const Desc& locked, int x, int y) {
    return GPtr(locked.lpSurface + y * locked.lPitch +
                x * locked.ddpfPixelFormat.dwRGBBitCount / 8);
  }
  // Raw values, row by row.
  std::vector<uint32_t> Read(uint32_t surface) {
    const Desc locked = Lock(surface, {}, kDDLOCK_READONLY);
    const gfx::Format format = FormatFromPixelFormat(locked.ddpfPixelFormat);
    std::vector<uint32_t> pixels;
    // One index runs over the rows: with a width of 3, index 4 is x = 1, y = 1. Padding at the end
    // of a row is skipped.
    for (uint32_t i = 0; i < locked.dwWidth * locked.dwHeight; ++i) {
      pixels.push_back(gfx::RawPixel(At(locked, i % locked.dwWidth, i / locked.dwWidth), format));
    }
    Unlock(surface);
    return pixels;
  }
  // Takes pixels in the order in which Read returns them. A shorter list leaves the rest as it
  // was; a longer one than the surface holds is not allowed.
  void Write(uint32_t surface, const std::vector<uint32_t>& pixels) {
    const Desc locked = Lock(surface);
    const gfx::Format format = FormatFromPixelFormat(locked.ddpfPixelFormat);
    for (uint32_t i = 0; i < pixels.size(); ++i) {
      gfx::PutRawPixel(At(locked, i % locked.dwWidth, i / locked.dwWidth), format, pixels[i]);
    }
    Unlock(surface);
  }
  // Reads the whole surface for one pixel, so Read is better for many. An index past the end
  // throws.
  uint32_t Pixel(uint32_t surface, int x, int y) {
    return Read(surface).at(y * Self(surface).width + x);
  }

  // Waits until the screen's picture is as the condition wants it.
  template <class Condition>
  bool Shows(Condition condition) {
    return test::WaitUntil(
        [&] {
          // Done on each try, so that a picture still waiting reaches the screen before the
          // capture.
          hle::ShowPending();
          return condition(display->Capture());
        },
        std::chrono::seconds(20));
  }
  bool Shows(int x, int y, uint32_t rgb) {
    return Shows([&](const test::Screenshot& shot) { return shot.Rgb(x, y) == rgb; });
  }

  // Declared before the guest and so destroyed after it.
  std::optional<test::Display> display;
  GuestProcess guest;
  const uint32_t out = guest.Alloc(2048);  // for whatever a call gives back
  uint32_t dd = 0, primary = 0, back = 0, d3d = 0, device = 0;
};

// What the guest would count; 0 when the object is gone.
inline uint32_t Refs(uint32_t object) {
  // Looks the count up without changing it, also for an address already released. If a new object
  // has that address, the count is the new one's.
  const auto found = com::Lookup(object);
  return found ? found->refs : 0;
}

}  // namespace recomp::ddraw
