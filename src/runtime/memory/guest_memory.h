// The guest's address space on the host: one reservation in which guest address A lies at
// base + A, and one byte a page that says whether it is committed and what the guest may do there.
// A committed page is always readable and writable for the host; the guest's protections are only
// remembered. An uncommitted page is closed, so that touching it faults.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/memory/guest.h"

namespace recomp {

inline constexpr uint64_t kGuestPage = 4096;

constexpr uint64_t RoundDown(uint64_t value, uint64_t unit) {
  return value / unit * unit;
}
constexpr uint64_t RoundUp(uint64_t value, uint64_t unit) {
  return RoundDown(value + unit - 1, unit);
}

enum class Prot : uint8_t { None = 0, R = 1, W = 2, X = 4, RW = 3, RX = 5, RWX = 7 };

class GuestMemory {
 public:
  GuestMemory() = default;
  ~GuestMemory();
  GuestMemory(const GuestMemory&) = delete;
  GuestMemory& operator=(const GuestMemory&) = delete;

  // Reserves 2^bits bytes, and behind them a closed guard area that catches accesses which begin
  // just below the end. False, with a line in the log, when the host has no room.
  bool Reserve(unsigned bits);

  bool Commit(gaddr va, uint64_t size, Prot prot);
  // False, with nothing changed, when a page of the range is not committed.
  bool Protect(gaddr va, uint64_t size, Prot prot);
  // With `zero`, decommitted pages that share a host page with committed ones are cleared too.
  void Decommit(gaddr va, uint64_t size, bool zero);

  bool IsCommitted(gaddr va) const;
  Prot QueryProt(gaddr va) const;

  uint8_t* base() const { return base_; }
  uint64_t size() const { return size_; }
  uint64_t host_page() const { return host_page_; }

 private:
  bool Contains(gaddr va, uint64_t size) const;
  std::span<uint8_t> Pages(gaddr va, uint64_t size);
  void HostRange(gaddr va, uint64_t size, uint64_t& start, uint64_t& end) const;
  bool HostPageInUse(uint64_t offset) const;

  uint8_t* base_ = nullptr;
  uint64_t size_ = 0;
  uint64_t reserved_ = 0;  // with the guard area
  uint64_t host_page_ = 0;
  std::vector<uint8_t> pages_;  // bit 7: committed; bits 0 to 2: a Prot; 0 when not committed
};

}  // namespace recomp
