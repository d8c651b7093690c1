// The guest's registry: keys and values in memory, and the text file that keeps them.
//
// A key's path is its root ("hklm") and sub-keys joined by backslashes, in lower case. The file has
// a line "[path]" for each key, and below it a line for each value: its name, its type in decimal
// and its bytes in hexadecimal, separated by tabs.
#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <map>
#include <string>
#include <system_error>
#include <vector>

#include "runtime/process/game_config.h"

namespace recomp {

struct RegValue {
  uint32_t type = 0;
  std::vector<uint8_t> data;  // a text's with its terminator

  friend bool operator==(const RegValue&, const RegValue&) = default;
};

class Registry {
 public:
  using Values = std::map<std::string, RegValue>;

  // The key's values, or null when there is no such key.
  Values* Find(const std::string& path);
  // Makes the key and its parents.
  void Create(const std::string& path);

  // What a game finds that has never been run.
  void Seed(const std::vector<GameConfig::RegistryString>& defaults);

  // Lines that no registry wrote are skipped.
  void Read(std::istream& file);
  void Write(std::ostream& file) const;
  // Replaces the file as a whole or leaves the old one as it is.
  std::error_code Save(const std::filesystem::path& file) const;

 private:
  std::map<std::string, Values> keys_;
};

}  // namespace recomp
