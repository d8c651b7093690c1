#include "platform/virtual_memory.h"

#include <sys/mman.h>
#include <unistd.h>

namespace recomp::platform {
namespace {

constexpr int kReserved = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

}  // namespace

size_t PageSize() {
  return static_cast<size_t>(sysconf(_SC_PAGESIZE));
}

void* ReserveMemory(size_t size, void* hint) {
  const int flags = kReserved | (hint ? MAP_FIXED_NOREPLACE : 0);
  void* memory = mmap(hint, size, PROT_NONE, flags, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  if (hint && memory != hint) {
    // Kernels that don't know MAP_FIXED_NOREPLACE take the address as a mere wish.
    munmap(memory, size);
    return nullptr;
  }
  return memory;
}

void ReleaseMemory(void* memory, size_t size) {
  munmap(memory, size);
}

bool OpenMemory(void* memory, size_t size) {
  return mprotect(memory, size, PROT_READ | PROT_WRITE) == 0;
}

bool CloseMemory(void* memory, size_t size) {
  return mprotect(memory, size, PROT_NONE) == 0;
}

bool DropMemory(void* memory, size_t size) {
  if (mmap(memory, size, PROT_NONE, kReserved | MAP_FIXED, -1, 0) != MAP_FAILED) return true;
  // The process has too many mappings already. The contents can go all the same.
  madvise(memory, size, MADV_DONTNEED);
  return false;
}

}  // namespace recomp::platform
