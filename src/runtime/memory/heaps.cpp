/*
 * Keeps the heaps in a map from handle to shared pointer, under one mutex, and sends the
 * process-heap calls to one heap that is also held apart. CreateProcessHeap must succeed before
 * any of those calls and before a ScopedHeapBlock ends, because they use that pointer without a
 * test.
 */
#include "runtime/memory/heaps.h"

#include <map>
#include <mutex>

#include "runtime/memory/guest_alloc.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

constexpr uint32_t kProcessHeapInitialSize = 0x100000;

std::mutex g_heaps_mu;
std::map<gaddr, std::shared_ptr<GuestHeap>> g_heaps;
std::shared_ptr<GuestHeap> g_process_heap;

}  // namespace

std::shared_ptr<GuestHeap> NewHeap(uint32_t initial_size, uint32_t maximum_size) {
  auto heap = std::make_shared<GuestHeap>(g_proc->vm, initial_size, maximum_size);
  if (heap->handle() == 0) return nullptr;
  const std::lock_guard lock(g_heaps_mu);
  // std::move only casts, so handle() still reads a live pointer here.
  return g_heaps[heap->handle()] = std::move(heap);
}

bool DestroyHeap(gaddr handle) {
  const std::lock_guard lock(g_heaps_mu);
  return g_heaps.erase(handle) != 0;
}

std::shared_ptr<GuestHeap> FindHeap(gaddr handle) {
  const std::lock_guard lock(g_heaps_mu);
  const auto heap = g_heaps.find(handle);
  return heap == g_heaps.end() ? nullptr : heap->second;
}

gaddr CreateProcessHeap() {
  // This heap is in the map as well, so FindHeap gives it by its handle; the second pointer keeps
  // it alive even if DestroyHeap erases it there.
  g_process_heap = NewHeap(kProcessHeapInitialSize, 0);
  return g_process_heap ? g_process_heap->handle() : 0;
}

gaddr HeapAllocProcess(uint64_t size, bool zero) {
  return g_process_heap->Alloc(size, zero);
}

gaddr MustAllocProcess(uint64_t size, bool zero) {
  const gaddr block = HeapAllocProcess(size, zero);
  if (block == 0) FatalF("the guest process heap cannot supply %llu bytes", Printable(size));
  return block;
}

bool HeapFreeProcess(gaddr address) {
  return g_process_heap->Free(address);
}

gaddr HeapReAllocProcess(gaddr address, uint64_t size) {
  return g_process_heap->ReAlloc(address, size, false, false);
}

uint64_t HeapSizeProcess(gaddr address) {
  return g_process_heap->Size(address);
}

// The extra byte is room for a terminator: a text of 5 characters takes 6 bytes.
ScopedGuestText::ScopedGuestText(std::string_view text)
    : ScopedHeapBlock(MustAllocProcess(text.size() + 1, false)) {
  PutStr(address(), text);
}

}  // namespace recomp
