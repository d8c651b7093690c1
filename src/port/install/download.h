// Downloads of files whose size and digest are known beforehand.
#pragma once

#include <cstdint>
#include <string>

#include "port/install/task.h"

namespace qv::install {

inline constexpr char kClosed[] = "the window was closed";
inline constexpr char kBusy[] = "another Kestrune is downloading the same file";

inline constexpr char kPartEnding[] = ".part";

// Downloads into `target` + kPartEnding, going on where an earlier try stopped, and moves the file
// into place once it has that SHA-256 digest. Meanwhile a window shows the title, the progress and
// Cancel. Main thread. Empty on success, else kCancelled or what went wrong; kClosed, however far
// it has come, when the player wants to leave the program.
std::string DownloadWithProgress(const std::string& title, const std::string& url, uint64_t size,
                                 const std::string& sha256, const std::string& target);

// The same while the game runs. Only the log hears how it ends.
void DownloadInBackground(const std::string& url, uint64_t size, const std::string& sha256,
                          const std::string& target);

// The same without a window, as a job for a worker.
std::string Download(const std::string& url, uint64_t size, const std::string& sha256,
                     const std::string& target, Task& task);

}  // namespace qv::install
