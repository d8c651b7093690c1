#pragma once

#include <cerrno>
#include <system_error>

namespace recomp::platform {

// What the last system call failed with.
inline std::error_code LastError() {
  return {errno, std::generic_category()};
}

}  // namespace recomp::platform
