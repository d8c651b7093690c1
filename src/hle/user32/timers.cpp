// Window timers and hot keys. A timer has no thread: it is found due when its owner asks for a
// message.
#include <algorithm>
#include <vector>

#include "hle/user32/constants.h"
#include "hle/user32/messages.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {
namespace {

constexpr uint32_t kShortestPeriod = 10;
constexpr uint32_t kLongestPeriod = 0x7FFFFFFF;
// Other bits are dropped when a hot key is registered. PostHotKey compares for equality, so its
// caller must pass these three at most.
constexpr uint32_t kMatchedMods = kModAlt | kModControl | kModShift;

// The owner's thread is stored with the timer, so a search for due ones needs no window lookup.
// The due time is in the units of g_message_clock.
struct Timer {
  uint32_t hwnd, id, elapse, proc, tid;
  uint64_t due;
};

// The guest names an entry by hwnd and id, the keyboard by vk and mods. Registration keeps both
// pairs unique, so either finds one entry at most.
struct HotKey {
  uint32_t hwnd, id, mods, vk, tid;
};

// The oldest first. Window 0 stands for the thread itself.
std::vector<Timer> g_timers;
std::vector<HotKey> g_hotkeys;
// Raised before use, so the first timer without a window gets 0x7F01.
uint32_t g_last_thread_timer = 0x7F00;

auto Named(uint32_t hwnd, uint32_t id) {
  return [=](const auto& entry) { return entry.hwnd == hwnd && entry.id == id; };
}

auto Keyed(uint32_t vk, uint32_t mods) {
  return [=](const HotKey& key) { return key.vk == vk && key.mods == mods; };
}

uint64_t hle_SetTimer(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  // A period of 0 becomes 10, and 0xFFFFFFFF becomes 0x7FFFFFFF.
  const uint32_t elapse = std::clamp(Arg32(c, 2), kShortestPeriod, kLongestPeriod);
  const uint32_t proc = Arg32(c, 3);
  const std::lock_guard lock(g_mu);
  const uint32_t tid = OwnerOf(hwnd);
  if (!tid) return 0;
  // Without a window the id asked for is ignored and a fresh one is made, which the guest needs
  // for KillTimer and therefore gets as the result.
  const uint32_t id = hwnd ? Arg32(c, 1) : ++g_last_thread_timer;
  const auto old = std::ranges::find_if(g_timers, Named(hwnd, id));
  // Setting a window's timer again reuses its entry, which keeps its place in the list and
  // restarts its period. The reference holds only until the vector changes again.
  Timer& timer = old == g_timers.end() ? g_timers.emplace_back() : *old;
  timer = {hwnd, id, elapse, proc, tid, g_message_clock() + elapse};
  return hwnd ? 1 : id;
}
const Registrar r_SetTimer("user32.dll", "SetTimer", 4, hle_SetTimer);

uint64_t hle_KillTimer(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0), id = Arg32(c, 1);
  const std::lock_guard lock(g_mu);
  // SetTimer allows one entry for each pair, so the number erased serves as the result: 1 if there
  // was a timer, otherwise 0.
  return std::erase_if(g_timers, Named(hwnd, id));
}
const Registrar r_KillTimer("user32.dll", "KillTimer", 2, hle_KillTimer);

uint64_t hle_RegisterHotKey(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0), id = Arg32(c, 1);
  const uint32_t mods = Arg32(c, 2) & kMatchedMods, vk = Arg32(c, 3);
  const std::lock_guard lock(g_mu);
  const uint32_t tid = OwnerOf(hwnd);
  if (!tid) return 0;
  // Refused if the window already uses this id, or if any window has the same key with the same
  // modifiers.
  if (std::ranges::any_of(g_hotkeys, Named(hwnd, id)) ||
      std::ranges::any_of(g_hotkeys, Keyed(vk, mods))) {
    return Fail(kErrorHotkeyAlreadyRegistered);
  }
  g_hotkeys.push_back({hwnd, id, mods, vk, tid});
  return 1;
}
const Registrar r_RegisterHotKey("user32.dll", "RegisterHotKey", 4, hle_RegisterHotKey);

uint64_t hle_UnregisterHotKey(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0), id = Arg32(c, 1);
  const std::lock_guard lock(g_mu);
  return std::erase_if(g_hotkeys, Named(hwnd, id)) ? 1 : Fail(kErrorHotkeyNotRegistered);
}
const Registrar r_UnregisterHotKey("user32.dll", "UnregisterHotKey", 2, hle_UnregisterHotKey);

}  // namespace

// Periods that were missed are not made up.
std::optional<Msg> TakeDueTimer(uint32_t tid, const Filter& filter, bool remove) {
  // Takes no lock itself, so the caller has to hold g_mu, which guards the list elsewhere.
  if (g_timers.empty()) return std::nullopt;
  const uint64_t now = g_message_clock();
  for (Timer& timer : g_timers) {
    if (timer.tid != tid || now < timer.due || !filter.Passes(timer.hwnd, kWmTimer)) continue;
    // Counted from now, not from the old due time: with a period of 100 and due at 1000, a request
    // at 1350 gives one message and the next is due at 1450. A request that does not remove leaves
    // the timer due.
    if (remove) timer.due = now + timer.elapse;
    return MakeMsg(timer.hwnd, kWmTimer, timer.id, timer.proc);
  }
  return std::nullopt;
}

// Like TakeDueTimer, this relies on the caller for g_mu.
void KillTimersOf(uint32_t hwnd) {
  std::erase_if(g_timers, [hwnd](const Timer& timer) { return timer.hwnd == hwnd; });
}

// False tells the caller that no hot key took the press. Takes g_mu itself, unlike the two
// functions above.
bool PostHotKey(uint32_t vk, uint32_t mods) {
  const std::lock_guard lock(g_mu);
  const auto key = std::ranges::find_if(g_hotkeys, Keyed(vk, mods));
  if (key == g_hotkeys.end()) return false;
  // The key goes in the upper half and the modifiers in the lower: key 0x70 with modifiers 2 gives
  // 0x700002.
  PostTo(key->tid, MakeMsg(key->hwnd, kWmHotKey, key->id, vk << 16 | mods));
  return true;
}

}  // namespace recomp::hle::user32
