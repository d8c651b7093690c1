/*
 * Reserves, commits and clears whole pages directly through the process's address space, without a
 * heap, and gives them back by the address that was returned.
 */
#include "runtime/memory/guest_block.h"

#include <cstring>

#include "runtime/memory/guest.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {

uint32_t GuestBlock(uint32_t size) {
  const gaddr block = g_proc->vm.Reserve(0, size, false);
  if (!block || !g_proc->vm.Commit(block, size, Prot::RW)) {
    FatalF("qv: out of guest memory (%u bytes)", size);
  }
  std::memset(GPtr(block), 0, size);
  return static_cast<uint32_t>(block);
}

void FreeGuestBlock(uint32_t block) {
  g_proc->vm.Release(block, true);
}

}  // namespace recomp
