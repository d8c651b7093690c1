// One attempt at a map, with everything that its stages share.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "random_map/generator/grid.h"
#include "random_map/generator/random.h"
#include "random_map/generator/records.h"
#include "random_map/generator/search.h"

namespace qv::random_map {

class Catalog;
struct GeneratedMap;
struct MapSetup;
struct Template;
struct Tile;

// Why an attempt cannot go on. GenerateMap catches it and tries the next seed, except after
// kCancelled.
struct Failure {
  std::string what;
};
inline constexpr std::string_view kCancelled = "cancelled";

// Generate runs the stages; each stands in the source file that its heading names and may rely on
// whatever the stages before it filled. Tests reach the inside by derivation.
//
// Cells are scanned in index order, lists in insertion order, and ties go to the first: together
// with the order of the random draws this is what makes maps repeatable.
class Generator : protected Grid {
 public:
  Generator(const Catalog& catalog, const MapSetup& setup, uint32_t seed,
            const std::atomic<bool>* cancel, const Template* tpl);

  // Returns what speaks against the attempt, nothing when all is well. A map that can be played all
  // the same leaves the file's payload then too. Call it once.
  std::vector<std::string> Generate(std::vector<uint8_t>& payload, std::string_view title,
                                    std::string_view description);

  std::vector<std::string> log;
  std::vector<Object> objects;  // Everything placed so far, in that order.

  int32_t zones() const { return static_cast<int32_t>(centres_.size()); }
  int32_t written() const { return written_; }
  std::vector<int32_t> StartOffers() const;  // How many things to visit each player starts with.
  std::vector<std::string> PoorStarts() const;

  friend class MapPicture;  // Draws what the map file does not tell.

 protected:
  // What was asked for.
  const Catalog& cat_;
  const MapSetup& setup_;
  const std::atomic<bool>* const cancel_;
  const Template* const tpl_;  // Null for the classic layout.
  const int32_t monsters_;     // 0 weak, 1 normal, 2 strong.
  const int32_t water_;        // 0 none, 1 normal, 2 islands.
  const bool islands_;
  const uint32_t seed_;
  const int32_t players_;
  Rng rng_;
  int32_t written_ = 0;

  void Step() const;  // Ends the attempt when the player has cancelled the work.
  std::string_view Pick(const Models& models);

  // What every stage knows of the cells.
  std::vector<int32_t> zone_;
  std::vector<uint8_t> state_;   // A CellState.
  std::vector<uint8_t> rock_;    // 1 for the solid rock of the underground.
  std::vector<uint8_t> ground_;  // A Terrain or kZoneGround.
  std::vector<uint8_t> guards_;  // 1 where a monster stops whoever passes.

  int32_t ZoneNb(Cell cell, int32_t dr, int32_t dc) const;  // -1 off the map.

  // Placing objects by their footprints (placement.cpp).
  std::vector<std::pair<Cell, uint8_t>> undo_;  // States before the last successful TryPlace.

  const Footprint& Foot(std::string_view model) const;
  bool TryPlace(const Footprint& fp, int32_t r0, int32_t c0, int32_t z, Cells& entries);
  void Undo();

  // The search for a place (placement_search.cpp). PlaceNear returns the new object's index or -1.
  using MakeAt = std::function<Object(int32_t r, int32_t c)>;
  using Accept = std::function<bool(const Cells& entries)>;

  int32_t PlaceNear(std::string_view model, int32_t z, Cell target, double spread,
                    const MakeAt& make, const Accept& validate, Cells& entries);
  int32_t PlaceNear(std::string_view model, int32_t z, Cell target, double spread, Cells& entries);
  // Add also lists the object among its zone's items; the map does without it if it has no place.
  bool Add(int32_t z, std::string_view model, Cell near, double spread, int32_t guard);
  void AddAnywhere(int32_t z, std::string_view model, int32_t guard);
  Cells OpenCells(int32_t z) const;  // Those of the zone that are FREE.
  Cell RandomSpot(int32_t z);        // An open cell of the zone, or kNoCell.
  Cell Far(int32_t z);               // RandomSpot, or else the zone's hub.

  // Records of map objects (map_objects.cpp).
  Object MakeObject(std::string_view model, int32_t r, int32_t c, int32_t lv) const;
  Object MakeTown(int32_t faction, int32_t variant, int32_t owner, int32_t r, int32_t c) const;
  Object MakeMonster(int32_t level, Cell cell) const;
  Object MakeArmy(Cell cell, std::vector<uint8_t> body) const;

  // Zones (zones.cpp). Template zone i is zone i.
  std::vector<Pt> centres_;
  std::vector<bool> start_;  // A player's start zone; the k-th belongs to player k.
  std::vector<int32_t> zone_level_;
  std::vector<Cells> zone_cells_;  // By index.
  std::vector<uint8_t> terrain_;
  std::vector<int32_t> tier_;  // Riches: 0 for start zones, else 1 or 2.

  using ZoneBorders = std::map<std::pair<int32_t, int32_t>, std::vector<std::pair<Cell, Cell>>>;

  void MakeZones();
  void ClassicZones();
  void CaveZones();
  void AssignCells(const std::vector<double>& power);
  void FixFragments();
  void ChooseTerrains();
  void ChooseTiers();
  ZoneBorders ZonePairs() const;  // The zones that touch, lower first, and the cells where they do.
  int32_t ZoneLevel(int32_t z) const { return zone_level_[z]; }

  // Walls (walls.cpp).
  void MakeWalls();
  void KeepLargestPieces();
  void FillWalls();

  // Sea and coast (sea.cpp).
  std::vector<uint8_t> sea_zone_;  // Per zone, 1 for open sea; empty without a sea.
  std::vector<Islet> islets_;
  std::vector<uint8_t> shore_;  // Per cell, 1 for land near open water.
  bool coast_ = false;

  void MakeSea();
  void FloodBorders(Rng& wide);
  void ErodeLand(Rng& wide);
  void MakeIslets(int32_t z);
  void MakeCoast();
  void MarkShore();
  bool SeaZone(int32_t z) const { return !sea_zone_.empty() && sea_zone_[z] != 0; }
  bool Clear(Cell cell, int32_t margin) const;  // Nothing but water around the cell.
  bool TouchesWater(Cell cell) const;           // Across one of its four edges.
  int32_t Shore(int32_t z) const;               // Open cells of the zone that touch water.

  // Links between zones (links.cpp).
  std::vector<Link> links_;
  std::map<Cell, std::vector<Jump>> jumps_;
  std::set<int32_t> sea_links_;  // Zones joined to another one by sea.

  void MakeLinks();
  void LinkByTemplate(const ZoneBorders& borders);
  void JoinZones(const ZoneBorders& borders);
  void LinkFurther(const ZoneBorders& borders);
  bool ApartBySea(int32_t a, int32_t b) const;
  bool MakePassage(const ZoneBorders::value_type& border, Link& out);
  Cell Dig(Cell from, int32_t dr, int32_t dc, Cells& corridor) const;
  void MakeTunnels();
  bool MakeTunnel(int32_t sz, int32_t uz, Link& out);
  void PlaceLinkGuards();

  // Towns and starting heroes (towns.cpp).
  std::vector<Cell> hubs_;                // Per zone, the cell where its paths begin.
  std::vector<std::vector<Item>> items_;  // Per zone.
  Cells town_gates_;                      // By player.
  std::vector<uint8_t> view_;             // Per cell, 1 near a town.

  void FillZones();
  void FillStartZone(int32_t z, int32_t player, Cell centre);
  Cell PlaceTown(int32_t z, int32_t player, int32_t variant, Cell centre);  // Returns its gate.
  void PlaceHero(int32_t player, Cell cell);
  Cell ZoneCentreCell(int32_t z) const;
  Cell HeroCell(int32_t z, Cell gate, int32_t variant) const;
  bool OpensUp(int32_t z, Cell gate, Cell hero) const;
  std::vector<uint8_t> ReachAtHome(int32_t z, Cell start, Cell closed) const;
  void MarkTownViews();

  // Main paths (main_paths.cpp).
  std::vector<double> bias_;  // Per cell, its cost factor in path searches; 0 for none.
  mutable SearchTable search_;
  std::vector<ZonePath> main_paths_;

  void MakeMainPaths();
  // The way from `start` to the first goal reached, both included; none when no goal can be.
  Cells AStar(int32_t z, Cell start, const Cells& goals) const;

  // Lakes and rivers (lakes_rivers.cpp).
  std::vector<Cells> lakes_;

  void MakeLakes();
  Cells LakeRoom(int32_t z) const;  // Open cells that lie away from everything kept or placed.
  bool RoomForLake(Cell cell) const;
  bool MakeLake(int32_t z, const Cells& room);
  void MakeRivers();
  class Rivers;
  void Paint(Cell cell);

  // Zone contents (contents.cpp).
  std::vector<Roamer> roamers_;

  void FillContents();
  void FillStart(int32_t z, Cell gate);
  void FillNeutral(int32_t z, int32_t tier);
  void FillExtra(int32_t z, int32_t tier);
  void FillMore(int32_t z);
  void PlaceCaveTown(int32_t z);

  // Obelisks and the lighthouse (obelisks.cpp).
  std::array<std::vector<uint16_t>, 12> obelisk_rewards_;  // Artifacts by obelisk colour.

  void PlaceLighthouse();
  void PlaceObelisks();
  void PlaceTreasures(std::vector<int32_t>& zs);
  void SpreadObelisks(std::string_view model, int32_t count, std::vector<int32_t>& zs);

  // Paths and roads to the objects, and their guards (roads.cpp).
  std::vector<ZonePath> road_paths_;

  void MakePaths();

  // Sea contents (sea_contents.cpp).
  std::vector<int32_t> shipyards_;  // Indices into `objects`.
  std::vector<uint8_t> sea_used_;   // Per cell, 1 for water that is taken.

  void FillIslet(int32_t z, Cell centre);
  void PlaceShipyard(int32_t z, bool needed);
  void FillSea();
  void PlaceSeaFinds(const Cells& open);
  void PlaceWhirlpools(const Cells& open);
  void PlaceWaterArmy(Cell cell, int32_t level);
  void FillWaterDecor();
  bool PlaceWaterRock(Cell corner, const Footprint& fp);
  bool NearShipyard(Cell cell) const;
  bool SeaTaken(Cell cell) const { return sea_used_[cell] != 0; }
  // Whether a rectangle and a margin all around it are water that nothing has taken.
  bool OpenSea(Cell corner, int32_t w, int32_t h, int32_t margin) const;
  void TakeSea(Cell corner, int32_t w, int32_t h, int32_t margin);

  // Obstacles and forests (obstacles.cpp).
  std::vector<uint8_t> path_side_;  // Per cell, 1 beside a kept way.

  // Covers `cell` with an obstacle that stands on cells of the state `allowed` only. `big` also
  // takes those of several cells; `spare_view` keeps the view of towns clear.
  bool PlaceObstacle(Cell cell, uint8_t allowed, const Pool& pool, bool big, bool spare_view);
  void FillForests();
  void FillInterior(double density);
  void ScatterObstacles(int32_t z, double density);
  // Lets random cells grow together into round clumps, as cells of a cellular automaton do.
  Cells GrowClumps(const Cells& free, double chance, bool other_zones_solid);
  Pool InteriorPool(uint8_t terrain) const;

  // Ruins and decorations (decorations.cpp).
  std::vector<uint8_t> decor_;  // Per cell, 1 under a decoration.

  void FillRuins();
  void FillDecor();
  void PlaceFields(int32_t z);
  void ScatterDecor(int32_t z, const Cells& free, const Pool& reeds);
  bool BesideWater(Cell cell) const;
  bool PlaceDecor(Cell cell, const Pool& pool, bool water);
  // The groups' footprints that block cells, or those that block none.
  Pool DecorPool(const Models& groups, bool blocking) const;

  // The map file's tiles (tiles.cpp).
  std::vector<Tile> BuildGrid();
  std::vector<uint8_t> Roads() const;
  bool DeepWater(Cell cell) const;
  void PlaceBridges(const std::vector<uint8_t>& road);
  void PlaceCaveWalls(std::vector<Tile>& tiles);

  // What makes the attempt unusable, and what makes another one worth a try (check.cpp).
  std::vector<std::string> Check() const;
  std::vector<std::string> Flaws() const;
  std::vector<std::string> LostZones() const;
  bool ShipyardLost() const;
  int32_t Offers(int32_t z) const;
  bool Has(int32_t z, const std::array<std::string_view, 2>& mine) const;
  std::vector<uint8_t> Reach(Cell start, bool through_guards) const;
  std::vector<bool> OpenZones(int32_t zone) const;

  // The file's payload (map_file.cpp).
  void WriteMap(const std::vector<Tile>& tiles, std::vector<uint8_t>& payload,
                std::string_view title, std::string_view description);
};

// GenerateMap with a look at the attempt that succeeded, for tools.
bool GenerateMap(const Catalog& catalog, const MapSetup& asked, GeneratedMap& out,
                 std::string* error, const std::atomic<bool>* cancel,
                 const std::function<void(const Generator&)>& look);

}  // namespace qv::random_map
