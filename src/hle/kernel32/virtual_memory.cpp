// The guest's view of its own address space, and of a machine that never changes.
#include "hle/answer.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/guest_alloc.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {
namespace {

// VirtualAlloc and VirtualFree take some of these as requests, and VirtualQuery reports some as
// the state or type of memory. kMemCommit and kMemReserve serve both ways.
constexpr uint32_t kMemCommit = 0x1000;
constexpr uint32_t kMemReserve = 0x2000;
constexpr uint32_t kMemDecommit = 0x4000;
constexpr uint32_t kMemRelease = 0x8000;
constexpr uint32_t kMemFree = 0x10000;
constexpr uint32_t kMemPrivate = 0x20000;
constexpr uint32_t kMemTopDown = 0x100000;
constexpr uint32_t kMemImage = 0x1000000;

constexpr uint32_t kPageNoAccess = 0x01;
constexpr uint32_t kPageReadOnly = 0x02;
constexpr uint32_t kPageReadWrite = 0x04;
constexpr uint32_t kPageWriteCopy = 0x08;
constexpr uint32_t kPageExecute = 0x10;
constexpr uint32_t kPageExecuteRead = 0x20;
constexpr uint32_t kPageExecuteReadWrite = 0x40;

// Reservations begin at multiples of this, while commits and protections work in pages of
// kGuestPage.
constexpr gaddr kGranule = 0x10000;

constexpr gaddr PageOf(gaddr address) {
  return RoundDown(address, kGuestPage);
}

// Maps a guest protection to the nearest Prot. Write-copy becomes plain read-write, so a later
// query reports kPageReadWrite for it. The default takes whatever has no case of its own,
// kPageExecuteReadWrite included.
Prot ProtFromWin(uint32_t protection) {
  switch (protection & 0xFF) {  // guard and cache bits do not count
    case kPageNoAccess:
      return Prot::None;
    case kPageReadOnly:
      return Prot::R;
    case kPageReadWrite:
    case kPageWriteCopy:
      return Prot::RW;
    case kPageExecute:
      return Prot::X;
    case kPageExecuteRead:
      return Prot::RX;
    default:
      return Prot::RWX;
  }
}

// The way back from ProtFromWin, used for the old protection in VirtualProtect and for
// VirtualQuery.
uint32_t ProtToWin(Prot protection) {
  switch (protection) {
    case Prot::None:
      return kPageNoAccess;
    case Prot::R:
      return kPageReadOnly;
    case Prot::RW:
      return kPageReadWrite;
    case Prot::X:
      return kPageExecute;
    case Prot::RX:
      return kPageExecuteRead;
    default:
      return kPageExecuteReadWrite;
  }
}

// Reserves, commits or does both in one call. A commit alone works on a range that an earlier call
// reserved, and a reservation alone leaves its pages uncommitted.
uint64_t hle_VirtualAlloc(Ctx& c) {
  const gaddr address = Arg(c, 0);
  const uint64_t size = Arg(c, 1);
  const uint32_t type = Arg32(c, 2);
  const Prot protection = ProtFromWin(Arg32(c, 3));
  const bool commit = type & kMemCommit;
  // A commit without an address has no earlier reservation to go into, so it makes one itself.
  const bool reserve = (type & kMemReserve) || (address == 0 && commit);
  if (!commit && !reserve) return Fail(kErrorInvalidParameter);

  gaddr start = address;
  // For address 0x12345 and size 0x1000 the remainder is 0x2345, so 0x3345 bytes are reserved.
  // Counted from 0x10000 they end at 0x13345, just where the requested range ends.
  if (reserve) {
    // A reservation starts at the granule below the address and still reaches its end.
    const gaddr base = g_proc->vm.Reserve(address, size + address % kGranule, type & kMemTopDown);
    if (base == 0) {
      WarnF("VirtualAlloc: cannot reserve %llu bytes at %llX (from %08X)\n", Printable(size),
            Printable(address), static_cast<uint32_t>(ReturnAddress(c)));
      return Fail(kErrorNotEnoughMemory);
    }
    // With an address given, `start` stays as it is, so that the commit covers the requested range
    // and not the whole granule before it.
    if (address == 0) start = base;
  }
  // How a failed commit is reported depends on the call: on its own the address is to blame,
  // together with a reservation it is a lack of memory.
  if (commit && !g_proc->vm.Commit(start, size, protection)) {
    if (!reserve) return Fail(kErrorInvalidAddress);
    // Undoes the reservation made above, so that a failed call leaves no address space taken.
    // Release gets the granule's base, since `start` may lie further in.
    g_proc->vm.Release(RoundDown(start, kGranule), true);
    return Fail(kErrorNotEnoughMemory);
  }
  return PageOf(start);
}
const Registrar r_VirtualAlloc("kernel32.dll", "VirtualAlloc", 4, hle_VirtualAlloc, kAlso64);

uint64_t hle_VirtualFree(Ctx& c) {
  const gaddr address = Arg(c, 0);
  const uint64_t size = Arg(c, 1);
  const uint32_t type = Arg32(c, 2);
  // Release is looked at first and wins if both bits are set. It goes by the address alone and
  // ignores the size.
  if (type & kMemRelease) return g_proc->vm.Release(address, true);
  if (!(type & kMemDecommit)) return 0;
  if (size != 0) return g_proc->vm.Decommit(address, size);
  // Size 0 names the whole reservation, and only by its base.
  GuestAllocator::Region region;
  // An address inside the reservation but not at its base gives 0, and nothing is decommitted.
  return g_proc->vm.Find(address, region) && region.base == address &&
         g_proc->vm.Decommit(region.base, region.size);
}
const Registrar r_VirtualFree("kernel32.dll", "VirtualFree", 3, hle_VirtualFree, kAlso64);

uint64_t hle_VirtualProtect(Ctx& c) {
  const gaddr address = Arg(c, 0);
  const uint64_t size = Arg(c, 1);
  const Prot protection = ProtFromWin(Arg32(c, 2));
  const gaddr old_protection = Arg(c, 3);
  // Has to come before Protect, or the guest would get the new protection back as the old one. The
  // answer describes the page of the address, even if the range spans pages with different
  // protections.
  if (old_protection) Wr32(old_protection, ProtToWin(g_proc->mem.QueryProt(address)));
  return g_proc->mem.Protect(address, size, protection);
}
const Registrar r_VirtualProtect("kernel32.dll", "VirtualProtect", 4, hle_VirtualProtect);

const Registrar r_VirtualLock("kernel32.dll", "VirtualLock", 2, Answer<1>);

// MEMORY_BASIC_INFORMATION.
template <class Word>
struct MemoryInformation {
  // Word is the guest's pointer size, which gives the fields the offsets that guest code expects.
  Word base = 0;
  Word allocation_base = 0;
  uint32_t allocation_protection = 0;
  Word size = 0;
  // The defaults describe free memory, so for a gap DescribeMemory has just the base and the size
  // to fill in.
  uint32_t state = kMemFree;
  uint32_t protection = kPageNoAccess;
  uint32_t type = 0;
};
// Seven 4-byte fields make 28. With 8-byte words the size field and the end of the struct are each
// aligned by 4 bytes of padding, which makes 48.
static_assert(sizeof(MemoryInformation<uint32_t>) == 28 &&
              sizeof(MemoryInformation<uint64_t>) == 48);

// The run of equal pages from the one that holds the address.
MemoryInformation<uint64_t> DescribeMemory(gaddr address) {
  MemoryInformation<uint64_t> info;
  GuestAllocator::Region region;
  if (!g_proc->vm.Find(address, region)) {
    // An address in no region is answered with the bounds of the gap around it.
    g_proc->vm.FreeGap(address, info.base, info.size);
    return info;
  }
  const GuestMemory& memory = g_proc->mem;
  info.base = PageOf(address);
  const bool committed = memory.IsCommitted(info.base);
  const Prot protection = memory.QueryProt(info.base);
  const gaddr end = region.base + region.size;
  gaddr page = info.base;
  // The first page belongs to the run without a check, so the size is at least one page. Say a
  // region at 0x10000 has its first three pages committed alike: a query for 0x11234 starts at
  // 0x11000, stops at 0x13000 and reports 0x2000 bytes. The region's end also stops the run, so a
  // neighbouring region is not merged in.
  do {
    page += kGuestPage;
  } while (page < end && memory.IsCommitted(page) == committed &&
           memory.QueryProt(page) == protection);

  const PeImage* image = ImageAt(region.base);
  info.allocation_base = region.base;
  // Given as read-write for each region, whatever protection the allocation was made with.
  info.allocation_protection = kPageReadWrite;
  info.size = page - info.base;
  info.state = committed ? kMemCommit : kMemReserve;
  // Pages that are merely reserved have no protection to report, hence 0 and not kPageNoAccess.
  info.protection = committed ? ProtToWin(protection) : 0;
  // The region counts as an image just when the image starts exactly at its base.
  info.type = image && image->image_base == region.base ? kMemImage : kMemPrivate;
  return info;
}

template <class Word>
uint32_t QueryMemory(gaddr address, gaddr out) {
  // The description is made once in 64 bits and then narrowed to the guest's word, so both layouts
  // share the same walk over the pages.
  const MemoryInformation<uint64_t> info = DescribeMemory(address);
  Wr(out,
     MemoryInformation<Word>{static_cast<Word>(info.base), static_cast<Word>(info.allocation_base),
                             info.allocation_protection, static_cast<Word>(info.size), info.state,
                             info.protection, info.type});
  return sizeof(MemoryInformation<Word>);
}

uint64_t hle_VirtualQuery(Ctx& c) {
  const gaddr address = Arg(c, 0);
  const gaddr info = Arg(c, 1);
  const uint64_t length = Arg(c, 2);
  const auto query = g_proc->x64 ? QueryMemory<uint64_t> : QueryMemory<uint32_t>;
  const size_t size =
      g_proc->x64 ? sizeof(MemoryInformation<uint64_t>) : sizeof(MemoryInformation<uint32_t>);
  // Refused before anything is written, since the buffer could not hold the whole structure for
  // this guest's word size.
  if (length < size) return Fail(kErrorBadLength);
  const uint32_t written = query(address, info);
  if (g_trace) TraceF("  VirtualQuery(%llX) -> %u\n", Printable(address), written);
  return written;
}
const Registrar r_VirtualQuery("kernel32.dll", "VirtualQuery", 3, hle_VirtualQuery, kAlso64);

uint64_t hle_VirtualQueryEx(Ctx& c) {
  // The arguments are shifted by one against VirtualQuery: the first is the process handle, which
  // is not looked at, so the answer describes the guest itself.
  const gaddr address = Arg(c, 1);
  const gaddr info = Arg(c, 2);
  return QueryMemory<uint32_t>(address, info);
}
const Registrar r_VirtualQueryEx("kernel32.dll", "VirtualQueryEx", 4, hle_VirtualQueryEx);

// 1 when a page of the range is not committed. Addresses wrap as the guest's own would.
uint64_t hle_IsBadPtr(Ctx& c) {
  const uint32_t pointer = Arg32(c, 0);
  const uint32_t count = Arg32(c, 1);
  // An empty range touches no memory, so it passes with any pointer, null included.
  if (count == 0) return 0;
  const uint32_t end = pointer + count;
  // Begins at the page that holds the pointer: 2 bytes at 0x1FFF end at 0x2001, so the pages
  // 0x1000 and 0x2000 are both checked.
  for (gaddr page = PageOf(pointer); page < end; page += kGuestPage) {
    if (!g_proc->mem.IsCommitted(page)) return 1;
  }
  return 0;
}
const Registrar r_IsBadReadPtr("kernel32.dll", "IsBadReadPtr", 2, hle_IsBadPtr);
const Registrar r_IsBadWritePtr("kernel32.dll", "IsBadWritePtr", 2, hle_IsBadPtr);

uint64_t hle_IsBadCodePtr(Ctx& c) {
  // Asks whether an image is found for the address. The protection of the page plays no part.
  return ImageAt(Arg(c, 0)) == nullptr;
}
const Registrar r_IsBadCodePtr("kernel32.dll", "IsBadCodePtr", 1, hle_IsBadCodePtr);

// The machine that the guest sees: physical memory, page file and address space, each as total and
// available bytes.
constexpr uint64_t kMemoryStatus32[] = {0x40000000, 0x30000000, 0x60000000,
                                        0x50000000, 0x7FFE0000, 0x70000000};
// None of these fits in 32 bits, so they suit just the 8-byte fields of GlobalMemoryStatusEx.
constexpr uint64_t kMemoryStatus64[] = {0x400000000, 0x300000000, 0x600000000,
                                        0x500000000, 0xEFC000000, 0xEFC000000};
constexpr uint32_t kMemoryLoad32 = 30;
// Percent of physical memory in use, in step with the table: 12 of 16 GiB are available, so 4 of
// 16 are used, which is 25.
constexpr uint32_t kMemoryLoad64 = 25;

uint64_t hle_GlobalMemoryStatus(Ctx& c) {
  const gaddr status = Arg(c, 0);
  // The structure's own length: two 4-byte fields and the six sizes of 4 bytes each make 32.
  Wr32(status, 32);
  Wr32(status + 4, kMemoryLoad32);
  gaddr field = status + 8;
  for (const uint64_t bytes : kMemoryStatus32) {
    Wr32(field, static_cast<uint32_t>(bytes));
    field += 4;
  }
  return 0;
}
const Registrar r_GlobalMemoryStatus("kernel32.dll", "GlobalMemoryStatus", 1,
                                     hle_GlobalMemoryStatus);

uint64_t hle_GlobalMemoryStatusEx(Ctx& c) {
  const gaddr status = Arg(c, 0);
  // The guest must fill in the length before the call. 64 is 8 bytes of head, six sizes of 8 bytes
  // and the 8-byte field that is written last.
  if (Rd32(status) != 64) return Fail(kErrorInvalidParameter);
  Wr32(status + 4, g_proc->x64 ? kMemoryLoad64 : kMemoryLoad32);
  gaddr field = status + 8;
  // A 32-bit guest gets its own smaller figures here too, but in 8-byte fields. Both tables must
  // keep six entries, or the choice between them would not compile and the fields would shift.
  for (const uint64_t bytes : g_proc->x64 ? kMemoryStatus64 : kMemoryStatus32) {
    Wr64(field, bytes);
    field += 8;
  }
  Wr64(field, 0);
  return 1;
}
const Registrar r_GlobalMemoryStatusEx("kernel32.dll", "GlobalMemoryStatusEx", 1,
                                       hle_GlobalMemoryStatusEx, kAlso64);

// SYSTEM_INFO.
template <class Word>
struct SystemInfo {
  uint16_t architecture = 0;
  uint16_t reserved = 0;
  uint32_t page_size = kGuestPage;
  Word lowest_address = 0;
  Word highest_address = 0;
  Word processor_mask = 0;
  uint32_t processors = 0;
  uint32_t processor_type = 0;
  uint32_t allocation_granularity = kGranule;
  uint16_t processor_level = 0;
  uint16_t processor_revision = 0;
};
// Neither layout has padding. Three fields are of pointer size, so the wide one is 3 * 4 = 12
// bytes longer.
static_assert(sizeof(SystemInfo<uint32_t>) == 36 && sizeof(SystemInfo<uint64_t>) == 48);

uint64_t hle_GetSystemInfo(Ctx& c) {
  const gaddr info = Arg(c, 0);
  const uint32_t processors = GuestProcessorCount();
  // One bit for each processor: 4 give 0b1111. The count must stay below 32 for the shift to be
  // valid.
  const uint32_t processor_mask = (1u << processors) - 1;
  // The highest address is inclusive, hence the 1 taken off the allocator's upper bound for a
  // 64-bit guest. The fields not named keep their defaults, such as architecture 0 for a 32-bit
  // guest.
  if (g_proc->x64) {
    Wr(info, SystemInfo<uint64_t>{.architecture = 9,
                                  .lowest_address = kLayout64.allocator_lo,
                                  .highest_address = kLayout64.allocator_hi - 1,
                                  .processor_mask = processor_mask,
                                  .processors = processors,
                                  .processor_type = 8664,
                                  .processor_level = 22,
                                  .processor_revision = 1});
  } else {
    Wr(info, SystemInfo<uint32_t>{.lowest_address = kLayout32.allocator_lo,
                                  .highest_address = 0x7FFEFFFF,
                                  .processor_mask = processor_mask,
                                  .processors = processors,
                                  .processor_type = 586,
                                  .processor_level = 6,
                                  .processor_revision = 0x0803});
  }
  return 0;
}
const Registrar r_GetSystemInfo("kernel32.dll", "GetSystemInfo", 1, hle_GetSystemInfo, kAlso64);

}  // namespace
}  // namespace recomp::hle
