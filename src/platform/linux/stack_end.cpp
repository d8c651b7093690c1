/*
 * Puts a trap at the low end of the calling thread's stack and gives the thread a separate stack
 * for signal handlers. The constructor sets both up, a handler can ask Holds whether a faulting
 * address lies in the trap, and objects on one thread must end in reverse order.
 */
#include "platform/linux/stack_end.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <utility>

namespace recomp::platform {
namespace {

constexpr size_t kSize = 0x10000;         // no frame of ours is as large
constexpr size_t kSignalStack = 0x40000;  // enough to write a crash report

thread_local char* t_stack_end = nullptr;

}  // namespace

StackEnd::StackEnd(void* stack)
    : signal_stack_(new char[kSignalStack]),
      outer_(std::exchange(t_stack_end, static_cast<char*>(stack))) {
  const int empty_file = ::memfd_create("stack end", MFD_CLOEXEC);
  ::mmap(stack, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_FIXED, empty_file, 0);
  ::close(empty_file);

  const stack_t own{.ss_sp = signal_stack_.get(), .ss_flags = 0, .ss_size = kSignalStack};
  ::sigaltstack(&own, &previous_);
}

// The old signal stack is put back first, because the members, and with them the memory of ours,
// are freed right after this body.
StackEnd::~StackEnd() {
  ::sigaltstack(&previous_, nullptr);
  t_stack_end = outer_;
}

bool StackEnd::Holds(const void* address) {
  return t_stack_end && address >= t_stack_end && address < t_stack_end + kSize;
}

}  // namespace recomp::platform
