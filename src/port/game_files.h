// The files that the game sees, for the port's screens to read and write beside it.
#pragma once

#include <algorithm>
#include <string>

#include "hle/kernel32/paths.h"

namespace qv {

// Whatever does not begin with "C:\" lies in the install folder, not in the game's current one.
inline std::string InGameFolder(std::string path) {
  std::ranges::replace(path, '/', '\\');
  return path.starts_with("C:\\") ? path : recomp::GuestGameDir() + "\\" + path;
}

inline std::string GuestToHost(const std::string& path, recomp::PathAccess access) {
  return recomp::HostPath(InGameFolder(path), access);
}

}  // namespace qv
