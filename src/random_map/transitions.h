// How neighbouring terrains blend into each other, and how roads get their edges.
#pragma once

#include <cstdint>
#include <span>

namespace qv::random_map {

struct Tile;

// Adds to each tile of one level the records that blend it with neighbouring terrains and shape the
// edges of roads. The tiles lie in file order: row by row, each row from its first column. False,
// with nothing changed, when they do not make up a level of that map size.
bool BuildSurfaceTransitions(int32_t size, uint32_t seed, std::span<Tile> tiles);

}  // namespace qv::random_map
