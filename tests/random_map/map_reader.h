#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>

#include "temp_folder.h"

// What read_map.py, which shares no code with the program, finds wrong in a map file; empty for a
// sound one. With the game's folder it also looks at footprints and ways.
inline std::string MapFaults(std::span<const uint8_t> file, const std::string& game_dir = "") {
  const recomp::test::TempFolder folder;
  const std::string path = folder / "map";
  std::FILE* map = std::fopen(path.c_str(), "wb");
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
  return faults;
}
