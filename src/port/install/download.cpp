#include "port/install/download.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "platform/fd.h"
#include "platform/files.h"
#include "port/install/file_digest.h"
#include "port/install/http.h"
#include "port/install/window.h"
#include "port/worker.h"

namespace qv::install {
namespace {

namespace platform = recomp::platform;

constexpr uint64_t kSliceSize = 4'000'000;
constexpr int kTries = 3;
constexpr int kHttpOk = 200, kHttpPartialContent = 206;
constexpr char kWrongSize[] = "the file on the server has another size";

struct Slice {
  uint64_t offset = 0;
  std::string bytes;
  std::string error;
};

// A server that knows no ranges sends the whole file instead.
Slice FetchSlice(const std::string& url, uint64_t size, uint64_t offset, Task& task) {
  const uint64_t wanted = std::min(kSliceSize, size - offset);
  const std::string range = std::to_string(offset) + "-" + std::to_string(offset + wanted - 1);
  Slice slice;
  int status = 0;
  for (int tries = 1;; ++tries) {
    uint64_t received = 0;
    const auto progress = [&](uint64_t so_far) {
      received = so_far;
      task.done = std::min(offset + so_far, size);
      return !task.cancel && so_far <= std::max(size, kSliceSize);
    };
    std::string error;
    if (HttpGet(url, "", &status, &slice.bytes, &error, range, progress)) break;
    if (task.cancel) return {.error = kCancelled};
    if (received > size) return {.error = kWrongSize};
    // Only a transfer that broke off is worth another try: offline, the start must not wait.
    if (received == 0 || tries == kTries) return {.error = error};
  }
  if (status != kHttpOk && status != kHttpPartialContent) {
    return {.error = "HTTP " + std::to_string(status)};
  }
  if (slice.bytes.size() != (status == kHttpOk ? size : wanted)) return {.error = kWrongSize};
  slice.offset = status == kHttpOk ? 0 : offset;
  return slice;
}

// Fills the part from `have` on.
std::string Complete(const platform::Fd& part, const std::string& url, uint64_t size, uint64_t have,
                     Task& task) {
  std::error_code error = platform::SetSize(part.get(), have);
  for (task.done = have; !error && have < size;) {
    const Slice slice = FetchSlice(url, size, have, task);
    if (!slice.error.empty()) return slice.error;
    size_t written = 0;
    error = platform::SetPosition(part.get(), static_cast<int64_t>(slice.offset));
    if (!error)
      error = platform::Write(part.get(), slice.bytes.data(), slice.bytes.size(), written);
    have = slice.offset + written;
  }
  if (!error) error = platform::Sync(part.get());
  if (error) platform::SetSize(part.get(), 0);  // the room that is left is for saved games
  return error ? error.message() : "";
}

// Some file systems cannot tell: they fail to answer, or say that they have no size.
bool HasRoom(const std::string& path, uint64_t bytes) {
  std::error_code unknown;
  const std::filesystem::space_info disk = std::filesystem::space(path, unknown);
  return unknown || disk.capacity == 0 || disk.available >= bytes;
}

void Log(const std::string& url, const std::string& why) {
  std::fprintf(stderr, "download %s: %s\n", url.c_str(), why.empty() ? "done" : why.c_str());
}

}  // namespace

std::string Download(const std::string& url, uint64_t size, const std::string& sha256,
                     const std::string& target, Task& task) {
  task.total = size;
  const std::string path = target + kPartEnding;
  std::error_code error;
  std::filesystem::create_directories(std::filesystem::path(target).parent_path(), error);
  // A link is no part of ours. It makes way, and what lies behind it stays as it is.
  platform::FileStatus left;
  const auto is_ours = [&left] { return left.regular && left.links <= 1; };
  if (!platform::GetStatusOfName(path, left) && !is_ours()) platform::RemoveFile(path);
  const platform::Fd part(path, {.write = true, .create = true, .plain = true});
  if (part.error()) return part.error().message();
  if (!platform::TryLock(part.get()) || !platform::IsNameOf(path, part.get()) ||
      platform::GetStatus(part.get(), left) || !is_ours()) {
    return kBusy;
  }
  const uint64_t earlier = part.Size().value_or(0);
  // As if the disk had filled up meanwhile: else each start would fetch the same in vain.
  if (!HasRoom(path, size - std::min(earlier, size))) {
    platform::SetSize(part.get(), 0);
    return std::make_error_code(std::errc::no_space_on_device).message();
  }

  // What an earlier try left may be of another release; then the second round starts afresh.
  for (uint64_t have = earlier <= size ? earlier : 0;; have = 0) {
    if (std::string why = Complete(part, url, size, have, task); !why.empty()) return why;
    if (Sha256OfFile(path) == sha256) break;
    if (have > 0) continue;
    platform::RemoveFile(path);
    return "the file is damaged (wrong SHA-256 digest)";
  }
  if (task.cancel) return kCancelled;
  error = platform::MoveReplacing(path, target);
  return error ? error.message() : "";
}

std::string DownloadWithProgress(const std::string& title, const std::string& url, uint64_t size,
                                 const std::string& sha256, const std::string& target) {
  Window window;
  std::string why = window.error();
  if (why.empty()) {
    why = window.Run(title, [=](Task& task) { return Download(url, size, sha256, target, task); });
  }
  if (window.closed()) why = kClosed;
  Log(url, why);
  return why;
}

void DownloadInBackground(const std::string& url, uint64_t size, const std::string& sha256,
                          const std::string& target) {
  StartWorker("download", [=] {
    Task task;
    Log(url, Download(url, size, sha256, target, task));
  });
}

}  // namespace qv::install
