// The files that the game sees, for the port's screens to read and write beside it.
#pragma once

#include <algorithm>
#include <string>

#include "hle/kernel32/paths.h"

namespace qv {

// Whatever does not begin with "C:\" lies in the install folder, wherever the game's current one
// is.
inline std::string GuestToHost(std::string path, recomp::PathAccess access) {
  std::ranges::replace(path, '/', '\\');
  if (!path.starts_with("C:\\")) path = recomp::GuestGameDir() + "\\" + path;
  return recomp::HostPath(path, access);
}

}  // namespace qv
