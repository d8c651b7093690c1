// The small files in which the port keeps its settings. One that is missing or cannot be read
// counts as empty.
#pragma once

#include <cstddef>
#include <fstream>
#include <sstream>
#include <string>

#include "platform/replacement.h"

namespace qv {

inline std::string ReadFile(const std::string& path) {
  std::ostringstream contents;
  contents << std::ifstream(path, std::ios::binary).rdbuf();
  return contents.str();
}

// What stands before the first space or line end, `most` bytes at most.
inline std::string ReadFirstWord(const std::string& path, size_t most) {
  const std::string start = ReadFile(path).substr(0, most).c_str();
  return start.substr(0, start.find_first_of(" \r\n"));
}

// The first `most` bytes, without the spaces and line ends at their end.
inline std::string ReadWord(const std::string& path, size_t most = 15) {
  const std::string start = ReadFile(path).substr(0, most);
  return start.substr(0, start.find_last_not_of(" \r\n") + 1);
}

// As a whole or not at all. False when there is no path, or the file cannot be written.
inline bool SaveSetting(const std::string& path, const std::string& contents) {
  if (path.empty()) return false;
  if (!contents.empty() && ReadFile(path) == contents) return true;  // spares the wait for the disk
  return !recomp::platform::ReplaceFile(path, contents);
}

}  // namespace qv
