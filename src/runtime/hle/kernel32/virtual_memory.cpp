// The guest's view of its own address space, and of a machine that never changes.
#include "runtime/guest_alloc.h"
#include "runtime/hle/hle.h"
#include "runtime/hle/win32_errors.h"
#include "runtime/log.h"
#include "runtime/process.h"
#include "runtime/thread.h"

namespace recomp::hle {
namespace {

// The Win32 values. Commit and reserve are request bits of VirtualAlloc and also states that
// VirtualQuery reports; free, private and image are only reported.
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

// Reservations start on these 64 KiB boundaries, and GetSystemInfo tells the guest the same value.
constexpr gaddr kGranule = 0x10000;

// The mask works only while kGuestPage is a power of two.
constexpr gaddr PageOf(gaddr address) {
  return address & ~(kGuestPage - 1);
}

// Write-copy becomes plain read-write, and a value without a case of its own, 0 included, becomes
// RWX. With a guard bit, 0x104 & 0xFF is 4, which gives RW.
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

// Not an exact inverse of ProtFromWin: a page requested as write-copy (8) is reported as
// read-write (4).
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

uint64_t hle_VirtualAlloc(Ctx& c) {
  const gaddr address = Arg(c, 0);
  const uint64_t size = Arg(c, 1);
  const uint32_t type = Arg32(c, 2);
  const Prot protection = ProtFromWin(Arg32(c, 3));
  const bool commit = type & kMemCommit;
  // A commit without an address implies a reservation, since it names no earlier one to commit in.
  const bool reserve = (type & kMemReserve) || (address == 0 && commit);
  if (!commit && !reserve) return Fail(kErrorInvalidParameter);

  gaddr start = address;
  // For address 0x12345000 and size 0x2000 the request grows by 0x5000 to 0x7000 bytes, which
  // counted from 0x12340000 still ends at 0x12347000.
  if (reserve) {
    // A reservation starts at the granule below the address and still reaches its end.
    const gaddr base = g_proc->vm.Reserve(address, size + address % kGranule, type & kMemTopDown);
    if (base == 0) {
      WarnF("VirtualAlloc: cannot reserve %llu bytes at %llX (from %08X)\n",
            static_cast<unsigned long long>(size), static_cast<unsigned long long>(address),
            static_cast<uint32_t>(ReturnAddress(c)));
      return Fail(kErrorNotEnoughMemory);
    }
    // Without an address the block begins wherever Reserve put it; otherwise the commit below
    // starts at the address that was given.
    if (address == 0) start = base;
  }
  if (commit && !g_proc->vm.Commit(start, size, protection)) {
    // A commit into an older reservation leaves that one alone when it fails. A reservation made
    // by this call must be given back, or its range would stay taken although the guest never got
    // a pointer to it. The mask leads from start to the granule, such as from 0x12345000 to
    // 0x12340000.
    if (!reserve) return Fail(kErrorInvalidAddress);
    g_proc->vm.Release(start & ~(kGranule - 1), true);
    return Fail(kErrorNotEnoughMemory);
  }
  return PageOf(start);
}
const Registrar r_VirtualAlloc("kernel32.dll", "VirtualAlloc", 4, hle_VirtualAlloc, kAlso64);

uint64_t hle_VirtualFree(Ctx& c) {
  const gaddr address = Arg(c, 0);
  const uint64_t size = Arg(c, 1);
  const uint32_t type = Arg32(c, 2);
  // Release is tested before decommit and is given no size; the size matters only to a decommit. A
  // type with neither bit returns 0.
  if (type & kMemRelease) return g_proc->vm.Release(address, true);
  if (!(type & kMemDecommit)) return 0;
  if (size != 0) return g_proc->vm.Decommit(address, size);
  // Size 0 names the whole reservation, and only by its base.
  GuestAllocator::Region region;
  // An address inside the reservation but past its base decommits nothing and returns 0.
  return g_proc->vm.Find(address, region) && region.base == address &&
         g_proc->vm.Decommit(region.base, region.size);
}
const Registrar r_VirtualFree("kernel32.dll", "VirtualFree", 3, hle_VirtualFree, kAlso64);

uint64_t hle_VirtualProtect(Ctx& c) {
  const gaddr address = Arg(c, 0);
  const uint64_t size = Arg(c, 1);
  const Prot protection = ProtFromWin(Arg32(c, 2));
  const gaddr old_protection = Arg(c, 3);
  // Must come before Protect, which would overwrite the value asked for. It is the protection at
  // the first address, even when the range mixes several.
  if (old_protection) Wr32(old_protection, ProtToWin(g_proc->mem.QueryProt(address)));
  return g_proc->mem.Protect(address, size, protection);
}
const Registrar r_VirtualProtect("kernel32.dll", "VirtualProtect", 4, hle_VirtualProtect);

// Nothing is pinned; the guest is just told that it worked.
uint64_t hle_VirtualLock(Ctx&) {
  return 1;
}
const Registrar r_VirtualLock("kernel32.dll", "VirtualLock", 2, hle_VirtualLock);

// The defaults describe free memory, so DescribeMemory has only base and size to fill in when no
// region holds the address.
struct MemoryInfo {
  gaddr base = 0;
  gaddr allocation_base = 0;
  uint32_t allocation_protection = 0;
  uint64_t size = 0;
  uint32_t state = kMemFree;
  uint32_t protection = kPageNoAccess;
  uint32_t type = 0;
};

// Describes the run of pages, from the address's own page on, that share commitment and
// protection. The size therefore counts from that page and not from the region's base, and a guest
// can walk its memory by adding size to base.
MemoryInfo DescribeMemory(gaddr address) {
  MemoryInfo info;
  GuestAllocator::Region region;
  if (!g_proc->vm.Find(address, region)) {
    g_proc->vm.FreeGap(address, info.base, info.size);
    return info;
  }
  const GuestMemory& memory = g_proc->mem;
  info.base = PageOf(address);
  info.allocation_base = region.base;
  info.allocation_protection = kPageReadWrite;
  const bool committed = memory.IsCommitted(info.base);
  const Prot protection = memory.QueryProt(info.base);
  const gaddr end = region.base + region.size;
  gaddr page = info.base;
  // The first page counts without a test, and the check against the end comes before the lookups,
  // so no page past the region is examined. Two matching pages before a different one give a size
  // of 2 * kGuestPage.
  do {
    page += kGuestPage;
  } while (page < end && memory.IsCommitted(page) == committed &&
           memory.QueryProt(page) == protection);
  info.size = page - info.base;
  info.state = committed ? kMemCommit : kMemReserve;
  // Pages that are only reserved report 0, unlike free memory, which reports no access.
  info.protection = committed ? ProtToWin(protection) : 0;
  const PeImage* image = ImageAt(region.base);
  // Lying within an image is not enough: the region must begin at that image's base.
  info.type = image && image->image_base == region.base ? kMemImage : kMemPrivate;
  return info;
}

// Writes a MEMORY_BASIC_INFORMATION and gives its size.
uint32_t QueryMemory(gaddr address, gaddr out) {
  const MemoryInfo info = DescribeMemory(address);
  if (g_proc->x64) {
    // The 64-bit layout has gaps at offsets 20 and 44 that no write below covers, so they are
    // cleared here.
    std::memset(GPtr(out), 0, 48);
    Wr64(out, info.base);
    Wr64(out + 8, info.allocation_base);
    Wr32(out + 16, info.allocation_protection);
    Wr64(out + 24, info.size);
    Wr32(out + 32, info.state);
    Wr32(out + 36, info.protection);
    Wr32(out + 40, info.type);
    return 48;
  }
  // Seven 32-bit fields without gaps fill the 28 bytes, so nothing needs clearing first.
  Wr32(out, static_cast<uint32_t>(info.base));
  Wr32(out + 4, static_cast<uint32_t>(info.allocation_base));
  Wr32(out + 8, info.allocation_protection);
  Wr32(out + 12, static_cast<uint32_t>(info.size));
  Wr32(out + 16, info.state);
  Wr32(out + 20, info.protection);
  Wr32(out + 24, info.type);
  return 28;
}

uint64_t hle_VirtualQuery(Ctx& c) {
  const gaddr address = Arg(c, 0);
  const gaddr info = Arg(c, 1);
  const uint64_t length = Arg(c, 2);
  // Tested before anything is written, so a buffer too short for the guest's layout stays
  // untouched.
  if (length < (g_proc->x64 ? 48 : 28)) return Fail(kErrorBadLength);
  const uint32_t written = QueryMemory(address, info);
  if (g_trace) {
    TraceF("  VirtualQuery(%llX) -> %u\n", static_cast<unsigned long long>(address), written);
  }
  return written;
}
const Registrar r_VirtualQuery("kernel32.dll", "VirtualQuery", 3, hle_VirtualQuery, kAlso64);

uint64_t hle_VirtualQueryEx(Ctx& c) {
  // Argument 0, the process handle, is not looked at: the answer is about the guest's own memory
  // whichever handle is given.
  const gaddr address = Arg(c, 1);
  const gaddr info = Arg(c, 2);
  return QueryMemory(address, info);
}
const Registrar r_VirtualQueryEx("kernel32.dll", "VirtualQueryEx", 4, hle_VirtualQueryEx);

// 1 when a page of the range is not committed. Addresses wrap as the guest's own would.
uint64_t hle_IsBadPtr(Ctx& c) {
  const uint32_t pointer = Arg32(c, 0);
  const uint32_t count = Arg32(c, 1);
  if (count == 0) return 0;
  const uint32_t end = pointer + count;
  // Starting at the page's first byte catches a range that crosses a boundary. With pages of
  // 0x1000 bytes, 8 bytes at 0x1FFC check the pages 0x1000 and 0x2000.
  for (gaddr page = PageOf(pointer); page < end; page += kGuestPage) {
    if (!g_proc->mem.IsCommitted(page)) return 1;
  }
  return 0;
}
const Registrar r_IsBadReadPtr("kernel32.dll", "IsBadReadPtr", 2, hle_IsBadPtr);
const Registrar r_IsBadWritePtr("kernel32.dll", "IsBadWritePtr", 2, hle_IsBadPtr);

uint64_t hle_IsBadCodePtr(Ctx& c) {
  // An address passes when some image holds it; committed memory outside the images does not.
  return ImageAt(Arg(c, 0)) == nullptr;
}
const Registrar r_IsBadCodePtr("kernel32.dll", "IsBadCodePtr", 1, hle_IsBadCodePtr);

// The machine that the guest sees: physical memory, page file and address space, each as total and
// available bytes.
constexpr uint64_t kMemoryStatus32[] = {0x40000000, 0x30000000, 0x60000000,
                                        0x50000000, 0x7FFE0000, 0x70000000};
// 16 GiB of memory with 12 available, and a page file of 24 GiB with 20 available.
constexpr uint64_t kMemoryStatus64[] = {0x400000000, 0x300000000, 0x600000000,
                                        0x500000000, 0xEFC000000, 0xEFC000000};
constexpr uint32_t kMemoryLoad32 = 30;
// The percentage in use, in step with the table: (16 - 12) / 16 is 25%.
constexpr uint32_t kMemoryLoad64 = 25;

uint64_t hle_GlobalMemoryStatus(Ctx& c) {
  const gaddr status = Arg(c, 0);
  // The length is filled in here, not checked: 8 bytes of head and six 4-byte fields make 32.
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
  // The guest must set the length beforehand: 8 bytes of head, six 8-byte fields and the last one
  // written below make 64.
  if (Rd32(status) != 64) return Fail(kErrorInvalidParameter);
  Wr32(status + 4, g_proc->x64 ? kMemoryLoad64 : kMemoryLoad32);
  gaddr field = status + 8;
  // Both tables must keep the same number of entries, or the conditional would yield a pointer,
  // which a range loop cannot walk.
  for (const uint64_t bytes : g_proc->x64 ? kMemoryStatus64 : kMemoryStatus32) {
    Wr64(field, bytes);
    field += 8;
  }
  Wr64(field, 0);
  return 1;
}
const Registrar r_GlobalMemoryStatusEx("kernel32.dll", "GlobalMemoryStatusEx", 1,
                                       hle_GlobalMemoryStatusEx, kAlso64);

uint64_t hle_GetSystemInfo(Ctx& c) {
  const gaddr info = Arg(c, 0);
  const uint32_t processors = GuestProcessorCount();
  // One bit for each processor: 4 give 0xF. The shift holds only for fewer than 32.
  const uint32_t processor_mask = (1u << processors) - 1;
  if (g_proc->x64) {
    std::memset(GPtr(info), 0, 48);
    Wr16(info, 9);  // architecture
    Wr32(info + 4, kGuestPage);
    Wr64(info + 8, kLayout64.allocator_lo);
    // The highest usable address is inclusive, hence the 1 taken off the allocator's end.
    Wr64(info + 16, kLayout64.allocator_hi - 1);
    Wr64(info + 24, processor_mask);
    Wr32(info + 32, processors);
    Wr32(info + 36, 8664);  // processor type
    Wr32(info + 40, kGranule);
    // Agrees with the model 0x700F01 that Cpuid64 reports: family 0xF + 7 = 22, model 0, stepping
    // 1. Change them together.
    Wr16(info + 44, 22);  // level and revision
    Wr16(info + 46, 1);
  } else {
    // The architecture field keeps the 0 from this clearing, which stands for x86.
    std::memset(GPtr(info), 0, 36);
    Wr32(info + 4, kGuestPage);
    Wr32(info + 8, static_cast<uint32_t>(kLayout32.allocator_lo));
    Wr32(info + 12, 0x7FFEFFFF);
    Wr32(info + 16, processor_mask);
    Wr32(info + 20, processors);
    Wr32(info + 24, 586);
    Wr32(info + 28, kGranule);
    Wr16(info + 32, 6);
    Wr16(info + 34, 0x0803);
  }
  return 0;
}
const Registrar r_GetSystemInfo("kernel32.dll", "GetSystemInfo", 1, hle_GetSystemInfo, kAlso64);

}  // namespace
}  // namespace recomp::hle
