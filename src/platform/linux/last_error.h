// Turns errno into what the platform layer gives back.
#pragma once

#include <cerrno>
#include <system_error>

namespace recomp::platform {

// What the last system call failed with. To a program a used-up quota is a full disk.
inline std::error_code LastError() {
  return {errno == EDQUOT ? ENOSPC : errno, std::generic_category()};
}

}  // namespace recomp::platform
