// System calls that fail, as simple file systems lack some, or that end the test.
#pragma once

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <stdexcept>

namespace recomp::test {

// For the calling thread, for good: what becomes of that system call, and of all others.
inline void FilterCalls(uint32_t call, uint32_t its_fate, uint32_t others_fate) {
  sock_filter program[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, its_fate),
      BPF_STMT(BPF_RET | BPF_K, others_fate),
  };
  const sock_fprog filter{std::size(program), program};
  if (::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
      ::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) != 0) {
    throw std::runtime_error("no system call can be refused");
  }
}

// From now on that call gives that error on the calling thread.
inline void RefuseCall(uint32_t call, uint32_t error) {
  FilterCalls(call, SECCOMP_RET_ERRNO | error, SECCOMP_RET_ALLOW);
}

// From now on the calling thread may only end the process; any other system call kills it.
inline void ForbidSystemCalls() {
  FilterCalls(SYS_exit_group, SECCOMP_RET_ALLOW, SECCOMP_RET_KILL_PROCESS);
}

}  // namespace recomp::test
