// Blt, BltFast and Flip. The device draws into the back buffer itself; everything else is drawn in
// guest memory, and handed to the device afterwards where it has a copy.
#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "hle/ddraw/common.h"
#include "hle/ddraw/frames.h"
#include "hle/ddraw/state.h"
#include "hle/ddraw/surface.h"

namespace recomp::ddraw {
namespace {

using gfx::Rect;
using Kind = Surface::Kind;
using Key = std::optional<uint32_t>;

// For what the device draws past guest memory. A running lock ends before and begins anew after it,
// or its unlock would put the old pixels back.
template <class Draw>
void DrawOnDevice(Surface& surface, Draw draw) {
  // Unlock's result tells whether a lock was running. The new lock takes its area and mode from
  // the surface, so those fields must outlast the unlock.
  const bool was_locked = surface.Unlock() == kDD_OK;
  draw();
  if (was_locked) surface.Lock(surface.lock_area, !surface.lock_writes);
}

// Turns the integer depth into 0 to 1. For D16 a larger value is capped, so 0x12345 gives 1; for
// the other formats the bits above the low 24 are dropped, so 0xFF000000 gives 0.
uint32_t FillDepth(const Surface& zbuffer, uint32_t value) {
  constexpr uint32_t kMax16 = 0xFFFF, kMax24 = 0xFFFFFF;
  if (!zbuffer.depth) return kDDERR_INVALIDPARAMS;
  const float z = zbuffer.fmt == gfx::Format::D16
                      ? static_cast<float>(std::min(value, kMax16)) / kMax16
                      : static_cast<float>(value & kMax24) / kMax24;
  // A depth buffer can only be bound with a picture of its size.
  const Surface* owner = St().render_target;
  // The render target's picture is lent only if this depth buffer is attached to it; otherwise 0
  // is passed in its place.
  const BorrowedTarget target(owner && owner->zbuffer == &zbuffer ? owner->tex : 0, zbuffer.depth);
  target.Clear(nullptr, gfx::kClearDepth, 0, z);
  return kDD_OK;
}

// The raw value is stored as a pixel and decoded again, so a fill colour is read by the same
// format rules as a pixel in memory.
uint32_t ToArgb(uint32_t raw, gfx::Format fmt) {
  uint8_t pixel[sizeof raw] = {};
  gfx::PutRawPixel(pixel, fmt, raw);
  return gfx::DecodePixel(pixel, fmt);
}

uint32_t FillColor(Surface& surface, const Rect& rect, uint32_t raw) {
  if (surface.kind == Kind::ZBuffer || gfx::IsCompressed(surface.fmt)) return kDDERR_UNSUPPORTED;
  const Rect area = Intersection(rect, surface.bounds());
  // A fill wholly outside the surface succeeds without drawing.
  if (area.empty()) return kDD_OK;
  const uint32_t argb = ToArgb(raw, surface.fmt);
  // The back buffer and render textures are filled by the device with the converted colour. The
  // other surfaces are filled in guest memory with the raw value, which needs no conversion there,
  // and then pushed.
  if (surface.kind == Kind::BackBuffer) {
    DrawOnDevice(surface, [&] { BorrowedTarget().Clear(&area, gfx::kClearColor, argb, 1); });
  } else if (surface.IsRenderTexture()) {
    DrawOnDevice(surface, [&] {
      Gfx().FillTexture(surface.tex, area, argb);
      surface.drawn_into = true;
    });
  } else {
    surface.Settle(area);
    FillMem(surface.pixels(), area, raw);
    surface.Push(area);
  }
  return kDD_OK;
}

// Blocks can be neither cut nor converted, only copied as a whole.
uint32_t CopyCompressed(Surface& to, const Rect& to_rect, const Surface& from,
                        const Rect& from_rect) {
  const auto whole = [](const Surface& surface, const Rect& r) {
    return r.left == 0 && r.top == 0 && r.right == surface.width;
  };
  if (to.fmt != from.fmt || !whole(to, to_rect) || !whole(from, from_rect)) {
    return kDDERR_UNSUPPORTED;
  }
  // The two sizes may differ, so the smaller one bounds the copy. memmove also allows a surface to
  // be copied onto itself.
  std::memmove(GPtr(to.mem), GPtr(from.mem), std::min(to.mem_size(), from.mem_size()));
  to.Push(to.bounds());
  return kDD_OK;
}

// The device clips to its target and keeps the scale, but trusts the source rectangle.
gfx::Stretch ForDevice(const ClippedBlit& blit, const Surface& source) {
  // Clipping works in whole pixels and can bend the scale. A source of 0..3 stretched over -1..9
  // and cut at 0 would have to start at 0.3. So a scaling blit goes to the device uncut, provided
  // that its source lies within the surface and its target within kReach. All others go clipped.
  constexpr Rect kReach{-kMaxDeviceSide, -kMaxDeviceSide, kMaxDeviceSide, kMaxDeviceSide};
  const gfx::Stretch& whole = blit.stretch;
  const bool as_it_is = whole.scales() && Intersection(whole.from, source.bounds()) == whole.from &&
                        Intersection(whole.to, kReach) == whole.to;
  return as_it_is ? whole : gfx::Stretch{blit.from, blit.to};
}

uint32_t BltImpl(Surface& to, const Rect& to_rect, Surface& from, const Rect& from_rect, Key key) {
  // This pair means showing the finished frame, so rectangles and key play no part. It must come
  // before the general path, which would copy pixels.
  if (to.kind == Kind::Primary && from.kind == Kind::BackBuffer) {
    PresentPrimary();
    return kDD_OK;
  }
  if (to.kind == Kind::ZBuffer || from.kind == Kind::ZBuffer) return kDDERR_UNSUPPORTED;
  if (gfx::IsCompressed(to.fmt) || gfx::IsCompressed(from.fmt)) {
    return CopyCompressed(to, to_rect, from, from_rect);
  }
  // Both rectangles are cut together, which keeps the source part matched to what is left of the
  // target. Nothing left counts as success.
  const ClippedBlit blit = ClipBlit({from_rect, to_rect}, from.bounds(), to.bounds());
  if (blit.to.empty()) return kDD_OK;

  if (to.kind == Kind::BackBuffer) {
    const gfx::Stretch rects = ForDevice(blit, from);
    DrawOnDevice(to, [&] {
      // The source's guest memory must be up to date before the device reads it. The area is that
      // of the chosen stretch, which may be larger than the clipped one.
      from.Pull(rects.from);
      const BorrowedTarget back_buffer;
      Gfx().Blit(GPtr(from.mem), from.pitch, from.fmt, rects.from, rects.to, key.has_value(),
                 key.value_or(0));
    });
    return kDD_OK;
  }
  from.Pull(blit.from);
  if (key) {
    to.Pull(blit.to);  // the old picture shows through
  } else {
    // Without a key every pixel of the area is overwritten, so its old content need not be
    // fetched.
    to.Settle(blit.to);
  }
  BlitMem(to.pixels(), from.pixels(), blit, key);
  to.Push(blit.to);
  return kDD_OK;
}

Rect RectOrWhole(uint32_t rect, const Surface& surface) {
  // A null rectangle stands for the whole surface.
  return rect ? Rd<Rect>(rect) : surface.bounds();
}

uint64_t hle_DDS7_Blt(Ctx& c) {
  Surface& surface = Self(Arg32(c, 0));
  const Rect rect = RectOrWhole(Arg32(c, 1), surface);
  Surface* source = com::As<Surface>(Arg32(c, 2));
  const uint32_t source_rect = Arg32(c, 3);
  const uint32_t flags = Arg32(c, 4);
  const uint32_t effects = Arg32(c, 5);
  // Without effects all values are zero, so a fill then uses 0.
  const guest::DDBLTFX fx = effects ? Rd<guest::DDBLTFX>(effects) : guest::DDBLTFX{};

  // Fills come before the test for a source, since they need none.
  if (flags & kDDBLT_DEPTHFILL) return FillDepth(surface, fx.dwFillColor);
  if (flags & kDDBLT_COLORFILL) return FillColor(surface, rect, fx.dwFillColor);
  if (!source) return kDDERR_INVALIDPARAMS;
  // A source without a key of its own is copied in full even when the flag asks for one. An
  // override in the effects replaces the surface's key.
  Key key = flags & kDDBLT_KEYSRC ? source->SourceKey() : std::nullopt;
  if (effects && (flags & kDDBLT_KEYSRCOVERRIDE)) key = fx.ddckSrcColorkey.dwColorSpaceLowValue;
  return BltImpl(surface, rect, *source, RectOrWhole(source_rect, *source), key);
}
const Export r_Blt("IDirectDrawSurface7::Blt", 6, hle_DDS7_Blt);

uint64_t hle_DDS7_BltFast(Ctx& c) {
  Surface& surface = Self(Arg32(c, 0));
  const auto x = static_cast<int32_t>(Arg32(c, 1));
  const auto y = static_cast<int32_t>(Arg32(c, 2));
  Surface* source = com::As<Surface>(Arg32(c, 3));
  if (!source) return kDDERR_INVALIDPARAMS;
  const Rect from = RectOrWhole(Arg32(c, 4), *source);
  const uint32_t flags = Arg32(c, 5);

  // The sums are made in 64 bits because the game chooses x and y freely. With x at 2147483600 and
  // a width of 100, right would be 2147483700, beyond int32_t, and the call is refused.
  const int64_t right = int64_t{x} + from.right - from.left;
  const int64_t bottom = int64_t{y} + from.bottom - from.top;
  if (!std::in_range<int32_t>(right) || !std::in_range<int32_t>(bottom))
    return kDDERR_INVALIDPARAMS;
  // The target gets the source's size, so BltFast does not scale. Clipping is left to BltImpl.
  const Rect to{x, y, static_cast<int32_t>(right), static_cast<int32_t>(bottom)};
  return BltImpl(surface, to, *source, from,
                 flags & kDDBLTFAST_SRCCOLORKEY ? source->SourceKey() : std::nullopt);
}
const Export r_BltFast("IDirectDrawSurface7::BltFast", 6, hle_DDS7_BltFast);

// Takes the same way as a Blt from the back buffer to the primary surface; the other arguments are
// not read.
uint64_t hle_DDS7_Flip(Ctx& c) {
  Self(Arg32(c, 0));  // any surface will do
  PresentPrimary();
  return kDD_OK;
}
const Export r_Flip("IDirectDrawSurface7::Flip", 3, hle_DDS7_Flip);

}  // namespace
}  // namespace recomp::ddraw
