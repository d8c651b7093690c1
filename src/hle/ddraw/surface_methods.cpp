// IDirectDrawSurface7, but for its blits.
#include <algorithm>

#include "hle/ddraw/common.h"
#include "hle/ddraw/surface.h"
#include "hle/gdi32/device_contexts.h"
#include "runtime/process/log.h"

namespace recomp::ddraw {
namespace {

// Self ends the program when the address is no surface, so the methods below use the reference
// without a check for null.
Surface& This(Ctx& c) {
  return Self(Arg32(c, 0));
}

uint64_t hle_DDS7_QueryInterface(Ctx& c) {
  const Surface& surface = This(c);
  const uint32_t id = Arg32(c, 1);
  const uint32_t out = Arg32(c, 2);
  // The surface answers for its own interface with its existing guest object. A gamma control is a
  // new object on each query and is told nothing of the surface it was asked from.
  if (com::GuidEq(id, kIID_IDirectDrawSurface7)) return HandOut(surface.guest, out);
  if (com::GuidEq(id, kIID_IDirectDrawGammaControl)) {
    Wr32(out, NewGammaControl());
    return kDD_OK;
  }
  WarnF("IDirectDrawSurface7::QueryInterface({%08X-...}): no interface\n", com::ReadGuid(id).Data1);
  return Refuse(out, com::kE_NOINTERFACE);
}
const Export r_QueryInterface("IDirectDrawSurface7::QueryInterface", 3, hle_DDS7_QueryInterface);
const Export r_AddRef("IDirectDrawSurface7::AddRef", 1, hle_AddRef);
const Export r_Release("IDirectDrawSurface7::Release", 1, hle_Release);

// Descriptions.

uint64_t hle_DDS7_GetSurfaceDesc(Ctx& c) {
  // This copies the kept description, which holds neither the address nor the flags that a lock
  // adds, since Lock puts those into a copy.
  Wr(Arg32(c, 1), This(c).desc);
  return kDD_OK;
}
const Export r_GetSurfaceDesc("IDirectDrawSurface7::GetSurfaceDesc", 2, hle_DDS7_GetSurfaceDesc);

uint64_t hle_DDS7_GetPixelFormat(Ctx& c) {
  Wr(Arg32(c, 1), This(c).desc.ddpfPixelFormat);
  return kDD_OK;
}
const Export r_GetPixelFormat("IDirectDrawSurface7::GetPixelFormat", 2, hle_DDS7_GetPixelFormat);

uint64_t hle_DDS7_GetCaps(Ctx& c) {
  Wr(Arg32(c, 1), This(c).desc.ddsCaps);
  return kDD_OK;
}
const Export r_GetCaps("IDirectDrawSurface7::GetCaps", 2, hle_DDS7_GetCaps);

// Locks.

uint64_t hle_DDS7_Lock(Ctx& c) {
  Surface& surface = This(c);
  const uint32_t rect = Arg32(c, 1);
  const uint32_t description_out = Arg32(c, 2);
  const uint32_t flags = Arg32(c, 3);
  // A null rectangle means the whole surface. Otherwise the guest's RECT is read straight into
  // gfx::Rect, which must therefore keep the order left, top, right, bottom.
  const gfx::Rect area = rect ? Rd<gfx::Rect>(rect) : surface.bounds();
  // The lock has to come before the description is built: `mem` may still be 0 until the pixels
  // are first needed, and lpSurface is computed from it. On an error nothing is written to the
  // game's description.
  if (const uint32_t error = surface.Lock(area, flags & kDDLOCK_READONLY)) return error;

  // A copy, so that the pointer and the two extra flags last no longer than this answer and a
  // later GetSurfaceDesc doesn't report them.
  guest::DDSURFACEDESC2 desc = surface.desc;
  desc.dwFlags |= kDDSD_PITCH | kDDSD_LPSURFACE;
  desc.lPitch = static_cast<int32_t>(surface.pitch);
  // The pointer is to the area's top left corner, not to the surface's, while the pitch stays that
  // of the whole surface. In a compressed format a corner at 6, 5 is rounded down to 4, 4, so the
  // pointer meets the start of the block that holds the pixel.
  desc.lpSurface = surface.mem + surface.OffsetOf(area.left, area.top);
  Wr(description_out, desc);
  return kDD_OK;
}
const Export r_Lock("IDirectDrawSurface7::Lock", 5, hle_DDS7_Lock);

uint64_t hle_DDS7_Unlock(Ctx& c) {
  // The game's second argument, the rectangle, is not read: one Unlock ends the whole lock,
  // however many areas Lock has merged into it.
  return This(c).Unlock();
}
const Export r_Unlock("IDirectDrawSurface7::Unlock", 2, hle_DDS7_Unlock);

// A device context is a lock by another name.
uint64_t hle_QV_DDS7_GetDC(Ctx& c) {
  Surface& surface = This(c);
  const uint32_t dc_out = Arg32(c, 1);
  // GDI may draw anywhere through the context, so the lock covers the whole surface and is for
  // writing. It stays open when this method returns, and ReleaseDC ends it.
  if (const uint32_t error = surface.Lock(surface.bounds(), false)) return error;
  // Filled in after the lock for the same reason as in Lock: the address of the pixels may not
  // exist earlier.
  const gdi32::Pixels pixels{surface.mem, surface.width, surface.height,
                             static_cast<int>(surface.desc.ddpfPixelFormat.dwRGBBitCount),
                             surface.pitch};
  Wr32(dc_out, gdi32::OpenSurfaceDc(com::Lookup(surface.guest), pixels));
  return kDD_OK;
}
const Export r_GetDC("IDirectDrawSurface7::GetDC", 2, hle_QV_DDS7_GetDC, hle::kPortPriority);

uint64_t hle_QV_DDS7_ReleaseDC(Ctx& c) {
  const uint32_t surface = Arg32(c, 0);
  const uint32_t dc = Arg32(c, 1);
  // The context is closed before the unlock, because it refers to the locked pixels. When the pair
  // is refused, the surface stays locked, and Self isn't reached, so it can't end the program over
  // a bad address.
  return gdi32::CloseSurfaceDc(dc, surface) ? Self(surface).Unlock() : kDDERR_INVALIDPARAMS;
}
const Export r_ReleaseDC("IDirectDrawSurface7::ReleaseDC", 2, hle_QV_DDS7_ReleaseDC,
                         hle::kPortPriority);

// Colour keys: only the one that a blit's source has.

uint64_t hle_DDS7_SetColorKey(Ctx& c) {
  Surface& surface = This(c);
  const uint32_t flags = Arg32(c, 1);
  const uint32_t key = Arg32(c, 2);
  // Other kinds of key are logged and dropped, and the game is still told kDD_OK.
  if (!(flags & kDDCKEY_SRCBLT)) {
    WarnF("ddraw: SetColorKey flags %X unsupported\n", flags);
  } else if (key) {
    surface.has_ck_src = true;
    // The key is kept twice: `ck_src` is what SourceKey reads, and the description is what the
    // game reads back. Both must change together, along with has_ck_src and the flag.
    surface.ck_src = surface.desc.ddckCKSrcBlt = Rd<guest::DDCOLORKEY>(key);
    surface.desc.dwFlags |= kDDSD_CKSRCBLT;
  } else {
    // A null key removes the old one. Its value stays behind in both places, so has_ck_src and the
    // flag decide whether it counts.
    surface.has_ck_src = false;
    surface.desc.dwFlags &= ~kDDSD_CKSRCBLT;
  }
  return kDD_OK;
}
const Export r_SetColorKey("IDirectDrawSurface7::SetColorKey", 3, hle_DDS7_SetColorKey);

uint64_t hle_DDS7_GetColorKey(Ctx& c) {
  const Surface& surface = This(c);
  const uint32_t flags = Arg32(c, 1);
  const uint32_t key_out = Arg32(c, 2);
  if (!(flags & kDDCKEY_SRCBLT) || !surface.has_ck_src) return kDDERR_NOCOLORKEY;
  Wr(key_out, surface.ck_src);
  return kDD_OK;
}
const Export r_GetColorKey("IDirectDrawSurface7::GetColorKey", 3, hle_DDS7_GetColorKey);

// Attachments.

uint64_t hle_DDS7_GetAttachedSurface(Ctx& c) {
  const Surface& surface = This(c);
  const uint32_t wanted = Rd<guest::DDSCAPS2>(Arg32(c, 1)).dwCaps;
  const uint32_t out = Arg32(c, 2);
  for (const Held<Surface>& other : surface.attached) {
    // All the wanted bits must be there, though the surface may have more: caps of 6 satisfy a
    // wanted 2, but not a wanted 3, as 6 & 3 is 2. A wanted 0 fits the first attachment. Entries
    // without a surface are passed over, and among several that fit, the one attached earliest is
    // given.
    if (other.address() && (other->desc.ddsCaps.dwCaps & wanted) == wanted) {
      return HandOut(other.address(), out);
    }
  }
  return Refuse(out, kDDERR_NOTFOUND);
}
const Export r_GetAttachedSurface("IDirectDrawSurface7::GetAttachedSurface", 3,
                                  hle_DDS7_GetAttachedSurface);

uint64_t hle_DDS7_AddAttachedSurface(Ctx& c) {
  Surface& surface = This(c);
  Held<Surface> other(Arg32(c, 1));
  if (!other) return kDDERR_INVALIDPARAMS;
  if (other->kind != Surface::Kind::ZBuffer) {
    WarnF("ddraw: AddAttachedSurface of a non-Z surface: unsupported\n");
    return kDDERR_UNSUPPORTED;
  }
  // The entry in `attached` holds the Z buffer, and `zbuffer` is a bare pointer to the same
  // surface. It points at the Surface and not at the entry, so it survives when the vector grows,
  // but it is good only while the entry exists.
  surface.zbuffer = surface.attached.emplace_back(std::move(other)).get();
  return kDD_OK;
}
const Export r_AddAttachedSurface("IDirectDrawSurface7::AddAttachedSurface", 2,
                                  hle_DDS7_AddAttachedSurface);

uint64_t hle_DDS7_DeleteAttachedSurface(Ctx& c) {
  Surface& surface = This(c);
  const uint32_t which = Arg32(c, 2);  // 0 for the first
  // With 0 the first attachment matches, whatever its kind.
  const auto entry = std::ranges::find_if(surface.attached, [&](const Held<Surface>& other) {
    return !which || other.address() == which;
  });
  if (entry == surface.attached.end()) return kDDERR_NOTFOUND;
  // This must precede the erase, which destroys the entry and may end the surface with it;
  // `zbuffer` would then point at nothing.
  if (surface.zbuffer == entry->get()) surface.zbuffer = nullptr;
  surface.attached.erase(entry);
  return kDD_OK;
}
const Export r_DeleteAttachedSurface("IDirectDrawSurface7::DeleteAttachedSurface", 3,
                                     hle_DDS7_DeleteAttachedSurface);

// Values that are only kept.

template <uint32_t Surface::*kField>
uint64_t hle_DDS7_Set(Ctx& c) {
  // The member pointer is a template argument, so each export gets a handler of its own for its
  // field, with no lookup at run time.
  This(c).*kField = Arg32(c, 1);
  return kDD_OK;
}
const Export r_SetPriority("IDirectDrawSurface7::SetPriority", 2, hle_DDS7_Set<&Surface::priority>);
const Export r_SetLOD("IDirectDrawSurface7::SetLOD", 2, hle_DDS7_Set<&Surface::lod>);

template <uint32_t Surface::*kField>
uint64_t hle_DDS7_Get(Ctx& c) {
  Wr32(Arg32(c, 1), This(c).*kField);
  return kDD_OK;
}
const Export r_GetPriority("IDirectDrawSurface7::GetPriority", 2, hle_DDS7_Get<&Surface::priority>);
const Export r_GetLOD("IDirectDrawSurface7::GetLOD", 2, hle_DDS7_Get<&Surface::lod>);

// Surfaces are never lost, never paged out and never busy, and the window does the clipping.
uint64_t hle_DDS7_Succeed(Ctx& c) {
  // Called just for its check: an address that is no surface ends the program here too.
  This(c);
  return kDD_OK;
}
const Export r_IsLost("IDirectDrawSurface7::IsLost", 1, hle_DDS7_Succeed);
const Export r_Restore("IDirectDrawSurface7::Restore", 1, hle_DDS7_Succeed);
const Export r_PageLock("IDirectDrawSurface7::PageLock", 2, hle_DDS7_Succeed);
const Export r_PageUnlock("IDirectDrawSurface7::PageUnlock", 2, hle_DDS7_Succeed);
const Export r_GetBltStatus("IDirectDrawSurface7::GetBltStatus", 2, hle_DDS7_Succeed);
const Export r_GetFlipStatus("IDirectDrawSurface7::GetFlipStatus", 2, hle_DDS7_Succeed);
const Export r_SetClipper("IDirectDrawSurface7::SetClipper", 2, hle_DDS7_Succeed);

uint64_t hle_DDS7_GetUniquenessValue(Ctx& c) {
  This(c);
  return AnswerThroughPointer<1>(c);
}
const Export r_GetUniquenessValue("IDirectDrawSurface7::GetUniquenessValue", 2,
                                  hle_DDS7_GetUniquenessValue);

}  // namespace
}  // namespace recomp::ddraw
