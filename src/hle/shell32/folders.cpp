// The user's folders, for shell32.dll and shfolder.dll. Each is made before it is named, so that
// the game can write into it at once.
#include <filesystem>
#include <string>
#include <string_view>

#include "hle/kernel32/paths.h"
#include "hle/win32_errors.h"
#include "runtime/imports/com.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

namespace fs = std::filesystem;

struct SpecialFolder {
  // One byte is enough, as the lookup compares just the low byte of the game's number.
  uint8_t csidl;
  const char* path;
};
// These are paths as the game sees them; HostPath turns them into real ones. A number that is not
// listed makes the call fail.
constexpr SpecialFolder kSpecialFolders[] = {
    {5, R"(C:\Documents and Settings\Player\My Documents)"},
    {16, R"(C:\Documents and Settings\Player\Desktop)"},
    {26, R"(C:\Documents and Settings\Player\Application Data)"},
    {28, R"(C:\Documents and Settings\Player\Local Settings\Application Data)"},
    {35, R"(C:\Documents and Settings\All Users\Application Data)"},
    {36, R"(C:\WINDOWS)"},
    {37, R"(C:\WINDOWS\system32)"},
    {38, R"(C:\Program Files)"},
    {46, R"(C:\Documents and Settings\All Users\Documents)"},
};

constexpr guest::GUID kSavedGamesId{
    0x4C5C32FF, 0xBB9D, 0x43B0, {0xB5, 0xB4, 0x2D, 0x72, 0xE5, 0x4E, 0xAA, 0xA4}};
constexpr char kSavedGames[] = R"(C:\Users\Player\Saved Games)";

constexpr uint32_t kErrorBadPathname = 161;

// Wraps a Windows error code as an HRESULT of the Win32 facility: 2 becomes 0x80070002.
constexpr uint32_t AsHResult(uint32_t error) {
  return 0x80070000 | error;
}

// `out` must have room for the path and its terminator, in characters of two bytes when `wide` is
// set. No size is passed along to check it.
void PutFolder(gaddr out, const char* path, bool wide) {
  MakeDirs(HostPath(path, PathAccess::kRead));
  wide ? PutWStr(out, path) : PutStr(out, path);
}

// One body serves the A and W exports, which differ in the width of the text they write.
template <bool wide>
uint64_t hle_SHGetFolderPath(Ctx& c) {
  const uint32_t csidl = Arg32(c, 1);  // with flags above its low byte
  const gaddr out = Arg(c, 4);
  for (const SpecialFolder& folder : kSpecialFolders) {
    // The cast drops the flags: 0x801A becomes 0x1A, which is 26, the application data.
    if (folder.csidl != static_cast<uint8_t>(csidl)) continue;
    PutFolder(out, folder.path, wide);
    return 0;
  }
  WarnF("SHGetFolderPath%c(CSIDL %X): unknown folder\n", wide ? 'W' : 'A', csidl);
  // The game's buffer is left as it was in this case.
  return AsHResult(kErrorInvalidParameter);
}
const Registrar r_SHGetFolderPathA("shell32.dll", "SHGetFolderPathA", 5,
                                   hle_SHGetFolderPath<false>);
const Registrar r_ShfolderA("shfolder.dll", "SHGetFolderPathA", 5, hle_SHGetFolderPath<false>);
const Registrar r_ShfolderW("shfolder.dll", "SHGetFolderPathW", 5, hle_SHGetFolderPath<true>);

uint64_t hle_SHGetKnownFolderPath(Ctx& c) {
  const gaddr id = Arg(c, 0), out = Arg(c, 3);
  // Cleared first, so that a failure leaves a null pointer and not whatever was there.
  WritePointer(out, 0);
  if (!com::GuidEq(id, kSavedGamesId)) {
    WarnF("SHGetKnownFolderPath({%08X-...}): unknown folder\n", Rd32(id));
    return AsHResult(kErrorFileNotFound);
  }
  // `sizeof` counts the terminator, so 28 characters take 56 bytes. The block passes to the game,
  // which gives it back through CoTaskMemFree.
  const gaddr path = MustAllocProcess(sizeof kSavedGames * sizeof(char16_t), false);
  PutFolder(path, kSavedGames, true);
  WritePointer(out, path);
  return 0;
}
const Registrar r_SHGetKnownFolderPath("shell32.dll", "SHGetKnownFolderPath", 4,
                                       hle_SHGetKnownFolderPath, kAlso64);

// Takes network paths, and a drive followed by a slash of either kind. C:saves depends on the
// current folder of the drive, so it does not count as absolute.
bool IsAbsolute(std::string_view path) {
  return path.starts_with(R"(\\)") ||
         (path.size() >= 3 && path[1] == ':' && (path[2] == '\\' || path[2] == '/'));
}

// Gives the error, and leaves the last one alone.
uint64_t hle_SHCreateDirectoryExA(Ctx& c) {
  const std::string path = GStr(Arg(c, 1));
  if (!IsAbsolute(path)) return kErrorBadPathname;
  std::error_code error;
  // The error of this query is not looked at: a path that does not exist yet is the normal case,
  // and create_directories sets `error` anew.
  const fs::file_status existing = fs::status(HostPath(path, PathAccess::kRead), error);
  if (fs::exists(existing)) {
    // The game can tell a folder that is already there from a file that has taken its name.
    return fs::is_directory(existing) ? kErrorAlreadyExists : kErrorFileExists;
  }
  // Makes the missing parents too.
  fs::create_directories(HostPath(path, PathAccess::kWrite), error);
  if (!error) return kErrorSuccess;
  if (error == std::errc::no_space_on_device) return kErrorDiskFull;
  // A file where a parent folder should be reads as a path not found. Errors without a code of
  // their own here become access denied.
  return error == std::errc::not_a_directory ? kErrorPathNotFound : kErrorAccessDenied;
}
const Registrar r_SHCreateDirectoryExA("shell32.dll", "SHCreateDirectoryExA", 3,
                                       hle_SHCreateDirectoryExA);

}  // namespace
}  // namespace recomp::hle
