#include "platform/host_thread.h"

#include <execinfo.h>
#include <pthread.h>
#include <ucontext.h>

#include <memory>
#include <utility>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

namespace recomp::platform {

namespace {

void* ThreadMain(void* start) {
  const std::unique_ptr<std::function<void()>> body(static_cast<std::function<void()>*>(start));
  (*body)();
  return nullptr;
}

// On its way from RunOnStack to the new stack: makecontext can only pass ints.
thread_local const std::function<void()>* t_body = nullptr;

void OnNewStack() {
#ifdef __SANITIZE_ADDRESS__
  const void* old_stack = nullptr;
  size_t old_size = 0;
  __sanitizer_finish_switch_fiber(nullptr, &old_stack, &old_size);
#endif
  (*t_body)();
#ifdef __SANITIZE_ADDRESS__
  __sanitizer_start_switch_fiber(nullptr, old_stack, old_size);
#endif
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
  if (started) start.release();
  return started;
}

void RunOnStack(void* stack, size_t size, const std::function<void()>& body) {
  ucontext_t here;
  ucontext_t there;
  ::getcontext(&there);
  there.uc_stack.ss_sp = stack;
  there.uc_stack.ss_size = size;
  there.uc_link = &here;
  // The C library gives the first frame no caller, so backtraces and unwinding end there.
  ::makecontext(&there, OnNewStack, 0);
  t_body = &body;
#ifdef __SANITIZE_ADDRESS__
  void* fake_stack = nullptr;
  __sanitizer_start_switch_fiber(&fake_stack, stack, size);
#endif
  ::swapcontext(&here, &there);
#ifdef __SANITIZE_ADDRESS__
  __sanitizer_finish_switch_fiber(fake_stack, nullptr, nullptr);
#endif
}

int Backtrace(void** frames, int capacity) {
  return ::backtrace(frames, capacity);
}

void BacktraceSymbolsFd(void* const* frames, int count, int fd) {
  ::backtrace_symbols_fd(frames, count, fd);
}

}  // namespace recomp::platform
