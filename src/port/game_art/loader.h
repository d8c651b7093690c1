// How far the game's data have been read, and what only the random map screens need of them. The
// art comes first; the catalogue and the heroes take longer. A failed load is not tried again.
#pragma once

#include <string>

#include "port/game_art/hero_art.h"
#include "random_map/catalog.h"

namespace qv {

enum class LoadState { kNotStarted, kReading, kArtRead, kAllRead, kFailed };
LoadState GameDataState();

// In the state kAllRead.
const random_map::Catalog& GameCatalog();
const random_map::HeroArt& GameHeroArt();

// In the state kFailed. Art that was read before the failure stays available.
const std::string& GameDataError();

}  // namespace qv
