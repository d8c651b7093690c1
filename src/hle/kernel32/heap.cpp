// The guest's calls on its heaps, and global memory.
#include "hle/answer.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/guest_alloc.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

// Only these three bits of the guest's flags have any effect below; the rest are ignored without a
// message.
constexpr uint32_t kHeapZeroMemory = 0x8;
constexpr uint32_t kHeapReAllocInPlaceOnly = 0x10;
constexpr uint32_t kGmemZeroInit = 0x40;

uint64_t hle_GetProcessHeap(Ctx&) {
  return g_proc->process_heap;
}
const Registrar r_GetProcessHeap("kernel32.dll", "GetProcessHeap", 0, hle_GetProcessHeap, kAlso64);

// The first argument, the options, is not read. If no heap can be made, the guest gets 0 as its
// handle.
uint64_t hle_HeapCreate(Ctx& c) {
  const uint32_t initial_size = Arg32(c, 1);
  const uint32_t maximum_size = Arg32(c, 2);
  const auto heap = NewHeap(initial_size, maximum_size);
  return heap ? heap->handle() : 0;
}
const Registrar r_HeapCreate("kernel32.dll", "HeapCreate", 3, hle_HeapCreate);

uint64_t hle_HeapDestroy(Ctx& c) {
  const gaddr heap = Arg(c, 0);
  // Everything that host code gave to the guest lies on the process heap.
  if (heap == g_proc->process_heap) return 0;
  return DestroyHeap(heap);
}
const Registrar r_HeapDestroy("kernel32.dll", "HeapDestroy", 1, hle_HeapDestroy);

uint64_t hle_HeapAlloc(Ctx& c) {
  const gaddr handle = Arg(c, 0);
  const uint32_t flags = Arg32(c, 1);
  const uint64_t size = Arg(c, 2);
  const auto heap = FindHeap(handle);
  // An unknown handle ends here, because the next line uses the heap without another test.
  if (!heap) FatalF("HeapAlloc on unknown heap %08llX", Printable(handle));
  const gaddr block = heap->Alloc(size, flags & kHeapZeroMemory);
  // A request for 0 bytes that yields no block is not reported; only a real shortage is.
  if (block == 0 && size != 0) {
    WarnF("HeapAlloc: cannot allocate %llu bytes (from %08llX)\n", Printable(size),
          Printable(ReturnAddress(c)));
  }
  return block;
}
const Registrar r_HeapAlloc("kernel32.dll", "HeapAlloc", 3, hle_HeapAlloc, kAlso64);

uint64_t hle_HeapFree(Ctx& c) {
  const gaddr handle = Arg(c, 0);
  const gaddr block = Arg(c, 2);
  // Freeing null succeeds before the heap is looked up, so even an unknown heap handle gives 1
  // here.
  if (block == 0) return 1;
  const auto heap = FindHeap(handle);
  // An unknown heap and a block that the heap does not know end alike: a warning and 0.
  if (heap && heap->Free(block)) return 1;
  WarnF("HeapFree(%08llX, %08llX): not a live block\n", Printable(handle), Printable(block));
  return 0;
}
const Registrar r_HeapFree("kernel32.dll", "HeapFree", 3, hle_HeapFree, kAlso64);

uint64_t hle_HeapReAlloc(Ctx& c) {
  const gaddr handle = Arg(c, 0);
  const uint32_t flags = Arg32(c, 1);
  const gaddr block = Arg(c, 2);
  const uint64_t size = Arg(c, 3);
  const auto heap = FindHeap(handle);
  // Unlike HeapAlloc, an unknown heap is an ordinary failure here and gives 0.
  if (!heap) return 0;
  return heap->ReAlloc(block, size, flags & kHeapZeroMemory, flags & kHeapReAllocInPlaceOnly);
}
const Registrar r_HeapReAlloc("kernel32.dll", "HeapReAlloc", 4, hle_HeapReAlloc);

uint64_t hle_HeapSize(Ctx& c) {
  const gaddr handle = Arg(c, 0);
  const gaddr block = Arg(c, 2);
  const auto heap = FindHeap(handle);
  // The failure value is 32 bits wide, so the guest sees 0xFFFFFFFF and not a 64-bit value with
  // all bits set.
  return heap ? heap->Size(block) : uint32_t{0xFFFFFFFF};
}
const Registrar r_HeapSize("kernel32.dll", "HeapSize", 3, hle_HeapSize);

// Global and local memory is always fixed: its handle is the block's address.
uint64_t hle_GlobalAlloc(Ctx& c) {
  const uint32_t flags = Arg32(c, 0);
  const uint32_t size = Arg32(c, 1);
  // Flags of 0x42 ask for movable, zeroed memory: the 0x40 bit is honoured, and the block is fixed
  // all the same.
  return HeapAllocProcess(size, flags & kGmemZeroInit);
}
const Registrar r_GlobalAlloc("kernel32.dll", "GlobalAlloc", 2, hle_GlobalAlloc);

uint64_t hle_GlobalLock(Ctx& c) {
  // The handle already is the address, so there is nothing to look up and no lock count to keep.
  return Arg(c, 0);
}
const Registrar r_GlobalLock("kernel32.dll", "GlobalLock", 1, hle_GlobalLock);

const Registrar r_GlobalUnlock("kernel32.dll", "GlobalUnlock", 1, Answer<1>);

uint64_t hle_GlobalSize(Ctx& c) {
  const uint64_t size = HeapSizeProcess(Arg(c, 0));
  // The heap's mark for an unknown block becomes 0, which is how GlobalSize reports failure.
  return size == GuestHeap::kNoBlock ? 0 : size;
}
const Registrar r_GlobalSize("kernel32.dll", "GlobalSize", 1, hle_GlobalSize);

uint64_t hle_GlobalFree(Ctx& c) {
  HeapFreeProcess(Arg(c, 0));
  // For GlobalFree and LocalFree 0 means success, the reverse of HeapFree.
  return 0;
}
const Registrar r_GlobalFree("kernel32.dll", "GlobalFree", 1, hle_GlobalFree);
const Registrar r_LocalFree("kernel32.dll", "LocalFree", 1, hle_GlobalFree, kAlso64);

}  // namespace
}  // namespace recomp::hle
