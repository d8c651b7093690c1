/*
 * Keeps the runtime's data folder and the shared folder in step, from a worker thread during play
 * and once more at the end. StartSaveSync fills the single Sync before that worker starts, so the
 * passes read the settings without a lock. The mutex in it covers whole passes, as the last one is
 * run by a second worker while the first may be in the middle of its own.
 */
#include "port/save_sync/save_sync.h"

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include "hle/user32/host.h"
#include "platform/host_process.h"
#include "port/save_sync/config.h"
#include "port/save_sync/rclone.h"
#include "port/worker.h"
#include "runtime/process/environment.h"

namespace qv {
namespace {

constexpr std::chrono::seconds kPause(20);
constexpr int kPassesToOneRemote = 3;

struct Sync {
  std::mutex pass;

  // Settled before the first pass.
  std::string data_dir;
  SyncConfig conf;
};

[[noreturn]] void PassForEver() {
  for (uint64_t pass = 0;; ++pass) {
    // Passes 0, 3, 6 and so on ask rclone, which is about once a minute with pauses of 20 seconds.
    LinuxPass(pass % kPassesToOneRemote == 0);
    std::this_thread::sleep_for(kPause);
  }
}

// On a thread of its own: a folder that hangs must not keep the program from ending.
void PassAtTheEnd() {
  constexpr std::chrono::seconds kPatience(5);
  // Shared, because the wait below may give up while the worker is still busy: the promise has to
  // outlive this function.
  auto done = std::make_shared<std::promise<void>>();
  const std::future<void> end = done->get_future();
  StartWorker("save sync", [done = std::move(done)] {
    LinuxPass(true, PassKind::kLast);
    done->set_value();
  });
  end.wait_for(kPatience);
}

}  // namespace

void StartSaveSync(const std::string& player_folder) {
  Sync& sync = Lasting<Sync>();
  sync.data_dir = recomp::DataDir();
  sync.conf = ReadSyncConfig(player_folder);
  // Leaves before anything is registered, so there is no last pass either.
  if (sync.conf.off) {
    std::fprintf(stderr, "qv: save sync off (sync.conf)\n");
    return;
  }
  if (sync.conf.folder.empty()) sync.conf.folder = DefaultSyncFolder();
  std::fprintf(stderr, "qv: save sync with %s%s%s\n", sync.conf.folder.c_str(),
               sync.conf.rclone.empty() ? "" : " and rclone ",
               RemoteForLog(sync.conf.rclone).c_str());
  StartWorker("save sync", PassForEver);
  // The last one runs first. Should the display be lost over it, the pass comes all the same.
  for (void (*work)() : {PassAtTheEnd, recomp::HideHostWindows}) {
    // Each way of ending runs only its own list, hence both.
    std::atexit(work);
    std::at_quick_exit(work);
  }
  recomp::platform::RunBeforeEndBySignal([] {
    recomp::HideHostWindows();
    PassAtTheEnd();
  });
}

void LinuxPass(bool remote, PassKind kind) {
  Sync& sync = Lasting<Sync>();
  const std::lock_guard lock(sync.pass);
  if (remote) RcloneAround(sync.conf.rclone, sync.conf.folder, /*down=*/true);
  int sent = 0;
  SyncFolderPass(sync.data_dir, sync.conf.folder, &sent, nullptr,
                 std::filesystem::file_time_type::clock::now(), kind);
  if (remote || sent > 0) RcloneAround(sync.conf.rclone, sync.conf.folder, /*down=*/false);
}

}  // namespace qv
