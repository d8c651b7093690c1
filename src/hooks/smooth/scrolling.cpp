// Makes three steps of each by which the game scrolls its map, and loses no pixel by it.
#include <iterator>
#include <map>

#include "hooks/hook.h"

namespace recomp::gen {
namespace {

constexpr int32_t kIntervals[] = {17, 17, 16};  // the game's own is 50 ms
constexpr int kParts = std::size(kIntervals);

struct Split {
  int32_t remainder = 0;
  int phase = 0;
};
std::map<uint32_t, Split> g_scroll;

}  // namespace

// Scrolls by a step.
void f_004BE240(Ctx& c) {
  const uint32_t scroller = c.ecx;
  Split& split = g_scroll[scroller];
  const int64_t distance = int64_t{RdInt(scroller + kScrollSpeed)} + split.remainder;
  split.remainder = static_cast<int32_t>(distance % kParts);
  const ScopedField speed(scroller + kScrollSpeed, static_cast<int32_t>(distance / kParts));
  f_004BE240_lifted(c);
  Wr(scroller + kTimerInterval, kIntervals[split.phase]);
  split.phase = (split.phase + 1) % kParts;
}

}  // namespace recomp::gen
