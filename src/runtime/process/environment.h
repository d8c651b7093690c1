// The runtime's environment variables and the folders that it writes to.
#pragma once

#include <string>
#include <string_view>

namespace recomp {

// The variable named by the game's id in upper case, "_" and `name`; null when it is unset or no
// process exists yet.
const char* Env(std::string_view name);

// True when the variable is set, not empty and does not begin with "0".
bool EnvSwitch(std::string_view name);

// The whole number that the variable begins with; 0 when it is unset.
int EnvInt(std::string_view name);

// Looked up at each call, because start-up points XDG_DATA_HOME at the player folder. Creates
// nothing.
std::string DataDir();

// Creates the folder and its parents; errors show when the folder is used.
void MakeDirs(const std::string& path);

// A new file for a report of this kind ("crash"); creates its folder.
std::string ReportPath(const std::string& kind);

}  // namespace recomp
