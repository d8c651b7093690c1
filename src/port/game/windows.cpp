/*
 * Looks at guest objects through checked reads: WordAt gives 0 for memory that is not there, and
 * ClassOf and TopWindow turn that 0 into "?" or no window.
 */
#include "port/game/windows.h"

#include "runtime/process/process.h"

namespace recomp::gen {
namespace {

// What an address holds, 0 where nothing is there.
uint32_t WordAt(gaddr address) {
  return Readable(address, 4) ? Rd32(address) : 0;
}

}  // namespace

bool Readable(gaddr address, uint32_t size) {
  if (address < kLayout32.allocator_lo) return false;
  // Starting from the rounded-down page also covers a range that straddles a page boundary.
  for (gaddr page = RoundDown(address, kGuestPage); page < address + size; page += kGuestPage) {
    if (!g_proc->mem.IsCommitted(page)) return false;
  }
  return true;
}

std::string_view ClassOf(uint32_t object) {
  constexpr std::string_view kUnknown = "?";
  const uint32_t vtable = WordAt(object);
  if (!InImage(vtable)) return kUnknown;
  const uint32_t locator = WordAt(vtable - 4);
  if (!InImage(locator)) return kUnknown;
  const gaddr name = gaddr{WordAt(locator + kLocatorDescriptor)} + kDescriptorName;
  for (gaddr end = name;; ++end) {
    // Memory is committed by whole pages, so one check at the name's start and one at each new
    // page cover every byte between.
    if ((end == name || end % kGuestPage == 0) && !Readable(end, 1)) return kUnknown;
    if (Rd8(end) == 0) return {reinterpret_cast<const char*>(GPtr(name)), end - name};
  }
}

uint32_t TopWindow() {
  const uint32_t top = WordAt(kTopWindow);
  return Readable(top, kVisible + 1) ? top : 0;
}

}  // namespace recomp::gen
