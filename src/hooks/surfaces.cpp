/*
 * Gives the hooks access to the pixels of DirectDraw surfaces in the guest's memory. Reading and
 * painting both go through one helper, which locks the surface, hands its memory to a callback and
 * unlocks it again, so the addresses hold only during the callback. Areas come in as screen
 * coordinates and are turned into those of the back surface by the top window's corner.
 */
#include "hooks/surfaces.h"

#include <cstring>

#include "hle/ddraw/surface.h"
#include "hooks/windows.h"

namespace recomp::gen {
namespace {

// In the virtual table of a surface.
constexpr uint32_t kLockSlot = 100, kUnlockSlot = 128;
constexpr uint32_t kLockWait = 1;

// Through the guest's own table, because DirectDraw's lock is taken on that way.
bool LockFor(Ctx& c, uint32_t surface, const UsePixels& use) {
  using Description = guest::DDSURFACEDESC2;
  // Lock needs the structure's size filled in beforehand.
  const uint32_t out = Scratch(Area::kSurface, Description{.dwSize = sizeof(Description)});
  const uint32_t methods = VtableOf(surface);
  const uint32_t error =
      CallFunction(c, Rd32(methods + kLockSlot), {surface, 0, out, kLockWait, 0});
  if (error) return false;

  const auto locked = Rd<Description>(out);
  const auto pitch = static_cast<uint32_t>(locked.lPitch);
  if (locked.lpSurface) {
    lazy::Touch(locked.lpSurface, pitch * locked.dwHeight);
    use({locked.lpSurface,
         pitch,
         locked.ddpfPixelFormat.dwRGBBitCount,
         {0, 0, static_cast<int>(locked.dwWidth), static_cast<int>(locked.dwHeight)}});
  }
  // The lock succeeded even if it gave no memory, so it is released either way.
  CallFunction(c, Rd32(methods + kUnlockSlot), {surface, 0});
  return locked.lpSurface != 0;
}

}  // namespace

bool WithPixels(Ctx& c, uint32_t surface, const UsePixels& use) {
  const auto* const known = com::As<ddraw::Surface>(surface);
  return known && !known->locked && LockFor(c, surface, use);
}

Rect OnOffscreen(const Rect& area) {
  const auto* const back = com::As<ddraw::Surface>(Rd32(kBackSurface));
  if (!back || gfx::BitsPerPixel(back->fmt) != 16) return {};
  const Rect top = RectOf(TopWindow());
  // With the top window at 100,50, a back surface of 800 by 600 from 0,0 covers 100 to 900 across
  // the screen.
  return Intersection(area, Moved(back->bounds(), top.left, top.top));
}

std::vector<uint16_t> ReadOffscreen(Ctx& c, const Rect& area) {
  std::vector<uint16_t> read;
  // A part that lies only partly on the surface is refused, not cropped, so a result that isn't
  // empty has the full size of `area`.
  if (area.empty() || OnOffscreen(area) != area) return read;
  const Rect part = Within(TopWindow(), area);
  const auto width = static_cast<size_t>(part.width());
  LockFor(c, Rd32(kBackSurface), [&](const SurfacePixels& pixels) {
    // Sized only under the lock, so a failed one leaves the result empty.
    read.resize(width * part.height());
    for (int y = 0; y < part.height(); ++y) {
      // Row by row, because the surface's pitch may exceed the bytes copied, while the result has
      // no gaps.
      std::memcpy(&read[y * width], GPtr(pixels.At(part.left, part.top + y)),
                  width * sizeof(uint16_t));
    }
  });
  return read;
}

}  // namespace recomp::gen
