// The catalogue of the stand-in for the game's data, loaded once for all tests of a program.
#pragma once

#include <stdexcept>
#include <string>

#include "random_map/catalog.h"

inline const qv::random_map::Catalog& SyntheticCatalog() {
  static const qv::random_map::Catalog* const catalog = [] {
    auto* loaded = new qv::random_map::Catalog;
    std::string error;
    if (!loaded->Load(SYNTHETIC_GAME, &error)) throw std::runtime_error(error);
    return loaded;
  }();
  return *catalog;
}
