// Host threads with stacks of a chosen size, and a look at the host's call stack.
#pragma once

#include <cstddef>
#include <functional>

namespace recomp::platform {

// Starts a thread that nobody joins. False when the host refuses. Here and below, the last 64 KiB
// of the stack are there to notice when it overflows, which ends in a crash report.
bool StartDetachedThread(size_t stack_size, std::function<void()> body);

// Runs `body` on the calling thread, but on the given stack, and returns when it returns.
// No exception may leave `body`.
void RunOnStack(void* stack, size_t size, const std::function<void()>& body);

// The return addresses of the calling thread's frames, innermost first; gives their number.
int Backtrace(void** frames, int capacity);
void BacktraceSymbolsFd(void* const* frames, int count, int fd);

}  // namespace recomp::platform
