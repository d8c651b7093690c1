/*
 * Hands kernel32's functions to the platform layer, which gets the folding of file names, and to
 * the runtime, which gets the callbacks for the life of the process.
 */
#include "hle/kernel32/connect.h"

#include "hle/kernel32/paths.h"
#include "hle/kernel32/pending_files.h"
#include "hle/kernel32/seh.h"
#include "hle/kernel32/start_state.h"
#include "hle/kernel32/sync.h"
#include "hle/kernel32/text.h"
#include "platform/replacement.h"
#include "runtime/process/kernel.h"

namespace recomp::hle {
namespace {

std::string GameFile(const std::string& name) {
  return HostPath(GuestGameDir() + "\\" + name, PathAccess::kRead);
}

}  // namespace

void ConnectKernel32() {
  platform::g_name_key = win32::FoldHostName;
  // Replaces the whole table, so a member not named here falls back to its default.
  g_kernel = {
      .game_file = GameFile,
      .process_starts = InitKernel32State,
      .access_violation = RaiseAccessViolation,
      .thread_ended = OnGuestThreadFinished,
      .process_ends = FinishAllPending,
  };
}

}  // namespace recomp::hle
