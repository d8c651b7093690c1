/*
 * Keeps the memory that the game sees of a surface in step with its picture on the GPU. Where
 * OnGpu holds, a lazy image fetches pixels into that memory and reports what the game changed;
 * other surfaces have heap memory, and textures are uploaded from it whole. Lock and Unlock
 * enclose the game's access, and Push sends the result on. Settle and Pull bring the memory up to
 * date for use outside a lock.
 */
#include "hle/ddraw/surface.h"

#include <limits>

#include "hle/ddraw/frames.h"
#include "hle/ddraw/state.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::ddraw {
namespace {

using gfx::Rect;
using Kind = Surface::Kind;

constexpr uint64_t kPitchAlignment = 4;

lazy::LazyImage::Rect ForPaging(const Rect& r) {
  return {r.left, r.top, r.right, r.bottom};
}

Rect FromPaging(const lazy::LazyImage::Rect& r) {
  return {r.left, r.top, r.right, r.bottom};
}

void ReadGpu(const Surface& surface, const Rect& area, uint8_t* out, uint32_t pitch) {
  // The front picture has a read of its own; anything else must be the render target while it is
  // read.
  if (surface.kind == Kind::Primary) return Gfx().ReadBackFront(area, out, pitch, surface.fmt);
  const BorrowedTarget target(surface.tex);
  Gfx().ReadBack(area, out, pitch, surface.fmt);
}

void ReadIntoMemory(const Surface& surface, const Rect& area) {
  if (area.empty()) return;
  ReadGpu(surface, area, surface.pixels().At(area.left, area.top), surface.pitch);
}

// All of the area but the hole.
void ReadAround(const Surface& surface, const Rect& area, const Rect& hole) {
  // Up to four strips surround the hole: above, left, right and below. For an area of 100x100 and
  // a hole from (20, 30) to (60, 70) they are 100x30, 20x40, 40x40 and 100x30. Clipping the hole
  // keeps them inside the area, and empty ones are dropped by ReadIntoMemory.
  const Rect h = Intersection(area, hole);
  if (h.empty()) return ReadIntoMemory(surface, area);
  ReadIntoMemory(surface, {area.left, area.top, area.right, h.top});
  ReadIntoMemory(surface, {area.left, h.top, h.left, h.bottom});
  ReadIntoMemory(surface, {h.right, h.top, area.right, h.bottom});
  ReadIntoMemory(surface, {area.left, h.bottom, area.right, area.bottom});
}

void UploadLevel(const Surface& texture) {
  Gfx().UpdateTexture(texture.tex, texture.level, texture.bounds(), GPtr(texture.mem),
                      texture.pitch);
}

// Only as a whole, because it is uploaded as a whole.
void PullTexture(Surface& texture) {
  // Direct3D may draw into its current target at any time, so that counts as changed even without
  // the mark.
  const bool is_target = St().render_target == &texture;
  if (!texture.IsRenderTexture() || !(texture.drawn_into || is_target)) return;
  // During a lock the memory may hold writes of the game that are not uploaded yet, and a read
  // would destroy them.
  if (texture.locked || gfx::IsCompressed(texture.fmt)) return;
  ReadIntoMemory(texture, texture.bounds());
  // The memory is current now, but stays so only if the texture is no longer the target.
  texture.drawn_into = is_target;
}

void AllocPaged(Surface& surface) {
  const uint64_t size = RoundUp(surface.mem_size(), g_proc->mem.host_page());
  const gaddr base = g_proc->vm.Reserve(0, size, false);
  if (!base || !g_proc->vm.Commit(base, size, Prot::RW)) {
    FatalF("ddraw: no guest memory for a %dx%d surface", surface.width, surface.height);
  }
  surface.mem = static_cast<uint32_t>(base);
  // The callback keeps a reference to the surface, so the surface must stay where it is for as
  // long as the lazy image lives.
  surface.shadow = std::make_unique<lazy::LazyImage>(
      g_proc->mem, base, surface.pitch, surface.width, surface.height,
      gfx::BitsPerPixel(surface.fmt) / 8,
      [&surface](const lazy::LazyImage::Rect& area, uint8_t* out, uint32_t pitch) {
        ReadGpu(surface, FromPaging(area), out, pitch);
      });
}

// Sends the rows that the game has changed.
void EndPaging(Surface& surface) {
  // Stays empty if nothing is reported, and Push then does nothing.
  Rect changed;
  surface.shadow->End([&](const lazy::LazyImage::Rect& band) { changed = FromPaging(band); });
  surface.Push(changed);  // not in the callback: showing may wait, and must not hold up all paging
}

}  // namespace

Surface::~Surface() {
  State& st = St();
  if (st.primary == this) st.primary = nullptr;
  if (st.backbuffer == this) st.backbuffer = nullptr;
  if (st.render_target == this) {
    // Has to be cleared before BindTarget, which would otherwise bind this surface again. The test
    // of `gfx` keeps a dying surface from creating a device.
    st.render_target = nullptr;
    if (st.gfx) BindTarget();
  }
  if (depth && st.gfx) st.gfx->DestroyDepth(depth);
  if (shadow) {
    // The lazy image works on this memory, so it goes first. Its presence also tells that the
    // memory came from AllocPaged and not from the heap.
    shadow.reset();
    g_proc->vm.Release(mem, true);
  } else if (mem) {
    HeapFreeProcess(mem);
  }
}

bool Surface::AllocMem() {
  constexpr uint64_t kMost = std::numeric_limits<int32_t>::max();
  // Callers may ask each time, for memory once allocated stays.
  if (mem) return true;
  // Checked in 64 bits before the pitch is narrowed to 32; the whole size follows when the pitch
  // is known.
  if (uint64_t{gfx::RowPitch(fmt, 1)} * width > kMost) return false;
  // A row of 202 bytes gets a pitch of 204.
  pitch = static_cast<uint32_t>(RoundUp(gfx::RowPitch(fmt, width), kPitchAlignment));
  if (mem_size() > kMost) return false;
  if (OnGpu()) {
    AllocPaged(*this);
  } else {
    mem = static_cast<uint32_t>(HeapAllocProcess(mem_size(), true));
  }
  return mem != 0;
}

void Surface::Settle(const Rect& area) {
  // Textures ignore the area and are fetched whole.
  if (!OnGpu()) return PullTexture(*this);
  AllocMem();
  shadow->Settle(ForPaging(area));
}

void Surface::Pull(const Rect& area) {
  Settle(area);
  // Settling has fetched what is locked, and kept what the game wrote there and has not sent yet.
  if (OnGpu()) ReadAround(*this, Intersection(area, bounds()), locked ? lock_area : Rect{});
}

void Surface::Push(const Rect& area) {
  if (area.empty()) return;
  if (kind == Kind::Primary) {
    PushFront(*this, area);
  } else if (kind == Kind::BackBuffer) {
    // The blit goes to the current target, which may be a texture of Direct3D's, so the back
    // buffer is borrowed for it.
    const BorrowedTarget back_buffer;
    Gfx().Blit(GPtr(mem), pitch, fmt, area, area, false, 0);
  } else if (kind == Kind::Texture) {
    UploadLevel(*this);
  }
}

uint32_t Surface::Lock(const Rect& area, bool read_only) {
  if (kind == Kind::ZBuffer) {
    WarnF("ddraw: Lock of a Z buffer is not supported\n");
    return kDDERR_UNSUPPORTED;
  }
  // The game would get a pointer outside the memory.
  if (area.left < 0 || area.top < 0 || area.left > width || area.top > height) {
    return kDDERR_INVALIDPARAMS;
  }
  AllocMem();
  // A lock on top of another widens it to one rectangle around both: rows 0 to 10 and 50 to 60
  // become 0 to 60. The old area counts only while `locked`, since Unlock leaves it behind.
  lock_area = Union(locked ? lock_area : Rect{}, Intersection(area, bounds()));
  // One lock for writing makes the whole a writing lock until Unlock.
  lock_writes = (locked && lock_writes) || !read_only;
  if (OnGpu()) {
    // Sends what was written under the earlier lock before paging starts anew for the wider area.
    if (locked) EndPaging(*this);
    shadow->Begin(ForPaging(lock_area), !lock_writes);
  } else {
    // Has to come before `locked` is set, because PullTexture leaves locked textures alone.
    PullTexture(*this);
  }
  locked = true;
  return kDD_OK;
}

uint32_t Surface::Unlock() {
  if (!locked) return kDDERR_NOTLOCKED;
  // One call ends all the locks that were joined.
  locked = false;
  if (OnGpu()) {
    EndPaging(*this);
  } else if (lock_writes) {
    // Nothing tells which part of this memory was written, so all of it is sent; after read-only
    // locks nothing is.
    Push(bounds());
  }
  return kDD_OK;
}

Surface& Self(uint32_t address) {
  Surface* surface = com::As<Surface>(address);
  if (!surface) FatalF("IDirectDrawSurface7 call on unknown object %08X", address);
  return *surface;
}

}  // namespace recomp::ddraw
