// What downloads and the game's executable are recognised by.
#pragma once

#include <string>

namespace qv::install {

// Empty when the file cannot be read.
std::string Sha256OfFile(const std::string& path);

}  // namespace qv::install
