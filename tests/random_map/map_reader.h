// Looks map files over with read_map.py, which shares no code with the program.
#pragma once

#include <cstdint>
#include <cstdio>
#include <span>
#include <string>

#include "run_command.h"
#include "temp_folder.h"

// What is wrong in a map file; empty for a sound one. With the game's folder the reader also looks
// at footprints and ways.
inline std::string MapFaults(std::span<const uint8_t> file, const std::string& game_dir = "") {
  const recomp::test::TempFolder folder;
  const std::string path = folder / "map";
  std::FILE* map = std::fopen(path.c_str(), "wb");
  std::fwrite(file.data(), 1, file.size(), map);
  std::fclose(map);

  const std::string game = game_dir.empty() ? "" : " --game '" + game_dir + "'";
  const auto [exit_code, faults] =
      recomp::test::RunCommand(PYTHON " '" READ_MAP "'" + game + " " + path + " 2>&1");
  return exit_code != 0 && faults.empty() ? "the reader failed" : faults;
}
