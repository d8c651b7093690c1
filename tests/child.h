// A program that runs beside the test, and no longer than it.
#pragma once

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <optional>
#include <stdexcept>
#include <string>

#include "wait_until.h"

namespace recomp::test {

class Child {
 public:
  // One command as a shell takes it, with redirections.
  explicit Child(const std::string& command) {
    const std::string line = "exec " + command;
    pid_ = ::fork();
    if (pid_ < 0) throw std::runtime_error("no process for " + command);
    if (pid_ > 0) return;
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);  // also when the test crashes
    ::execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
    ::_exit(127);
  }
  ~Child() {
    Signal(SIGKILL);
    if (!exit_code_) ::waitpid(pid_, nullptr, 0);
  }
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;

  int pid() const { return pid_; }
  void Signal(int signal) {
    if (Running()) ::kill(pid_, signal);
  }

  bool Running() {
    int status = 0;
    if (!exit_code_ && ::waitpid(pid_, &status, WNOHANG) == pid_) {
      exit_code_ = WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }
    return !exit_code_;
  }

  // Its exit code, or the negative signal that ended it; nothing when it does not end in time.
  std::optional<int> Wait() {
    WaitUntil([this] { return !Running(); });
    return exit_code_;
  }

 private:
  pid_t pid_ = 0;
  std::optional<int> exit_code_;
};

}  // namespace recomp::test
