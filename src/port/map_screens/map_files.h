// Generated maps and templates among the game's files. Paths are the guest's, and those of folders
// end in a backslash.
#pragma once

#include <string>
#include <vector>

#include "random_map/template_library.h"

namespace qv {

// Where new maps go while the game's dialog lists this folder.
std::string RandomMapsFolder(const std::string& folder);

bool MapExists(const std::string& path);
// Every copy that the game would find there. True when none is left.
bool RemoveMap(const std::string& path);

// The generator's own template, then those in the folder "Templates" beside the maps. The shipped
// files are first brought up to date there, except for those that the player has changed.
std::vector<random_map::TemplateInfo> LoadTemplates(const std::string& folder);

}  // namespace qv
