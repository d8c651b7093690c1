/*
 * Keeps GDI contexts and DIB sections as numbered entries over pictures in guest memory, and
 * copies between them. A surface's context carries its own pixels, while a memory context finds
 * them through the DIB selected into it. CreateDIBSection makes the picture, SelectObject ties it
 * to a context, and BitBlt looks up both sides with PixelsOf and hands them to Copy. One mutex
 * guards both tables: Enter takes it itself, while PixelsOf relies on its caller to hold it.
 */
#include "hle/gdi32/device_contexts.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <map>
#include <mutex>
#include <utility>

#include "runtime/imports/hle.h"
#include "runtime/memory/guest_block.h"
#include "runtime/memory/guest_memory.h"
#include "runtime/process/log.h"

namespace recomp::gdi32 {
namespace {

using hle::Arg32;
using hle::kPortPriority;
using hle::Registrar;

constexpr uint32_t kSrcCopy = 0x00CC0020;
constexpr uint32_t kNoObject = 0x00E00000;  // a handle, but of nothing

// How a BITMAPINFOHEADER begins.
struct BitmapHeader {
  uint32_t size;
  int32_t width, height;  // with a positive height the bottom row comes first
  uint16_t planes, bit_count;
};

struct Dib {
  uint32_t block = 0;
  Pixels pixels;
};

// Whether `surface` is set decides the kind of context, and `pixels` is used only when it is.
struct Dc {
  uint32_t selected = 0;
  std::shared_ptr<com::Object> surface;  // none for a memory context
  Pixels pixels;                         // the surface's
};

struct Tables {
  std::mutex mu;  // taken after the ddraw.dll lock, never before
  std::map<uint32_t, Dib> dibs;
  std::map<uint32_t, Dc> dcs;
  uint32_t last_handle = 0x00F00010;

  // Takes the mutex, which is not recursive, so the caller must not hold it. Both tables draw on
  // one counter, so a DIB and a context never share a handle.
  template <class Object>
  uint32_t Enter(std::map<uint32_t, Object>& table, Object object) {
    const std::lock_guard lock(mu);
    last_handle += 16;
    table[last_handle] = std::move(object);
    return last_handle;
  }
};

// Never destroyed, like the surfaces that it may hold.
Tables& g = *new Tables;

// The result points into a table and is good only while the caller holds the mutex. It is null for
// an unknown context, and for a memory context whose selected object is not a DIB or has been
// deleted.
const Pixels* PixelsOf(uint32_t handle) {
  const auto dc = g.dcs.find(handle);
  if (dc == g.dcs.end()) return nullptr;
  if (dc->second.surface) return &dc->second.pixels;
  const auto dib = g.dibs.find(dc->second.selected);
  return dib == g.dibs.end() ? nullptr : &dib->second.pixels;
}

uint64_t hle_CreateCompatibleDC(Ctx&) {
  return g.Enter(g.dcs, Dc{});
}
const Registrar r_CreateCompatibleDC("gdi32.dll", "CreateCompatibleDC", 1, hle_CreateCompatibleDC,
                                     false, kPortPriority);

// A surface's context stays: only ReleaseDC can unlock the surface.
uint64_t hle_DeleteDC(Ctx& c) {
  const std::lock_guard lock(g.mu);
  const auto dc = g.dcs.find(Arg32(c, 0));
  if (dc != g.dcs.end() && !dc->second.surface) g.dcs.erase(dc);
  return 1;
}
const Registrar r_DeleteDC("gdi32.dll", "DeleteDC", 1, hle_DeleteDC, false, kPortPriority);

uint64_t hle_SelectObject(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const uint32_t object = Arg32(c, 1);
  const std::lock_guard lock(g.mu);
  const auto dc = g.dcs.find(handle);
  const uint32_t before = dc == g.dcs.end() ? 0 : std::exchange(dc->second.selected, object);
  return before ? before : kNoObject;
}
const Registrar r_SelectObject("gdi32.dll", "SelectObject", 2, hle_SelectObject, false,
                               kPortPriority);

uint64_t hle_DeleteObject(Ctx& c) {
  const std::lock_guard lock(g.mu);
  // A handle that is not a DIB's, such as a font's, extracts nothing and still counts as deleted.
  // Contexts that have the DIB selected keep its number, which PixelsOf then no longer finds.
  if (const auto dib = g.dibs.extract(Arg32(c, 0))) FreeGuestBlock(dib.mapped().block);
  return 1;
}
const Registrar r_DeleteObject("gdi32.dll", "DeleteObject", 1, hle_DeleteObject, false,
                               kPortPriority);

// Without a block when it is of a kind or a size that we cannot make.
Dib MakeDib(const BitmapHeader& header) {
  constexpr int64_t kMostBytes = std::numeric_limits<int32_t>::max();
  const int bpp = header.bit_count;
  // Widened before std::abs, since the lowest 32-bit height has no positive counterpart.
  const int64_t rows = std::abs(int64_t{header.height});
  // Rows are padded to 4 bytes: 5 pixels of 24 bits are 120 bits, which gives 16 bytes.
  const int64_t pitch = (int64_t{header.width} * bpp + 31) / 32 * 4;
  const bool known_depth = bpp == 8 || bpp == 16 || bpp == 24 || bpp == 32;
  // The width and depth tests come first so that `pitch` is not 0 in the division. Dividing, where
  // rows * pitch could overflow, keeps the whole within 31 bits.
  if (header.width <= 0 || rows == 0 || !known_depth || rows > kMostBytes / pitch) return {};

  const uint32_t block = GuestBlock(static_cast<uint32_t>(RoundUp(rows * pitch, kGuestPage)));
  Pixels pixels{block, header.width, static_cast<int>(rows), bpp, pitch};
  if (header.height > 0) {
    // The top row lies last in memory. With 10 rows of 16 bytes it is at block + 144, and row 9 is
    // at the block's start. At still needs the positive pitch here, so the sign changes
    // afterwards.
    pixels.top_row = pixels.At(0, rows - 1);
    pixels.pitch = -pitch;
  }
  return {block, pixels};
}

uint64_t hle_CreateDIBSection(Ctx& c) {
  const auto header = Rd<BitmapHeader>(Arg32(c, 1));
  const uint32_t bits_out = Arg32(c, 3);
  const Dib dib = MakeDib(header);
  // On failure the game's pointer is set to 0 as well.
  if (bits_out) Wr32(bits_out, dib.block);
  if (dib.block) return g.Enter(g.dibs, dib);
  WarnF("qv: CreateDIBSection %dx%d %d bpp unsupported\n", header.width, header.height,
        header.bit_count);
  return 0;
}
const Registrar r_CreateDIBSection("gdi32.dll", "CreateDIBSection", 6, hle_CreateDIBSection, false,
                                   kPortPriority);

// A copy's columns, or its rows.
struct Run {
  int64_t to, from, length;

  Run Clipped(int64_t to_size, int64_t from_size) const {
    // Cuts off what lies before the start of either picture, then what lies past either end. With
    // to -3, from 0 and length 10, sizes 5 and 20 give a cut of 3: to 0, from 3, length min(10, 8,
    // 20) - 3 = 5. A length of 0 or less means that nothing is left.
    const int64_t cut = std::max({int64_t{0}, -to, -from});
    return {to + cut, from + cut, std::min({length, to_size - to, from_size - from}) - cut};
  }
};

void Copy(const Pixels& to, const Pixels& from, Run columns, Run rows) {
  columns = columns.Clipped(to.w, from.w);
  rows = rows.Clipped(to.h, from.h);
  // A negative length would turn into a huge byte count in memmove. Rows need no such test, as
  // their loop then does not run.
  if (columns.length <= 0) return;
  // A picture that moves down within itself must not cover rows that are still to go.
  const bool last_first = rows.to > rows.from;
  for (int64_t i = 0; i < rows.length; ++i) {
    const int64_t row = last_first ? rows.length - 1 - i : i;
    // Within one row, source and destination may overlap when a picture moves sideways, hence
    // memmove. BitBlt has made sure that both depths are equal.
    std::memmove(GPtr(to.At(columns.to, rows.to + row)),
                 GPtr(from.At(columns.from, rows.from + row)), columns.length * (to.bpp / 8));
  }
}

uint64_t hle_BitBlt(Ctx& c) {
  // Positions may be negative, and Clipped depends on the sign: 0xFFFFFFFD must be read as -3.
  const auto number = [&](int32_t i) { return static_cast<int32_t>(Arg32(c, i)); };
  const uint32_t destination = Arg32(c, 0);
  const uint32_t source = Arg32(c, 5);
  const Run columns{.to = number(1), .from = number(6), .length = number(3)};
  const Run rows{.to = number(2), .from = number(7), .length = number(4)};
  const uint32_t operation = Arg32(c, 8);

  // Held until the copy is done, so that DeleteObject cannot free a DIB's block in the middle of
  // it.
  const std::lock_guard lock(g.mu);
  const Pixels* to = PixelsOf(destination);
  const Pixels* from = PixelsOf(source);
  if (operation != kSrcCopy || !to || !from) {
    WarnF("qv: BitBlt rop %08X dst %08X src %08X not handled\n", operation, destination, source);
  } else if (from->bpp != to->bpp) {
    WarnF("qv: BitBlt %d bpp -> %d bpp not handled\n", from->bpp, to->bpp);
  } else {
    Copy(*to, *from, columns, rows);
  }
  return 1;
}
const Registrar r_BitBlt("gdi32.dll", "BitBlt", 9, hle_BitBlt, false, kPortPriority);

}  // namespace

uint32_t OpenSurfaceDc(std::shared_ptr<com::Object> surface, const Pixels& pixels) {
  return g.Enter(g.dcs, Dc{0, std::move(surface), pixels});
}

bool CloseSurfaceDc(uint32_t handle, uint32_t surface) {
  const std::lock_guard lock(g.mu);
  const auto dc = g.dcs.find(handle);
  if (dc == g.dcs.end() || !dc->second.surface || dc->second.surface->guest != surface)
    return false;
  // Saved before the entry is erased, since that gives up the context's hold on the surface.
  MaybeDumpDc(dc->second.pixels);
  g.dcs.erase(dc);
  return true;
}

}  // namespace recomp::gdi32
