// Map files (.qvc) in the game's own format: a short head, then the sections in one compressed
// payload.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "random_map/objects.h"
#include "random_map/scenario.h"
#include "random_map/tiles.h"

namespace qv::random_map {

// Makes the payload of a map file. False, and `output` untouched, when a section refuses its input.
bool EncodeScenario(const ScenarioRules& rules, std::span<const MapObject> objects,
                    std::span<const Tile> tiles, std::span<const uint8_t> heights,
                    std::vector<uint8_t>& output);

// Puts the file's head before the compressed payload. Compressing takes up to half of a map's time.
bool PackScenario(std::span<const uint8_t> body, std::vector<uint8_t>& output);

}  // namespace qv::random_map
