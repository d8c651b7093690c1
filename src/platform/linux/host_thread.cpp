/*
 * Runs a function on a new detached thread, or on a stack that the caller provides while the
 * calling thread waits for it. Either way a StackEnd is made with the lowest address of that stack
 * before the function starts, and lasts until it is done. RunOnStack reaches OnNewStack through
 * two thread-local pointers, and StackChange tells a sanitizer of the switch there and back.
 */
#include "platform/host_thread.h"

#include <execinfo.h>
#include <pthread.h>
#include <ucontext.h>

#include <memory>
#include <utility>

#include "platform/linux/stack_end.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/common_interface_defs.h>
#elif defined(__SANITIZE_THREAD__)
#include <sanitizer/tsan_interface.h>
#endif

namespace recomp::platform {
namespace {

void* LowestStackAddress() {
  pthread_attr_t attributes;
  void* lowest;
  size_t size;
  ::pthread_getattr_np(::pthread_self(), &attributes);
  ::pthread_attr_getstack(&attributes, &lowest, &size);
  ::pthread_attr_destroy(&attributes);
  return lowest;
}

void* ThreadMain(void* start) {
  const StackEnd end(LowestStackAddress());
  // Takes over the function that StartDetachedThread lets go of, and deletes it on this thread.
  const std::unique_ptr<std::function<void()>> body(static_cast<std::function<void()>*>(start));
  (*body)();
  return nullptr;
}

// Sanitizers keep account of each thread's stack, and must be told of a change and of the way back.
#if defined(__SANITIZE_ADDRESS__)
struct StackChange {
  // The order is fixed: Leave on the old stack, Arrive and GoBack on the new one, Return on the
  // old one again.
  void Leave(void* stack, size_t size) { __sanitizer_start_switch_fiber(&fake, stack, size); }
  void Arrive() { __sanitizer_finish_switch_fiber(nullptr, &old, &old_size); }
  // Null instead of a place to save to says that this stack is left for good.
  void GoBack() { __sanitizer_start_switch_fiber(nullptr, old, old_size); }
  void Return() { __sanitizer_finish_switch_fiber(fake, nullptr, nullptr); }

  void* fake = nullptr;
  const void* old = nullptr;
  size_t old_size = 0;
};
#elif defined(__SANITIZE_THREAD__)
struct StackChange {
  void Leave(void*, size_t) { __tsan_switch_to_fiber(fiber, 0); }
  void Arrive() {}
  void GoBack() { __tsan_switch_to_fiber(old, 0); }
  // Only possible here, once the thread has left the fiber.
  void Return() { __tsan_destroy_fiber(fiber); }

  void* const old = __tsan_get_current_fiber();
  void* const fiber = __tsan_create_fiber(0);
};
#else
struct StackChange {
  void Leave(void*, size_t) {}
  void Arrive() {}
  void GoBack() {}
  void Return() {}
};
#endif

// On their way from RunOnStack to the new stack: makecontext can only pass ints.
thread_local const std::function<void()>* t_body = nullptr;
thread_local StackChange* t_change = nullptr;

void OnNewStack() {
  // Kept in a local, because the body may itself call RunOnStack and so overwrite t_change.
  StackChange& change = *t_change;
  change.Arrive();
  (*t_body)();
  change.GoBack();
}

}  // namespace

bool StartDetachedThread(size_t stack_size, std::function<void()> body) {
  auto start = std::make_unique<std::function<void()>>(std::move(body));
  pthread_attr_t attributes;
  if (::pthread_attr_init(&attributes) != 0) return false;
  pthread_t thread;
  const bool started = ::pthread_attr_setstacksize(&attributes, stack_size) == 0 &&
                       ::pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED) == 0 &&
                       ::pthread_create(&thread, &attributes, ThreadMain, start.get()) == 0;
  ::pthread_attr_destroy(&attributes);
  // Only a thread that has started owns the function; otherwise it is freed here. The thread may
  // already have deleted it, which does no harm, as release does not touch it.
  if (started) start.release();
  return started;
}

// stack is the lowest address of the block. body must catch its own exceptions, since unwinding
// cannot get from the new stack to the caller.
void RunOnStack(void* stack, size_t size, const std::function<void()>& body) {
  const StackEnd end(stack);
  ucontext_t here;
  ucontext_t there;
  ::getcontext(&there);
  there.uc_stack.ss_sp = stack;
  there.uc_stack.ss_size = size;
  // When OnNewStack returns, the thread goes on from here, which swapcontext fills in as it
  // leaves.
  there.uc_link = &here;
  // The C library gives the first frame no caller, so backtraces and unwinding end there.
  ::makecontext(&there, OnNewStack, 0);
  StackChange change;
  t_body = &body;
  t_change = &change;
  change.Leave(stack, size);
  ::swapcontext(&here, &there);
  change.Return();
}

int Backtrace(void** frames, int capacity) {
  return ::backtrace(frames, capacity);
}

void BacktraceSymbolsFd(void* const* frames, int count, int fd) {
  ::backtrace_symbols_fd(frames, count, fd);
}

}  // namespace recomp::platform
