// The generator's stages one by one, on maps that are painted or half finished.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

#include "random_map/generator/models.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"
#include "random_map/synthetic_catalog.h"
#include "random_map/template.h"

namespace qv::random_map {
namespace {

MapSetup TwoPlayers(int32_t size, bool underground) {
  return {.size = size, .players = {{.human = true}, {}}, .underground = underground};
}

// Makes the generator's inner state and stages public, so that a test can paint a map by hand and
// run a single stage on it. The Paint methods stand in for MakeZones and must come before whatever
// reads zones.
class Stages : public Generator {
 public:
  Stages(const MapSetup& setup, uint32_t seed, const Template* tpl = nullptr)
      : Generator(SyntheticCatalog(), setup, seed, nullptr, tpl) {}

  // One open zone over the whole surface.
  void PaintOneZone() {
    PaintZones(1, [](Cell) { return 0; });
  }

  // zone_of must give every cell a number from 0 to count - 1, as it is used as an index
  // unchecked. A zone must also keep to one level, because zone_level_ keeps that of the last cell
  // painted. No zone is marked as a start, and state_ is left as it was.
  void PaintZones(int32_t count, const auto& zone_of) {
    centres_.assign(count, {0, 0});
    zone_level_.assign(count, 0);
    start_.assign(count, false);
    terrain_.assign(count, GRASS);
    zone_cells_.assign(count, {});
    for (const Cell cell : cells_) {
      const int32_t z = zone_of(cell);
      zone_[cell] = z;
      zone_level_[z] = L(cell);
      zone_cells_[z].push_back(cell);
    }
    bias_.assign(zone_.size(), 0.0);
  }

  // Counts the connected parts of a set of cells: each cell not yet seen starts a new part, and
  // Piece marks everything that hangs together with it. The result depends on the directions: two
  // cells that touch at a corner are two parts with kDir4 and one with kDir8.
  size_t Pieces(const Cells& cells, const auto& directions) const {
    std::vector<uint8_t> inside(zone_.size(), 0);
    for (const Cell cell : cells) inside[cell] = 1;
    std::vector<uint8_t> seen(zone_.size(), 0);
    size_t pieces = 0;
    for (const Cell cell : cells) {
      if (seen[cell]) continue;
      Piece(cell, directions, seen, [&](Cell nb) { return inside[nb] != 0; });
      ++pieces;
    }
    return pieces;
  }

  using Generator::AStar;
  using Generator::At;
  using Generator::C;
  using Generator::cells_;
  using Generator::Check;
  using Generator::FillForests;
  using Generator::Flaws;
  using Generator::Foot;
  using Generator::FromScreen;
  using Generator::guards_;
  using Generator::HeroCell;
  using Generator::hubs_;
  using Generator::items_;
  using Generator::jumps_;
  using Generator::L;
  using Generator::links_;
  using Generator::LostZones;
  using Generator::MakeLakes;
  using Generator::MakeLinks;
  using Generator::MakeTunnel;
  using Generator::MakeWalls;
  using Generator::MakeZones;
  using Generator::Nb;
  using Generator::OpenCells;
  using Generator::path_side_;
  using Generator::PlaceLinkGuards;
  using Generator::PlaceTown;
  using Generator::R;
  using Generator::Reach;
  using Generator::rng_;
  using Generator::Screen;
  using Generator::shipyards_;
  using Generator::start_;
  using Generator::state_;
  using Generator::terrain_;
  using Generator::tier_;
  using Generator::town_gates_;
  using Generator::TryPlace;
  using Generator::Undo;
  using Generator::undo_;
  using Generator::view_;
  using Generator::zone_;
  using Generator::zone_cells_;
  using Generator::ZoneLevel;
};

// Row 0 holds only columns 37 and 38, and each row down to the middle holds two cells more, up to
// 76. That makes 2 + 4 + ... + 76 = 1482 cells in each half and 2964 on each level.
TEST(GeneratorStagesTest, TheGridIsADiamondThatTurnsIntoASquare) {
  const MapSetup setup = TwoPlayers(76, true);
  const Stages map(setup, 1);
  EXPECT_EQ(map.cells_.size(), 2u * 2964);
  EXPECT_EQ(map.At(0, 36, 0), kNoCell);
  EXPECT_EQ(map.At(0, 39, 0), kNoCell);
  // Cells are numbered by level, then row, then column over the full square, including the places
  // outside the diamond.
  EXPECT_EQ(map.At(37, 0, 1), 76 * 76 + 37 * 76);
  EXPECT_EQ(map.Nb(map.At(75, 37, 0), 1, 0), kNoCell);
  for (const Cell cell : map.cells_) {
    // On the screen the diamond fills a square around the origin, half a unit to each side.
    // FromScreen has to find the same row and column again, but it does not tell the level.
    const Pt p = map.Screen(cell);
    EXPECT_LE(std::max(std::abs(p.x), std::abs(p.y)), 0.51);
    EXPECT_EQ(map.FromScreen(p), std::pair(map.R(cell), map.C(cell)));
  }
}

TEST(GeneratorStagesTest, FootprintsLieAlongTheRowsAndKeepApart) {
  const MapSetup setup = TwoPlayers(76, false);
  Stages map(setup, 1);
  map.PaintOneZone();
  const std::vector<uint8_t> empty = map.state_;

  // Four rows by three columns, with a hole at row 1, column 2 and one entrance past the last row.
  Footprint fp;
  // The footprint's x runs along the map's rows and its y along the columns, and blocked is
  // indexed by y * w + x. So the hole at 2 * 4 + 1 is x = 1, y = 2, which lands on row 31, column
  // 42 when the object stands at 30, 40.
  fp.w = 4;
  fp.h = 3;
  fp.blocked.assign(12, 1);
  fp.blocked[2 * 4 + 1] = 0;
  // The first entry lies on a blocked cell of the footprint itself and is dropped. Only the
  // second, at row 30 + 4 and column 40 + 2, comes back from TryPlace.
  fp.entry = {{1, 1}, {4, 2}};
  Cells entries;
  ASSERT_TRUE(map.TryPlace(fp, 30, 40, 0, entries));
  EXPECT_EQ(entries, Cells{map.At(34, 42, 0)});
  EXPECT_EQ(map.state_[map.At(33, 42, 0)], BLOCK);
  EXPECT_EQ(map.state_[map.At(31, 42, 0)], OCC);
  EXPECT_EQ(map.state_[map.At(34, 42, 0)], RES);
  EXPECT_EQ(map.state_[map.At(30, 43, 0)], FREE);

  // A kept way may lie beside an object, another object may not, and a misfit changes nothing.
  const std::vector<uint8_t> one_placed = map.state_;
  // The undo record is compared too: if a refused placement altered it, the later Undo would no
  // longer take back exactly the object placed before.
  const auto undo = map.undo_;
  const Footprint post{.w = 1, .h = 1, .blocked = {1}, .blocked_count = 1};
  // The first post would touch the object's corner at 30, 40, the second would stand on its
  // entrance, and the third object would need column 39 of row 0, which is outside the diamond.
  EXPECT_FALSE(map.TryPlace(post, 29, 39, 0, entries));
  EXPECT_FALSE(map.TryPlace(post, 34, 42, 0, entries));
  EXPECT_FALSE(map.TryPlace(fp, 0, 37, 0, entries));
  EXPECT_EQ(map.state_, one_placed);
  EXPECT_EQ(map.undo_, undo);
  map.Undo();
  EXPECT_EQ(map.state_, empty);

  // The same place that was good before is refused once its only entrance is blocked. The post two
  // rows further on fits, because one free row between it and the blocked cell is enough.
  map.state_[map.At(34, 42, 0)] = BLOCK;
  EXPECT_FALSE(map.TryPlace(fp, 30, 40, 0, entries));
  ASSERT_TRUE(map.TryPlace(post, 36, 42, 0, entries));
}

// Compares AStar with a slow but simple search that lowers the costs of all cells until nothing
// changes any more.
TEST(GeneratorStagesTest, PathsAreAsShortAsCanBe) {
  const MapSetup setup = TwoPlayers(76, false);
  Stages map(setup, 5);
  map.PaintOneZone();
  for (const Cell cell : map.cells_) map.state_[cell] = map.rng_.Below(3) == 0 ? WALL : FREE;
  const Cell start = map.At(38, 38, 0);
  // The start may have been drawn as a wall, so it is opened again.
  map.state_[start] = RES;

  // A diagonal step costs 1.41 and not the exact root of two. The lengths are compared to within
  // 1e-6, so this has to agree with the costs that AStar goes by.
  const auto step = [](Direction d) { return d.dr != 0 && d.dc != 0 ? 1.41 : 1.0; };
  std::map<Cell, double> cost{{start, 0}};
  for (bool changed = true; changed;) {
    changed = false;
    // The loop runs over a copy because its body adds to cost and changes it. The small margin in
    // the comparison below keeps rounding errors from counting as improvements, which could
    // prolong the outer loop.
    for (const auto& [cell, so_far] : std::map(cost)) {
      for (const Direction d : kDir8) {
        const Cell nb = map.Nb(cell, d.dr, d.dc);
        if (nb == kNoCell || !Walkable(map.state_[nb])) continue;
        const auto known = cost.find(nb);
        if (known != cost.end() && known->second <= so_far + step(d) + 1e-9) continue;
        cost[nb] = so_far + step(d);
        changed = true;
      }
    }
  }

  for (int i = 0; i < 200; ++i) {
    const Cell goal = map.rng_.Choice(map.cells_);
    const Cells path = map.AStar(0, start, {goal});
    // A goal may be a wall or closed in, and then the path has to be empty. If the goal is the
    // start itself, its cost is 0 and a path is still expected.
    ASSERT_EQ(path.empty(), !cost.contains(goal));
    if (path.empty()) continue;
    EXPECT_EQ(path.front(), start);
    EXPECT_EQ(path.back(), goal);
    double length = 0;
    for (size_t k = 1; k < path.size(); ++k) {
      const Direction d{map.R(path[k]) - map.R(path[k - 1]), map.C(path[k]) - map.C(path[k - 1])};
      ASSERT_LE(std::max(std::abs(d.dr), std::abs(d.dc)), 1);
      length += step(d);
    }
    EXPECT_NEAR(length, cost[goal], 1e-6);
  }
}

constexpr char kFreeTemplate[] = R"(
name Free
zone a start
zone b start size=2
zone c treasure rich town size=0.5
zone d treasure r=0.3 turn=1/3
link a c strong
link b c
link b d open
)";

TEST(GeneratorStagesTest, ZonesAreWholeAndJoinedByNarrowPassages) {
  std::vector<Template> templates;
  ASSERT_TRUE(ParseTemplates(kFreeTemplate, templates));
  // Twelve seeds bring every combination of size, underground and template. Seed 9, for example,
  // is a small map with an underground, made from the template.
  for (uint32_t seed = 1; seed <= 12; ++seed) {
    const MapSetup setup = TwoPlayers(seed % 2 ? 76 : 152, seed % 4 < 2);
    Stages map(setup, seed, seed % 3 == 0 ? &templates[0] : nullptr);
    SCOPED_TRACE(seed);

    // The stages build on each other: MakeWalls needs the zones, and MakeLinks opens its passages
    // in the walls.
    map.MakeZones();
    std::set<uint8_t> start_terrains;
    for (int32_t z = 0; z < map.zones(); ++z) {
      // Zones must hang together by the sides of their cells. Once the walls stand, corners are
      // enough for the open cells, since a hero can also walk diagonally.
      EXPECT_EQ(map.Pieces(map.zone_cells_[z], kDir4), 1u);
      for (const Cell cell : map.zone_cells_[z]) ASSERT_EQ(map.L(cell), map.ZoneLevel(z));
      if (map.start_[z]) start_terrains.insert(map.terrain_[z]);
    }
    EXPECT_EQ(start_terrains.size(), 2u);

    map.MakeWalls();
    for (int32_t z = 0; z < map.zones(); ++z) {
      EXPECT_EQ(map.Pieces(map.OpenCells(z), kDir8), 1u);
    }
    const std::vector<uint8_t> walled = map.state_;

    map.MakeLinks();
    // Every zone begins as a group of its own, and each link gives the second zone's group the
    // number of the first. If one number is left at the end, every zone can be reached from every
    // other.
    std::vector<int32_t> group(map.zones());
    for (int32_t z = 0; z < map.zones(); ++z) group[z] = z;
    for (const Link& link : map.links_) {
      // This has to be a copy, since the element it comes from is itself overwritten during the
      // replacement.
      const int32_t from = group[link.zones[1]];
      std::replace(group.begin(), group.end(), from, group[link.zones[0]]);
      for (int side = 0; side < 2; ++side) {
        EXPECT_EQ(map.zone_[link.ends[side]], link.zones[side]);
        EXPECT_EQ(map.state_[link.ends[side]], RES);
      }
      // A passage is a straight line, so that one monster can bar it.
      std::set<int32_t> rows;
      std::set<int32_t> columns;
      for (const Cell cell : link.corridor) {
        EXPECT_EQ(map.state_[cell], RES);
        rows.insert(map.R(cell));
        columns.insert(map.C(cell));
      }
      // In a straight line either the row or the column stays the same. A link with an empty
      // corridor passes as well.
      EXPECT_LE(std::min(rows.size(), columns.size()), 1u);
    }
    EXPECT_EQ(std::set(group.begin(), group.end()).size(), 1u);
  }
}

TEST(GeneratorStagesTest, TunnelsNeedRoomOnBothLevels) {
  const MapSetup setup = TwoPlayers(76, true);
  Stages map(setup, 1);
  // Each level becomes one zone, so zone numbers and levels are the same here and link.ends can be
  // indexed by level.
  map.PaintZones(2, [&](Cell cell) { return map.L(cell); });
  for (const Cell cell : map.cells_) {
    // Walls on every odd row leave only strips one cell wide underground. The surface has room
    // enough, but the attempt must fail as a whole and leave neither changed cells nor an object
    // behind.
    if (map.L(cell) == 1 && map.R(cell) % 2 != 0) map.state_[cell] = WALL;
  }
  const std::vector<uint8_t> before = map.state_;
  Link link;
  EXPECT_FALSE(map.MakeTunnel(0, 1, link));
  EXPECT_EQ(map.state_, before);
  EXPECT_TRUE(map.objects.empty());

  std::fill(map.state_.begin(), map.state_.end(), FREE);
  ASSERT_TRUE(map.MakeTunnel(0, 1, link));
  EXPECT_EQ(map.objects.size(), 2u);
  for (int32_t level = 0; level < 2; ++level) {
    const Cell end = link.ends[level];
    EXPECT_EQ(map.L(end), level);
    ASSERT_FALSE(map.jumps_[end].empty());
    // Stepping on one end leads to the other level, and this is checked in both directions.
    EXPECT_EQ(map.L(map.jumps_[end][0].to), 1 - level);
  }
}

TEST(GeneratorStagesTest, MapsThatCannotBePlayedAreRejected) {
  // Two start zones, a wall between them and one gap in it.
  constexpr int32_t kWallColumn = 38;
  const MapSetup setup = TwoPlayers(76, false);
  const struct {
    // Compared with the whole result of Check, so a problem too many or another order also fails.
    std::vector<std::string> problems;
    void (*spoil)(Stages& map, Cell gap);
  } kCases[] = {
      {{}, [](Stages&, Cell) {}},
      {{"town 1 cannot be reached"}, [](Stages& map, Cell gap) { map.state_[gap] = WALL; }},
      {{"start zone 0 can be left past its guards", "start zone 1 can be left past its guards"},
       [](Stages& map, Cell gap) { map.guards_[gap] = 0; }},
      {{},
       [](Stages& map, Cell gap) {
         // The template wants no guard there.
         map.guards_[gap] = 0;
         // Strength 0 is a link without a guard, so the open gap that was a fault in the case
         // before is now accepted.
         map.links_[0].strength = 0;
       }},
      {{"a player has no town"}, [](Stages& map, Cell) { map.town_gates_.pop_back(); }},
  };
  // Every case gets a fresh map that would pass, and spoils it only after everything else is set
  // up.
  for (const auto& c : kCases) {
    Stages map(setup, 1);
    map.PaintZones(2, [&](Cell cell) { return map.C(cell) <= kWallColumn ? 0 : 1; });
    for (const Cell cell : map.cells_) {
      if (map.C(cell) == kWallColumn) map.state_[cell] = WALL;
    }
    const Cell gap = map.At(38, kWallColumn, 0);
    map.state_[gap] = RES;
    map.guards_[gap] = 1;
    map.links_ = {{.zones = {0, 1}, .guard = gap}};
    map.town_gates_ = {map.At(38, 20, 0), map.At(38, 60, 0)};
    c.spoil(map, gap);
    EXPECT_EQ(map.Check(), c.problems);
  }
}

TEST(GeneratorStagesTest, ZonesThatNobodyReachesAreLostUnlessTheyAreEmpty) {
  // A start zone, one that a wall cuts off, and one behind a guard.
  const MapSetup setup = TwoPlayers(76, false);
  Stages map(setup, 1);
  // From left to right the zones are 1, 0 and 2, with walls at columns 25 and 50. Only the right
  // wall has a gap, and the guard in it does not make zone 2 count as lost.
  map.PaintZones(3, [&](Cell cell) { return map.C(cell) <= 25 ? 1 : map.C(cell) <= 50 ? 0 : 2; });
  for (const Cell cell : map.cells_) {
    if (map.C(cell) == 25 || map.C(cell) == 50) map.state_[cell] = WALL;
  }
  const Cell gap = map.At(38, 50, 0);
  map.state_[gap] = RES;
  map.guards_[gap] = 1;
  map.hubs_ = {map.At(38, 38, 0), map.At(38, 15, 0), map.At(38, 60, 0)};
  map.town_gates_ = {map.hubs_[0]};
  // Object 0 is removed and object 1 still stands. Zone 1 at first lists only the removed one, so
  // it counts as empty and may stay cut off. With object 1 added it is reported, until the gap at
  // column 25 opens it.
  map.objects = {{.removed = true}, {}};
  map.items_ = {{{.object = 1}}, {{.object = 0}}, {{.object = 1}}};
  EXPECT_EQ(map.LostZones(), std::vector<std::string>{});
  map.items_[1].push_back({.object = 1});
  EXPECT_EQ(map.LostZones(), std::vector<std::string>{"zone 1 cannot be reached"});
  map.state_[map.At(38, 25, 0)] = RES;
  EXPECT_EQ(map.LostZones(), std::vector<std::string>{});
}

// Without islands the next attempt is only there for a better map.
TEST(GeneratorStagesTest, AShipyardIsNeededOnIslandsAlone) {
  // The same shipyard is a flaw in both rounds, but Check turns the map down for it only with
  // water at 2.
  for (const bool islands : {false, true}) {
    MapSetup setup = TwoPlayers(76, false);
    setup.water = islands ? 2 : 1;
    Stages map(setup, 1);
    map.PaintOneZone();
    map.items_.resize(1);
    map.hubs_ = {map.At(38, 20, 0)};
    map.town_gates_ = {map.hubs_[0], map.At(38, 60, 0)};
    map.objects = {{.removed = true}, {.model = "mine.Sawmill"}, {.model = "mine.Ore Pit R"}};
    map.items_[0] = {{.object = 1}, {.object = 2}};
    map.shipyards_ = {0};
    const std::vector<std::string> lost{"a shipyard cannot be reached"};
    EXPECT_EQ(map.Check(), islands ? lost : std::vector<std::string>{});
    EXPECT_EQ(map.Flaws(), lost);
  }
}

TEST(GeneratorStagesTest, NoPlayerStartsFarBehindTheOthers) {
  const std::string lacks = "start zone 0 lacks a sawmill or an ore pit";
  const std::string offers = "start zone 0 offers less than half of another";
  const struct {
    std::vector<std::string> first;  // What lies in the first player's zone.
    // The second zone holds 2 + more items, and the first needs at least half of that, scaled down
    // if its size is smaller. With more = 6 and size 0.5 this is 8 / 2 * 0.5 = 2, which two mines
    // just meet. With more = 7 it is 2.25, and they fall short.
    size_t more;                     // What the second has beside his two mines.
    double size;                     // Of the first zone against the second.
    std::vector<std::string> flaws;
  } kCases[] = {
      {{"mine.Sawmill", "mine.ore pit"}, 2, 1, {}},
      {{"mine.Sawmill R", "mine.Ore Pit R"}, 3, 1, {offers}},
      {{"mine.Sawmill", "mine.Gold", "mine.Gem"}, 0, 1, {lacks}},
      {{"mine.ore pit"}, 1, 1, {lacks, offers}},
      // The template gives him less on purpose.
      {{"mine.Sawmill", "mine.ore pit"}, 6, 0.5, {}},
      {{"mine.Sawmill", "mine.ore pit"}, 7, 0.5, {offers}},
      {{"mine.Sawmill", "mine.ore pit"}, 3, 2, {offers}},
  };
  for (const auto& c : kCases) {
    const MapSetup setup = TwoPlayers(76, false);
    const Template tpl{.zones = {{.size = c.size}, {}}};
    Stages map(setup, 1, &tpl);
    map.PaintZones(2, [&](Cell cell) { return map.C(cell) <= 38 ? 0 : 1; });
    map.town_gates_ = {map.At(38, 20, 0), map.At(38, 60, 0)};
    map.items_.resize(2);
    const auto add = [&](int32_t z, const std::string& model) {
      // The index is taken before the object is added, so it is the place the object is about to
      // get.
      map.items_[z].push_back({.object = static_cast<int32_t>(map.objects.size())});
      map.objects.push_back({.model = model});
    };
    for (const std::string& model : c.first) add(0, model);
    for (const char* model : {"mine.Sawmill", "mine.ore pit"}) add(1, model);
    for (size_t i = 0; i < c.more; ++i) add(1, "Resources.Campfire");
    EXPECT_EQ(map.PoorStarts(), c.flaws) << testing::PrintToString(c.first) << c.more << c.size;
  }
}

TEST(GeneratorStagesTest, TownsDoNotCutTheirPlayerOffFromHisLand) {
  const MapSetup setup = TwoPlayers(76, false);
  Stages map(setup, 1);
  map.PaintOneZone();
  // A lane as wide as the town leads from the land to a dead end, and the zone's centre is in it.
  constexpr int32_t kLeft = 36;
  // The town's h counts columns, so the lane is exactly as wide as the town. It runs from row 40
  // to row 59, and a town set across it could close it completely.
  const int32_t right = kLeft + map.Foot(TownModel(-1, 0)).h;
  for (const Cell cell : map.cells_) {
    const bool lane = map.C(cell) >= kLeft && map.C(cell) < right && map.R(cell) < 60;
    if (map.R(cell) >= 40 && !lane) map.state_[cell] = WALL;
  }
  const Cell gate = map.PlaceTown(0, 0, 0, map.At(50, kLeft + 1, 0));
  // Row 20 lies in the open land above the lane, so the gate must have a way out there.
  EXPECT_TRUE(map.Reach(gate, true)[map.At(20, 38, 0)]);
}

TEST(GeneratorStagesTest, HeroesStartBesideTheWayToTheirGate) {
  const MapSetup setup = TwoPlayers(76, false);
  Stages map(setup, 1);
  map.PaintOneZone();
  const Cell gate = map.At(38, 38, 0);
  EXPECT_EQ(map.HeroCell(0, gate, 0), map.At(39, 38, 0));

  const std::vector<uint8_t> open = map.state_;
  // Blocks only the outline, with both bounds included, and leaves what is inside as it was.
  const auto enclose = [&](int32_t r0, int32_t r1, int32_t c0, int32_t c1) {
    for (int32_t r = r0; r <= r1; ++r) {
      for (int32_t c = c0; c <= c1; ++c) {
        if (r == r0 || r == r1 || c == c0 || c == c1) map.state_[map.At(r, c, 0)] = BLOCK;
      }
    }
  };
  // The nearest free cell lies in a closed yard before the gate.
  enclose(39, 44, 30, 46);
  // The yard's edge covers all three cells below the gate, so nobody gets from the gate to the
  // free cells inside. The hero goes beside the gate instead.
  EXPECT_EQ(map.HeroCell(0, gate, 0), map.At(38, 37, 0));

  // The only way out leads over the cell before the gate.
  map.state_ = open;
  enclose(37, 39, 37, 39);
  map.state_[map.At(39, 38, 0)] = FREE;
  // The ring around the gate is open at 39, 38 alone. A hero standing there would plug it, so he
  // starts one row further on.
  EXPECT_EQ(map.HeroCell(0, gate, 0), map.At(40, 38, 0));

  // A lane leads there from afar, and land on its other side is nearer than its end.
  map.state_ = open;
  for (int32_t r = 37; r <= 43; ++r) {
    for (const int32_t c : {37, 39}) map.state_[map.At(r, c, 0)] = BLOCK;
  }
  map.state_[map.At(37, 38, 0)] = BLOCK;
  // The lane between the blocked columns ends after row 43, and the hero starts at the first cell
  // past it. Cells such as 38, 36 are closer to the gate but can only be reached by walking all
  // the way round.
  EXPECT_EQ(map.HeroCell(0, gate, 0), map.At(44, 38, 0));
}

TEST(GeneratorStagesTest, ForestsLeaveWaysAndViewsOpen) {
  const MapSetup setup = TwoPlayers(76, false);
  Stages map(setup, 3);
  map.PaintOneZone();
  for (int32_t c = 10; c < 66; ++c) map.state_[map.At(38, c, 0)] = RES;
  for (int32_t r = 20; r < 30; ++r) map.view_[map.At(r, 38, 0)] = 1;
  map.FillForests();
  // The map had no walls before, so this shows that forests are entered as BLOCK and not as WALL.
  EXPECT_EQ(std::count(map.state_.begin(), map.state_.end(), WALL), 0);
  EXPECT_GT(std::count(map.state_.begin(), map.state_.end(), BLOCK), 300);
  for (const Cell cell : map.cells_) {
    EXPECT_FALSE(map.state_[cell] == BLOCK && (map.view_[cell] || map.path_side_[cell]));
  }
  // Only one side of the way is kept clear: two rows further down is marked, two rows further up
  // is not.
  EXPECT_TRUE(map.path_side_[map.At(40, 38, 0)]);
  EXPECT_FALSE(map.path_side_[map.At(36, 38, 0)]);
}

// The least and the greatest strength that a monster's body ends with.
std::pair<uint32_t, uint32_t> Bounds(const Object& monster) {
  // The last eight bytes are two numbers of four bytes, lowest byte first: 93, 0, 0, 0, 140, 0, 0,
  // 0 reads as 93 and 140. The body must hold at least eight bytes, or the index wraps around.
  std::array<uint32_t, 2> bounds{};
  for (size_t i = 0; i < 8; ++i) {
    bounds[i / 4] |= uint32_t{monster.body[monster.body.size() - 8 + i]} << (i % 4 * 8);
  }
  return {bounds[0], bounds[1]};
}

TEST(GeneratorStagesTest, GuardsAreAsStrongAsTheZonesAreRich) {
  const struct {
    std::array<int32_t, 2> zones;  // Two starts, a poor and a rich zone.
    // With -1 the guard follows from the zones' tiers and the monsters setting, while a positive
    // number sets the link's own strength. Where bounds are given, the upper one is one and a half
    // times the lower, up to rounding, as in 558 and 837.
    int32_t strength;
    int32_t monsters;
    const char* model;
    std::pair<uint32_t, uint32_t> bounds;
  } kCases[] = {
      {{0, 1}, -1, 1, "Random creatures.RandomLv4", {0, 0}},
      {{0, 2}, -1, 0, "Random creatures.RandomLv2", {93, 140}},
      {{2, 3}, -1, 2, "Random creatures.RandomLv3", {558, 837}},
      {{0, 1}, 1, 0, "Random creatures.RandomLv1", {37, 56}},
      {{2, 3}, 7, 2, "Random creatures.RandomLv4", {1488, 2232}},
  };
  for (const auto& c : kCases) {
    MapSetup setup = TwoPlayers(76, false);
    setup.monsters = c.monsters;
    Stages map(setup, 1);
    map.start_ = {true, true, false, false};
    map.tier_ = {0, 0, 1, 2};
    const Cell cell = map.At(38, 30, 0);
    // The first link has strength 0 and must get no monster, which is why exactly one object is
    // expected. The second gives the cell where it has to stand.
    map.links_ = {{.zones = c.zones, .strength = 0},
                  {.zones = c.zones, .guard = cell, .strength = c.strength}};
    map.PlaceLinkGuards();
    ASSERT_EQ(map.objects.size(), 1u);
    EXPECT_EQ(map.objects[0].model, c.model);
    EXPECT_EQ(map.objects[0].c, 30);
    EXPECT_EQ(Bounds(map.objects[0]), c.bounds);
  }
}

}  // namespace
}  // namespace qv::random_map
