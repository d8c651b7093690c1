#include "platform/host_process.h"

#include <fcntl.h>
#include <malloc.h>
#include <semaphore.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <list>
#include <mutex>
#include <string_view>
#include <vector>

#include "platform/host_thread.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace recomp::platform {
namespace {

volatile sig_atomic_t g_late_exit_code = 0;
int g_terminal = -1;

volatile sig_atomic_t g_end_signal = 0;
sem_t g_end_signalled;

// What the C library would do after the exit handlers.
void FinishOutput() {
  std::fflush(stdout);
  std::fflush(stderr);
#ifdef __SANITIZE_ADDRESS__
  __lsan_do_leak_check();
#endif
}

}  // namespace

int ProcessId() {
  return ::getpid();
}

std::string Variable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

void SetVariable(const char* name, const std::string& value) {
  // setenv moves and frees the table under its readers, who take no lock. So each change makes a
  // new table, and the old ones stay for whoever still walks them.
  struct Version {
    std::string entry;
    std::vector<char*> table;
  };
  static std::mutex mu;
  static auto& versions = *new std::list<Version>;

  const std::lock_guard lock(mu);
  const std::string prefix = std::string(name) + "=";
  Version& next = versions.emplace_back(Version{prefix + value});
  for (char** entry = ::environ; entry && *entry; ++entry) {
    if (!std::string_view(*entry).starts_with(prefix)) next.table.push_back(*entry);
  }
  if (!value.empty()) next.table.push_back(next.entry.data());
  next.table.push_back(nullptr);
  std::atomic_ref(::environ).store(next.table.data(), std::memory_order_release);
}

void RedirectOutput(const std::string& file) {
  const int log = ::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
  if (log < 0) return;
  std::fflush(stdout);
  std::setvbuf(stdout, nullptr, _IONBF, 0);  // the two streams' lines stay in their order
  // A program that was started with standard error closed may have got that very number.
  if (log != STDERR_FILENO) g_terminal = ::fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  ::dup2(log, STDOUT_FILENO);
  ::dup2(log, STDERR_FILENO);
  if (log != STDOUT_FILENO && log != STDERR_FILENO) ::close(log);
}

void TellTerminal(const char* format, ...) {
  if (g_terminal < 0) return;
  ::signal(SIGPIPE, SIG_IGN);  // whoever started the program may be gone
  va_list args;
  va_start(args, format);
  ::vdprintf(g_terminal, format, args);
  va_end(args);
}

void KeepGlobalsAtExit() {
  const auto end = [](int exit_code, void*) {
    FinishOutput();
    ::_exit(exit_code);
  };
  ::on_exit(end, nullptr);
}

void EndAmidWork(int exit_code) {
  FinishOutput();
  std::quick_exit(exit_code);
}

void RunBeforeEndBySignal(void (*work)()) {
  constexpr size_t kStackSize = 1 << 20;
  ::sem_init(&g_end_signalled, 0, 0);
  const auto end = [work] {
    while (::sem_wait(&g_end_signalled) != 0) {
    }
    work();
    ::raise(g_end_signal);
  };
  if (!StartDetachedThread(kStackSize, end)) return;

  struct sigaction old {};
  struct sigaction action {};
  action.sa_flags = SA_RESTART | SA_RESETHAND;
  action.sa_handler = [](int signal) {
    g_end_signal = signal;
    ::sem_post(&g_end_signalled);
  };
  for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
    ::sigaction(signal, nullptr, &old);
    if (old.sa_handler != SIG_IGN) ::sigaction(signal, &action, nullptr);  // nohup ignores one
  }
}

void GiveLargeBlocksBack() {
  constexpr int kLarge = 1 << 20;
  ::mallopt(M_MMAP_THRESHOLD, kLarge);
  // Or else a smaller block that comes and goes would move the heap's end each time.
  ::mallopt(M_TRIM_THRESHOLD, 2 * kLarge);
}

void RaiseFileLimit() {
  // Programs that we start inherit it, and some go through all numbers up to it.
  constexpr rlim_t kEnough = 65536;
  rlimit limit;
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= kEnough) return;
  limit.rlim_cur = std::min(limit.rlim_max, kEnough);
  ::setrlimit(RLIMIT_NOFILE, &limit);
}

void ExitWithin(unsigned seconds, int exit_code) {
  g_late_exit_code = exit_code;
  ::signal(SIGALRM, [](int) { ::_exit(g_late_exit_code); });
  ::alarm(seconds);
}

}  // namespace recomp::platform
