// The file functions as a game calls them, and the host's side of the same files.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>
#include <string_view>

#include "file_contents.h"
#include "runtime/guest_process.h"

namespace recomp {

using test::PutContents;

inline constexpr uint32_t kRead = 0x80000000;
inline constexpr uint32_t kWrite = 0x40000000;
inline constexpr uint32_t kNoHandle = 0xFFFFFFFF;
enum : uint32_t { kCreateNew = 1, kCreateAlways, kOpenExisting, kOpenAlways, kTruncateExisting };

// "(none)" when there is no such file.
inline std::string FileText(const std::filesystem::path& path) {
  return std::ifstream(path) ? test::Contents(path) : "(none)";
}

// Everything below a folder, with contents and times: equal only while nothing there was touched.
inline std::map<std::string, std::string> Snapshot(const std::filesystem::path& folder) {
  std::map<std::string, std::string> entries;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const auto changed = entry.last_write_time().time_since_epoch().count();
    const std::string text = entry.is_regular_file() ? FileText(entry.path()) : "";
    entries[entry.path()] = std::to_string(changed) + " " + text;
  }
  return entries;
}

class GuestFiles : public GuestProcess {
 public:
  uint32_t error() const { return hle::GetLastError(); }

  uint32_t Open(std::string_view name, uint32_t access, uint32_t disposition) {
    return Kernel("CreateFileA", name, access, 0, 0, disposition, 0x80, 0);
  }
  bool Close(uint32_t handle) { return Kernel("CloseHandle", handle); }

  bool Write(uint32_t handle, std::string_view bytes) {
    PutBytes(bytes);
    return Kernel("WriteFile", handle, buffer_, bytes.size(), done_, 0) &&
           Rd32(done_) == bytes.size();
  }
  std::string Read(uint32_t handle, uint32_t size = kBufferSize) {
    if (!Kernel("ReadFile", handle, buffer_, size, done_, 0)) return "(failed)";
    return {reinterpret_cast<char*>(GPtr(buffer_)), Rd32(done_)};
  }

  // Writes the file anew, as games save. False when any step says that it failed.
  bool Save(std::string_view name, std::string_view bytes) {
    const uint32_t file = Open(name, kWrite, kCreateAlways);
    if (file == kNoHandle) return false;
    const bool written = Write(file, bytes);
    return Close(file) && written;
  }
  std::string Load(std::string_view name) {
    const uint32_t file = Open(name, kRead, kOpenExisting);
    if (file == kNoHandle) return "(none)";
    std::string bytes = Read(file);
    Close(file);
    return bytes;
  }

  // Where the game's own folder is written.
  std::filesystem::path overlay() const { return data_dir() / "install"; }

 private:
  static constexpr uint32_t kBufferSize = 1 << 20;

  void PutBytes(std::string_view bytes) { std::memcpy(GPtr(buffer_), bytes.data(), bytes.size()); }

  const uint32_t buffer_ = Alloc(kBufferSize);
  const uint32_t done_ = Alloc(4);
};

}  // namespace recomp
