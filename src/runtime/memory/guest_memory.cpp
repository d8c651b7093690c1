/*
 * Backs the guest's address space with one host reservation and keeps a state byte for each 4 KiB
 * guest page. Reserve must succeed first; until then every address is out of range. Commit opens
 * host pages and then marks the guest pages, Protect changes marks only, and Decommit clears marks
 * and then drops the host pages that no mark holds any more. Host pages may be larger than guest
 * pages, so ranges are widened before the platform is called. There is no lock here, so callers
 * must serialise changes.
 */
#include "runtime/memory/guest_memory.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/virtual_memory.h"
#include "runtime/process/log.h"

namespace recomp {
namespace {

// Keeps a committed page with Prot::None apart from an uncommitted one, whose byte is 0.
constexpr uint8_t kCommitted = 0x80;
constexpr uint8_t kProtBits = 0x07;
constexpr uint64_t kMiB = uint64_t{1} << 20;

// Addresses that are free in practice; a fixed place makes crash reports comparable.
constexpr uintptr_t kBaseHint32 = 0x1000000000;
constexpr uintptr_t kBaseHint64 = 0x20000000000;

// Closed space behind a 32-bit arena. Translated code adds any 32-bit address to the base, and the
// widest access that begins at the last byte must still end here.
constexpr uint64_t kGuardArea = 0x10000;

// Bisects between a size that was granted and one that was refused, until they are at most 64 MiB
// apart. With 4096 MiB refused it tries 2048 MiB, then 3072 or 1024. Each trial is released at
// once.
uint64_t LargestReservation(uint64_t refused) {
  uint64_t granted = 0;
  while (refused - granted > 64 * kMiB) {
    const uint64_t size = (granted + refused) / 2;
    if (void* memory = platform::ReserveMemory(size, nullptr)) {
      platform::ReleaseMemory(memory, size);
      granted = size;
    } else {
      refused = size;
    }
  }
  return granted;
}

}  // namespace

GuestMemory::~GuestMemory() {
  if (base_) platform::ReleaseMemory(base_, reserved_);
}

bool GuestMemory::Reserve(unsigned bits) {
  const uint64_t host_page = platform::PageSize();
  if (host_page < kGuestPage || host_page % kGuestPage != 0) {
    std::fprintf(stderr, "GuestMemory: unsupported host page size %zu\n",
                 static_cast<size_t>(host_page));
    return false;
  }

  const uint64_t size = uint64_t{1} << bits;
  const uint64_t reserved = size + (bits > 32 ? size : kGuardArea);
  const uintptr_t hint = bits > 32 ? kBaseHint64 : kBaseHint32;
  void* memory = platform::ReserveMemory(reserved, reinterpret_cast<void*>(hint));
  if (!memory) memory = platform::ReserveMemory(reserved, nullptr);
  if (!memory) {
    std::perror("GuestMemory::Reserve mmap");
    std::fprintf(stderr,
                 "GuestMemory: %llu MiB asked; the host gives about %llu MiB in one piece\n",
                 Printable(size / kMiB), Printable(LargestReservation(reserved) / kMiB));
    return false;
  }

  base_ = static_cast<uint8_t*>(memory);
  size_ = size;
  reserved_ = reserved;
  host_page_ = host_page;
  pages_.assign(size / kGuestPage, 0);
  return true;
}

bool GuestMemory::Contains(gaddr va, uint64_t size) const {
  // Subtracting keeps a huge size from wrapping, as va + size could.
  return va < size_ && size <= size_ - va;
}

std::span<uint8_t> GuestMemory::Pages(gaddr va, uint64_t size) {
  // The size must not be 0. Two bytes at 0x1FFF touch pages 1 and 2.
  const uint64_t first = va / kGuestPage;
  return std::span(pages_).subspan(first, (va + size - 1) / kGuestPage + 1 - first);
}

void GuestMemory::HostRange(gaddr va, uint64_t size, uint64_t& start, uint64_t& end) const {
  start = RoundDown(va, host_page_);
  end = RoundUp(va + size, host_page_);
}

bool GuestMemory::HostPageInUse(uint64_t offset) const {
  const auto first = pages_.begin() + static_cast<ptrdiff_t>(offset / kGuestPage);
  return std::any_of(first, first + static_cast<ptrdiff_t>(host_page_ / kGuestPage),
                     [](uint8_t page) { return page != 0; });
}

bool GuestMemory::Commit(gaddr va, uint64_t size, Prot prot) {
  if (size == 0) return true;
  if (!Contains(va, size)) return false;

  uint64_t start, end;
  HostRange(va, size, start, end);
  // This may open neighbouring guest pages that share a host page; their marks stay as they were.
  if (!platform::OpenMemory(base_ + start, end - start)) {
    std::perror("GuestMemory::Commit mprotect");
    return false;
  }
  std::ranges::fill(Pages(va, size), static_cast<uint8_t>(prot) | kCommitted);
  return true;
}

bool GuestMemory::Protect(gaddr va, uint64_t size, Prot prot) {
  if (size == 0) return true;
  if (!Contains(va, size)) return false;

  const std::span<uint8_t> pages = Pages(va, size);
  if (std::ranges::find(pages, uint8_t{0}) != pages.end()) return false;
  std::ranges::fill(pages, static_cast<uint8_t>(prot) | kCommitted);
  return true;
}

void GuestMemory::Decommit(gaddr va, uint64_t size, bool zero) {
  if (size == 0 || !Contains(va, size)) return;

  std::vector<gaddr> cleared;
  const std::span<uint8_t> pages = Pages(va, size);
  // Only where a host page holds several guest pages can a decommitted one stay open.
  if (zero && host_page_ > kGuestPage) {
    for (size_t i = 0; i < pages.size(); ++i) {
      if (pages[i] != 0) cleared.push_back((va / kGuestPage + i) * kGuestPage);
    }
  }
  // The marks go first, because HostPageInUse reads them to decide what may be dropped.
  std::ranges::fill(pages, uint8_t{0});

  uint64_t start, end;
  HostRange(va, size, start, end);
  while (start < end) {
    uint64_t run = start;
    while (run < end && !HostPageInUse(run)) run += host_page_;
    if (run > start && !platform::DropMemory(base_ + start, run - start)) {
      std::perror("GuestMemory::Decommit mmap");
    }
    // `run` is the end or a host page in use, so the search goes on behind it.
    start = run + host_page_;
  }
  for (const gaddr page : cleared) {
    // A dropped page is closed and would fault, so only pages whose host page is still in use are
    // cleared by hand.
    if (HostPageInUse(RoundDown(page, host_page_))) std::memset(base_ + page, 0, kGuestPage);
  }
}

bool GuestMemory::IsCommitted(gaddr va) const {
  return va < size_ && (pages_[va / kGuestPage] & kCommitted) != 0;
}

Prot GuestMemory::QueryProt(gaddr va) const {
  // None is also the answer for an uncommitted page; IsCommitted tells the two apart.
  return va < size_ ? static_cast<Prot>(pages_[va / kGuestPage] & kProtBits) : Prot::None;
}

}  // namespace recomp
