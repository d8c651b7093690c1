/*
 * Turns the paths that the guest names into host paths, and answers the kernel32 calls about the
 * current folder, full names and temporary files. A path is first made absolute, then placed in
 * the install folder or the data folder, then matched part by part against what lies on the host's
 * disk. Inside the install folder a read takes the strongest layer that has the file, while a
 * write gets a path in the overlay. The current folder is guarded by a mutex that is not
 * recursive, so nothing that resolves a relative path may run while it is held. The translation
 * folder has no lock, and must be set before guest threads resolve paths.
 */
#include "hle/kernel32/paths.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <mutex>

#include "base/ascii.h"
#include "hle/buffers.h"
#include "hle/kernel32/text.h"
#include "hle/win32_errors.h"
#include "platform/descriptors.h"
#include "platform/files.h"
#include "platform/replacement.h"
#include "runtime/imports/hle.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

namespace fs = std::filesystem;

constexpr size_t kDriveRoot = 3;  // "C:\"

std::mutex g_cwd_mu;
std::string g_cwd;          // empty for the install folder
std::string g_translation;  // empty for none

std::string OverlayRoot() {
  return DataDir() + "/install";
}
std::string UserDataRoot() {
  return DataDir() + "/drive_c";
}

// The named parts of a path behind its drive root. A path cannot lead above that root.
std::vector<std::string> Components(std::string_view path) {
  std::vector<std::string> components;
  while (!path.empty()) {
    const std::string_view component = path.substr(0, path.find('\\'));
    // The last component has no backslash behind it, so the length is capped: removing more than
    // is left would be undefined.
    path.remove_prefix(std::min(path.size(), component.size() + 1));
    if (component == "..") {
      // With nothing left to remove, ".." is dropped: "a\..\..\b" gives just "b".
      if (!components.empty()) components.pop_back();
    } else if (!component.empty() && component != ".") {
      components.emplace_back(component);
    }
  }
  return components;
}

bool IsDriveQualified(const std::string& path) {
  return path.size() >= 2 && path[1] == ':';
}

// Where a guest path lies: in the install folder, or in the data folder's copy of drive C:.
struct Place {
  bool in_install = false;
  std::vector<std::string> components;  // behind that folder
};

Place PlaceOf(const std::string& guest_path) {
  const std::string path = AbsGuest(guest_path);
  const std::string install = GuestGameDir();
  // The match must end where the path ends or at a backslash. With the install folder "C:\Game",
  // "C:\GAME\a" lies inside, but "C:\GameOld\a" does not.
  if (ascii::EqualNoCase(std::string_view(path).substr(0, install.size()), install) &&
      (path.size() == install.size() || path[install.size()] == '\\')) {
    return {true, Components(std::string_view(path).substr(install.size()))};
  }
  // AbsGuest gives at least "X:\", so there are always three characters to skip.
  std::vector<std::string> components = Components(std::string_view(path).substr(kDriveRoot));
  // Each other drive is a folder of drive C:.
  if (path[0] != 'C') {
    // AbsGuest has put the drive letter in upper case, which makes the plain comparison with 'C'
    // enough. "D:\Saves" becomes "drive_d", "Saves".
    components.insert(components.begin(), std::string("drive_") + ascii::Lower(path[0]));
  }
  return {false, components};
}

bool Exists(const std::string& path) {
  // The overload with an error code keeps a lookup that fails from throwing.
  std::error_code error;
  return fs::exists(path, error);
}

bool IsFolder(const std::string& path) {
  std::error_code error;
  return fs::is_directory(path, error);
}

// Equal for host names that the guest takes for the same. Whatever Windows-1252 lacks has become
// "?" there, which Windows allows in no name.
std::string NameKey(std::string_view host_name) {
  return win32::FoldCase(win32::Utf8ToAnsi(host_name));
}

// The host path below `root`, each part in the letter case that it has there; a part that is
// missing keeps the guest's.
std::string Resolve(const std::string& root, const std::vector<std::string>& components) {
  std::string path = root;
  for (const std::string& component : components) {
    const std::string name = win32::AnsiToUtf8(component);
    // Looks in the folder found so far, so each part depends on the spelling of those before it.
    // If the host has "Maps", a guest's "MAPS" continues below "Maps". Without components the
    // result is the root itself.
    const std::string entry = platform::FindEntry(path, name, NameKey);
    path.append("/").append(entry.empty() ? name : entry);
  }
  return path;
}

// The file in the strongest of the layers that are never written.
std::string ResolveReadOnly(const std::vector<std::string>& components) {
  if (!g_translation.empty()) {
    const std::string translated = Resolve(g_translation, components);
    // The translation counts only where it has the entry. Otherwise the path in the game's folder
    // is returned untested, so callers must check for themselves whether it exists.
    if (Exists(translated)) return translated;
  }
  return Resolve(g_proc->game_dir, components);
}

std::string FolderOf(const std::string& path) {
  return path.substr(0, path.rfind('/'));
}

}  // namespace

std::string AbsGuest(std::string path) {
  std::ranges::replace(path, '/', '\\');
  if (!IsDriveQualified(path)) {
    path = path.starts_with('\\') ? "C:" + path : GuestCurrentDir() + "\\" + path;
  } else if (path.size() > 2 && path[2] != '\\') {
    // Relative to the current folder of that drive; only the current drive has one.
    const std::string current = GuestCurrentDir();
    // With "C:\Game" as the current folder, "c:a.txt" becomes "C:\Game\a.txt" and "D:a.txt"
    // becomes "D:\a.txt".
    const bool same_drive = ascii::Upper(path[0]) == ascii::Upper(current[0]);
    path = (same_drive ? current : path.substr(0, 2)) + "\\" + path.substr(2);
  }
  std::string absolute{ascii::Upper(path[0]), ':', '\\'};
  for (const std::string& component : Components(std::string_view(path).substr(2))) {
    // The root already ends in a backslash, so only later parts need one before them. As a result,
    // only a bare drive root ends in a backslash.
    if (absolute.size() > kDriveRoot) absolute += '\\';
    absolute += component;
  }
  return absolute;
}

std::string PathKey(const std::string& guest_path) {
  return win32::FoldCase(AbsGuest(guest_path));
}

// Drops the error of a failed kUpdate copy. The path returned is the same either way.
std::string HostPath(const std::string& guest_path, PathAccess access) {
  std::error_code ignored;
  return HostPath(guest_path, access, ignored);
}

std::string HostPath(const std::string& guest_path, PathAccess access, std::error_code& error) {
  error.clear();
  const Place place = PlaceOf(guest_path);
  // There is a single layer here, so the kind of access makes no difference and nothing is ever
  // copied.
  if (!place.in_install) return Resolve(UserDataRoot(), place.components);
  std::string overlay = Resolve(OverlayRoot(), place.components);
  if (access == PathAccess::kRead) {
    return Exists(overlay) ? overlay : ResolveReadOnly(place.components);
  }
  // The overlay gets the folders that the game finds in the layers below it.
  if (!place.components.empty() && !Exists(FolderOf(overlay))) {
    const std::vector<std::string> parent(place.components.begin(), place.components.end() - 1);
    // Only a folder that a lower layer has is made. One that is missing everywhere stays missing,
    // so the guest cannot create a file in it by accident.
    if (IsFolder(ResolveReadOnly(parent))) MakeDirs(FolderOf(overlay));
  }
  if (access == PathAccess::kUpdate && !Exists(overlay)) {
    const std::string original = ResolveReadOnly(place.components);
    // An original that is missing or is no regular file is not an error: nothing is copied, and
    // the overlay path is returned as it is.
    std::error_code missing;
    if (fs::is_regular_file(original, missing)) {
      // Must not replace: if another thread has put its copy there since the test above, the guest
      // may already have changed it.
      error = platform::CopyFile(original, overlay, false);
      // Another thread was faster.
      if (error == std::errc::file_exists) error.clear();
    }
  }
  return overlay;
}

std::vector<std::string> HostDirs(const std::string& guest_folder) {
  const Place place = PlaceOf(guest_folder);
  if (!place.in_install) return {Resolve(UserDataRoot(), place.components)};
  // The same order as in HostPath for reading, so that of two entries with the same name the
  // earlier is the one that opens. None of the folders is tested for existence.
  std::vector<std::string> folders{Resolve(OverlayRoot(), place.components)};
  if (!g_translation.empty()) folders.push_back(Resolve(g_translation, place.components));
  folders.push_back(Resolve(g_proc->game_dir, place.components));
  return folders;
}

std::string GuestGameDir() {
  return Game().guest_dir;
}
std::string GuestExePath() {
  return GuestGameDir() + "\\" + Game().exe_name;
}

std::string GuestCurrentDir() {
  const std::lock_guard lock(g_cwd_mu);
  // The game's folder stands in until the guest has set a folder successfully.
  return g_cwd.empty() ? GuestGameDir() : g_cwd;
}

void SetTranslationFiles(const std::string& folder) {
  g_translation = folder;
}

std::string NarrowPath(std::u16string_view path) {
  for (const char16_t unit : path) {
    // The whole path is checked before it is converted, because a substituted character would make
    // it name a different file.
    bool lossy = false;
    win32::UnicodeToCp1252(unit, &lossy);
    if (lossy) {
      FatalF("path with a character outside Windows-1252 (U+%04X): not supported", unit);
    }
  }
  return win32::Narrow(path);
}

std::string WidePath(gaddr address) {
  return NarrowPath(GWStr(address));
}

namespace hle {
namespace {

uint64_t hle_GetCurrentDirectoryA(Ctx& c) {
  const uint32_t size = Arg32(c, 0);
  const gaddr buffer = Arg(c, 1);
  return CopyOut(buffer, size, GuestCurrentDir());
}
const Registrar r_GetCurrentDirectoryA("kernel32.dll", "GetCurrentDirectoryA", 2,
                                       hle_GetCurrentDirectoryA);

uint64_t hle_SetCurrentDirectoryA(Ctx& c) {
  // Stored as an absolute path, since AbsGuest puts it in front of relative ones. AbsGuest may
  // itself take `g_cwd_mu` through GuestCurrentDir, so the lock below has to wait until the path
  // is resolved.
  const std::string folder = AbsGuest(GStr(Arg(c, 0)));
  if (!IsFolder(HostPath(folder, PathAccess::kRead))) return Fail(kErrorPathNotFound);
  const std::lock_guard lock(g_cwd_mu);
  g_cwd = folder;
  return 1;
}
const Registrar r_SetCurrentDirectoryA("kernel32.dll", "SetCurrentDirectoryA", 1,
                                       hle_SetCurrentDirectoryA);

uint64_t hle_GetFullPathNameA(Ctx& c) {
  const std::string path = AbsGuest(GStr(Arg(c, 0)));
  const uint32_t size = Arg32(c, 1);
  const gaddr buffer = Arg(c, 2);
  const gaddr file_part_out = Arg(c, 3);
  const uint32_t length = CopyOut(buffer, size, path);
  // The file part is a pointer into the buffer, so it is written only if the path fitted there.
  if (length < size && file_part_out) {
    // In "C:\a\b.txt" the last backslash is at 4, so the pointer is the buffer's address plus 5.
    // For "C:\" nothing follows the backslash, and the guest gets null.
    const size_t file = path.rfind('\\') + 1;
    Wr32(file_part_out, file == path.size() ? 0 : static_cast<uint32_t>(buffer + file));
  }
  return length;
}
const Registrar r_GetFullPathNameA("kernel32.dll", "GetFullPathNameA", 4, hle_GetFullPathNameA);

uint64_t hle_GetLongPathNameA(Ctx& c) {
  const std::string path = GStr(Arg(c, 0));
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  return CopyOut(buffer, size, path);
}
const Registrar r_GetLongPathNameA("kernel32.dll", "GetLongPathNameA", 3, hle_GetLongPathNameA);

uint64_t hle_GetTempPathA(Ctx& c) {
  const uint32_t size = Arg32(c, 0);
  const gaddr buffer = Arg(c, 1);
  const std::string folder = R"(C:\TEMP\)";
  // The folder is made on each call, so that the guest can create files in it at once.
  MakeDirs(HostPath(folder, PathAccess::kWrite));
  return CopyOut(buffer, size, folder);
}
const Registrar r_GetTempPathA("kernel32.dll", "GetTempPathA", 2, hle_GetTempPathA);

// Makes an empty file. False only when one was there.
bool ReserveName(const std::string& guest_path) {
  std::error_code error;
  // Exclusive creation tests and creates in one step, so two threads cannot reserve the same name.
  const int fd = platform::OpenFile(HostPath(guest_path, PathAccess::kWrite),
                                    {.write = true, .create = true, .exclusive = true}, error);
  if (!error) platform::CloseFile(fd);
  // Any other failure also ends the caller's search, since a different number would not help.
  return error != std::errc::file_exists;
}

uint64_t hle_GetTempFileNameA(Ctx& c) {
  constexpr size_t kPrefixLength = 3;
  constexpr uint32_t kNumbers = 0x10000;
  // Shared by all guest threads. It starts at 1 because 0 is how the guest asks for a number to be
  // chosen.
  static std::atomic<uint32_t> next = 1;
  std::string folder = GStr(Arg(c, 0));
  const std::string prefix = GStr(Arg(c, 1)).substr(0, kPrefixLength);
  uint32_t number = Arg32(c, 2);
  const gaddr name_out = Arg(c, 3);
  if (!folder.empty() && !folder.ends_with('\\')) folder += '\\';
  const auto name = [&] {
    char text[16];
    // Only the low 16 bits go into the name: prefix "sav" and number 0x1002A give "sav2A.TMP". The
    // longest text has 3 + 4 + 4 characters and its terminator, which fits the array.
    std::snprintf(text, sizeof text, "%s%X.TMP", prefix.c_str(), number % kNumbers);
    return folder + text;
  };
  // A number that the guest chose itself only forms the name: no file is created or looked for.
  if (number == 0) {
    // Files that an earlier run left behind keep their names.
    uint32_t tries = kNumbers;
    do {
      if (tries-- == 0) return Fail(kErrorFileExists);
      number = next++;
    } while (!ReserveName(name()));
  }
  PutStr(name_out, name());
  return number;
}
const Registrar r_GetTempFileNameA("kernel32.dll", "GetTempFileNameA", 4, hle_GetTempFileNameA);

}  // namespace
}  // namespace hle
}  // namespace recomp
