// Existing files that the guest writes anew. They keep their old contents until the guest closes
// them: a crash, a kill or a full disk in between loses nothing. Meanwhile the new contents lie
// beside the file, and whoever opens it by name gets those.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <system_error>

#include "platform/descriptors.h"
#include "platform/replacement.h"

namespace recomp {

// Shared by all handles through which the guest writes the file. The first of them that is closed
// moves the contents into place; from then on the others write to the file itself.
class PendingFile {
 public:
  PendingFile(const std::string& host_path, std::error_code& error);

  // The new contents as they are now: opens them, for a descriptor or -1 with an error, copies
  // them, or tells of them.
  int Open(const platform::OpenMode& mode, std::error_code& error);
  std::error_code CopyTo(const std::string& host_path, bool replace);
  std::error_code GetStatus(platform::FileStatus& status);
  // A descriptor of the old file goes over to the new contents.
  void TakeOver(int fd);

  // As platform::Write. What fails is missing until it gets through after all, or until the file
  // ends before it. The contents never take their place in the middle of a write.
  std::error_code Write(int fd, const void* bytes, size_t size, size_t& done);
  void NoteSize(int64_t size);
  bool IsComplete();

  // The new contents take their place, unless something is missing in them. Each further call gives
  // the result of the first.
  std::error_code Finish();
  bool finished() const { return finished_; }

 private:
  std::string Place() const;  // where the new contents lie

  std::shared_mutex writes_mu_;  // shared by writes, which may take long; before `mu_`
  std::mutex mu_;
  const std::string host_path_;
  std::optional<platform::FileReplacement> replacement_;
  int64_t missing_begin_ = 0;
  int64_t missing_end_ = 0;
  std::error_code error_;  // of the last write that failed, then the result
  std::atomic<bool> finished_ = false;
};

// What the guest is writing for this file, or null.
std::shared_ptr<PendingFile> FindPending(const std::string& guest_path);
// The same for whoever only reads: he gets the old contents while something is missing in the new
// ones, perhaps for good. Ask this before HostPath, or a file that is finished in between is
// missed.
std::shared_ptr<PendingFile> FindReadablePending(const std::string& guest_path);
std::shared_ptr<PendingFile> BeginPending(const std::string& guest_path,
                                          const std::string& host_path, std::error_code& error);

// Finishes the file, or everything in the folder, before that name is moved, replaced or removed.
std::error_code FinishPending(const std::string& guest_path);

// The guest ends, and leaves the closing of its files to the system.
void FinishAllPending();

}  // namespace recomp
