// Decodes a JPEG file that the player has supplied.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "game_data/image.h"

namespace recomp::gen {

// After a failure the picture has the size that the file claims, and no use.
bool DecodeJpeg(std::span<const uint8_t> file, qv::random_map::Image* picture, std::string* reason);

}  // namespace recomp::gen
