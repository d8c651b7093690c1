// The game keeps its interface art in resources of named layers: "layers.NAME.qvd".
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>

#include "game_data/image.h"
#include "game_data/resources.h"

namespace qv::random_map {

// By name in lower case; of two layers with one name the first counts.
using Layers = std::map<std::string, Image, std::less<>>;

// The layers before the first damaged one.
Layers ReadLayers(std::span<const uint8_t> resource);
// None when the resource cannot be read.
Layers ReadLayers(const Resources& res, std::string_view name);

}  // namespace qv::random_map
