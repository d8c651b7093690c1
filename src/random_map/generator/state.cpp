#include "random_map/generator/state.h"

#include <cmath>

#include "random_map/map_settings.h"
#include "random_map/tiles.h"

namespace qv::random_map {
namespace {

constexpr int32_t kLeftToChance = 3;
constexpr uint32_t kMonstersSalt = 0x6D6F6E;
constexpr uint32_t kWaterSalt = 0x776174;

int32_t ByChoice(int32_t value, uint32_t seed, uint32_t salt) {
  return value == kLeftToChance ? static_cast<int32_t>(ChoiceHash(seed, salt) % 3) : value;
}

}  // namespace

double Dist(Pt a, Pt b) {
  const double dx = a.x - b.x;
  const double dy = a.y - b.y;
  return std::sqrt(dx * dx + dy * dy);
}

uint32_t ChoiceHash(uint32_t seed, uint32_t salt) {
  uint32_t h = seed * 0x9E3779B1u;
  h ^= salt;
  h ^= h >> 15;
  h *= 0x85EBCA77u;
  h ^= h >> 13;
  return h;
}

Generator::Generator(const Catalog& catalog, const MapSetup& setup, uint32_t seed,
                     const std::atomic<bool>* cancel, const Template* tpl)
    : cat_(catalog),
      setup_(setup),
      cancel_(cancel),
      tpl_(tpl),
      monsters_(ByChoice(setup.monsters, setup.seed, kMonstersSalt)),
      water_(ByChoice(setup.water, setup.seed, kWaterSalt)),
      islands_(water_ == 2),
      seed_(seed),
      size_(setup.size),
      players_(static_cast<int32_t>(setup.players.size())),
      levels_(setup.underground ? 2 : 1),
      area_(size_ * size_),
      rng_(seed_) {
  for (int32_t r = 0; r < size_; ++r) {
    const int32_t a = r < size_ / 2 ? r : size_ - r - 1;
    first_.push_back(size_ / 2 - a - 1);
    end_.push_back(size_ / 2 + a + 1);
  }
  for (int32_t lv = 0; lv < levels_; ++lv) {
    for (int32_t r = 0; r < size_; ++r) {
      for (int32_t c = first_[r]; c < end_[r]; ++c) cells_.push_back(At(r, c, lv));
    }
  }
  const size_t entries = static_cast<size_t>(levels_) * area_;
  zone_.assign(entries, -1);
  state_.assign(entries, FREE);
  ground_.assign(entries, kZoneGround);
  for (auto* marks : {&rock_, &guards_, &shore_, &sea_used_, &path_side_, &decor_, &view_}) {
    marks->assign(entries, 0);
  }
}

std::vector<std::string> Generator::Generate(std::vector<uint8_t>& file, std::string_view title,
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
  FillWalls();
  Step();
  if (islands_ || (coast_ && !shipyards_.empty())) FillSea();
  FillForests();
  FillInterior(islands_ ? 0.12 : 0.08);
  FillRuins();
  FillDecor();
  FillWaterDecor();
  Step();
  const std::vector<Tile> tiles = BuildGrid();
  std::vector<std::string> problems = Check();
  if (problems.empty()) WriteMap(tiles, file, title, description);
  return problems;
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

Pt Generator::Screen(Cell cell) const {
  const int32_t r = R(cell);
  const int32_t c = C(cell);
  const double n = size_;
  return {(c - r) / n, (r + c + 1 - size_) / n};
}

std::pair<int32_t, int32_t> Generator::FromScreen(Pt p) const {
  const double n = size_;
  const double d = p.x * n;
  const double s = (p.y * n + n) - 1;
  return {static_cast<int32_t>(std::nearbyint((s - d) * 0.5)),
          static_cast<int32_t>(std::nearbyint((d + s) * 0.5))};
}

}  // namespace qv::random_map
