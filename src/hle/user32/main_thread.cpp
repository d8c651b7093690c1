/*
 * Keeps track of which thread is the main one and brings calls to it through a locked queue.
 * CallOnMainThread either runs a call or queues it, and RunQueuedCalls empties the queue. The
 * waiting variant adds a ticket, by which the two threads settle who makes the call.
 */
#include "hle/user32/main_thread.h"

#include <chrono>
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include "hle/user32/host.h"
#include "runtime/process/log.h"

namespace recomp {
namespace {

std::atomic<std::thread::id> g_main_thread_id = std::this_thread::get_id();

}  // namespace

void SetMainThread() {
  g_main_thread_id = std::this_thread::get_id();
}

bool OnMainThread() {
  return std::this_thread::get_id() == g_main_thread_id;
}

namespace hle::user32 {
namespace {

constexpr std::chrono::seconds kPatience(2);

std::mutex g_calls_mu;
std::deque<std::function<void()>> g_calls;
std::atomic<bool> g_calls_wait = false;  // spares the message loop the lock

std::function<void()> TakeCall() {
  const std::lock_guard lock(g_calls_mu);
  std::function<void()> call = std::move(g_calls.front());
  g_calls.pop_front();
  g_calls_wait = !g_calls.empty();
  return call;
}

}  // namespace

// TakeCall has let go of the lock before the call runs, so a call may queue others.
void RunQueuedCalls() {
  while (g_calls_wait) TakeCall()();
}

void CallOnMainThread(std::function<void()> call) {
  if (OnMainThread()) {
    // Calls queued earlier by other threads go first, which keeps the order.
    RunQueuedCalls();
    call();
    return;
  }
  const std::lock_guard lock(g_calls_mu);
  g_calls.push_back(std::move(call));
  g_calls_wait = true;
}

void CallWithHostWindow(uint32_t hwnd, std::function<void(SDL_Window*)> call) {
  CallOnMainThread([hwnd, call = std::move(call)] {
    if (SDL_Window* const host = SdlWindowFor(hwnd)) call(host);
  });
}

void CallOnMainThreadAndWait(const std::function<void()>& call) {
  if (!g_sdl_up) return call();  // nobody would come for it
  struct Ticket {
    std::atomic<bool> taken = false;
    std::promise<void> done;
  };
  const auto ticket = std::make_shared<Ticket>();
  const std::future<void> done = ticket->done.get_future();
  CallOnMainThread([ticket, &call] {
    // Whoever sets the flag first makes the call. A latecomer returns before it touches the
    // reference, which may be dead by then.
    if (ticket->taken.exchange(true)) return;
    call();
    ticket->done.set_value();
  });
  done.wait_for(kPatience);
  // Once begun, the call uses the caller's variables, so the caller must stay until it ends.
  if (ticket->taken.exchange(true)) return done.wait();
  WarnF("user32: the main thread is busy; calling SDL from another one\n");
  call();
}

}  // namespace hle::user32
}  // namespace recomp
