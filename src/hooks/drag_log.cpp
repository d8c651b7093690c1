#include "hooks/drag_log.h"

#include <chrono>
#include <map>
#include <optional>
#include <utility>

#include "hooks/windows.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

constexpr int kDeepest = 3, kMostMoves = 40;

class Drag {
 public:
  explicit Drag(uint32_t top) {
    WarnF("qv: drag: the pointer window went; the windows:\n");
    ForTree(top, kDeepest, [&](uint32_t window, int depth) {
      LogWindow("drag: ", window, depth);
      where_[window] = RectOf(window);
      return true;
    });
  }

  void LogChanges(uint32_t top) {
    if (moves_ >= kMostMoves) return;
    ForTree(top, kDeepest, [&](uint32_t window, int depth) {
      if (depth > 0) LogChange(window);
      return true;
    });
  }

  int moves() const { return moves_; }

 private:
  using Clock = std::chrono::steady_clock;

  void LogChange(uint32_t window) {
    const Rect r = RectOf(window);
    const auto [known, is_new] = where_.try_emplace(window, r);
    const Rect before = std::exchange(known->second, r);
    if (is_new) {
      WarnF("qv: drag: new %08X vt %08X at %d,%d (%dx%d)\n", window, VtableOf(window), r.left,
            r.top, r.width(), r.height());
    } else if (r.left != before.left || r.top != before.top) {
      const Clock::time_point now = Clock::now();
      const std::chrono::duration<double, std::milli> since = now - std::exchange(last_, now);
      WarnF("qv: drag: %08X vt %08X moved to %d,%d (%dx%d), %.1f ms since the last\n", window,
            VtableOf(window), r.left, r.top, r.width(), r.height(), since.count());
      ++moves_;
    }
  }

  std::map<uint32_t, Rect> where_;
  int moves_ = 0;
  Clock::time_point last_ = Clock::now();
};

}  // namespace

void LogDrag(uint32_t top, bool drag_now) {
  static const bool dump_drag = Env("DUMP_DRAG") != nullptr;
  static std::optional<Drag> drag;
  if (!dump_drag) return;
  if (drag_now) {
    if (!drag) drag.emplace(top);
    drag->LogChanges(top);
  } else if (drag) {
    WarnF("qv: drag: the pointer window is back (%d moves)\n", drag->moves());
    drag.reset();
  }
}

}  // namespace recomp::gen
