/*
 * Runs LazyImage against a pretend drawing device and compares what the game reads, what is
 * fetched and what is uploaded. Surface joins guest memory to a plain array: Begin locks a
 * rectangle, a touched address raises a real fault, the handler passes it to HandleFault, and the
 * image calls Read to fetch rows. End then hands changed rows to Upload, which writes them back
 * into the array. The lists of reads and uploads let a test check how much was copied as well as
 * what.
 */
#include "runtime/memory/lazy_mem.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <tuple>
#include <vector>

#include "platform/faults.h"
#include "runtime/arena.h"

namespace recomp::lazy {

// For the comparisons and messages of GoogleTest.
bool operator==(const LazyImage::Rect& a, const LazyImage::Rect& b) {
  return std::tie(a.left, a.top, a.right, a.bottom) == std::tie(b.left, b.top, b.right, b.bottom);
}
void PrintTo(const LazyImage::Rect& r, std::ostream* out) {
  *out << '{' << r.left << ", " << r.top << ", " << r.right << ", " << r.bottom << '}';
}

namespace {

using Rect = LazyImage::Rect;
using Rects = std::vector<Rect>;

// Shared by the tests of this file, so a test sets it to 0 just before the accesses it wants to
// count. Direct calls of HandleFault do not change it.
std::atomic<int> g_faults = 0;

// Real faults lead to HandleFault, as they do in the game.
void ServeFaults() {
  platform::InstallFaultHandlers(
      [](const platform::FaultContext& fault) {
        ++g_faults;
        // The fault carries a host address; taking off the guest base gives the guest address that
        // HandleFault expects.
        return HandleFault(fault.address - reinterpret_cast<uint64_t>(g_guest_base));
      },
      [](const char* what) {
        std::fprintf(stderr, "%s\n", what);
        // Leaves at once, without destructors or exit handlers, since the process is in an unknown
        // state after a fault nobody served.
        std::_Exit(99);
      });
}

// A surface whose picture lives in a plain array that stands for the drawing device.
struct Surface {
  Surface(int32_t w, int32_t h, uint32_t bpp, uint32_t pitch_bytes)
      : width(w), height(h), bytes_per_pixel(bpp), pitch(pitch_bytes), picture(w * h * bpp) {
    arena.allocator.Commit(va, 16 << 20, Prot::RW);
    ServeFaults();
  }

  // Rows of the picture follow each other without gaps, while guest rows are `pitch` bytes apart.
  // With a width of 257, 2 bytes per pixel and a pitch of 1000, pixel (3, 2) is at byte 1034 here
  // but at va + 2006 in `At`.
  size_t PictureOffset(int32_t x, int32_t y) const { return (y * width + x) * bytes_per_pixel; }
  gaddr At(int32_t x, int32_t y) const { return va + y * pitch + x * bytes_per_pixel; }

  // The image calls this to fetch. `destination` stands for the top left pixel of `r`, not of the
  // picture, and advances by the pitch it is given.
  void Read(const Rect& r, uint8_t* destination, uint32_t destination_pitch) {
    reads.push_back(r);
    for (int32_t y = r.top; y < r.bottom; ++y, destination += destination_pitch) {
      std::copy_n(&picture[PictureOffset(r.left, y)], (r.right - r.left) * bytes_per_pixel,
                  destination);
    }
  }
  // Copies whole rows of `r`, including pixels the game left alone, so the guest bytes of those
  // must already match the picture.
  void Upload(const Rect& r) {
    uploads.push_back(r);
    for (int32_t y = r.top; y < r.bottom; ++y) {
      std::copy_n(GPtr(At(r.left, y)), (r.right - r.left) * bytes_per_pixel,
                  &picture[PictureOffset(r.left, y)]);
    }
  }
  void End() {
    image.End([this](const Rect& r) { Upload(r); });
  }

  // The order of these members matters: `va` comes from the arena, and `image` needs all the
  // values above it. Being last, `image` is also destroyed first, while the arena still exists.
  test::Arena arena;
  const gaddr va = arena.allocator.Reserve(0, 16 << 20, false);
  const int32_t width, height;
  const uint32_t bytes_per_pixel, pitch;
  std::vector<uint8_t> picture;
  Rects reads, uploads;
  LazyImage image{arena.memory,
                  va,
                  pitch,
                  width,
                  height,
                  bytes_per_pixel,
                  [this](const Rect& r, uint8_t* to, uint32_t p) { Read(r, to, p); }};
};

// A read that the compiler keeps although nobody wants the value.
void Look(gaddr va) {
  static_cast<void>(*static_cast<const volatile uint8_t*>(GPtr(va)));
}

// The right edge lies left of the left edge, so the lock is empty, and settling the whole surface
// must not turn it into an upload.
TEST(LazyImage, ALockOfLessThanNothingUploadsNothing) {
  Surface surface(640, 480, 2, 1280);
  surface.image.Begin({0, 0, -1, 10}, false);
  surface.image.Settle({0, 0, 640, 480});
  surface.End();
  EXPECT_EQ(surface.uploads, Rects{});
}

struct Shape {
  const char* name;
  int32_t width, height;
  uint32_t bytes_per_pixel, pitch;
  int rounds;
};

class LazyImageModel : public testing::TestWithParam<Shape> {};

// A surface that copies the whole picture at every lock would show the game the same pixels and
// leave the same picture behind.
TEST_P(LazyImageModel, ShowsAndKeepsWhatWholeCopiesWould) {
  // `expected` models the device's picture and `seen` what the game sees during one lock. A
  // writable lock makes `seen` the new `expected`; what is written under a read-only lock is
  // dropped at its end.
  const Shape shape = GetParam();
  Surface surface(shape.width, shape.height, shape.bytes_per_pixel, shape.pitch);
  std::vector<uint8_t> expected = surface.picture;
  // A fixed seed repeats the same numbers in each run, so a failing round can be found again.
  std::mt19937 random(4);
  const auto below = [&](int32_t limit) {
    return static_cast<int32_t>(random() % static_cast<uint32_t>(limit));
  };

  for (int round = 0; round < shape.rounds; ++round) {
    SCOPED_TRACE(round);
    // The device draws by itself between the locks.
    for (int i = 0; i < 50; ++i) {
      // The last possible start, size - 501, plus at most 499 bytes stays inside the picture.
      const size_t start = below(expected.size() - 500);
      std::fill_n(&expected[start], below(500), static_cast<uint8_t>(random()));
    }
    // The picture changes behind the image's back, so bytes fetched in an earlier round are stale
    // and Begin must not let them show.
    surface.picture = expected;
    surface.uploads.clear();

    // May stick out on each side or be empty. With a width of 257, left runs from -10 to 246 and
    // right may reach 522; `rect` is the part that LazyImage should honour.
    Rect wanted;
    wanted.left = below(shape.width) - 10;
    wanted.top = below(shape.height) - 10;
    wanted.right = wanted.left + below(shape.width + 20);
    wanted.bottom = wanted.top + below(shape.height + 20);
    const Rect rect{std::max(wanted.left, 0), std::max(wanted.top, 0),
                    std::min(wanted.right, shape.width), std::min(wanted.bottom, shape.height)};
    const bool read_only = below(4) == 0;
    surface.image.Begin(wanted, read_only);

    std::vector<uint8_t> seen = expected;
    // Starts upside down, so the first write sets both ends and top >= bottom means no write.
    // Writes in rows 30 and 42 give 30 to 43, across the full width of the lock.
    Rect band{rect.left, shape.height, rect.right, 0};  // of the changed rows
    // An empty lock gets no accesses, because `below(0)` would divide by zero.
    const int accesses = rect.left < rect.right && rect.top < rect.bottom ? below(60) : 0;
    for (int i = 0; i < accesses; ++i) {
      const int32_t x = rect.left + below(rect.right - rect.left);
      const int32_t y = rect.top + below(rect.bottom - rect.top);
      uint8_t& shown = seen[surface.PictureOffset(x, y)];
      // Of eight draws, one settles, one touches, two write and four read. Settle and Touch may
      // reach past the lock and leave the band alone: bringing pixels in must not count as
      // changing them.
      switch (below(8)) {
        case 0:
          surface.image.Settle({x, y, x + 5, y + 5});
          break;
        case 1:
          Touch(surface.At(x, y), 3 * shape.pitch);
          break;
        case 2:
        case 3:
          // Adding one changes the byte whatever it held, so a lost write shows up in a later read
          // or in the final picture.
          Wr8(surface.At(x, y), ++shown);
          band.top = std::min(band.top, y);
          band.bottom = std::max(band.bottom, y + 1);
          break;
        default:
          ASSERT_EQ(Rd8(surface.At(x, y)), shown) << x << ", " << y;
      }
    }
    surface.End();

    if (!read_only) expected = seen;
    // One upload at most, from the first changed row to the last.
    ASSERT_EQ(surface.uploads, read_only || band.top >= band.bottom ? Rects{} : Rects{band});
    ASSERT_TRUE(surface.picture == expected);
  }
}

// Both pitches are longer than the pixels of a row and no multiple of a 4096-byte page, so rows
// begin at varying places within pages and share them.
INSTANTIATE_TEST_SUITE_P(Shapes, LazyImageModel,
                         testing::Values(Shape{"FetchedWhole", 257, 100, 2, 1000, 500},
                                         Shape{"FetchedInBlocks", 700, 600, 4, 4104, 60}),
                         [](const auto& info) { return info.param.name; });

TEST(LazyImage, FetchesASmallLockAtItsFirstFault) {
  Surface surface(800, 600, 2, 1600);
  surface.image.Begin({0, 0, 800, 600}, false);
  g_faults = 0;
  // The last column of each row is read. The first fault brings in the whole lock, so the other
  // 599 rows raise none.
  for (int32_t y = 0; y < 600; ++y) Look(surface.At(799, y));
  EXPECT_EQ(g_faults, 1);
  EXPECT_EQ(surface.reads, (Rects{{0, 0, 800, 600}}));
}

TEST(LazyImage, FetchesALargeLockInGrowingBlocks) {
  Surface surface(1024, 768, 4, 4096);  // a row is a page
  surface.image.Begin({0, 0, 1024, 768}, false);
  // A block doubles with each fault and starts at a multiple of its size: row 10 alone, then 2
  // rows from 20, 4 from 40 and 8 from 96. Row 101 is already in the last block.
  for (const int32_t y : {10, 21, 42, 100, 101}) Look(surface.At(0, y));
  EXPECT_EQ(surface.reads,
            (Rects{{0, 10, 1024, 11}, {0, 20, 1024, 22}, {0, 40, 1024, 44}, {0, 96, 1024, 104}}));
}

TEST(LazyImage, LeavesWhatIsNotLockedAlone) {
  Surface surface(1024, 768, 4, 4096);
  Wr32(surface.At(0, 300), 7);
  surface.image.Begin({0, 100, 1024, 200}, false);
  EXPECT_EQ(Rd32(surface.At(0, 300)), 7u);
  Wr32(surface.At(0, 300), 8);
  surface.End();

  // Wholly to the right of the 1024 pixels, so nothing is left after clipping and row 300 stays
  // ordinary memory.
  surface.image.Begin({2000, 0, 3000, 768}, false);
  Wr32(surface.At(0, 300), 9);
  surface.End();
  EXPECT_EQ(Rd32(surface.At(0, 300)), 9u);
  EXPECT_EQ(surface.reads, Rects{});
  EXPECT_EQ(surface.uploads, Rects{});
}

TEST(LazyImage, OpensItsMemoryWhenItGoes) {
  test::Arena arena;
  ServeFaults();
  const gaddr va = arena.allocator.Reserve(0, 0x10000, false);
  ASSERT_TRUE(arena.allocator.Commit(va, 0x10000, Prot::RW));
  {
    // No fetch function is needed, as nothing inside the image is touched while it lives. Its 16
    // rows of 4096 bytes are exactly 0x10000, so the two addresses below are the nearest ones
    // outside.
    LazyImage image(arena.memory, va, 4096, 1024, 16, 4, nullptr);
    image.Begin({0, 0, 1024, 16}, false);
    EXPECT_FALSE(HandleFault(va - 1));
    EXPECT_FALSE(HandleFault(va + 0x10000));
  }
  g_faults = 0;
  // Pages left closed by the destructor would fault here.
  Wr32(va + 0x8000, 1);
  EXPECT_EQ(g_faults, 0);
  EXPECT_FALSE(HandleFault(va));
}

TEST(LazyImage, RefusesFaultsInsideItsOwnCallables) {
  test::Arena arena;
  const gaddr va = arena.allocator.Reserve(0, 0x10000, false);
  ASSERT_TRUE(arena.allocator.Commit(va, 0x10000, Prot::RW));
  // Starts as true, so the test also fails if the fetch function is not called. The nested fault
  // must be refused, or the fetch would start again inside itself.
  bool served = true;
  LazyImage image(arena.memory, va, 4096, 1024, 16, 4,
                  [&](const Rect&, uint8_t*, uint32_t) { served = HandleFault(va); });
  image.Begin({0, 0, 1024, 16}, false);
  EXPECT_TRUE(HandleFault(va));
  EXPECT_FALSE(served);
}

}  // namespace
}  // namespace recomp::lazy
