/*
 * Holds what the guest writes over an existing file in a second place, and moves it over the old
 * file once it is complete. BeginPending registers one object for each path, and later opens find
 * it there by PathKey. The registry has only weak pointers, so the handles decide how long an
 * object lives. Finishing takes the write lock before the state lock, as writing does, and runs
 * after the registry's lock is released, since it may have to wait for a long write.
 */
#include "hle/kernel32/pending_files.h"

#include <algorithm>
#include <map>
#include <vector>

#include "hle/kernel32/paths.h"
#include "runtime/process/log.h"

namespace recomp {

PendingFile::PendingFile(const std::string& host_path, std::error_code& error)
    : host_path_(host_path), replacement_(std::in_place, host_path, error) {}

std::string PendingFile::Place() const {
  // Callers hold `mu_`, because Finish resets the replacement. From then on the file's own path is
  // the place, whether or not the new contents got there.
  return replacement_ ? replacement_->part().string() : host_path_;
}

int PendingFile::Open(const platform::OpenMode& mode, std::error_code& error) {
  const std::lock_guard lock(mu_);
  // An emptied file has no range that could be missing.
  if (mode.truncate) missing_begin_ = missing_end_ = 0;
  const int fd = platform::OpenFile(Place(), mode, error);
  // The guest sees the date that the file will keep.
  if (mode.truncate && !error) platform::DateAsSuccessor(fd, host_path_);
  return fd;
}

std::error_code PendingFile::CopyTo(const std::string& host_path, bool replace) {
  // Held during the copy too, so that Finish cannot move the contents away between finding their
  // place and reading them.
  const std::lock_guard lock(mu_);
  return platform::CopyFile(Place(), host_path, replace);
}

std::error_code PendingFile::GetStatus(platform::FileStatus& status) {
  const std::lock_guard lock(mu_);
  return platform::GetStatus(Place(), status);
}

void PendingFile::TakeOver(int fd) {
  const std::lock_guard lock(mu_);
  platform::Redirect(fd, Place());
}

std::error_code PendingFile::Write(int fd, const void* bytes, size_t size, size_t& done) {
  // Held until the outcome is recorded, so that Finish cannot commit between a failed write and
  // its note. Writes share this lock and run side by side; `mu_` is taken only after the slow
  // part.
  const std::shared_lock writing(writes_mu_);
  const std::error_code error = platform::Write(fd, bytes, size, done);
  const std::lock_guard lock(mu_);
  int64_t position = 0;
  // After Finish the bytes went to the file itself, and there is nothing left to track.
  if (finished_ || platform::GetPosition(fd, position)) return error;
  // The write moved the position by `done`. If 1024 of 4096 bytes got through and the position is
  // now 4096, the write covered 3072 to 7168, and on an error all of that counts as missing.
  const int64_t begin = position - static_cast<int64_t>(done);
  const int64_t end = begin + static_cast<int64_t>(size);
  if (error) {
    // Equal bounds mean that nothing is missing. Merging with an initial 0 and 0 would wrongly
    // stretch the range back to the file's start.
    const bool first = missing_begin_ == missing_end_;
    missing_begin_ = first ? begin : std::min(missing_begin_, begin);
    missing_end_ = first ? end : std::max(missing_end_, end);
    error_ = error;
  } else if (begin <= missing_begin_) {
    // Only one range is kept, so it can shrink only from its front. With 3072 to 7168 missing, a
    // write of 3072 to 5120 leaves 5120 to 7168, while one that begins inside the range changes
    // nothing.
    missing_begin_ = std::clamp(end, missing_begin_, missing_end_);
  }
  return error;
}

void PendingFile::NoteSize(int64_t size) {
  const std::lock_guard lock(mu_);
  // With 3072 to 7168 missing, a size of 4000 leaves 3072 to 4000, and a size of 2000 leaves
  // nothing missing.
  missing_end_ = std::clamp(size, missing_begin_, missing_end_);
}

bool PendingFile::IsComplete() {
  const std::lock_guard lock(mu_);
  return missing_begin_ == missing_end_;
}

std::error_code PendingFile::Finish() {
  const std::lock_guard no_write(writes_mu_);
  const std::lock_guard lock(mu_);
  if (finished_) return error_;
  // The result of Commit also replaces the error of a write that has since got through. With a
  // range still missing, that error stays and becomes the result.
  if (missing_begin_ == missing_end_) error_ = replacement_->Commit();
  if (error_) {
    WarnF("%s keeps its old contents: %s\n", host_path_.c_str(), error_.message().c_str());
  }
  replacement_.reset();
  finished_ = true;
  return error_;
}

namespace {

std::mutex g_pending_mu;
std::map<std::string, std::weak_ptr<PendingFile>> g_pending;  // by PathKey

std::shared_ptr<PendingFile> Unfinished(const std::weak_ptr<PendingFile>& entry) {
  auto file = entry.lock();
  // A finished file can live on through handles that are still open, but it no longer counts as
  // pending.
  return file && !file->finished() ? file : nullptr;
}

// Those whose path the predicate takes.
template <class Predicate>
std::vector<std::shared_ptr<PendingFile>> PendingWhere(const Predicate& predicate) {
  const std::lock_guard lock(g_pending_mu);
  std::vector<std::shared_ptr<PendingFile>> files;
  for (const auto& [path, entry] : g_pending) {
    auto file = predicate(path) ? Unfinished(entry) : nullptr;
    if (file) files.push_back(std::move(file));
  }
  return files;
}

std::error_code FinishEach(const std::vector<std::shared_ptr<PendingFile>>& files) {
  std::error_code first;
  for (const auto& file : files) {
    const std::error_code error = file->Finish();
    // One failure does not stop the others from being finished; the first error is the one
    // reported.
    if (!first) first = error;
  }
  return first;
}

}  // namespace

std::shared_ptr<PendingFile> FindPending(const std::string& guest_path) {
  const std::lock_guard lock(g_pending_mu);
  if (g_pending.empty()) return nullptr;
  const auto entry = g_pending.find(PathKey(guest_path));
  return entry == g_pending.end() ? nullptr : Unfinished(entry->second);
}

std::shared_ptr<PendingFile> FindReadablePending(const std::string& guest_path) {
  auto file = FindPending(guest_path);
  return file && file->IsComplete() ? file : nullptr;
}

std::shared_ptr<PendingFile> BeginPending(const std::string& guest_path,
                                          const std::string& host_path, std::error_code& error) {
  const std::lock_guard lock(g_pending_mu);
  // Without this, a path finished while a handle is still open would get the old object back
  // below.
  std::erase_if(g_pending, [](const auto& entry) { return !Unfinished(entry.second); });
  std::weak_ptr<PendingFile>& entry = g_pending[PathKey(guest_path)];
  // Another thread may have been faster.
  if (auto file = entry.lock()) return file;
  auto file = std::make_shared<PendingFile>(host_path, error);
  // The empty entry made above stays until the next call sweeps it out. Lookups take it for none.
  if (error) return nullptr;
  entry = file;
  return file;
}

std::error_code FinishPending(const std::string& guest_path) {
  const std::string key = PathKey(guest_path);
  // The added backslash keeps neighbours apart: finishing "maps" takes "maps\a.qvc", but not
  // "maps2\a.qvc".
  return FinishEach(PendingWhere(
      [&key](const std::string& path) { return path == key || path.starts_with(key + '\\'); }));
}

void FinishAllPending() {
  // There is no one left to hand an error to; Finish has logged each failure.
  FinishEach(PendingWhere([](const std::string&) { return true; }));
}

}  // namespace recomp
