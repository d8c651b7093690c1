/*
 * Pages pictures in on demand by closing their guest memory and serving the faults. Begin closes
 * all pages; an access then reaches Fill through HandleFault or Touch, which pulls pages through
 * the read callable, keeps a snapshot of them and opens them. End compares memory with the
 * snapshot and uploads the band of rows that differ. One mutex guards the list of regions and the
 * paging state of the images, so whatever calls Fill must hold it.
 */
#include "runtime/memory/lazy_mem.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

#include "platform/virtual_memory.h"
#include "runtime/process/log.h"

namespace recomp::lazy {
namespace {

// A lock of at most this much memory is fetched whole at its first fault.
constexpr uint64_t kFetchWhole = 0x100000;

std::vector<Region*> g_regions;
std::atomic<uint32_t> g_count = 0;  // read without the lock, to be quick when there is none
std::mutex g_mu;
thread_local bool t_held = false;

class Guard {
 public:
  Guard() : lock_(g_mu) { t_held = true; }
  ~Guard() { t_held = false; }

 private:
  std::lock_guard<std::mutex> lock_;
};

}  // namespace

void Register(Region& region) {
  const Guard guard;
  g_regions.push_back(&region);
  g_count = static_cast<uint32_t>(g_regions.size());
}

void Unregister(Region& region) {
  const Guard guard;
  std::erase(g_regions, &region);
  g_count = static_cast<uint32_t>(g_regions.size());
}

void Touch(gaddr va, uint32_t size) {
  if (size == 0 || g_count == 0) return;
  const Guard guard;
  for (Region* region : g_regions) {
    const gaddr lo = std::max(va, region->va());
    const gaddr hi = std::min(va + size, region->va() + region->size());
    if (lo < hi) {
      // Access can only be changed for whole pages, so the overlap is widened: with pages of 4096
      // bytes, offsets 5000 to 9000 become 4096 to 12288.
      region->Fill(RoundDown(lo, region->page_size()), RoundUp(hi, region->page_size()));
    }
  }
}

bool HandleFault(gaddr va) {
  // A fault inside a callable of ours would wait for this thread's own lock.
  if (g_count == 0 || t_held) return false;
  const Guard guard;
  for (Region* region : g_regions) {
    // An address below the region wraps round to a huge difference, so one comparison tests both
    // ends.
    if (va - region->va() >= region->size()) continue;
    const gaddr page = RoundDown(va, region->page_size());
    region->Fill(page, page + region->page_size());
    // Also true when another thread opened the page while this one waited for the lock: the access
    // merely runs again.
    return true;
  }
  return false;
}

Region::Region(GuestMemory& memory, gaddr va, uint32_t size)
    : memory_(memory), va_(va), size_(size), page_size_(static_cast<uint32_t>(memory.host_page())) {
  if (va % page_size_ == 0 && size % page_size_ == 0) return;
  std::fprintf(stderr, "lazy::Region %08llX+%X is not host-page aligned\n", Printable(va), size);
  std::abort();
}

void Region::SetAccess(uint32_t lo, uint32_t hi, bool accessible) {
  if (lo == hi) return;
  const auto change = accessible ? platform::OpenMemory : platform::CloseMemory;
  if (change(bytes() + lo, hi - lo)) return;
  std::perror("lazy::Region mprotect");
  std::abort();
}

LazyImage::LazyImage(GuestMemory& memory, gaddr va, uint32_t pitch, int32_t width, int32_t height,
                     uint32_t bytes_per_pixel, ReadFn read)
    : Region(memory, va,
             static_cast<uint32_t>(RoundUp(uint64_t{pitch} * height, memory.host_page()))),
      pitch_(pitch),
      width_(width),
      height_(height),
      bytes_per_pixel_(bytes_per_pixel),
      read_(std::move(read)),
      pages_(size() / page_size()),
      open_pages_(size() / page_size()) {
  // Comes last, because a fault on another thread may call Fill as soon as the region is listed.
  Register(*this);
}

LazyImage::~LazyImage() {
  {
    // Other threads may still touch the memory, which outlives the image.
    const Guard guard;
    Open({0, static_cast<uint32_t>(pages_.size())});
  }
  // Takes the same mutex, which is not recursive, so the guard above has to be gone by now.
  Unregister(*this);
}

LazyImage::Rect LazyImage::Clamp(const Rect& rect) const {
  // A rectangle wholly outside the picture comes out with its edges crossed, which Pages turns
  // into an empty range.
  return {std::max(rect.left, 0), std::max(rect.top, 0), std::min(rect.right, width_),
          std::min(rect.bottom, height_)};
}

LazyImage::PageRange LazyImage::Pages(const Rect& clamped) const {
  if (clamped.left >= clamped.right || clamped.top >= clamped.bottom) return {};
  // With a pitch of 2560, 4 bytes per pixel and pages of 4096, columns 0 to 640 of rows 10 to 20
  // span bytes 25600 to 51200, hence pages 6 up to but not including 13.
  const uint32_t start = clamped.top * pitch_ + clamped.left * bytes_per_pixel_;
  const uint32_t end = (clamped.bottom - 1) * pitch_ + clamped.right * bytes_per_pixel_;
  return {start / page_size(), (end - 1) / page_size() + 1};
}

void LazyImage::Open(PageRange range) {
  for (uint32_t page = range.first; page < range.last;) {
    uint32_t end = page;
    while (end < range.last && !pages_[end].open) pages_[end++].open = true;
    // Each run of closed pages is opened by one call. An open page gives an empty run, which
    // SetAccess ignores, and the loop then steps over it.
    SetAccess(page * page_size(), end * page_size(), true);
    open_pages_ += end - page;
    page = std::max(end, page + 1);
  }
}

void LazyImage::CloseAll() {
  if (open_pages_ == 0) return;
  for (Page& page : pages_) page.open = false;
  SetAccess(0, size(), false);
  open_pages_ = 0;
}

void LazyImage::Begin(const Rect& rect, bool read_only) {
  const Guard guard;
  rect_ = Clamp(rect);
  rect_pages_ = Pages(rect_);
  read_only_ = read_only;
  active_ = true;
  faults_ = 0;
  for (Page& page : pages_) page.pulled = false;
  // Pages outside the rectangle are closed too; Fill opens those without a read.
  CloseAll();
}

void LazyImage::Fill(gaddr lo, gaddr hi) {
  const auto end = static_cast<uint32_t>((hi - va()) / page_size());
  for (auto page = static_cast<uint32_t>((lo - va()) / page_size()); page < end; ++page) {
    if (pages_[page].open) continue;
    // Outside the locked rectangle, or after the lock has ended, a page opens without a read and
    // shows what the memory already holds.
    if (active_ && page >= rect_pages_.first && page < rect_pages_.last) {
      Pull(ReadAhead(page));
      ++faults_;
    }
    Open({page, page + 1});
  }
}

// The more a lock faults, the more of the picture the game is likely to go through.
LazyImage::PageRange LazyImage::ReadAhead(uint32_t page) const {
  const uint64_t locked = uint64_t{rect_pages_.last - rect_pages_.first} * page_size();
  if (locked <= kFetchWhole) return rect_pages_;
  // The block doubles with each fault and is aligned to its own size. After 3 faults it has 8
  // pages, so a fault on page 21 fetches pages 16 to 23, cut to the rectangle. The cap keeps the
  // shift below the width of the type.
  const uint32_t block = 1u << std::min(faults_, 24u);
  const uint32_t first = page / block * block;
  return {std::max(first, rect_pages_.first), std::min(first + block, rect_pages_.last)};
}

template <class Visit>
void LazyImage::VisitRow(int32_t y, Visit visit) const {
  uint32_t offset = y * pitch_ + rect_.left * bytes_per_pixel_;
  const uint32_t end = y * pitch_ + rect_.right * bytes_per_pixel_;
  while (offset < end) {
    const uint32_t page = offset / page_size();
    // A row from offset 4000 to 4200 on pages of 4096 bytes is visited as 96 bytes on page 0 and
    // 104 on page 1.
    const uint32_t length = std::min(end, (page + 1) * page_size()) - offset;
    visit(page, offset, length);
    offset += length;
  }
}

void LazyImage::Pull(PageRange range) {
  uint32_t first = std::max(range.first, rect_pages_.first);
  uint32_t last = std::min(range.last, rect_pages_.last);
  while (first < last && pages_[first].pulled) ++first;
  while (first < last && pages_[last - 1].pulled) --last;
  if (first >= last) return;

  // Takes each row that has a byte on these pages, also in part: with a pitch of 2560, page 6
  // covers bytes 24576 to 28671, hence rows 9 to 11.
  const int32_t top = std::max<int32_t>(rect_.top, first * page_size() / pitch_);
  const int32_t bottom = std::min<int32_t>(rect_.bottom, (last * page_size() - 1) / pitch_ + 1);
  const uint32_t row_size = (rect_.right - rect_.left) * bytes_per_pixel_;
  if (top < bottom) {
    staging_.resize(size_t{row_size} * (bottom - top));
    read_({rect_.left, top, rect_.right, bottom}, staging_.data(), row_size);
  }
  snapshot_.resize(size());
  // Must precede the copying: a write to a closed page would fault while this thread holds the
  // lock, and HandleFault refuses that.
  Open({first, last});
  const uint8_t* source = staging_.data();
  for (int32_t y = top; y < bottom; ++y) {
    VisitRow(y, [&](uint32_t page, uint32_t offset, uint32_t length) {
      // A page fetched earlier in this lock may hold the game's drawing by now, so it is left
      // alone; the source still moves past its bytes.
      if (page >= first && page < last && !pages_[page].pulled) {
        std::memcpy(bytes() + offset, source, length);
        std::memcpy(snapshot_.data() + offset, source, length);
      }
      source += length;
    });
  }
  // Marked only after the last row, because a page can hold parts of several rows and the loop
  // above skips pulled pages.
  for (uint32_t page = first; page < last; ++page) pages_[page].pulled = true;
}

bool LazyImage::RowChanged(int32_t y) const {
  bool changed = false;
  VisitRow(y, [&](uint32_t page, uint32_t offset, uint32_t length) {
    // A page not pulled counts as unchanged. The test also comes first because such a page may be
    // closed and has no valid snapshot.
    changed |= pages_[page].pulled &&
               std::memcmp(bytes() + offset, snapshot_.data() + offset, length) != 0;
  });
  return changed;
}

void LazyImage::End(const UploadFn& upload) {
  const Guard guard;
  // A second End without a Begin does nothing, and a lock without faults has fetched nothing that
  // could have changed.
  if (!std::exchange(active_, false) || read_only_ || faults_ == 0) return;
  if (rect_.left >= rect_.right) return;

  // The band runs from the first changed row to the last: changes in rows 10 and 40 upload rows 10
  // to 40, with the unchanged ones between.
  Rect band = rect_;
  while (band.top < band.bottom && !RowChanged(band.top)) ++band.top;
  if (band.top >= band.bottom) return;
  // Another thread may have changed the first row back meanwhile.
  while (band.bottom - 1 > band.top && !RowChanged(band.bottom - 1)) --band.bottom;

  // Parts of the band that the game never touched still hold an old picture.
  Pull(Pages(band));
  // The pages stay open after this, until the next Begin closes them.
  upload(band);
}

void LazyImage::Settle(const Rect& rect) {
  const Guard guard;
  const PageRange range = Pages(Clamp(rect));
  if (active_ && range.first < range.last) {
    // Counted as a fault, since End would otherwise skip the search for changes and lose what host
    // code writes here.
    ++faults_;
    Pull(range);
  }
  Open(range);
}

}  // namespace recomp::lazy
