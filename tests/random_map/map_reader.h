#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <span>
#include <string>

// What read_map.py, which shares no code with the program, finds wrong in a map file; empty for a
// sound one. With the game's folder it also looks at footprints and ways.
inline std::string MapFaults(std::span<const uint8_t> file, const std::string& game_dir = "") {
  std::string path = (std::filesystem::temp_directory_path() / "map-XXXXXX").string();
  std::FILE* map = ::fdopen(::mkstemp(path.data()), "wb");
  std::fwrite(file.data(), 1, file.size(), map);
  std::fclose(map);

  const std::string game = game_dir.empty() ? "" : " --game '" + game_dir + "'";
  std::FILE* reader =
      ::popen((PYTHON " '" READ_MAP "'" + game + " " + path + " 2>&1").c_str(), "r");
  std::string faults;
  std::array<char, 4096> piece;
  while (const size_t n = std::fread(piece.data(), 1, piece.size(), reader)) {
    faults.append(piece.data(), n);
  }
  if (::pclose(reader) != 0 && faults.empty()) faults = "the reader failed";
  std::filesystem::remove(path);
  return faults;
}
