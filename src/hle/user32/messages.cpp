// The threads' queues and the guest's message loop.
#include "hle/user32/messages.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <thread>

#include "hle/kernel32/sync.h"
#include "hle/user32/constants.h"
#include "hle/user32/events.h"
#include "hle/user32/host.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/pointer.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::hle::user32 {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Waits are cut into slices, so that timers come due and the pump's hook keeps running.
constexpr milliseconds kMessageSlice(10);
constexpr milliseconds kObjectSlice(4);

// The character is kept beside the message, since Msg itself must stay at the 28 bytes that the
// guest knows.
struct Posted : Msg {
  std::optional<uint8_t> typed;  // by a press
};

struct Queue {
  std::deque<Posted> msgs;
  // A copy, since the entry itself may be gone from the queue when TypedBy asks.
  Posted last_taken;
  std::optional<uint32_t> quit_code;
};

// Under g_mu. A thread's queue comes into being when it is first looked up, by its owner or by a
// sender.
std::map<uint32_t, Queue> g_queues;  // by thread
// One for all threads, hence notify_all: waking a single waiter could wake the wrong thread.
std::condition_variable_any g_queue_cv;
GuestMessagePumpHook g_guest_message_pump_hook = nullptr;

// Takes the oldest message that passes and leaves those before it in place. A mere look also sets
// last_taken, so TypedBy works for a message that was peeked at.
std::optional<Msg> TakePosted(Queue& queue, const Filter& filter, bool remove) {
  const auto found =
      std::ranges::find_if(queue.msgs, [&](const Msg& m) { return filter.Passes(m.hwnd, m.msg); });
  if (found == queue.msgs.end()) return std::nullopt;
  queue.last_taken = *found;
  if (remove) queue.msgs.erase(found);
  return queue.last_taken;
}

// No filter keeps it back.
std::optional<Msg> TakeQuit(Queue& queue, bool remove) {
  if (!queue.quit_code) return std::nullopt;
  const Msg message = MakeMsg(0, kWmQuit, *queue.quit_code);
  if (remove) queue.quit_code.reset();
  return message;
}

// A look without removal leaves the paint due, so the next one finds it again. Removal clears the
// flag and hands the invalid area on to painting.
std::optional<Msg> TakeDuePaint(uint32_t tid, const Filter& filter, bool remove) {
  for (auto& [hwnd, window] : g_windows) {
    if (!window.paint || !window.visible || window.tid != tid) continue;
    if (!filter.Passes(hwnd, kWmPaint)) continue;
    if (remove) {
      window.paint = false;
      window.painting = window.inv;
    }
    return MakeMsg(hwnd, kWmPaint);
  }
  return std::nullopt;
}

// The calling thread's next message; under g_mu.
std::optional<Msg> TakeMessage(const Filter& filter, bool remove) {
  const uint32_t tid = CurrentThread()->tid;
  Queue& queue = g_queues[tid];
  // The order matters: quit waits until no posted message passes the filter, and paints and timers
  // come only when the queue has nothing to give.
  if (const auto posted = TakePosted(queue, filter, remove)) return posted;
  if (const auto quit = TakeQuit(queue, remove)) return quit;
  if (const auto paint = TakeDuePaint(tid, filter, remove)) return paint;
  return TakeDueTimer(tid, filter, remove);
}

// Call it before locking g_mu, as the callers do: host events turn into posts, which take that
// lock themselves.
void ServeHost(Ctx& c) {
  if (g_guest_message_pump_hook && OnMainThread()) g_guest_message_pump_hook(c);
  PumpHostEvents();
}

Filter ReadFilter(const Ctx& c) {
  return {.hwnd = Arg32(c, 1), .lo = Arg32(c, 2), .hi = Arg32(c, 3)};
}

uint64_t hle_PeekMessageA(Ctx& c) {
  constexpr uint32_t kRemove = 1;
  const gaddr out = Arg(c, 0);
  const Filter filter = ReadFilter(c);
  const uint32_t flags = Arg32(c, 4);
  ServeHost(c);
  const std::lock_guard lock(g_mu);
  // Of the flags only the lowest bit counts; without it the message stays for the next call.
  const std::optional<Msg> message = TakeMessage(filter, flags & kRemove);
  if (message) Wr(out, *message);
  return message.has_value();
}
const Registrar r_PeekMessageA("user32.dll", "PeekMessageA", 5, hle_PeekMessageA);

uint64_t hle_GetMessageA(Ctx& c) {
  const gaddr out = Arg(c, 0);
  const Filter filter = ReadFilter(c);
  for (;;) {
    ServeHost(c);
    std::unique_lock lock(g_mu);
    if (const std::optional<Msg> message = TakeMessage(filter, true)) {
      Wr(out, *message);
      // Gives 0 for the quit message, which ends the guest's loop, and 1 for others.
      return message->msg != kWmQuit;
    }
    // The main thread has to wait in SDL, as host events do not signal the condition variable. The
    // lock goes first, so that other threads can post meanwhile.
    if (g_sdl_up && OnMainThread()) {
      lock.unlock();
      WaitForHostEvent(kMessageSlice);
    } else {
      // Gives up the lock while it waits. A wake may be meant for another thread, so the loop
      // looks into the queue again.
      g_queue_cv.wait_for(lock, kMessageSlice);
    }
  }
}
const Registrar r_GetMessageA("user32.dll", "GetMessageA", 4, hle_GetMessageA);

// Whatever kinds of message the guest asks for, any posted one ends the wait.
uint64_t hle_MsgWaitForMultipleObjects(Ctx& c) {
  static const gaddr wait = ThunkFor("kernel32.dll", "WaitForMultipleObjects");
  const uint32_t count = Arg32(c, 0);
  const gaddr handles = Arg(c, 1);
  const uint32_t wait_all = Arg32(c, 2);
  const uint32_t timeout_ms = Arg32(c, 3);
  // An infinite wait gets the latest time point there is, so the loop needs no special case for
  // it.
  const auto deadline = timeout_ms == kInfinite ? steady_clock::time_point::max()
                                                : steady_clock::now() + milliseconds(timeout_ms);
  for (;;) {
    ServeHost(c);
    // Messages count as one more object after the handles: with 2 handles the answer is
    // kWaitObject0 + 2. They are looked at first and so win over a signalled handle.
    if (AnythingPosted()) return kWaitObject0 + count;
    // Asks with a timeout of 0, as a longer wait inside would keep ServeHost from running. With no
    // handles there is nothing to ask.
    const uint64_t result =
        count ? CallGuest(c, wait, {count, handles, wait_all, 0}) : kWaitTimeout;
    if (result != kWaitTimeout) return result;
    // A loop around this must not take a whole processor.
    if (timeout_ms == 0) std::this_thread::sleep_for(milliseconds(1));
    const auto now = steady_clock::now();
    if (now >= deadline) return kWaitTimeout;
    // A post does not cut this sleep short; it is noticed after 4 ms at the latest, or at the
    // deadline if that is nearer.
    std::this_thread::sleep_until(std::min(deadline, now + kObjectSlice));
  }
}
const Registrar r_MsgWaitForMultipleObjects("user32.dll", "MsgWaitForMultipleObjects", 5,
                                            hle_MsgWaitForMultipleObjects);

uint64_t hle_PostMessageA(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0), msg = Arg32(c, 1), wparam = Arg32(c, 2), lparam = Arg32(c, 3);
  const uint32_t tid = OwnerOf(hwnd);
  // Unlike Post, this does not fall back on the calling thread: a handle that is no window fails
  // with 0.
  if (!tid) return 0;
  PostTo(tid, MakeMsg(hwnd, msg, wparam, lparam));
  return 1;
}
const Registrar r_PostMessageA("user32.dll", "PostMessageA", 4, hle_PostMessageA);

// The queue is the caller's own, so nobody waits on it.
uint64_t hle_PostQuitMessage(Ctx& c) {
  const std::lock_guard lock(g_mu);
  // Only a note of the code, from which TakeQuit makes the message later. A second call before
  // that replaces the code.
  g_queues[CurrentThread()->tid].quit_code = Arg32(c, 0);
  return 0;
}
const Registrar r_PostQuitMessage("user32.dll", "PostQuitMessage", 1, hle_PostQuitMessage);

uint64_t hle_SendMessageA(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0), msg = Arg32(c, 1), wparam = Arg32(c, 2), lparam = Arg32(c, 3);
  return Send(hwnd, msg, wparam, lparam);
}
const Registrar r_SendMessageA("user32.dll", "SendMessageA", 4, hle_SendMessageA);

uint64_t hle_DispatchMessageA(Ctx& c) {
  const auto m = Rd<Msg>(Arg(c, 0));
  // Such a timer carries its procedure in lparam. It is called directly, with the time as fourth
  // argument, and the window's procedure is passed over.
  if (m.msg == kWmTimer && m.lparam) {
    const gaddr timer_procedure = m.lparam;
    return CallGuest(c, timer_procedure, {m.hwnd, m.msg, m.wparam, m.time});
  }
  return Send(m.hwnd, m.msg, m.wparam, m.lparam);
}
const Registrar r_DispatchMessageA("user32.dll", "DispatchMessageA", 1, hle_DispatchMessageA);

uint64_t hle_CallWindowProcA(Ctx& c) {
  const gaddr procedure = Arg(c, 0);
  return CallGuest(c, procedure, {Arg(c, 1), Arg(c, 2), Arg(c, 3), Arg(c, 4)});
}
const Registrar r_CallWindowProcA("user32.dll", "CallWindowProcA", 5, hle_CallWindowProcA);

void Append(uint32_t tid, const Posted& message) {
  {
    const std::lock_guard lock(g_mu);
    g_queues[tid].msgs.push_back(message);
  }
  // Notified after the lock is released, so a woken thread need not wait for it again.
  g_queue_cv.notify_all();
}

uint32_t ReceiverFor(uint32_t hwnd) {
  const uint32_t owner = OwnerOf(hwnd);
  return owner ? owner : CurrentThread()->tid;
}

bool IsKeyOrMouse(uint32_t msg) {
  return msg == kWmKeyDown || msg == kWmKeyUp || msg == kWmSysKeyDown || msg == kWmSysKeyUp ||
         (msg >= kWmMouseMove && msg <= kWmMouseWheel);
}

}  // namespace

Msg MakeMsg(uint32_t hwnd, uint32_t msg, uint32_t wparam, uint32_t lparam) {
  // The clock is cut to 32 bits, so the time of a message wraps after about 49.7 days.
  return {hwnd, msg, wparam, lparam, static_cast<uint32_t>(g_message_clock()), g_mouse};
}

uint32_t OwnerOf(uint32_t hwnd) {
  return hwnd ? FieldOf(hwnd, &Window::tid) : CurrentThread()->tid;
}

void PostTo(uint32_t tid, const Msg& message) {
  Append(tid, {message, std::nullopt});
}

void Post(uint32_t hwnd, uint32_t msg, uint32_t wparam, uint32_t lparam) {
  PostTo(ReceiverFor(hwnd), MakeMsg(hwnd, msg, wparam, lparam));
}

void PostMotion(uint32_t hwnd, uint32_t keys, Point at) {
  const uint32_t tid = ReceiverFor(hwnd);
  const Posted message{MakeMsg(hwnd, kWmMouseMove, keys, Halves(at.x, at.y)), std::nullopt};
  {
    const std::lock_guard lock(g_mu);
    std::deque<Posted>& msgs = g_queues[tid].msgs;
    // Only the very last entry can give way, and only with the same window and keys. After motion,
    // press, motion, a further motion replaces the third entry and the first stays.
    const bool replaces = !msgs.empty() && msgs.back().msg == kWmMouseMove &&
                          msgs.back().hwnd == hwnd && msgs.back().wparam == keys;
    if (replaces) msgs.pop_back();
    msgs.push_back(message);
  }
  g_queue_cv.notify_all();
}

void PostPress(uint32_t hwnd, uint32_t msg, uint32_t wparam, uint32_t lparam,
               std::optional<uint8_t> typed) {
  Append(ReceiverFor(hwnd), {MakeMsg(hwnd, msg, wparam, lparam), typed});
}

std::optional<uint8_t> TypedBy(const Msg& press) {
  const std::lock_guard lock(g_mu);
  const Posted& last = g_queues[CurrentThread()->tid].last_taken;
  // Compares all fields, time and position included, so a message that the game has altered or
  // made up gets no character.
  return last == press ? last.typed : std::nullopt;
}

bool AnythingPosted() {
  const std::lock_guard lock(g_mu);
  const Queue& queue = g_queues[CurrentThread()->tid];
  return !queue.msgs.empty() || queue.quit_code;
}

void PostCharacter(uint32_t hwnd, uint32_t msg, uint32_t wparam, uint32_t lparam) {
  const uint32_t tid = ReceiverFor(hwnd);
  const Posted message{MakeMsg(hwnd, msg, wparam, lparam), std::nullopt};
  {
    const std::lock_guard lock(g_mu);
    std::deque<Posted>& msgs = g_queues[tid].msgs;
    // Goes behind characters that wait already, which keeps their order: with "a" and Return
    // waiting, "b" lands between them. With no key or mouse message there, it goes to the end.
    msgs.insert(std::ranges::find_if(msgs, IsKeyOrMouse, &Msg::msg), message);
  }
  g_queue_cv.notify_all();
}

uint32_t Send(uint32_t hwnd, uint32_t msg, uint32_t wparam, uint32_t lparam) {
  Thread& thread = *CurrentThread();
  std::unique_lock lock(g_mu);
  const Window* const window = Win(hwnd);
  if (!window || !window->wndproc) return 0;
  if (window->tid != thread.tid) {
    WarnF(
        "SendMessage %X to hwnd %X owned by thread %X from thread %X: delivered on the calling "
        "thread\n",
        msg, hwnd, window->tid, thread.tid);
  }
  // Copied before unlocking, as the window may be gone once other threads can get at the table.
  // The procedure must run without the lock, since it may send, post or wait itself.
  const gaddr procedure = window->wndproc;
  lock.unlock();
  return static_cast<uint32_t>(CallGuest(thread.ctx, procedure, {hwnd, msg, wparam, lparam}));
}

}  // namespace recomp::hle::user32

// Null turns the hook off. It runs on the main thread only, each time the guest looks for messages
// there.
void recomp::SetGuestMessagePumpHook(GuestMessagePumpHook hook) {
  hle::user32::g_guest_message_pump_hook = hook;
}
