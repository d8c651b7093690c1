// The last stages: guards between the zones, the walls' filling, the tiles of the map file, the
// check that decides whether the attempt is usable, and the file.

#include <algorithm>

#include "random_map/catalog.h"
#include "random_map/container.h"
#include "random_map/generator.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"
#include "random_map/transitions.h"

namespace qv::random_map {
namespace {

// Closes the attempt by turning the generator's state into tiles and records. FillWalls settles
// which cells are rock, blocked or open; BuildGrid reads that for the tiles and appends bridges
// and cave walls to `objects`. Check walks the same state with Reach, which stops at the cells
// PlaceLinkGuards has marked in guards_. WriteMap has to come last, as it needs the finished
// objects and moves their contents out. Problems that Check finds are returned as text, while
// failures in BuildGrid and WriteMap are thrown.
constexpr std::string_view kBridgeAcrossRows = "movement modifiers.Bridge.wood.L";
constexpr std::string_view kBridgeAcrossColumns = "movement modifiers.Bridge.wood.R";
constexpr int32_t kStrongest = 4;
constexpr uint32_t kUnexplored = 0x00080000;

// The eight neighbours clockwise from the upper left: the bits of a cave wall's mask.
constexpr std::array<Direction, 8> kWallDirs{
    {{-1, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}}};

// The number of the cave wall piece for each mask of neighbours that are rock.
constexpr std::array<uint8_t, 256> kCaveWall{
    1,  1,  3, 3, 1,  1,  3, 1, 3,  3,  3, 1,  1,  1,  12, 12,  //
    3,  1,  3, 3, 1,  1,  1, 3, 3,  1,  1, 1,  1,  3,  12, 12,  //
    1,  1,  1, 3, 1,  1,  1, 1, 3,  3,  1, 1,  3,  11, 3,  1,   //
    3,  3,  1, 3, 1,  1,  3, 3, 11, 11, 1, 3,  11, 11, 7,  7,   //
    1,  1,  1, 3, 1,  1,  3, 3, 3,  3,  3, 12, 1,  1,  12, 12,  //
    1,  1,  3, 3, 1,  3,  1, 3, 1,  3,  3, 1,  3,  3,  12, 12,  //
    1,  3,  1, 3, 1,  3,  3, 1, 1,  11, 1, 3,  3,  11, 1,  3,   //
    3,  3,  1, 3, 3,  3,  3, 3, 11, 11, 1, 3,  11, 11, 7,  7,   //
    1,  1,  3, 9, 1,  1,  3, 9, 3,  3,  1, 1,  3,  1,  1,  1,   //
    1,  1,  3, 9, 1,  1,  9, 9, 3,  1,  1, 1,  3,  3,  1,  1,   //
    3,  1,  3, 3, 3,  3,  1, 1, 1,  3,  1, 1,  1,  1,  1,  1,   //
    1,  3,  3, 1, 1,  3,  3, 1, 3,  3,  5, 1,  1,  1,  7,  8,   //
    1,  1,  9, 9, 1,  3,  1, 9, 3,  3,  3, 1,  3,  1,  1,  1,   //
    3,  3,  1, 9, 3,  3,  1, 9, 1,  3,  1, 1,  1,  1,  3,  1,   //
    10, 10, 3, 3, 10, 10, 3, 3, 1,  3,  1, 3,  1,  1,  1,  2,   //
    10, 10, 3, 3, 10, 10, 3, 3, 5,  5,  5, 4,  5,  5,  6,  3};
// All eight bits set. Such a cell touches no open ground and gets no wall piece, so the table's
// last entry is not used.
constexpr int kRockAllAround = 255;

}  // namespace

// Marks a margin around every town that stands in `objects` at the time of the call, so towns
// added later are not covered.
void Generator::MarkTownViews() {
  constexpr int32_t kUnknownSize = 5;
  for (const Object& object : objects) {
    const std::string& kind = object.kind[0].name;
    if (object.removed || (kind != "town" && kind != "random_town")) continue;
    const Footprint* fp = cat_.Find(object.model);
    // A model that the catalog does not know is taken to be five by five.
    const int32_t w = fp ? fp->w : kUnknownSize;
    const int32_t h = fp ? fp->h : kUnknownSize;
    // One cell before the town and four after it. A town at row 10 with w = 5 fills rows 10 to 14,
    // and rows 9 to 18 are marked.
    for (int32_t r = object.r - 1; r <= object.r + w + 3; ++r) {
      for (int32_t c = object.c - 1; c <= object.c + h + 3; ++c) {
        const Cell cell = At(r, c, object.lv);
        if (cell != kNoCell) view_[cell] = 1;
      }
    }
  }
}

void Generator::PlaceLinkGuards() {
  for (const Link& link : links_) {
    // Strength 0 asks for an open link. OpenZones reads it the same way, so Check does not
    // complain about the missing guard.
    if (link.strength == 0) continue;
    const auto [a, b] = link.zones;
    // A positive strength is used up to the cap of 4. A negative one is worked out: 4 between two
    // start zones, otherwise one more than the higher tier, so tiers 1 and 2 give 3.
    const int32_t level = link.strength > 0 ? std::min(link.strength, kStrongest)
                          : start_[a] && start_[b]
                              ? kStrongest
                              : std::min(kStrongest, std::max(tier_[a], tier_[b]) + 1);
    objects.push_back(MakeMonster(level, link.guard));
    // Reach refuses these cells when it walks without passing guards; without the mark Check would
    // take the link for open.
    guards_[link.guard] = 1;
  }
}

void Generator::FillWalls() {
  Cells walls;
  std::copy_if(cells_.begin(), cells_.end(), std::back_inserter(walls),
               [&](Cell cell) { return state_[cell] == WALL; });
  rng_.Shuffle(walls);
  // Must come before the loop, which reads shore_.
  if (islands_) MarkShore();
  for (const Cell cell : walls) {
    if (state_[cell] != WALL) continue;  // An obstacle beside it covers it already.
    if (L(cell) == 1) {
      // Underground walls become solid rock, not obstacles. PlaceCaveWalls later lines the rock
      // where it meets open ground.
      rock_[cell] = 1;
      state_[cell] = BLOCK;
    } else if (islands_ && shore_[cell]) {
      // On island maps wall cells at the shore are opened instead of filled.
      state_[cell] = FREE;
    } else {
      const Pool& pool = cat_.Obstacles(terrain_[zone_[cell]]);
      // The attempts go from strict to loose, and the first that succeeds ends them. Grass
      // obstacles get their turn before the last flag is dropped for the zone's own set.
      if (!PlaceObstacle(cell, WALL, pool, true, true) &&
          !PlaceObstacle(cell, WALL, pool, false, true) &&
          !PlaceObstacle(cell, WALL, cat_.Obstacles(GRASS), false, true)) {
        PlaceObstacle(cell, WALL, pool, false, false);
      }
    }
  }
  // Counted again after the loop, since the last attempt may fail too. Cells left over are only
  // logged and do not spoil the attempt.
  const auto open =
      std::count_if(cells_.begin(), cells_.end(), [&](Cell cell) { return state_[cell] == WALL; });
  if (open > 0) log.push_back(std::to_string(open) + " wall cells left open");
}

// Tile i belongs to cells_[i] throughout. Call it once per attempt: it appends bridges and cave
// walls to `objects`, and a second call would add them again.
std::vector<Tile> Generator::BuildGrid() {
  const std::vector<uint8_t> road = Roads();
  std::vector<Tile> tiles(cells_.size());
  for (size_t i = 0; i < cells_.size(); ++i) {
    const Cell cell = cells_[i];
    Tile& tile = tiles[i];
    if (rock_[cell]) {
      tile.terrain = SUBTERRANEAN;
    } else {
      // kZoneGround means that the cell has no ground of its own and takes its zone's terrain;
      // water and rivers keep theirs.
      tile.terrain = ground_[cell] == kZoneGround ? terrain_[zone_[cell]] : ground_[cell];
      tile.subtype = tile.terrain == WATER && DeepWater(cell) ? 1 : 0;
    }
    tile.road = road[cell];
    tile.rock = rock_[cell];
    tile.visibility = kUnexplored;
  }
  PlaceBridges(road);
  PlaceCaveWalls(tiles);

  const size_t per_level = tiles.size() / levels_;
  for (int32_t lv = 0; lv < levels_; ++lv) {
    // Relies on cells_ listing the levels one after another with equally many cells each. The seed
    // differs by level.
    const std::span<Tile> level = std::span(tiles).subspan(lv * per_level, per_level);
    if (!BuildSurfaceTransitions(size_, seed_ + lv + 1, level)) {
      throw Failure{"the terrain could not be blended"};
    }
  }
  return tiles;
}

std::vector<uint8_t> Generator::Roads() const {
  std::vector<uint8_t> road(zone_.size(), 0);
  const auto pave = [&](const std::vector<ZonePath>& paths) {
    for (const ZonePath& path : paths) {
      const uint8_t kind = start_[path.zone] ? kRoadCobble : kRoadDirt;
      // Where roads overlap, the kind with the higher value stays, so the order of the passes does
      // not matter. Zero means no road.
      for (const Cell cell : path.cells) road[cell] = std::max(road[cell], kind);
    }
  };
  pave(main_paths_);
  for (const Link& link : links_) {
    for (const Cell cell : link.corridor) road[cell] = std::max(road[cell], kRoadDirt);
  }
  pave(road_paths_);
  return road;
}

bool Generator::DeepWater(Cell cell) const {
  for (int32_t dr = -2; dr <= 2; ++dr) {
    for (int32_t dc = -2; dc <= 2; ++dc) {
      const Cell nb = Nb(cell, dr, dc);
      // Cells off the map count as water, so the sea can be deep right up to the edge. Land two
      // cells away makes it shallow, land three away does not.
      if (nb != kNoCell && ground_[nb] != WATER) return false;
    }
  }
  return true;
}

// A bridge lies where a road crosses a river of two cells and goes on on both banks.
void Generator::PlaceBridges(const std::vector<uint8_t>& road) {
  const auto river = [&](Cell cell) {
    const uint8_t ground = ground_[cell];
    return L(cell) == 0 && (ground == RIVER || ground == LAVA_RIVER || ground == ICE_RIVER);
  };
  const auto road_on_land = [&](Cell cell) {
    return cell != kNoCell && road[cell] != 0 && !river(cell);
  };
  std::vector<uint8_t> bridged(zone_.size(), 0);
  const auto needs_bridge = [&](Cell cell) {
    return cell != kNoCell && river(cell) && road[cell] != 0 && !bridged[cell];
  };
  const auto cross = [&](Cell cell, int32_t dr, int32_t dc, std::string_view model) {
    const Cell second = Nb(cell, dr, dc);
    // Accepts only a river exactly two cells wide: the cell before it and the one after it must
    // both be road on land. In a river of three cells the far one is still river, so the test
    // fails.
    if (!needs_bridge(second) || !road_on_land(Nb(cell, -dr, -dc)) ||
        !road_on_land(Nb(cell, 2 * dr, 2 * dc))) {
      return false;
    }
    objects.push_back(MakeObject(model, R(cell), C(cell), 0));
    bridged[cell] = bridged[second] = 1;
    return true;
  };
  for (const Cell cell : cells_) {
    if (!needs_bridge(cell)) continue;
    // Columns are tried only if the crossing along the rows fails, so a cell gets one bridge at
    // most. The match always starts from the upper or left river cell, because seen from the
    // second one the cell behind is river.
    if (!cross(cell, 1, 0, kBridgeAcrossRows)) cross(cell, 0, 1, kBridgeAcrossColumns);
  }
}

// Lines the solid rock of the underground with wall pieces.
void Generator::PlaceCaveWalls(std::vector<Tile>& tiles) {
  for (size_t i = 0; i < cells_.size(); ++i) {
    const Cell cell = cells_[i];
    if (!rock_[cell]) continue;
    int mask = 0;
    for (size_t bit = 0; bit < kWallDirs.size(); ++bit) {
      const Cell nb = Nb(cell, kWallDirs[bit].dr, kWallDirs[bit].dc);
      // Cells off the map count as rock, so no wall piece faces the map's edge. If only the upper
      // left neighbour is open, bit 0 is missing and the mask is 254, which the table turns into
      // piece 6.
      if (nb == kNoCell || rock_[nb]) mask |= 1 << bit;
    }
    if (mask == kRockAllAround) continue;
    tiles[i].rock_transition = 1;
    const Pool& pieces = cat_.CaveWalls(kCaveWall[mask]);
    if (pieces.empty()) throw Failure{"the game's data have no cave walls"};
    const Footprint* piece = rng_.Choice(pieces);
    objects.push_back(MakeObject(piece->model, R(cell), C(cell), L(cell)));
  }
}

// An empty list means that the attempt can be used. It changes nothing, so it can be called at any
// point once towns, guards and walls are in place.
std::vector<std::string> Generator::Check() const {
  std::vector<std::string> problems;
  if (town_gates_.size() != setup_.players.size()) problems.push_back("a player has no town");
  // The walk below starts from the first gate, so there must be one.
  if (town_gates_.empty()) return problems;

  const std::vector<uint8_t> full = Reach(town_gates_[0], true);
  for (size_t i = 0; i < town_gates_.size(); ++i) {
    if (!full[town_gates_[i]]) {
      problems.push_back("town " + std::to_string(i) + " cannot be reached");
    }
  }
  for (const int32_t shipyard : shipyards_) {
    // shipyards_ holds positions in `objects`, so objects are flagged as removed rather than
    // erased, which would shift the positions.
    if (objects[shipyard].removed) problems.push_back("a shipyard cannot be reached");
  }
  // On island maps Reach crosses water freely, so a start zone is not closed off by link guards
  // and the test below would mean nothing.
  if (islands_) return problems;
  for (const Cell gate : town_gates_) {
    const std::vector<uint8_t> sealed = Reach(gate, false);
    const std::vector<bool> home = OpenZones(zone_[gate]);
    // Without passing a guard, a hero may reach only the start zone and the zones that unguarded
    // links join to it. A single cell beyond them is enough for a problem.
    if (std::any_of(cells_.begin(), cells_.end(),
                    [&](Cell cell) { return sealed[cell] && !home[zone_[cell]]; })) {
      problems.push_back("start zone " + std::to_string(zone_[gate]) +
                         " can be left past its guards");
    }
  }
  return problems;
}

// Marks the cells that a hero can get to from `start`. Jumps lead through tunnels.
std::vector<uint8_t> Generator::Reach(Cell start, bool through_guards) const {
  std::vector<uint8_t> reached(zone_.size(), 0);
  Cells open{start};
  reached[start] = 1;
  const auto enter = [&](Cell cell) {
    // Marked when it is put on the stack, not when it is taken off, so no cell is put there twice.
    reached[cell] = 1;
    open.push_back(cell);
  };
  while (!open.empty()) {
    const Cell cur = open.back();
    open.pop_back();
    for (const auto [dr, dc] : kDir8) {
      const Cell nb = Nb(cur, dr, dc);
      if (nb == kNoCell || reached[nb]) continue;
      // Water can be entered whatever its state_, but only on island maps.
      const bool by_sea = islands_ && ground_[nb] == WATER;
      if (!by_sea && !Walkable(state_[nb])) continue;
      if (through_guards || !guards_[nb]) enter(nb);
    }
    const auto jumps = jumps_.find(cur);
    if (jumps == jumps_.end()) continue;
    for (const Jump& jump : jumps->second) {
      if (!reached[jump.to] && (through_guards || !jump.guarded)) enter(jump.to);
    }
  }
  return reached;
}

// The zone and those that links without a guard join to it, as a template may ask for.
std::vector<bool> Generator::OpenZones(int32_t zone) const {
  std::vector<bool> open(zones(), false);
  open[zone] = true;
  // Repeats until a pass changes nothing, because links come in any order. With links B-C and A-B,
  // starting from A, the first pass opens only B and the second opens C.
  for (bool changed = true; changed;) {
    changed = false;
    for (const Link& link : links_) {
      const auto [a, b] = link.zones;
      if (link.strength != 0 || open[a] == open[b]) continue;
      open[a] = open[b] = true;
      changed = true;
    }
  }
  return open;
}

void Generator::WriteMap(const std::vector<Tile>& tiles, std::vector<uint8_t>& file,
                         std::string_view title, std::string_view description) {
  std::vector<PlayerSlot> slots;
  for (const PlayerSetup& player : setup_.players) {
    constexpr uint8_t kAnyFaction = 0x3F;
    // One bit per faction: faction 2 gives 4, and a negative number, meaning no choice, sets all
    // six bits.
    const uint8_t mask =
        player.faction < 0 ? kAnyFaction : static_cast<uint8_t>(1 << player.faction);
    slots.push_back({true, mask});
  }

  ScenarioRules rules;
  rules.size = static_cast<uint16_t>(size_);
  rules.levels = static_cast<uint8_t>(levels_);
  rules.terrain_seed = rng_.Bits();
  rules.players = slots;
  rules.title = title;
  rules.description = description;
  rules.obelisk_artifacts = obelisk_rewards_;
  std::vector<int32_t> teams;
  for (size_t i = 0; i < setup_.players.size(); ++i) {
    const auto team = std::find(teams.begin(), teams.end(), TeamOf(setup_.players, i));
    // Taken before push_back, which may invalidate the iterator. For a new team it equals the old
    // length, which is just where the new entry goes.
    const size_t index = team - teams.begin();
    if (team == teams.end()) {
      teams.push_back(TeamOf(setup_.players, i));
      rules.teams.push_back(0);
    }
    // Teams are numbered in order of appearance, each with one bit per player. Players of teams 5,
    // 2 and 5 give the masks 5 (players 0 and 2) and 2 (player 1).
    rules.teams[index] |= static_cast<uint8_t>(1 << i);
  }

  std::vector<MapObject> records;
  for (Object& object : objects) {
    if (object.removed) continue;
    MapObject& record = records.emplace_back();
    record.row = object.r;
    record.column = object.c;
    record.level = object.lv;
    record.army = object.army;
    record.model = object.model;
    for (size_t i = 0; i < object.kind.size(); ++i) {
      record.kind[i] = {object.kind[i].id, object.kind[i].name};
    }
    // Moves the body out, so `objects` is no longer complete afterwards and the map cannot be
    // written from it a second time.
    record.body = std::move(object.body);
  }

  // A vertex row has one vertex more than the wider of the two cell rows that it lies between.
  size_t vertices = 0;
  int32_t above = 0;
  for (int32_t r = 0; r < size_; ++r) {
    const int32_t width = end_[r] - first_[r];
    vertices += std::max(above, width) + 1;
    above = width;
  }
  // The row below the last cells. Cell rows of widths 2, 4 and 2 give 3 + 5 + 5 + 3 = 16 vertices.
  vertices += above + 1;
  // Every vertex has height 0, so the map is flat on each level.
  const std::vector<uint8_t> heights(levels_ * vertices, 0);

  if (!PackGeneratedScenario(rules, records, tiles, heights, file)) {
    throw Failure{"the map could not be written"};
  }
  // Counts the records written, without the removed objects.
  written_ = static_cast<int32_t>(records.size());
}

}  // namespace qv::random_map
