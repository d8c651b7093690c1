/*
 * Opens, reads, writes, positions and describes the guest's files on top of host descriptors.
 * OpenGuestFile maps the guest's path, chooses between the file itself and a pending replacement,
 * and wraps the descriptor in a FileObject; the handlers find that object again through OpenFile.
 * Writing to a disk file and setting its end go through the FileObject, which looks after the
 * file's dates and tells the pending replacement. The replacement is finished when the object is
 * closed or destroyed. Host errors travel as std::error_code until ErrnoToWin turns them into what
 * the guest reads as its last error.
 */
#include "hle/kernel32/files.h"

#include <optional>

#include "hle/kernel32/dates.h"
#include "hle/kernel32/paths.h"
#include "hle/kernel32/pending_files.h"
#include "hle/win32_errors.h"
#include "platform/replacement.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/lazy_mem.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {

// Takes over the descriptor, which the destructor closes. A writer looks up at once from when on
// the clock's own dates will do for this file; a reader is spared that query.
FileObject::FileObject(int fd, bool may_write, std::shared_ptr<PendingFile> pending)
    : DescriptorObject(Type::File, fd),
      writable(may_write),
      pending_(std::move(pending)),
      clock_serves_from_(may_write ? platform::DatesOf(fd).ClockServesFrom()
                                   : platform::FileDate()) {}

// Close leaves pending_ set, so Finish may run a second time here and has to bear it. An error has
// nobody to go to at this point; a caller who wants it must use Close.
FileObject::~FileObject() {
  if (pending_) pending_->Finish();
  platform::CloseFile(fd);
}

// Runs a change to the file and sees to its date. Once the clock has reached clock_serves_from_,
// the date that the host gives is good enough. While the clock is still behind, the file is given
// the earliest date after its former ones instead.
template <class Change>
std::error_code FileObject::DateLater(const Change& change) {
  const platform::FileDate now = platform::DateNow();
  if (clock_serves_from_.load() <= now) {
    // Remembering this moment raises the bound, so that a clock set back afterwards is noticed at
    // the next change.
    clock_serves_from_ = now;
    return change();
  }
  // Read before the change, which may itself move the dates.
  const platform::FileDates before = platform::DatesOf(fd);
  const std::error_code error = change();
  // Done even when the change has failed, since part of it may have reached the file. The caller
  // gets the error of the change, not of the dating.
  platform::DateFrom(fd, platform::EarliestAfter(before));
  // The date just given may lie ahead of the clock, so the bound is worked out anew from what the
  // file now has.
  clock_serves_from_ = platform::DatesOf(fd).ClockServesFrom();
  return error;
}

std::error_code FileObject::Write(const void* bytes, size_t size) {
  size_t done = 0;
  const std::error_code error = DateLater([&] {
    // The pending replacement takes part only for a handle that may write; otherwise the host is
    // asked directly and decides.
    return pending_ && writable ? pending_->Write(fd, bytes, size, done)
                                : platform::Write(fd, bytes, size, done);
  });
  int64_t position = 0;
  // After a failure the position goes back by what was written, so the guest finds it where the
  // call began. If 40 of 100 bytes got through at position 1000, it stands at 1040 and returns to
  // 1000. An empty error code means success, hence the negation.
  if (error && !platform::GetPosition(fd, position)) {
    platform::SetPosition(fd, position - static_cast<int64_t>(done));
  }
  return error;
}

// The current position becomes the size, so the file may shrink or grow.
std::error_code FileObject::SetEnd() {
  int64_t position = 0;
  std::error_code error = platform::GetPosition(fd, position);
  if (!error) {
    error = DateLater([&] { return platform::SetSize(fd, static_cast<uint64_t>(position)); });
  }
  // Only a size that was really set is passed on.
  if (!error && pending_) pending_->NoteSize(position);
  return error;
}

// Reports how the replacement ended, as a Windows code or 0. The descriptor stays open until the
// destructor, because a call on another thread may still hold the object.
uint32_t FileObject::Close() {
  const std::error_code error = pending_ ? pending_->Finish() : std::error_code();
  return error ? ErrnoToWin(error) : 0;
}

namespace {

// The dispositions that make a missing file; with the others it has to exist already.
bool Creates(Disposition disposition) {
  return disposition == Disposition::kCreateNew || disposition == Disposition::kCreateAlways ||
         disposition == Disposition::kOpenAlways;
}

// kCreateAlways is in both groups: it makes a missing file and empties an existing one.
bool Empties(Disposition disposition) {
  return disposition == Disposition::kCreateAlways || disposition == Disposition::kTruncateExisting;
}

// Folders that the game names are made for it. But what stands between slashes, behind the last
// backslash, is what a player has typed for a name, such as "24/12": that is refused.
bool IsInMissingFolder(const std::string& guest_path) {
  // For "C:\Saves\24/12" the last backslash is at 8 and the last slash at 11, so the folder
  // "C:\Saves\24" is looked up. Without a slash behind the last backslash the answer is false, and
  // the missing folders may be made.
  const size_t backslash = guest_path.rfind('\\');
  const size_t slash = guest_path.rfind('/');
  if (backslash == guest_path.npos || slash == guest_path.npos || slash < backslash) return false;
  platform::FileStatus folder;
  platform::GetStatus(HostPath(guest_path.substr(0, slash), PathAccess::kRead), folder);
  // A plain file of that name does not count as a folder either.
  return !folder.folder;
}

// Handles through which the guest writes to the old file go on in the new one, or what they write
// would be lost.
void TakeOverWriters(const std::string& host_path, PendingFile& pending) {
  platform::FileStatus old;
  // With no old file to be found, no handle can be writing to it.
  if (platform::GetStatus(host_path, old)) return;
  for (const auto& object : ObjectsOf(KObject::Type::File)) {
    const auto& file = static_cast<const FileObject&>(*object);
    platform::FileStatus open;
    // Compares the files themselves and not their paths, since a handle does not tell under which
    // name it was opened. Handles that only read are left with the old file.
    if (file.writable && !platform::GetStatus(file.fd, open) && open.SameFileAs(old)) {
      pending.TakeOver(file.fd);
    }
  }
}

void TraceOpen(const std::string& guest_path, const std::string& host_path,
               const std::error_code& error) {
  if (!g_trace) return;
  error ? TraceF("  CreateFile(%s) -> %s: %s\n", guest_path.c_str(), host_path.c_str(),
                 error.message().c_str())
        : TraceF("  CreateFile(%s) -> %s\n", guest_path.c_str(), host_path.c_str());
}

}  // namespace

OpenedFile OpenGuestFile(const std::string& guest_path, uint32_t access, Disposition disposition) {
  const bool write = access & kGenericWrite;
  const bool create = Creates(disposition);
  const bool empty = Empties(disposition);

  // Whoever writes or empties joins any replacement under way for this path; a reader gets only
  // one that FindReadablePending lets it see.
  auto pending = write || empty ? FindPending(guest_path) : FindReadablePending(guest_path);
  std::string path = HostPath(guest_path, PathAccess::kRead);
  platform::FileStatus status;
  // A file counts as existing also when only its replacement is there.
  const bool existed = !platform::GetStatus(path, status) || pending;
  // Asked before the test for a folder, so kCreateNew on an existing folder reports that the name
  // is taken.
  if (existed && disposition == Disposition::kCreateNew) return {.error = hle::kErrorFileExists};
  if (status.folder) return {.error = hle::kErrorAccessDenied};
  // Must come before MakeDirs below, which would otherwise make that very folder.
  if (create && IsInMissingFolder(guest_path)) return {.error = hle::kErrorPathNotFound};

  std::error_code error;
  // The path for reading is enough unless something on the disk is to change. A pending
  // replacement has already been through this block when it began.
  if (!pending && (write || empty || (create && !existed))) {
    // An existing file whose contents stay is updated; a new or emptied one is written from
    // nothing, and HostPath is told which.
    const bool update = existed && !empty;
    path = HostPath(guest_path, update ? PathAccess::kUpdate : PathAccess::kWrite, error);
    if (create) MakeDirs(path.substr(0, path.rfind('/')));
    // An existing file is not emptied in place if a replacement can be begun for it. Without one,
    // and without an error, the open below truncates the file itself.
    if (existed && empty) pending = BeginPending(guest_path, path, error);
    if (pending) TakeOverWriters(path, *pending);
  }
  int fd = -1;
  if (!error) {
    // A guest that asks for neither reading nor writing still gets a readable descriptor, as the
    // host needs some mode. For kCreateNew, exclusive covers a file that appears between the check
    // above and the open.
    const platform::OpenMode mode{.read = !write || (access & kGenericRead),
                                  .write = write,
                                  .create = create && !existed,
                                  .exclusive = disposition == Disposition::kCreateNew,
                                  .truncate = empty};
    fd = pending ? pending->Open(mode, error) : platform::OpenFile(path, mode, error);
    // Only for a file made directly by this call. It has to precede the FileObject below, whose
    // constructor reads the dates of a writable file.
    if (mode.create && !pending && !error) platform::DateAsSuccessor(fd, path);
  }
  TraceOpen(guest_path, path, error);
  // Errors from mapping the path, from beginning the replacement and from opening all come out
  // here.
  if (error) return {.error = ErrnoToWin(error)};
  // Letting go of the replacement keeps the closing of this handle from finishing it while others
  // still write.
  if (!write && !empty) pending = nullptr;  // a mere reader
  return {.file = std::make_shared<FileObject>(fd, write, std::move(pending)), .existed = existed};
}

// Call it only with an actual error: whatever is not listed, an empty code included, comes out as
// access denied.
uint32_t ErrnoToWin(const std::error_code& error) {
  if (error == std::errc::no_such_file_or_directory) return hle::kErrorFileNotFound;
  if (error == std::errc::not_a_directory) return hle::kErrorPathNotFound;
  if (error == std::errc::file_exists) return hle::kErrorFileExists;
  if (error == std::errc::no_space_on_device || error == std::errc::file_too_large) {
    return hle::kErrorDiskFull;
  }
  if (error == std::errc::device_or_resource_busy) return hle::kErrorSharingViolation;
  return hle::kErrorAccessDenied;
}

uint32_t AttributesOf(const platform::FileStatus& status, std::string_view name) {
  constexpr uint32_t kReadOnly = 0x01;
  constexpr uint32_t kHidden = 0x02;
  constexpr uint32_t kDirectory = 0x10;
  constexpr uint32_t kNormal = 0x80;
  uint32_t attributes = status.owner_may_write ? 0 : kReadOnly;
  if (status.folder) attributes |= kDirectory;
  if (attributes == 0) attributes = kNormal;
  // A leading dot is how the host marks hidden files; "." and ".." are the folder entries and stay
  // visible. An empty name, for a file known only by its handle, never counts as hidden.
  if (name.starts_with('.') && name != "." && name != "..") attributes |= kHidden;
  return attributes;
}

// Writes the times of creation, access and last change, 8 bytes each. The time of change also
// serves as that of creation, and all are whole seconds.
void PutFileTimes(gaddr address, const platform::FileStatus& status) {
  Wr64(address, FileTimeOf(status.modified));
  Wr64(address + 8, FileTimeOf(status.accessed));
  Wr64(address + 16, FileTimeOf(status.modified));
}

namespace hle {
namespace {

constexpr int64_t kLastPosition = INT32_MAX;  // positions and sizes are 32-bit
constexpr uint32_t kInvalidSetFilePointer = 0xFFFFFFFF;
constexpr uint32_t kInvalidFileSize = 0xFFFFFFFF;

// What the guest calls a file: one on the disk, or a standard stream. It stays open meanwhile.
struct OpenFile {
  explicit OpenFile(uint32_t handle)
      : object(GetHandle(handle)), fd(object ? FileFd(object.get()) : -1) {}
  explicit operator bool() const { return fd >= 0; }

  // Null for a standard stream.
  FileObject* disk_file() const {
    // Valid only after the test for a usable file, as it looks into the object without checking
    // it.
    return object->type == KObject::Type::File ? static_cast<FileObject*>(object.get()) : nullptr;
  }
  std::error_code Write(const void* bytes, size_t size) const {
    size_t done = 0;
    // A disk file goes through its object, for the sake of its dates and its replacement; a
    // standard stream goes straight to the host.
    return disk_file() ? disk_file()->Write(bytes, size) : platform::Write(fd, bytes, size, done);
  }

  const std::shared_ptr<KObject> object;
  const int fd;
};

uint64_t CreateFile(const std::string& name, uint32_t access, Disposition disposition) {
  const OpenedFile opened = OpenGuestFile(name, access, disposition);
  // The failure value is the invalid handle, not the 0 that Fail gives elsewhere.
  if (!opened.file) return Fail(opened.error, HandleRet(kInvalidHandle));
  // Set on success too: with kCreateAlways and kOpenAlways this is how the guest learns that the
  // file was already there. kCreateNew cannot get here with an existing file.
  SetLastError(opened.existed && Creates(disposition) ? kErrorAlreadyExists : kErrorSuccess);
  return HandleRet(NewHandle(opened.file));
}

uint64_t hle_CreateFileA(Ctx& c) {
  const std::string name = GStr(Arg(c, 0));
  const uint32_t access = Arg32(c, 1);
  // The arguments in between, share mode and security attributes, are not looked at. A number that
  // matches no disposition neither creates nor empties, so it acts like opening an existing file.
  const auto disposition = static_cast<Disposition>(Arg32(c, 4));
  return CreateFile(name, access, disposition);
}
const Registrar r_CreateFileA("kernel32.dll", "CreateFileA", 7, hle_CreateFileA, kAlso64);

uint64_t hle_CreateFileW(Ctx& c) {
  const std::string name = WidePath(Arg(c, 0));
  const uint32_t access = Arg32(c, 1);
  const auto disposition = static_cast<Disposition>(Arg32(c, 4));
  return CreateFile(name, access, disposition);
}
const Registrar r_CreateFileW("kernel32.dll", "CreateFileW", 7, hle_CreateFileW, kAlso64);

uint64_t hle_ReadFile(Ctx& c) {
  const OpenFile file(Arg32(c, 0));
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  const gaddr done_out = Arg(c, 3);
  const gaddr overlapped = Arg(c, 4);
  if (!file) return Fail(kErrorInvalidHandle);
  // Stops the program rather than reading from the current position, which would give the guest
  // the wrong bytes.
  if (overlapped) FatalF("ReadFile with OVERLAPPED is not supported");
  lazy::Touch(buffer, size);
  size_t done = 0;
  if (size > 0) {
    // On failure the count is not written. Otherwise the call succeeds however few bytes came, and
    // the count tells the guest how many.
    if (const auto error = platform::Read(file.fd, GPtr(buffer), size, done)) {
      return Fail(ErrnoToWin(error));
    }
  }
  if (done_out) Wr32(done_out, static_cast<uint32_t>(done));
  return 1;
}
const Registrar r_ReadFile("kernel32.dll", "ReadFile", 5, hle_ReadFile, kAlso64);

uint64_t hle_WriteFile(Ctx& c) {
  const OpenFile file(Arg32(c, 0));
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  const gaddr done_out = Arg(c, 3);
  if (!file) return Fail(kErrorInvalidHandle);
  lazy::Touch(buffer, size);
  const std::error_code error = file.Write(GPtr(buffer), size);
  // Reports all or nothing. For a disk file that agrees with the position, which FileObject::Write
  // puts back after a failure.
  if (done_out) Wr32(done_out, error ? 0 : size);
  return error ? Fail(ErrnoToWin(error)) : 1;
}
const Registrar r_WriteFile("kernel32.dll", "WriteFile", 5, hle_WriteFile, kAlso64);

// Moves the position and gives the new one; none when it would leave what 32 bits can tell.
std::optional<int64_t> Seek(int fd, int32_t distance, uint32_t method) {
  constexpr uint32_t kFileBegin = 0;
  constexpr uint32_t kFileCurrent = 1;
  int64_t base = 0;
  platform::FileStatus status;
  if (method == kFileCurrent) {
    // Any method other than the first two counts from the end of the file.
    if (platform::GetPosition(fd, base)) return std::nullopt;
  } else if (method != kFileBegin) {
    if (platform::GetStatus(fd, status)) return std::nullopt;
    base = static_cast<int64_t>(status.size);
  }
  // Added in 64 bits, so it cannot overflow: one byte beyond 2147483647 gives 2147483648 and is
  // refused below instead of turning negative.
  const int64_t position = base + distance;
  // SetPosition comes last, so a target out of range leaves the position where it was.
  if (position < 0 || position > kLastPosition || platform::SetPosition(fd, position)) {
    return std::nullopt;
  }
  return position;
}

uint64_t hle_SetFilePointer(Ctx& c) {
  const OpenFile file(Arg32(c, 0));
  const auto distance = static_cast<int32_t>(Arg32(c, 1));
  const gaddr high = Arg(c, 2);
  const uint32_t method = Arg32(c, 3);
  if (!file) return Fail(kErrorInvalidHandle, kInvalidSetFilePointer);
  const auto position = Seek(file.fd, distance, method);
  if (!position) return Fail(kErrorInvalidParameter, kInvalidSetFilePointer);
  // A position never needs more than 31 bits, so its high half is 0 and the result cannot be
  // mistaken for kInvalidSetFilePointer.
  if (high) Wr32(high, 0);
  SetLastError(kErrorSuccess);
  return static_cast<uint64_t>(*position);
}
const Registrar r_SetFilePointer("kernel32.dll", "SetFilePointer", 4, hle_SetFilePointer, kAlso64);

// A 32-bit guest passes the distance in two stack slots.
uint64_t hle_SetFilePointerEx(Ctx& c) {
  // In a 64-bit guest the arguments are handle, distance, output and method, at 0 to 3. In a
  // 32-bit one the distance fills slots 1 and 2, which moves the output to 3 and the method to 4.
  const int32_t behind_distance = g_proc->x64 ? 2 : 3;
  const OpenFile file(Arg32(c, 0));
  // Only the low half is read, and it carries the sign of any distance that fits: for -5 it is
  // 0xFFFFFFFB, which is -5 again.
  const auto distance = static_cast<int32_t>(Arg32(c, 1));
  const gaddr position_out = Arg(c, behind_distance);
  const uint32_t method = Arg32(c, behind_distance + 1);
  if (!file) return Fail(kErrorInvalidHandle);
  const auto position = Seek(file.fd, distance, method);
  if (!position) return Fail(kErrorInvalidParameter);
  if (position_out) Wr64(position_out, static_cast<uint64_t>(*position));
  return 1;
}
const Registrar r_SetFilePointerEx("kernel32.dll", "SetFilePointerEx", 5, hle_SetFilePointerEx,
                                   kAlso64);

uint64_t hle_SetEndOfFile(Ctx& c) {
  const OpenFile file(Arg32(c, 0));
  if (!file) return Fail(kErrorInvalidHandle);
  // A standard stream has no end to set.
  if (!file.disk_file()) return Fail(kErrorAccessDenied);
  const std::error_code error = file.disk_file()->SetEnd();
  return error ? Fail(ErrnoToWin(error)) : 1;
}
const Registrar r_SetEndOfFile("kernel32.dll", "SetEndOfFile", 1, hle_SetEndOfFile);

uint64_t hle_GetFileSize(Ctx& c) {
  const OpenFile file(Arg32(c, 0));
  const gaddr high = Arg(c, 1);
  platform::FileStatus status;
  // GetStatus gives an error code, so true means that it failed.
  if (!file || platform::GetStatus(file.fd, status)) {
    return Fail(kErrorInvalidHandle, kInvalidFileSize);
  }
  if (high) Wr32(high, 0);
  return static_cast<uint32_t>(status.size);
}
const Registrar r_GetFileSize("kernel32.dll", "GetFileSize", 2, hle_GetFileSize);

uint64_t hle_GetFileTime(Ctx& c) {
  const OpenFile file(Arg32(c, 0));
  const gaddr created = Arg(c, 1);
  const gaddr accessed = Arg(c, 2);
  const gaddr written = Arg(c, 3);
  platform::FileStatus status;
  if (!file || platform::GetStatus(file.fd, status)) return Fail(kErrorInvalidHandle);
  // Gives the time of change as that of creation, in agreement with PutFileTimes.
  if (created) Wr64(created, FileTimeOf(status.modified));
  if (accessed) Wr64(accessed, FileTimeOf(status.accessed));
  if (written) Wr64(written, FileTimeOf(status.modified));
  return 1;
}
const Registrar r_GetFileTime("kernel32.dll", "GetFileTime", 4, hle_GetFileTime);

uint64_t hle_FlushFileBuffers(Ctx& c) {
  const OpenFile file(Arg32(c, 0));
  // A standard stream has nothing to bring to the disk, so the answer is success.
  if (!file || !file.disk_file()) return 1;
  const std::error_code error = platform::Sync(file.fd);
  return error ? Fail(ErrnoToWin(error)) : 1;
}
const Registrar r_FlushFileBuffers("kernel32.dll", "FlushFileBuffers", 1, hle_FlushFileBuffers,
                                   kAlso64);

uint64_t hle_GetFileType(Ctx& c) {
  constexpr uint32_t kDisk = 1;
  constexpr uint32_t kCharacterDevice = 2;
  const auto object = GetHandle(Arg32(c, 0));
  if (!object) return Fail(kErrorInvalidHandle);
  // Only standard streams count as a character device; any other object behind the handle is
  // reported as a disk file.
  return object->type == KObject::Type::StdIo ? kCharacterDevice : kDisk;
}
const Registrar r_GetFileType("kernel32.dll", "GetFileType", 1, hle_GetFileType);

uint64_t hle_GetFileInformationByHandle(Ctx& c) {
  const OpenFile file(Arg32(c, 0));
  const gaddr info = Arg(c, 1);
  platform::FileStatus status;
  if (!file || !file.disk_file() || platform::GetStatus(file.fd, status)) {
    return Fail(kErrorInvalidHandle);
  }
  Wr32(info, AttributesOf(status, ""));
  // Three times of 8 bytes fill offsets 4 to 27, so the volume's serial number follows at 28.
  PutFileTimes(info + 4, status);
  Wr32(info + 28, kVolumeSerial);
  Wr32(info + 32, 0);  // the high half of the size
  Wr32(info + 36, static_cast<uint32_t>(status.size));
  Wr32(info + 40, status.links);
  Wr32(info + 44, 0);  // the high half of the serial number
  Wr32(info + 48, static_cast<uint32_t>(status.serial));
  return 1;
}
const Registrar r_GetFileInformationByHandle("kernel32.dll", "GetFileInformationByHandle", 2,
                                             hle_GetFileInformationByHandle, kAlso64);

}  // namespace
}  // namespace hle
}  // namespace recomp
