/*
 * Sets up one attempt at a map and runs its stages in a fixed order, each working on the cell
 * marks and objects that earlier ones left. A stage that cannot go on, or a cancelled job, ends
 * the attempt by throwing Failure. Problems found by Check end it before the map is written,
 * whereas flaws are returned along with a finished payload.
 */
#include "random_map/generator/state.h"

#include <cmath>

#include "random_map/map_settings.h"
#include "random_map/tiles.h"

namespace qv::random_map {
namespace {

constexpr int32_t kLeftToChance = 3;
constexpr uint32_t kMonstersSalt = 0x6D6F6E;
constexpr uint32_t kWaterSalt = 0x776174;

// An open choice becomes 0, 1 or 2. The constructor passes the setup's seed and not the attempt's,
// so each attempt at the same setup settles it alike.
int32_t ByChoice(int32_t value, uint32_t seed, uint32_t salt) {
  return value == kLeftToChance ? static_cast<int32_t>(ChoiceHash(seed, salt) % 3) : value;
}

}  // namespace

Generator::Generator(const Catalog& catalog, const MapSetup& setup, uint32_t seed,
                     const std::atomic<bool>* cancel, const Template* tpl)
    : Grid(setup.size, setup.underground ? 2 : 1),
      cat_(catalog),
      setup_(setup),
      cancel_(cancel),
      tpl_(tpl),
      monsters_(ByChoice(setup.monsters, setup.seed, kMonstersSalt)),
      water_(ByChoice(setup.water, setup.seed, kWaterSalt)),
      islands_(water_ == 2),
      seed_(seed),
      players_(static_cast<int32_t>(setup.players.size())),
      rng_(seed_) {
  const size_t entries = static_cast<size_t>(levels_) * area_;
  zone_.assign(entries, -1);
  state_.assign(entries, FREE);
  ground_.assign(entries, kZoneGround);
  for (auto* marks : {&rock_, &guards_, &shore_, &sea_used_, &path_side_, &decor_, &view_}) {
    marks->assign(entries, 0);
  }
}

std::vector<std::string> Generator::Generate(std::vector<uint8_t>& payload, std::string_view title,
                                             std::string_view description) {
  MakeZones();
  Step();
  MakeWalls();
  if (islands_) MakeSea();
  // The short cut keeps the draw to the smallest maps.
  if (water_ == 1 && (size_ > 76 || rng_.Real() < 0.75)) {
    MakeCoast();
    if (tpl_) KeepLargestPieces();
  }
  MakeLinks();
  Step();
  FillZones();
  MakeMainPaths();
  if (water_ == 1) MakeLakes();
  Step();
  FillContents();
  MarkTownViews();
  Step();
  PlaceLinkGuards();
  MakePaths();
  Step();
  if (water_ == 1) {
    MakeRivers();
    Step();
  }
  MarkShore();
  FillWalls();
  Step();
  if (islands_ || (coast_ && !shipyards_.empty())) FillSea();
  FillForests();
  FillInterior(islands_ ? 0.12 : 0.08);
  FillRuins();
  FillDecor();
  // Comes after FillSea, as rocks keep off the water that finds and armies have taken.
  FillWaterDecor();
  Step();
  // BuildGrid also adds bridges and cave walls to the objects, so it has to run before the map is
  // checked and written.
  const std::vector<Tile> tiles = BuildGrid();
  std::vector<std::string> problems = Check();
  if (!problems.empty()) return problems;
  WriteMap(tiles, payload, title, description);
  return Flaws();
}

void Generator::Step() const {
  if (cancel_ && cancel_->load()) throw Failure{std::string(kCancelled)};
}

std::string_view Generator::Pick(const Models& models) {
  return rng_.Choice(models);
}

int32_t Generator::ZoneNb(Cell cell, int32_t dr, int32_t dc) const {
  const Cell nb = Nb(cell, dr, dc);
  return nb == kNoCell ? -1 : zone_[nb];
}

}  // namespace qv::random_map
