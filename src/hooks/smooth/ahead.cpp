#include "hooks/smooth/ahead.h"

#include <algorithm>
#include <map>

#include "hle/ddraw/present.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

constexpr int32_t kFrame = 16;  // ms between two passes while no frames are shown
constexpr int32_t kHitch = 40, kBetweenHitchWarnings = 1000;
constexpr int kMostTimers = 256;

struct Entry : Ahead {
  uint32_t name = 0;  // what stood at `named_at`
};
std::map<uint32_t, Entry> g_ahead;

// The game does not tell us when it frees a mover, and with it perhaps the object.
bool StillMoved(const Entry& entry) {
  return Readable(entry.mover, entry.named_at + 4) && VtableOf(entry.mover) == entry.vtable &&
         Rd32(entry.mover + entry.named_at) == entry.name;
}

void ForgetFreed() {
  std::erase_if(g_ahead, [](const auto& known) { return !StillMoved(known.second); });
}

void Place(Ctx& c, uint32_t field, uint32_t object, const Point& at) {
  Call(c, kPlace, field, {object, Scratch(Area::kPoint, at)});
  // The field draws it again only when its animation goes on.
  const int32_t frame = RdInt(object + kAnimationFrame);
  const auto frames = static_cast<int32_t>(Call(c, kFrameCount, object));
  if (frames <= std::max(frame, 1)) return;
  Call(c, kSetFrame, field, {object, static_cast<uint32_t>((frame + 1) % frames)});
  Call(c, kSetFrame, field, {object, static_cast<uint32_t>(frame)});
}

void Show(Ctx& c, const Ahead& ahead, const Point& at) {
  if (ahead.field) return Place(c, ahead.field, ahead.object, at);
  Call(c, kSetOffset, ahead.object, {Scratch(Area::kPoint, at)});
}

bool IsArmy(const std::pair<const uint32_t, Entry>& known) {
  return known.second.field == 0;
}

bool ArmyStepIsDue(int32_t now) {
  return std::ranges::any_of(g_ahead, [&](const auto& known) {
    return IsArmy(known) && now >= RdInt(known.second.mover + kTimerDue);
  });
}

void PutArmiesBack(Ctx& c) {
  for (auto army = g_ahead.begin(); army != g_ahead.end();) {
    const uint32_t key = army->first;
    if (IsArmy(*army)) PutBack(c, key);
    army = g_ahead.upper_bound(key);
  }
}

void MoveAllAhead(Ctx& c, int32_t now) {
  ForgetFreed();
  const uint32_t timers = Rd32(kTimers);
  if (!Readable(timers, kTimerList + 4)) return;
  ForItems(Rd32(timers + kTimerList), kMostTimers,
           [&](uint32_t timer) { MoveAhead(c, timer, now); });
}

void WarnOfHitch(int32_t now) {
  static int32_t prev_pass = 0, last_hitch = 0;
  const int32_t gap = Since(prev_pass, now);
  if (!g_ahead.empty() && gap > kHitch && Since(last_hitch, now) > kBetweenHitchWarnings) {
    WarnF("qv: %d ms without a timer pass while units move\n", gap);
    last_hitch = now;
  }
  prev_pass = now;
}

}  // namespace

void ShowAhead(Ctx& c, uint32_t key, const Ahead& ahead, const Point& drawn) {
  g_ahead[key] = {ahead, Rd32(ahead.mover + ahead.named_at)};
  Show(c, ahead, drawn);
}

Point TruePosition(uint32_t key, uint32_t object) {
  const auto known = g_ahead.find(key);
  const bool is_ahead = known != g_ahead.end() && known->second.object == object;
  return is_ahead ? known->second.position : Rd<Point>(object + kPosition);
}

void PutBack(Ctx& c, uint32_t key) {
  const auto known = g_ahead.extract(key);
  if (known && StillMoved(known.mapped())) Show(c, known.mapped(), known.mapped().position);
}

// Runs the timers that are due.
void f_00748970(Ctx& c) {
  static int32_t last = 0;
  static uint64_t shown = 0;
  const auto now = static_cast<int32_t>(CallFunction(c, kTime));
  ForgetFreed();
  WarnOfHitch(now);

  const uint64_t frames = hle::ShownFrames();
  if (frames != shown || Since(last, now) >= kFrame || ArmyStepIsDue(now)) {
    PutArmiesBack(c);
    f_00748970_lifted(c);
    MoveAllAhead(c, now);
    last = now;
    shown = frames;
  } else {
    f_00748970_lifted(c);
  }
  if (!g_ahead.empty() && c.eax != 0) c.eax = 1;  // so that the game comes back soon
}

// The movers' methods that read or change a position: of armies, walkers, flyers and missiles.

void f_005438F0(Ctx& c) {
  PutBack(c, c.ecx);
  f_005438F0_lifted(c);
}

void f_007DEFD0(Ctx& c) {
  PutBack(c, c.ecx);
  f_007DEFD0_lifted(c);
}

void f_007DEB60(Ctx& c) {
  PutBack(c, c.ecx + kHeldMover);
  f_007DEB60_lifted(c);
}

void f_007DD8D0(Ctx& c) {
  PutBack(c, c.ecx);
  PutBack(c, ShadowKey(c.ecx));
  f_007DD8D0_lifted(c);
}

void f_007DD690(Ctx& c) {
  PutBack(c, c.ecx + kHeldMover);
  PutBack(c, ShadowKey(c.ecx + kHeldMover));
  f_007DD690_lifted(c);
}

void f_007A3B00(Ctx& c) {
  PutBack(c, c.ecx);
  f_007A3B00_lifted(c);
}

void f_007A3A40(Ctx& c) {
  PutBack(c, c.ecx + kHeldMover);
  f_007A3A40_lifted(c);
}

}  // namespace recomp::gen
