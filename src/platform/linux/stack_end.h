// The end of a host stack. Access violations are handled on the faulting thread's own stack; where
// that is used up, the kernel cannot call the handler, and the process would vanish without a word.
// So the last pages of a stack lie behind the end of a file: to touch them raises SIGBUS instead,
// whose handler has a stack of its own.
#pragma once

#include <signal.h>

#include <memory>

namespace recomp::platform {

class StackEnd {
 public:
  // For the calling thread, while this object lives; its stack's lowest address.
  explicit StackEnd(void* stack);
  ~StackEnd();
  StackEnd(const StackEnd&) = delete;
  StackEnd& operator=(const StackEnd&) = delete;

  // Whether the calling thread has touched the end of its stack there.
  static bool Holds(const void* address);

 private:
  std::unique_ptr<char[]> signal_stack_;
  stack_t previous_{};
  char* outer_;
};

}  // namespace recomp::platform
