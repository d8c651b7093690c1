// The generator's and the file writer's English error texts, for the player.
#pragma once

#include <string_view>

#include "game_data/code_page.h"
#include "port/texts/locale.h"

namespace qv::random_map {

FontText Reason(const Locale& locale, std::string_view error);

}  // namespace qv::random_map
