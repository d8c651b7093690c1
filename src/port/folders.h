// Where the player's things lie.
#pragma once

#include <string>

namespace qv {

// "Kestrune" in the user's folder for the data of programs; the same at every call. It holds the
// installed game and the player folder.
std::string WindowsStorageDir();

// The log, the settings, translations, and normally what the game writes.
std::string PlayerFolder();

// That of the running game; empty when the player folder was not prepared.
std::string GameFolder();
void SetGameFolder(const std::string& folder);

inline constexpr char kGameExecutable[] = "varnholt.exe";

// The path of the game's executable in that folder, in whatever letter case; empty without one.
std::string ExecutableIn(const std::string& folder);

// The folder of that name in `parent`, in whatever letter case, if it holds the executable.
std::string GameIn(const std::string& parent, const std::string& name);

}  // namespace qv
