// Demand paging of pictures that live in the drawing device while the game draws on them through
// guest memory. A lock closes the picture's pages; the first access to one faults, and the fault
// handler fetches that part of the picture and lets the access run again. When the lock ends, only
// the rows that the game really changed go back.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "runtime/memory/guest_memory.h"

namespace recomp::lazy {

// To be called before host code hands guest memory to the system or reads or writes it in a place
// where it must not fault: system calls answer a closed page with an error instead of a fault.
void Touch(gaddr va, uint32_t size);

// For the fault handler: true when the address lies in a paged range and can be accessed now.
bool HandleFault(gaddr va);

// A range of committed guest memory, made of whole host pages, whose pages may be closed.
class Region {
 public:
  Region(GuestMemory& memory, gaddr va, uint32_t size);
  virtual ~Region() = default;
  Region(const Region&) = delete;
  Region& operator=(const Region&) = delete;

  // Makes [lo, hi), whole host pages of the region, valid and accessible. Called with the paging
  // lock held.
  virtual void Fill(gaddr lo, gaddr hi) = 0;

  gaddr va() const { return va_; }
  uint32_t size() const { return size_; }
  uint32_t page_size() const { return page_size_; }

 protected:
  uint8_t* bytes() const { return memory_.base() + va_; }
  // By offsets from the start of the region.
  void SetAccess(uint32_t lo, uint32_t hi, bool accessible);

 private:
  GuestMemory& memory_;
  const gaddr va_;
  const uint32_t size_;
  const uint32_t page_size_;  // of the host
};

// Touch and HandleFault look at registered regions only.
void Register(Region& region);
void Unregister(Region& region);

// The callables run with the paging lock held. They must not touch guest memory that may be closed:
// a fault inside them is not served.
class LazyImage final : public Region {
 public:
  struct Rect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;
  };
  // Writes that part of the current picture to `destination`, row by row at `pitch`.
  using ReadFn = std::function<void(const Rect&, uint8_t* destination, uint32_t pitch)>;
  // Takes that part of the picture from guest memory, where it is complete and accessible.
  using UploadFn = std::function<void(const Rect&)>;

  // The memory is committed up to the end of the host page in which the picture ends.
  LazyImage(GuestMemory& memory, gaddr va, uint32_t pitch, int32_t width, int32_t height,
            uint32_t bytes_per_pixel, ReadFn read);
  ~LazyImage() override;

  // A lock of the rectangle. What the game writes during a read-only one stays in guest memory.
  void Begin(const Rect& rect, bool read_only);
  // Calls `upload` once with the band of changed rows, or not at all.
  void End(const UploadFn& upload);

  // Lets host code read and write the rectangle in guest memory, during a lock and outside one.
  void Settle(const Rect& rect);

  void Fill(gaddr lo, gaddr hi) override;

 private:
  struct Page {
    bool open = true;
    bool pulled = false;  // fetched during the current lock
  };
  struct PageRange {
    uint32_t first = 0;
    uint32_t last = 0;  // one past the end
  };

  Rect Clamp(const Rect& rect) const;
  PageRange Pages(const Rect& clamped) const;
  PageRange ReadAhead(uint32_t page) const;
  void Pull(PageRange range);
  void Open(PageRange range);
  void CloseAll();
  bool RowChanged(int32_t y) const;

  // Calls visit(page, offset, length) for each part of the locked rectangle's row that lies on one
  // page.
  template <class Visit>
  void VisitRow(int32_t y, Visit visit) const;

  const uint32_t pitch_;
  const int32_t width_;
  const int32_t height_;
  const uint32_t bytes_per_pixel_;
  const ReadFn read_;

  std::vector<Page> pages_;
  uint32_t open_pages_;

  bool active_ = false;
  bool read_only_ = false;
  Rect rect_;
  PageRange rect_pages_;
  uint32_t faults_ = 0;            // in the current lock
  std::vector<uint8_t> snapshot_;  // what the device gave, at the offsets of the region
  std::vector<uint8_t> staging_;
};

}  // namespace recomp::lazy
