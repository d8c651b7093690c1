// Thread-local storage: the values lie in the thread blocks, where guest code finds them too.
#include <bit>
#include <mutex>

#include "hle/kernel32/sync.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {
namespace {

constexpr uint32_t kTlsSlots = 64;
constexpr uint32_t kOutOfIndexes = 0xFFFFFFFF;

std::mutex g_tls_mu;
// Read and written under g_tls_mu.
uint64_t g_tls_used = 0;  // bit i for slot i

// Slot 3 lies 24 bytes into the array for a 64-bit guest and 12 bytes for a 32-bit one. The index
// must have been checked against kTlsSlots.
gaddr SlotAddress(const Thread& thread, uint32_t index) {
  return g_proc->x64 ? thread.teb + kTeb64.tls_slots + 8 * index
                     : thread.teb + kTeb32.tls_slots + 4 * index;
}

void WriteSlot(const Thread& thread, uint32_t index, uint64_t value) {
  WritePointer(SlotAddress(thread, index), value);
}

uint64_t hle_TlsAlloc(Ctx&) {
  const GuestSyncPoint sync;
  const std::lock_guard lock(g_tls_mu);
  // Counts the used slots from bit 0 up to the first free one: 0b1011 gives 2. A full mask gives
  // 64, which equals kTlsSlots.
  const auto index = static_cast<uint32_t>(std::countr_one(g_tls_used));
  if (index == kTlsSlots) return kOutOfIndexes;
  g_tls_used |= uint64_t{1} << index;
  // The previous owner's values would look like the new one's.
  ForEachThread([index](const Thread& thread) { WriteSlot(thread, index, 0); });
  return index;
}
const Registrar r_TlsAlloc("kernel32.dll", "TlsAlloc", 0, hle_TlsAlloc, kAlso64);

uint64_t hle_TlsFree(Ctx& c) {
  const GuestSyncPoint sync;
  const uint32_t index = Arg32(c, 0);
  const std::lock_guard lock(g_tls_mu);
  // The check also keeps the shift below the mask's 64 bits. The threads' values stay in place
  // until TlsAlloc hands the slot out again and clears them.
  if (index < kTlsSlots) g_tls_used &= ~(uint64_t{1} << index);
  return 1;
}
const Registrar r_TlsFree("kernel32.dll", "TlsFree", 1, hle_TlsFree, kAlso64);

uint64_t hle_TlsGetValue(Ctx& c) {
  const uint32_t index = Arg32(c, 0);
  if (index >= kTlsSlots) return 0;
  // A stored 0 looks just like the 0 of a failure, so the last error has to tell the caller that
  // this one is a value.
  SetLastError(kErrorSuccess);
  const gaddr slot = SlotAddress(*CurrentThread(), index);
  return g_proc->x64 ? Rd64(slot) : Rd32(slot);
}
const Registrar r_TlsGetValue("kernel32.dll", "TlsGetValue", 1, hle_TlsGetValue, kAlso64);

uint64_t hle_TlsSetValue(Ctx& c) {
  const uint32_t index = Arg32(c, 0);
  const uint64_t value = Arg(c, 1);
  // An index past the end would write to whatever follows the slots in the thread block.
  if (index >= kTlsSlots) return 0;
  WriteSlot(*CurrentThread(), index, value);
  return 1;
}
const Registrar r_TlsSetValue("kernel32.dll", "TlsSetValue", 2, hle_TlsSetValue, kAlso64);

}  // namespace
}  // namespace recomp::hle
