// One pass between the game's saved games and the shared folder. File by file the newer copy wins,
// unless it is only the beginning of the other, and nothing is ever deleted. Names are paired as
// the game sees them, without regard to case.
#pragma once

#include <filesystem>
#include <string>

namespace qv {

// Where the game keeps its saved games. `data_dir` is the runtime's.
std::filesystem::path GamesFolder(const std::string& data_dir);

enum class PassKind {
  kInPlay,
  kLast,  // The game has ended. What it has saved is sent at once, and nothing is received.
};

// Stores how many files were sent and received where it is asked to, and gives a line on how it
// went, which it also logs unless nothing happened. A file that has not rested for three seconds by
// `now` may still be written, and waits for a later pass. One that is dated ahead is watched for as
// long instead.
std::string SyncFolderPass(
    const std::string& data_dir, const std::string& folder, int* up_out, int* down_out,
    std::filesystem::file_time_type now = std::filesystem::file_time_type::clock::now(),
    PassKind kind = PassKind::kInPlay);

}  // namespace qv
