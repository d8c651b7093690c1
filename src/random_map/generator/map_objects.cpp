// The records of map objects: their kinds and bodies from the game's data, towns, and monsters of a
// strength.

#include <cmath>
#include <unordered_map>
#include <utility>

#include "base/little_endian.h"
#include "random_map/bodies.h"
#include "random_map/footprint.h"
#include "random_map/generator/models.h"
#include "random_map/generator/state.h"
#include "random_map/heroes.h"

namespace qv::random_map {

namespace {

// Builds the records that other stages append to `objects` and that WriteMap later copies out. A
// catalogue object takes its kinds from its footprint, with the first kind's number looked up in
// this table, while towns and armies are put together by hand. Monsters start as catalogue objects
// and may then have the end of their body rewritten. None of the makers claims cells or appends
// the record, which is left to the caller.
const std::unordered_map<std::string_view, uint16_t> kIds{
    {"academy", 2},
    {"arena", 3},
    {"blacksmith", 6},
    {"learning_stone", 7},
    {"bridge", 10},
    {"buoy", 11},
    {"campfire", 12},
    {"cartographer", 14},
    {"clover_field", 16},
    {"coliseum", 17},
    {"corpse", 19},
    {"creature_bank", 20},
    {"decorative", 22},
    {"dolphin_school", 24},
    {"faerie_ring", 28},
    {"flotsam", 30},
    {"fountain", 31},
    {"idol_of_fortune", 35},
    {"lighthouse", 38},
    {"magic_gem", 39},
    {"mana_recharger", 40},
    {"material_pile", 41},
    {"medicine_wagon", 42},
    {"mercenary_camp", 43},
    {"mine", 44},
    {"movement_booster", 45},
    {"obelisk", 47},
    {"oyster", 51},
    {"pathfinder", 54},
    {"rainbow", 59},
    {"random_artifact", 60},
    {"random_creature_dwelling", 61},
    {"random_material_pile", 63},
    {"random_monster", 64},
    {"random_potion", 65},
    {"random_shrine", 67},
    {"random_staff", 68},
    {"random_teacher", 69},
    {"random_temple", 70},
    {"random_town", 72},
    {"sacred_grove", 74},
    {"sanctuary", 75},
    {"school", 76},
    {"shipwreck_survivor", 80},
    {"shipyard", 81},
    {"sphinx", 84},
    {"subterranean_gate", 86},
    {"system_object", 87},
    {"tavern", 88},
    {"teacher", 89},
    {"temple", 92},
    {"tower", 94},
    {"town", 95},
    {"trading_post", 96},
    {"training_grounds", 97},
    {"treasure", 98},
    {"tree_of_knowledge", 99},
    {"weekly_material_generator", 102},
    {"whirlpool", 104},
    {"windmill", 103},
};

// The file's number for an object kind; `fallback` when the table does not know the kind.
uint16_t TypeId(std::string_view type, uint16_t fallback) {
  const auto found = kIds.find(type);
  return found == kIds.end() ? fallback : found->second;
}

}  // namespace

// Throws Failure if the model has no footprint (through Foot) or no body, so a returned record has
// a body to write. PlaceObstacle and PlaceNear pass the corner of the footprint here, not the cell
// they aimed at.
Object Generator::MakeObject(std::string_view model, int32_t r, int32_t c, int32_t lv) const {
  const Footprint& fp = Foot(model);
  Object o;
  o.r = r;
  o.c = c;
  o.lv = lv;
  o.model = model;
  for (size_t i = 0; i < o.kind.size(); ++i) o.kind[i] = {fp.kind_ids[i], fp.kind[i]};
  // The loop above has copied the footprint's numbers; the table overrides just the first, and a
  // kind it does not know keeps the copied one.
  o.kind[0].id = TypeId(fp.kind[0], fp.kind_ids[0]);
  o.body = ObjectBody(fp.kind[0], fp.kind[1]);
  if (o.body.empty()) throw Failure{"no body for " + o.model};
  return o;
}

// `variant` must be 0 or 1, since it indexes the pair of forms, and `faction` must be below 6. The
// level stays 0 here; PlaceNear sets it for what it places.
Object Generator::MakeTown(int32_t faction, int32_t variant, int32_t owner, int32_t r,
                           int32_t c) const {
  Object o;
  o.r = r;
  o.c = c;
  o.model = TownModel(faction, variant);
  const Kind side{static_cast<uint16_t>(variant), variant != 0 ? "right" : "left"};
  // The side moves with the case: a random town has no faction to name, so the side is its second
  // kind, while a town of known faction has the faction second and the side third.
  if (faction < 0) {
    o.kind = {Kind{TypeId("random_town", 72), "random_town"}, side, Kind{}};
  } else {
    o.kind = {Kind{TypeId("town", 95), "town"},
              Kind{static_cast<uint16_t>(faction), std::string(kFactionNames[faction])}, side};
  }
  o.body = TownBody(faction, static_cast<uint8_t>(owner));
  return o;
}

// `level` runs from 1 to 4 and indexes both kMonster and kOwn. A guard of 0 means none, and
// MakePaths does not queue it.
Object Generator::MakeMonster(int32_t level, Cell cell) const {
  Object o = MakeObject(kMonster[level], R(cell), C(cell), L(cell));
  if (monsters_ == 1) return o;  // The game's own numbers.

  // The body ends with the least and the greatest strength of the army, counted in peasants.
  constexpr std::array<double, 5> kOwn{0, 310, 775, 1860, 4960};
  constexpr double kPeasant = 0.25;
  constexpr size_t kBounds = 8;
  const double scale = monsters_ == 0 ? 0.6 : 1.5;
  // For level 3 with `monsters_` at 2 the scale is 1.5: 1860 * 0.8 * 1.5 * 0.25 = 558 for the
  // least strength, and 1860 * 1.2 * 1.5 * 0.25 = 837 for the greatest.
  const auto low = static_cast<uint32_t>(std::lround(((kOwn[level] * 0.8) * scale) * kPeasant));
  const auto high = static_cast<uint32_t>(std::lround(((kOwn[level] * 1.2) * scale) * kPeasant));
  if (o.body.size() < kBounds) throw Failure{"a random monster's body"};
  // Cuts the two old bounds so that the two four-byte values below take their place and the length
  // stays the same. Without the check above, a shorter body would make this unsigned subtraction
  // wrap round.
  o.body.resize(o.body.size() - kBounds);
  le::Append(o.body, low, 4);
  le::Append(o.body, high, 4);
  return o;
}

// An army has no model and no kinds; the `army` flag tells it apart, and WriteMap carries that
// flag into the record.
Object Generator::MakeArmy(Cell cell, std::vector<uint8_t> body) const {
  Object o;
  o.r = R(cell);
  o.c = C(cell);
  o.lv = L(cell);
  o.army = true;
  o.body = std::move(body);
  return o;
}

}  // namespace qv::random_map
