/*
 * Runs work on a detached thread and turns its exceptions into a log line and a call of `failed`.
 */
#include "port/worker.h"

#include <exception>
#include <optional>
#include <utility>

#include "platform/host_thread.h"
#include "runtime/process/log.h"

namespace qv {
namespace {

constexpr size_t kStackSize = 8 << 20;

// What it threw, if anything.
std::optional<std::string> Attempt(const std::string& name, const std::function<void()>& work) {
  std::string why = "unknown error";
  try {
    work();
    return std::nullopt;
  } catch (const std::exception& error) {
    why = error.what();
  } catch (...) {
  }
  recomp::WarnF("qv: %s: %s\n", name.c_str(), why.c_str());
  return why;
}

}  // namespace

void StartWorker(const std::string& name, std::function<void()> work,
                 std::function<void(const std::string& why)> failed) {
  // `failed` is copied, not moved, because the path without a thread below still needs it.
  const auto run = [name, work = std::move(work), failed] {
    const auto why = Attempt(name, work);
    // Guarded as well, since an exception that leaves a thread's function would end the program.
    if (why && failed) Attempt(name, [&] { failed(*why); });
  };
  if (recomp::platform::StartDetachedThread(kStackSize, run)) return;
  recomp::WarnF("qv: %s: no thread\n", name.c_str());
  if (failed) failed("no thread");
}

}  // namespace qv
