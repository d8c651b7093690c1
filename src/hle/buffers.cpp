/*
 * Writes host texts into guest buffers and pages in guest memory that host code is about to read
 * directly. The text functions compare the buffer's size with the text and its terminator before
 * they write, and differ in what they do when it is too small.
 */
#include "hle/buffers.h"

#include <algorithm>

#include "hle/kernel32/seh.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"

namespace recomp::hle {

uint32_t CopyOut(gaddr buffer, uint32_t size, std::string_view text) {
  const auto length = static_cast<uint32_t>(text.size());
  // The terminator needs room as well: for "abc" a size of 3 returns 4 and writes nothing, while 4
  // returns 3.
  if (size <= length) return length + 1;
  PutStr(buffer, text);
  return length;
}

uint32_t PutCounted(gaddr buffer, uint32_t capacity, std::string_view text, bool wide) {
  const auto needed = static_cast<uint32_t>(text.size()) + 1;
  if (capacity == 0) return needed;
  if (capacity < needed) {
    SetLastError(kErrorInsufficientBuffer);
    return 0;
  }
  wide ? PutWStr(buffer, text) : PutStr(buffer, text);
  return needed;
}

uint32_t PutCutText(gaddr buffer, uint32_t size, std::string_view text) {
  if (size == 0) return 0;
  // Size 0 has returned above, or size - 1 would wrap and cut nothing.
  const std::string_view cut = text.substr(0, size - 1);
  PutStr(buffer, cut);
  return static_cast<uint32_t>(cut.size());
}

bool EnsureReadable(Ctx& ctx, gaddr address, uint64_t size) {
  if (size == 0) return true;
  const gaddr last = address + size - 1;
  // The first test catches a range that wraps around the address space.
  if (last < address || last >= g_proc->mem.size()) return false;
  for (gaddr page = RoundDown(address, kGuestPage); page <= last; page += kGuestPage) {
    if (g_proc->mem.IsCommitted(page)) continue;
    if (g_proc->x64) return false;
    // The first page may begin before the range, and the handler should see the address that a
    // read would touch.
    const gaddr touched = std::max(page, address);
    // A handler may accept the fault and still leave the page uncommitted, so the page is tested
    // again.
    if (!RaiseAccessViolation(ctx, false, static_cast<uint32_t>(touched)) ||
        !g_proc->mem.IsCommitted(page)) {
      return false;
    }
  }
  return true;
}

}  // namespace recomp::hle
