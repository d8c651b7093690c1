// The guest's open files, and how it sees what the host says of files.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>

#include "hle/kernel32/objects.h"
#include "platform/descriptors.h"
#include "platform/file_dates.h"
#include "runtime/memory/guest.h"

namespace recomp {

// How CreateFile opens a file.
inline constexpr uint32_t kGenericRead = 0x80000000;
inline constexpr uint32_t kGenericWrite = 0x40000000;
enum class Disposition : uint32_t {
  kCreateNew = 1,
  kCreateAlways = 2,
  kOpenExisting = 3,
  kOpenAlways = 4,
  kTruncateExisting = 5,
};

class PendingFile;

class FileObject : public DescriptorObject {
 public:
  // `pending` when the guest writes the file anew.
  FileObject(int fd, bool writable, std::shared_ptr<PendingFile> pending);
  ~FileObject() override;

  // Writes everything at the current position; or fails and leaves the position, so that the guest
  // may try the same bytes again.
  std::error_code Write(const void* bytes, size_t size);
  // The file ends at the current position.
  std::error_code SetEnd();
  uint32_t Close() override;

  const bool writable;

 private:
  // Makes the change, and sees to it that the file is dated later than before.
  template <class Change>
  std::error_code DateLater(const Change& change);

  const std::shared_ptr<PendingFile> pending_;
  std::atomic<platform::FileDate> clock_serves_from_;
};

struct OpenedFile {
  std::shared_ptr<FileObject> file;  // none with a Win32 error
  uint32_t error = 0;
  bool existed = false;  // the guest saw the file before
};
// As CreateFile does, wherever the file lies.
OpenedFile OpenGuestFile(const std::string& guest_path, uint32_t access, Disposition disposition);

// The Win32 error for one of the host's.
uint32_t ErrnoToWin(const std::error_code& error);

// The attribute bits; `name` is the file's own, without its folder.
uint32_t AttributesOf(const platform::FileStatus& status, std::string_view name);

// Creation, last access and last write as three FILETIMEs; the host knows no time of creation.
void PutFileTimes(gaddr address, const platform::FileStatus& status);

// Of the one volume on which all files lie.
inline constexpr uint32_t kVolumeSerial = 0x1DEADD51;

}  // namespace recomp
