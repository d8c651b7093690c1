// Where the files lie that the guest names. Inside its install folder a name is looked up in the
// writable overlay, the translation's folder and the game's folder, in that order and without
// regard to case; all else lies under the data folder's copy of drive C:. The game's folder is
// never written. Guest paths are Windows-1252, host paths are UTF-8.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "runtime/memory/guest_base.h"

namespace recomp {

enum class PathAccess : uint32_t {
  kRead = 0,    // read or test
  kWrite = 1,   // create, replace, rename or delete
  kUpdate = 2,  // change an existing file in place: it is copied into the overlay first
};

// The result need not exist. `error` tells why a file that kUpdate should have copied into the
// overlay could not be.
std::string HostPath(const std::string& guest_path, PathAccess access);
std::string HostPath(const std::string& guest_path, PathAccess access, std::error_code& error);

// The host folders whose entries together are the guest folder's, the strongest first.
std::vector<std::string> HostDirs(const std::string& guest_folder);

// The host folder of the applied translation's loose files; empty for none. Set before the guest
// runs.
void SetTranslationFiles(const std::string& folder);

// The absolute guest path: "C:\\Varnholt\\Maps\\a.qvc" for "maps/../Maps//a.qvc" in the install
// folder.
std::string AbsGuest(std::string guest_path);

// The same for all spellings of a path.
std::string PathKey(const std::string& guest_path);

// A path that the guest gives as UTF-16; a character that no file name can hold is fatal.
std::string NarrowPath(std::u16string_view path);
std::string WidePath(gaddr address);

std::string GuestGameDir();
std::string GuestExePath();
std::string GuestCurrentDir();

}  // namespace recomp
