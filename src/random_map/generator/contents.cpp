// Fills the zones: mines, dwellings, treasures, banks, schools, neutral towns and wandering armies,
// by the zone's riches, terrain and size.

#include <algorithm>
#include <cmath>
#include <span>

#include "random_map/generator/models.h"
#include "random_map/generator/state.h"
#include "random_map/template.h"

namespace qv::random_map {
namespace {

// Stocks the islets first and then the land zones, in order of their number. FillContents drives
// it: a zone may get a shipyard or a neutral town, then its basic stock from FillStart or
// FillNeutral, further rounds from FillExtra if it is large, and last small things and armies from
// FillMore. The lighthouse and the obelisks follow once the zones are done. The steps draw from
// one random generator, so adding, dropping or moving a draw changes what comes after it for the
// same seed.
constexpr std::string_view kResource = "Resources.Random Resource";
constexpr std::string_view kChest = "Resources.Treasure Chest";
constexpr std::string_view kCampfire = "Resources.Campfire";
constexpr std::string_view kArtifactMinor = "artifacts.random artifact.Minor";
constexpr std::string_view kArtifactMajor = "artifacts.random artifact.Major";
constexpr std::string_view kArtifactTreasure = "artifacts.random artifact.Treasure";
constexpr std::string_view kArtifactItem = "artifacts.random artifact.Item";

// Random dwellings by creature level, from 1.
constexpr std::array<std::string_view, 5> kDwelling{
    "", "creature generators.Random Creature 2x1", "creature generators.Random Creature 2x2",
    "creature generators.Random Creature 2x3", "creature generators.Random Creature 3x3"};

// Each entry holds two models of one mine, and callers index it with a coin, so an entry needs
// both.
constexpr std::array<Mine, 4> kRareMines{{{"mine.Crystal", "mine.Crystal R"},
                                          {"mine.Gem", "mine.Gem R"},
                                          {"mine.Sulfur", "mine.Sulfur R"},
                                          {"mine.Alchemists Lab", "mine.Alchemists Lab R"}}};

// A model that a list names twice comes twice as often.
const Models kGoldMine{"mine.Gold", "mine.Gold R"};
const Models kFountains{"power ups.Fountain of Fortune",   "power ups.Fountain of Strength",
                        "power ups.Fountain of Vigor",     "power ups.Spring of Speed",
                        "power ups.Pool of Power",         "Mana Rechargers.magic well",
                        "movement modifiers.Water Trough", "moral-luck boosters.Adventurers Totem"};
const Models kGems{"power ups.Ruby", "power ups.Emerald", "power ups.Opal", "power ups.Sapphire"};
// Built at start-up from the two lists above, so it must stay below them: globals of one source
// file are initialized in the order of their definitions. The eight fountains and four gems make
// twelve entries.
const Models kFountainsAndGems = [] {
  Models models = kFountains;
  models.insert(models.end(), kGems.begin(), kGems.end());
  return models;
}();
const Models kSchools{"Skill Enhancer.Library",          "Skill Enhancer.Witch's Hut",
                      "Skill Enhancer.School of Magic",  "Skill Enhancer.School of War",
                      "Skill Enhancer.Veteran's_Guild",  "Skill Enhancer.beastmaster's hut",
                      "Skill Enhancer.Magic University", "Skill Enhancer.War College"};
const Models kBanks{
    "creature bank.Bandit Camp", "creature bank.Keep",         "creature bank.Lair",
    "creature bank.Imp Cache",   "creature bank.Graveyard",    "creature bank.Crypt",
    "creature bank.Harpy Nest",  "creature bank.Forest Glenn", "creature bank.Griffin Nest",
    "creature bank.Ruins",       "creature bank.Temple",       "creature bank.Red Dwarf Mines",
    "creature bank.Faerie Ring", "creature bank.Labyrinth",    "creature bank.Ivory Tower"};
// FillNeutral chooses between this list and kBanks before it picks a model. Keep, Labyrinth and
// Temple stand in both, so they can come up whichever list is chosen.
const Models kRichBanks{"creature bank.Dragon City", "creature bank.Pyramid", "creature bank.Keep",
                        "creature bank.Labyrinth", "creature bank.Temple"};
const Models kPiles{"Resources.Gold",   "Resources.Gold",    "Resources.Wood",
                    "Resources.Ore",    "Resources.Gem",     "Resources.Crystal",
                    "Resources.Sulfur", "Resources.Mercury", "Resources.Random Resource"};
const Models kTreasures{"Resources.Treasure Chest", "Resources.Treasure Chest",
                        "Resources.Treasure Chest", "Resources.Traveler's backpack",
                        "Resources.Mage's Chest"};
// FillMore sets these out with guard 0, so whatever is added here is free to take in any zone,
// start zones included.
const Models kSmall{"Resources.Campfire",
                    "Resources.Skeleton",
                    "Resources.Medicine Wagon",
                    "movement modifiers.Water Trough",
                    "movement modifiers.Stables",
                    "Mana Rechargers.magic well",
                    "Mana Rechargers.magic spring",
                    "Mana Rechargers.Magic Fountain",
                    "Mana Rechargers.Magician's Pool",
                    "moral-luck boosters.Faerie Ring",
                    "moral-luck boosters.Clover Field",
                    "moral-luck boosters.Rainbow",
                    "moral-luck boosters.luck Stone",
                    "moral-luck boosters.Adventurers Totem",
                    "mine.Weekly.windmill",
                    "artifacts.random artifact.Potion",
                    "miscellaneous.Sanctuary",
                    "Shroud Removers.Tower",
                    "power ups.Fountain of Fortune",
                    "power ups.Fountain of Strength",
                    "power ups.Fountain of Vigor",
                    "power ups.Spring of Speed",
                    "power ups.Pool of Power",
                    "power ups.Ruby",
                    "power ups.Emerald",
                    "power ups.Opal",
                    "power ups.Sapphire",
                    "moral-luck boosters.Temple of Light",
                    "moral-luck boosters.Temple of Order",
                    "moral-luck boosters.Temple of Chaos",
                    "moral-luck boosters.Temple of Darkness",
                    "power ups.Fountain of Youth",
                    "movement modifiers.Rally Flag",
                    "Mana Rechargers.Enchanted Lake",
                    "Mana Rechargers.Mana Vortex",
                    "miscellaneous.BlackSmith",
                    "miscellaneous.tavern"};
// FillMore gives these a guard in zones of every tier, even tier 0, where treasures from
// kTreasures have none.
const Models kGuarded{"power ups.Tree of Knowledge",
                      "Power Ups.Learning Stone",
                      "power ups.Training Grounds",
                      "power ups.Mercenary Camp",
                      "power ups.arena_might",
                      "power ups.arena_magic",
                      "power ups.Arena",
                      "power ups.Sacred Fountain",
                      "miscellaneous.Trading Post",
                      "mine.Weekly.Leprechaun",
                      "mine.Weekly.Imp Pit",
                      "mine.Weekly.Apprentice's Lab",
                      "mine.Weekly.Water Wheel",
                      "mine.Weekly.Crystal Pool",
                      "mine.Weekly.Miner's Guilds",
                      "Scholars.Random Scholar",
                      "shrines.Random 1",
                      "shrines.Random 2",
                      "power ups.Sphinx",
                      "Shroud Removers.Cartographer",
                      "Scholars.Combat",
                      "Scholars.Tactician",
                      "Scholars.Sorcerer",
                      "Scholars.Druid",
                      "Scholars.Priest",
                      "Scholars.Scholar",
                      "Scholars.Scout",
                      "Scholars.Noble",
                      "Scholars.Lich",
                      "artifacts.random artifact.Staff",
                      "creature bank.Ruins",
                      "creature bank.Red Dwarf Mines",
                      "creature bank.Faerie Ring"};

// What only grows or stands on a terrain, by Terrain.
const std::array<Models, 9> kThemed{{
    {},
    {"Shroud Removers.Redwood Tree", "creature bank.Forest Glenn"},
    {"movement modifiers.Barbarian's Camp"},
    {"movement modifiers.Wet Log Inn"},
    {"movement modifiers.Brimstone Lodge"},
    {"movement modifiers.Winter Lodge", "Shroud Removers.Spires of Ice"},
    {"movement modifiers.Desert Hut", "movement modifiers.Oasis", "creature bank.Pyramid"},
    {"movement modifiers.Barbarian's Camp", "Shroud Removers.Redwood Tree"},
    {"creature bank.Red Dwarf Mines", "creature bank.Imp Cache"},
}};

// Takes two draws, first the mine and then which of its two models to use.
std::string_view PickMine(std::span<const Mine> mines, Rng& rng) {
  const Mine& mine = rng.Choice(mines);
  return mine[rng.Coin()];
}

}  // namespace

void Generator::FillContents() {
  for (const Islet& islet : islets_) FillIslet(islet.zone, islet.centre);
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z)) continue;
    const bool surface = ZoneLevel(z) == 0;
    // The conditions draw only where they get that far.
    if (islands_ && surface) PlaceShipyard(z, true);
    // A shore of 24 is still too short and 25 will do. A zone in sea_links_ gets its shipyard
    // without a draw; the others have a 70 percent chance.
    if (coast_ && surface && Shore(z) > 24 && (sea_links_.contains(z) || rng_.Real() < 0.7)) {
      PlaceShipyard(z, false);
    }
    if (!surface && size_ > 76 && rng_.Real() < 0.35) PlaceCaveTown(z);
    // The template's zones are looked up by the generator's zone number, so both must count zones
    // in the same order. Without a template tpl_ is null and the test ends there.
    if (tpl_ && surface && tpl_->zones[z].town) PlaceCaveTown(z);

    if (start_[z]) {
      FillStart(z, hubs_[z]);
    } else {
      FillNeutral(z, tier_[z]);
    }
    const double cells = static_cast<double>(zone_cells_[z].size());
    // The basic stock counts as the first 700 cells, hence the minus one. A zone of 2100 cells
    // gives 3 - 1 = 2 extra rounds; one of 300 gives 0 - 1 = -1, and the loop does not run. This
    // goes by the whole zone, while FillMore goes by its open cells.
    const auto extra = static_cast<int32_t>(std::nearbyint(cells / 700.0)) - 1;
    for (int32_t i = 0; i < extra; ++i) FillExtra(z, tier_[z]);
    // Comes after the larger pieces, because FillMore sets its amounts by the cells that are open
    // at the moment it is called.
    FillMore(z);
    Step();
  }
  if ((islands_ || coast_) && size_ > 76) PlaceLighthouse();
  PlaceObelisks();
}

// Serves underground zones and also surface zones for which the template wants a town. The variant
// is drawn once and handed to both TownModel and MakeTown, so that the place is sought for the
// same model that is then built.
void Generator::PlaceCaveTown(int32_t z) {
  constexpr int32_t kAnyFaction = -1;
  const int32_t variant = rng_.Coin();
  Cells entries;
  const int32_t index = PlaceNear(
      TownModel(kAnyFaction, variant), z, hubs_[z], 6.0,
      [&](int32_t r, int32_t c) { return MakeTown(kAnyFaction, variant, kNoOwner, r, c); },
      [](const Cells& found) { return !found.empty(); }, entries);
  // A negative index means that no town was placed; the zone then goes without one and the attempt
  // carries on.
  if (index >= 0) items_[z].push_back({std::move(entries), 4, index});
}

// Places everything around the gate, with a spread for each piece. The short form `add` ignores
// whether Add succeeded, so a piece that finds no room is left out without a word; the sawmill and
// ore pit call Add directly because they need the answer.
void Generator::FillStart(int32_t z, Cell gate) {
  const auto add = [&](std::string_view model, double spread, int32_t guard) {
    Add(z, model, gate, spread, guard);
  };
  for (const Mine& mine : {kSawmill, kOrePit}) {
    const int32_t form = rng_.Coin();
    // If the drawn model does not fit, the other one gets a try: form 1 falls back to 1 - 1 = 0.
    if (!Add(z, mine[form], gate, 14, 0)) Add(z, mine[1 - form], gate, 14, 0);
  }
  for (int i = 0; i < 3; ++i) add(kResource, 30, 0);
  for (int i = 0; i < 2; ++i) add(kChest, 30, 0);
  add(kCampfire, 30, 0);
  add(kDwelling[1], 20, 0);
  add(Pick(kFountains), 30, 0);
  add(kArtifactMinor, 40, 1);
  // Small maps stop here. Larger ones add a rare mine, a second dwelling and three more resources,
  // which makes six resources in all, the later three with twice the spread.
  if (size_ <= 76) return;
  add(PickMine(kRareMines, rng_), 30, 1);
  add(kDwelling[2], 30, 0);
  for (int i = 0; i < 3; ++i) add(kResource, 60, 0);
}

// Tier 1 takes the modest branch and any other tier the rich one. Pieces go anywhere in the zone,
// not around a centre, and as in FillStart no result is checked.
void Generator::FillNeutral(int32_t z, int32_t tier) {
  const auto add = [&](std::string_view model, int32_t guard) { AddAnywhere(z, model, guard); };
  if (tier == 1) {
    add(PickMine(kRareMines, rng_), 2);
    if (rng_.Real() < 0.5) {
      // The first coin chooses between ore pit and sawmill, the next one the model of that mine.
      const Mine& mine = rng_.Coin() ? kOrePit : kSawmill;
      add(mine[rng_.Coin()], 1);
    }
    add(kDwelling[2], 2);
    for (int i = 0; i < 2; ++i) add(kArtifactMinor, 2);
    add("shrines.Random 1", 0);
    add(rng_.Coin() ? "moral-luck boosters.Random Temple" : "Scholars.Random Scholar", 0);
    add(Pick(kGems), 0);
  } else {
    add(Pick(kGoldMine), 3);
    add(PickMine(kRareMines, rng_), 3);
    // Gives index 3 or 4, the last two entries of kDwelling.
    add(kDwelling[3 + rng_.Coin()], 3);
    add(kArtifactMajor, 4);
    add(kArtifactTreasure, 3);
    add(rng_.Coin() ? "shrines.Random 3" : "shrines.Random 2", 0);
    add(Pick(kSchools), 0);
    const Models& banks = rng_.Coin() ? kRichBanks : kBanks;
    add(Pick(banks), 0);
  }
  // Both amounts grow with the tier: tier 1 gets two chests and three resources, tier 2 three
  // chests and four resources.
  for (int32_t i = 0; i < tier + 1; ++i) add(kChest, 0);
  for (int32_t i = 0; i < tier + 2; ++i) add(kResource, 0);
  add(Pick(kFountains), 0);
}

// Once more for each further 700 cells of a large zone.
void Generator::FillExtra(int32_t z, int32_t tier) {
  const auto add = [&](std::string_view model, int32_t guard) { AddAnywhere(z, model, guard); };
  // Serves both as guard level and as index into kDwelling, whose last index is 4, so the cap also
  // keeps the lookup in bounds. Tier 0 gives 1, which passes over the blank entry at 0; tier 2
  // gives 3.
  const int32_t level = std::min(tier + 1, 4);
  if (tier > 1) {
    add(kArtifactTreasure, level);
  } else {
    add(rng_.Coin() ? kArtifactItem : kArtifactMinor, level);
  }
  // In a tier 0 zone the dwelling stands unguarded, although the artifact above still has a guard
  // of level 1.
  add(kDwelling[level], tier != 0 ? level : 0);
  for (int i = 0; i < 2; ++i) {
    add(kChest, 0);
    add(kResource, 0);
  }
  add(Pick(kFountainsAndGems), 0);
  if (rng_.Real() < 0.5) add(Pick(kBanks), 0);
}

// Scatters small things, so many to a thousand open cells.
void Generator::FillMore(int32_t z) {
  // Measured once, before anything is scattered, so the later lists do not shrink because the
  // earlier ones took up room.
  const double k = static_cast<double>(OpenCells(z).size()) / 1000.0;
  const int32_t tier = tier_[z];
  const int32_t level = std::min(tier + 1, 4);
  // Adding a random fraction before cutting off the decimals keeps the average right in small
  // zones. With 400 open cells and 3 per thousand the sum starts at 1.2, so the result is 1 four
  // times out of five and otherwise 2.
  const auto count = [&](double per) { return static_cast<int32_t>(per * k + rng_.Real()); };
  // Here the place is drawn before the model.
  const auto scatter = [&](int32_t n, const Models& models, int32_t guard) {
    for (int32_t i = 0; i < n && !models.empty(); ++i) {
      // Needs a statement of its own: C++ does not fix the order in which the arguments of a call
      // are evaluated, so with both draws inside the call the same seed could give different maps.
      const Cell near = Far(z);
      Add(z, Pick(models), near, 5.0, guard);
    }
  };
  scatter(count(7.0), kPiles, 0);
  scatter(count(3.0), kTreasures, tier != 0 ? level : 0);
  scatter(count(9.0), kSmall, 0);
  scatter(count(3.0), kGuarded, level);
  // The terrain value is the index, so kThemed needs an entry for each terrain a land zone can
  // have. For an empty list the count is still drawn, but nothing is placed.
  scatter(count(1.5), kThemed[terrain_[z]], 0);

  const int32_t armies = count(3.0);
  for (int32_t i = 0; i < armies; ++i) {
    const Cell cell = RandomSpot(z);
    if (cell == kNoCell) break;
    // Takes the cell at once, so that later steps looking for FREE cells pass it by.
    state_[cell] = BLOCK;
    const int32_t weaker = rng_.Coin();
    // An army has the zone's level or one less, but at least 1: level 3 gives 3 or 2, level 1
    // gives 1 either way. Only the cell and the level are noted here; no object is made yet.
    roamers_.push_back({cell, std::max(level - weaker, 1)});
  }
}

}  // namespace qv::random_map
