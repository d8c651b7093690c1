// A translation's loose files, which the game finds in front of its own.
#pragma once

#include <string>

#include "port/language/disk.h"

namespace qv {

// Makes `dir` hold the loose files of `pack`, unless its stamp says that it does, and returns it.
// Without a pack or without loose files the folder is removed. The result is then empty, as it is
// after a failure. A folder that has a stamp is complete.
std::string TranslationFiles(const std::string& pack, const std::string& dir,
                             translation::Disk& disk = translation::RealDisk());

}  // namespace qv
