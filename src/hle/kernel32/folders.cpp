// Folders, searches and the management of files. A guest folder is the union of its layers; all
// changes go to the overlay, and a file that only a read-only layer has can neither be deleted nor
// moved.
#include <filesystem>
#include <map>
#include <set>
#include <vector>

#include "base/ascii.h"
#include "hle/answer.h"
#include "hle/buffers.h"
#include "hle/kernel32/files.h"
#include "hle/kernel32/paths.h"
#include "hle/kernel32/pending_files.h"
#include "hle/kernel32/text.h"
#include "hle/kernel32/wildcards.h"
#include "hle/win32_errors.h"
#include "platform/fd.h"
#include "platform/files.h"
#include "platform/replacement.h"
#include "runtime/imports/hle.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

// One entry of a search. The host path serves to ask for the status later, while the name is what
// the mask is compared with and what the guest receives.
struct FoundFile {
  std::string host_path;
  std::string name;  // as the guest reads it
};

// The state behind a search handle. The list is complete when the search starts and does not
// change afterwards, so files made later do not appear in it; the status of an entry is read only
// when the entry is handed out.
struct FindObject : KObject {
  FindObject(std::string guest_folder, std::vector<FoundFile> found)
      : KObject(Type::Find), folder(std::move(guest_folder)), entries(std::move(found)) {}

  const std::string folder;  // absolute, with a backslash at its end
  const std::vector<FoundFile> entries;
  // Index of the entry to hand out next. FillFindData advances it, and the search is over when it
  // equals the number of entries.
  size_t next = 0;
};

// The files of a host folder in the order in which other systems list them: by name, whatever the
// letter case.
std::vector<FoundFile> FilesIn(const std::string& folder) {
  // The key sorts by the lower-case name first. The name itself is the second part, so that two
  // files differing only in case both stay in the map: "b", "a" and "A" come out as "A", "a", "b".
  std::map<std::pair<std::string, std::string>, FoundFile> files;
  for (const std::string& name : platform::NamesIn(folder)) {
    // Names with this suffix are left out, so a guest's search never lists them.
    if (name.ends_with(platform::kPartSuffix)) continue;
    files[{ascii::Lower(name), name}] = {folder + "/" + name, win32::Utf8ToAnsi(name)};
  }
  // The two folder entries are placed ahead of the sorted names and not among them, since a name
  // such as "!x" would sort before ".".
  std::vector<FoundFile> sorted{{folder, "."}, {folder + "/..", ".."}};
  for (auto& [key, file] : files) sorted.push_back(std::move(file));
  return sorted;
}

// Merges the layers of a guest folder into one list. HostDirs gives the folders in order of
// precedence, and the entries stay grouped by layer, sorted only within each. The result is empty
// when no layer has a match.
std::vector<FoundFile> Search(const std::string& guest_folder, const std::string& pattern) {
  std::string mask = win32::FoldCase(pattern);
  // In Win32 this mask means all files, also those without a dot. Taken literally it would miss a
  // name like "SAVE".
  if (mask == "*.*") mask = "*";
  std::vector<FoundFile> found;
  std::set<std::string> seen;  // an earlier layer hides equal names of a later one
  for (const std::string& folder : HostDirs(guest_folder)) {
    // A layer need not have the folder. The form with an error code keeps a missing or unreadable
    // folder from throwing.
    if (std::error_code error; !std::filesystem::is_directory(folder, error)) continue;
    for (FoundFile& file : FilesIn(folder)) {
      const std::string key = win32::FoldCase(file.name);
      // A name is noted as seen only after it matches, and insert tells whether it is new. If the
      // first layer has "Save.dat" and the second "SAVE.DAT", only the first is listed. In the
      // same way "." and ".." appear once, however many layers have the folder.
      if (WildcardMatch(mask, key) && seen.insert(key).second) found.push_back(std::move(file));
    }
  }
  return found;
}

// Writes the next entry as a WIN32_FIND_DATAA.
void FillFindData(gaddr data, FindObject& search) {
  constexpr uint32_t kFindDataSize = 320;
  constexpr uint32_t kFileName = 44;
  constexpr size_t kLongestName = 259;
  // There must be an entry left, as nothing is checked here. FindFirstFileA makes sure that the
  // list is not empty, and FindNextFileA compares the index with the size.
  const FoundFile& file = search.entries[search.next++];
  // The folder ends with a backslash, so the sum is a full guest path. While a file is pending,
  // its status comes from the pending file and not from the host path.
  const auto pending = FindReadablePending(search.folder + file.name);
  platform::FileStatus status;
  pending ? pending->GetStatus(status) : platform::GetStatus(file.host_path, status);
  // Clearing the structure also sets what is not written below: the high half of the size at
  // offset 28, the reserved fields and the short name, which stays empty.
  std::memset(GPtr(data), 0, kFindDataSize);
  Wr32(data, AttributesOf(status, file.name));
  PutFileTimes(data + 4, status);
  Wr32(data + 32, static_cast<uint32_t>(status.size));
  // The name field has 260 bytes, so 259 characters and the closing zero just fill it. A longer
  // name is cut so as not to run into the short name behind it.
  PutStr(data + kFileName, file.name.substr(0, kLongestName));
}

uint64_t hle_FindFirstFileA(Ctx& c) {
  const std::string path = AbsGuest(GStr(Arg(c, 0)));
  const gaddr data = Arg(c, 1);
  // Splits the path after its last backslash: "C:\GAME\*.sav" becomes the folder "C:\GAME\" and
  // the pattern "*.sav". Only the last part is used as a mask.
  const size_t name = path.rfind('\\') + 1;
  const std::string folder = path.substr(0, name);
  std::vector<FoundFile> found = Search(folder, path.substr(name));
  // Failure is told by the invalid handle and not by 0, which is what Win32 callers compare with.
  if (found.empty()) return Fail(kErrorFileNotFound, kInvalidHandle);
  const auto search = std::make_shared<FindObject>(folder, std::move(found));
  // The first entry is handed out before the handle exists, so the first FindNextFileA continues
  // with the second.
  FillFindData(data, *search);
  return NewHandle(search);
}
const Registrar r_FindFirstFileA("kernel32.dll", "FindFirstFileA", 2, hle_FindFirstFileA);

uint64_t hle_FindNextFileA(Ctx& c) {
  const auto object = GetHandle(Arg32(c, 0));
  const gaddr data = Arg(c, 1);
  // The type must be checked before the cast below, since the guest may pass a handle of any other
  // kind of object.
  if (!object || object->type != KObject::Type::Find) return Fail(kErrorInvalidHandle);
  auto& search = static_cast<FindObject&>(*object);
  if (search.next == search.entries.size()) return Fail(kErrorNoMoreFiles);
  FillFindData(data, search);
  return 1;
}
const Registrar r_FindNextFileA("kernel32.dll", "FindNextFileA", 2, hle_FindNextFileA);

uint64_t hle_FindClose(Ctx& c) {
  return CloseHandleValue(Arg32(c, 0));
}
const Registrar r_FindClose("kernel32.dll", "FindClose", 1, hle_FindClose);

// What the guest sees of the file; false with a last error.
bool StatGuest(const std::string& path, platform::FileStatus& status, uint32_t& attributes) {
  // A pending file answers for itself. The host path is worked out in either case, because the
  // attributes depend on the file's name there.
  const auto pending = FindReadablePending(path);
  const std::string host_path = HostPath(path, PathAccess::kRead);
  if (const auto error =
          pending ? pending->GetStatus(status) : platform::GetStatus(host_path, status)) {
    SetLastError(ErrnoToWin(error));
    return false;
  }
  attributes = AttributesOf(status, host_path.substr(host_path.rfind('/') + 1));
  return true;
}

uint64_t GetFileAttributes(const std::string& path) {
  constexpr uint32_t kInvalidAttributes = 0xFFFFFFFF;
  platform::FileStatus status;
  uint32_t attributes = 0;
  // StatGuest has already set the last error when it fails, so only the special value is left to
  // return.
  return StatGuest(path, status, attributes) ? attributes : kInvalidAttributes;
}

uint64_t hle_GetFileAttributesA(Ctx& c) {
  return GetFileAttributes(GStr(Arg(c, 0)));
}
const Registrar r_GetFileAttributesA("kernel32.dll", "GetFileAttributesA", 1,
                                     hle_GetFileAttributesA, kAlso64);

uint64_t hle_GetFileAttributesW(Ctx& c) {
  return GetFileAttributes(WidePath(Arg(c, 0)));
}
const Registrar r_GetFileAttributesW("kernel32.dll", "GetFileAttributesW", 1,
                                     hle_GetFileAttributesW, kAlso64);

uint64_t hle_GetFileAttributesExW(Ctx& c) {
  const gaddr path = Arg(c, 0);
  const uint64_t level = Arg(c, 1);
  const gaddr data = Arg(c, 2);
  // Only level 0, the standard information, is laid out below. Another level may expect a
  // different structure, so the process stops rather than fill in the wrong one.
  if (level != 0) FatalF("GetFileAttributesExW: info level %llu", Printable(level));
  platform::FileStatus status;
  uint32_t attributes = 0;
  if (!StatGuest(WidePath(path), status, attributes)) return 0;
  // The structure holds the attributes at 0, three times of 8 bytes from 4 to 27, and the two
  // halves of the size at 28 and 32. This is the start of the layout that FillFindData writes.
  Wr32(data, attributes);
  PutFileTimes(data + 4, status);
  Wr32(data + 28, 0);  // the high half of the size
  Wr32(data + 32, static_cast<uint32_t>(status.size));
  return 1;
}
const Registrar r_GetFileAttributesExW("kernel32.dll", "GetFileAttributesExW", 3,
                                       hle_GetFileAttributesExW, kAlso64);

// Changes of attributes are reported as done but not stored, so a later query still derives them
// from the file's status and name.
const Registrar r_SetFileAttributesA("kernel32.dll", "SetFileAttributesA", 2, Answer<1>);
const Registrar r_SetFileAttributesW("kernel32.dll", "SetFileAttributesW", 2, Answer<1>, kAlso64);

// Turns a host error into the guest's convention: 1 when there is none, otherwise a failure with
// the matching Win32 error.
uint64_t Result(const std::error_code& error) {
  return error ? Fail(ErrnoToWin(error)) : 1;
}

// GetStatus returns an error code, so the negation means that the file was found. Only the host is
// asked, which is why DeleteFile and MoveFile finish pending writes before they rely on this.
bool GuestSees(const std::string& path) {
  platform::FileStatus status;
  return !platform::GetStatus(HostPath(path, PathAccess::kRead), status);
}

// True when the guest sees the file and the overlay does not hold it.
bool InReadOnlyLayer(const std::string& path) {
  // The write path lies in the overlay, while the read path leads to where the file was found.
  // Different paths alone do not prove that the file exists, hence the second test.
  return HostPath(path, PathAccess::kWrite) != HostPath(path, PathAccess::kRead) && GuestSees(path);
}

// Pending writes are finished first, so that the checks and the removal deal with a file on the
// host. A file that only a read-only layer has is refused, as the overlay holds nothing to remove.
uint64_t DeleteFile(const std::string& path) {
  FinishPending(path);
  if (InReadOnlyLayer(path)) return Fail(kErrorAccessDenied);
  const std::string file = HostPath(path, PathAccess::kWrite);
  // Must come before the removal, after which the path no longer names a file whose date could be
  // read.
  platform::LeaveDate(file);
  return Result(platform::RemoveFile(file));
}

uint64_t hle_DeleteFileA(Ctx& c) {
  return DeleteFile(GStr(Arg(c, 0)));
}
const Registrar r_DeleteFileA("kernel32.dll", "DeleteFileA", 1, hle_DeleteFileA, kAlso64);

uint64_t hle_DeleteFileW(Ctx& c) {
  return DeleteFile(WidePath(Arg(c, 0)));
}
const Registrar r_DeleteFileW("kernel32.dll", "DeleteFileW", 1, hle_DeleteFileW, kAlso64);

// Games write a file under another name and move it over the good one. The name must not reach the
// disk before the contents and their date do.
std::error_code PrepareMove(const std::string& from, const std::string& to) {
  const platform::Fd file(from, {.read = true});
  if (file.error()) return file.error();
  platform::LeaveDate(from);
  return platform::SyncAsSuccessor(file.get(), to);
}

std::error_code MoveOnHost(const std::string& from, const std::string& to, bool replace) {
  // If the contents cannot be secured, the move is not tried and both names stay as they were.
  if (const std::error_code error = PrepareMove(from, to)) return error;
  const std::error_code error =
      replace ? platform::MoveReplacing(from, to) : platform::MoveWithoutReplacing(from, to);
  // Success leaves here too, since no error also differs from this one. Only a move between two
  // file systems goes on to the copy.
  if (error != std::errc::cross_device_link) return error;
  // Players link folders to other disks. The guest knows only one.
  const std::error_code not_copied = platform::CopyFile(from, to, replace);
  // The source is removed only after a complete copy, so a failed copy loses nothing. If the
  // removal itself fails, its error is returned and the file exists under both names.
  return not_copied ? not_copied : platform::RemoveFile(from);
}

uint64_t MoveFile(const std::string& from, const std::string& to, bool replace) {
  // What could not be written completely must not be taken for the file.
  if (const std::error_code error = FinishPending(from)) return Result(error);
  // The target is finished as well, so that the status check below finds it on the host and no
  // pending write to it remains when the move begins.
  FinishPending(to);
  if (InReadOnlyLayer(from)) return Fail(kErrorAccessDenied);
  const std::string source = HostPath(from, PathAccess::kWrite);
  const std::string target = HostPath(to, PathAccess::kWrite);
  platform::FileStatus status;
  // The read path is used, so a target that exists only in a read-only layer also counts as
  // existing. When replacing is allowed, the moved file goes to the overlay and hides that one. A
  // folder is never replaced.
  if (!platform::GetStatus(HostPath(to, PathAccess::kRead), status)) {
    if (!replace) return Fail(kErrorAlreadyExists);
    if (status.folder) return Fail(kErrorAccessDenied);
  }
  return Result(MoveOnHost(source, target, replace));
}

uint64_t hle_MoveFileA(Ctx& c) {
  const std::string from = GStr(Arg(c, 0));
  const std::string to = GStr(Arg(c, 1));
  return MoveFile(from, to, false);
}
const Registrar r_MoveFileA("kernel32.dll", "MoveFileA", 2, hle_MoveFileA, kAlso64);

uint64_t hle_MoveFileExW(Ctx& c) {
  constexpr uint32_t kReplaceExisting = 1;
  constexpr uint32_t kCopyAllowed = 2;
  constexpr uint32_t kWriteThrough = 8;
  const gaddr from = Arg(c, 0);
  const gaddr to = Arg(c, 1);
  const uint32_t flags = Arg32(c, 2);
  // Flags without an equivalent here stop the process instead of being ignored: 0xB passes, 0x4
  // does not. Of the three accepted ones only the first changes anything, because MoveOnHost
  // copies between disks and syncs the source in any case.
  if (flags & ~(kReplaceExisting | kCopyAllowed | kWriteThrough)) {
    FatalF("MoveFileExW: flags %X not supported", flags);
  }
  return MoveFile(WidePath(from), WidePath(to), flags & kReplaceExisting);
}
const Registrar r_MoveFileExW("kernel32.dll", "MoveFileExW", 3, hle_MoveFileExW, kAlso64);

uint64_t hle_CopyFileA(Ctx& c) {
  const std::string from = GStr(Arg(c, 0));
  const std::string to = GStr(Arg(c, 1));
  const bool fail_if_exists = Arg32(c, 2) != 0;
  // A pending source is not finished but copied through its own CopyTo, so the guest can go on
  // writing to it.
  const auto pending = FindReadablePending(from);
  const std::string source = HostPath(from, PathAccess::kRead);
  platform::FileStatus status;
  if (const std::error_code error = platform::GetStatus(source, status)) return Result(error);
  // Compares the normalised keys, so two spellings of one path count as the same file. This must
  // precede FinishPending, which would otherwise finish the source itself.
  if (PathKey(from) == PathKey(to)) return Fail(kErrorSharingViolation);
  FinishPending(to);
  const std::string target = HostPath(to, PathAccess::kWrite);
  return Result(pending ? pending->CopyTo(target, !fail_if_exists)
                        : platform::CopyFile(source, target, !fail_if_exists));
}
const Registrar r_CopyFileA("kernel32.dll", "CopyFileA", 3, hle_CopyFileA);

uint64_t CreateDirectory(const std::string& path) {
  if (GuestSees(path)) return Fail(kErrorAlreadyExists);
  const std::string target = HostPath(path, PathAccess::kWrite);
  // The parent may exist only in a read-only layer, and create_directory makes just one level. The
  // folders above it are therefore made in the overlay first.
  MakeDirs(target.substr(0, target.rfind('/')));
  std::error_code error;
  if (std::filesystem::create_directory(target, error)) return 1;
  // create_directory returns false without an error when the folder is already there, so that case
  // needs its own Win32 error.
  return error ? Result(error) : Fail(kErrorAlreadyExists);
}

uint64_t hle_CreateDirectoryA(Ctx& c) {
  const std::string path = GStr(Arg(c, 0));
  return CreateDirectory(path);
}
const Registrar r_CreateDirectoryA("kernel32.dll", "CreateDirectoryA", 2, hle_CreateDirectoryA,
                                   kAlso64);

uint64_t hle_CreateDirectoryW(Ctx& c) {
  const std::string path = WidePath(Arg(c, 0));
  return CreateDirectory(path);
}
const Registrar r_CreateDirectoryW("kernel32.dll", "CreateDirectoryW", 2, hle_CreateDirectoryW,
                                   kAlso64);

// Works on the overlay's folder only; the read-only layers are left as they are.
uint64_t RemoveDirectory(const std::string& path) {
  FinishPending(path);
  return Result(platform::RemoveFolder(HostPath(path, PathAccess::kWrite)));
}

uint64_t hle_RemoveDirectoryA(Ctx& c) {
  return RemoveDirectory(GStr(Arg(c, 0)));
}
const Registrar r_RemoveDirectoryA("kernel32.dll", "RemoveDirectoryA", 1, hle_RemoveDirectoryA,
                                   kAlso64);

uint64_t hle_RemoveDirectoryW(Ctx& c) {
  return RemoveDirectory(WidePath(Arg(c, 0)));
}
const Registrar r_RemoveDirectoryW("kernel32.dll", "RemoveDirectoryW", 1, hle_RemoveDirectoryW,
                                   kAlso64);

// One fixed drive, always with the same room.
constexpr uint64_t kFreeBytes = 0x200000000;
// That is 64 GiB with 8 GiB free. Both exceed 32 bits, so they are written as 64-bit values.
constexpr uint64_t kTotalBytes = 0x1000000000;

uint64_t hle_GetDriveTypeA(Ctx&) {
  constexpr uint32_t kDriveFixed = 3;
  return kDriveFixed;
}
const Registrar r_GetDriveTypeA("kernel32.dll", "GetDriveTypeA", 1, hle_GetDriveTypeA);

uint64_t hle_GetLogicalDriveStringsA(Ctx& c) {
  // The explicit length keeps the zero after the backslash in the view. Without it the view would
  // end before that zero and hold three characters.
  constexpr std::string_view kDrives("C:\\\0", 4);  // each drive and then the list end with a zero
  const uint32_t size = Arg32(c, 0);
  const gaddr buffer = Arg(c, 1);
  return CopyOut(buffer, size, kDrives);
}
const Registrar r_GetLogicalDriveStringsA("kernel32.dll", "GetLogicalDriveStringsA", 2,
                                          hle_GetLogicalDriveStringsA);

// The path in the first argument is not read, as there is only one drive. Each of the three
// results is optional, and a null address skips it.
uint64_t hle_GetDiskFreeSpaceExA(Ctx& c) {
  const gaddr available = Arg(c, 1);
  const gaddr total = Arg(c, 2);
  const gaddr free = Arg(c, 3);
  if (available) Wr64(available, kFreeBytes);
  if (total) Wr64(total, kTotalBytes);
  if (free) Wr64(free, kFreeBytes);
  return 1;
}
const Registrar r_GetDiskFreeSpaceExA("kernel32.dll", "GetDiskFreeSpaceExA", 4,
                                      hle_GetDiskFreeSpaceExA);

// The root path in argument 0 is ignored. Every result is optional and skipped when its address is
// null, and the two texts are passed with the size of their buffers so that they can be cut to
// fit.
uint64_t hle_GetVolumeInformationA(Ctx& c) {
  constexpr uint32_t kLongestComponent = 255;
  constexpr uint32_t kFileSystemFlags = 0x000700FF;
  const gaddr label = Arg(c, 1);
  const uint32_t label_size = Arg32(c, 2);
  const gaddr serial = Arg(c, 3);
  const gaddr longest_component = Arg(c, 4);
  const gaddr flags = Arg(c, 5);
  const gaddr file_system = Arg(c, 6);
  const uint32_t file_system_size = Arg32(c, 7);
  if (label) PutCutText(label, label_size, ascii::Upper(Game().id));
  if (serial) Wr32(serial, kVolumeSerial);
  if (longest_component) Wr32(longest_component, kLongestComponent);
  if (flags) Wr32(flags, kFileSystemFlags);
  if (file_system) PutCutText(file_system, file_system_size, "NTFS");
  return 1;
}
const Registrar r_GetVolumeInformationA("kernel32.dll", "GetVolumeInformationA", 8,
                                        hle_GetVolumeInformationA);

}  // namespace
}  // namespace recomp::hle
