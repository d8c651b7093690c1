/*
 * Gathers what a hero card shows from three sources: constant tables for classes and armies, two
 * game tables that Load puts into maps with lower-case keys, and sheets of pictures. The picture
 * getters build a sheet's name and end in Find, which reads the sheet on its first request and
 * keeps it in sheets_. Load has to come before the first picture: without res_, Find would store
 * an empty sheet under that name and go on answering null for it.
 */
#include "port/game_art/hero_art.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

#include "base/ascii.h"
#include "base/find_in.h"
#include "random_map/heroes.h"

namespace qv::random_map {
namespace {

// A primary skill and its three secondary ones share a sheet of icons.
struct SkillGroup {
  // The middle part of the resource name that SkillIcon builds. It need not be the first skill's
  // keyword: toughness has its icon in the sheet "combat".
  std::string_view sheet;
  std::array<std::string_view, 4> skills;
};
// No skill stands in two groups, and SkillIcon relies on that by stopping at the first match.
constexpr SkillGroup kSkillGroups[] = {
    {"tactics", {"tactics", "offense", "defense", "leadership"}},
    {"combat", {"toughness", "combat", "archery", "resistance"}},
    {"scouting", {"scouting", "pathfinding", "seamanship", "stealth"}},
    {"nobility", {"nobility", "estates", "mining", "diplomacy"}},
    {"life", {"life", "healing", "spirit", "resurrection"}},
    {"order", {"order", "enchantment", "mind", "charm"}},
    {"death", {"death", "black", "demonology", "necromancy"}},
    {"chaos", {"chaos", "conjuration", "pyromancy", "sorcery"}},
    {"nature", {"nature", "herbalism", "meditation", "summoning"}},
};
// Each of these that a class has adds ten spell points in Stats.
constexpr std::string_view kSkillsWithSpellPoints[] = {"healing", "enchantment", "black",
                                                       "conjuration", "herbalism"};

// By the game's class number.
struct ClassData {
  std::string_view title;
  std::array<std::string_view, 3> skills;
};
// The position is the class number, so entries must keep their order. A class with two skills
// leaves the third one empty, and ClassSkills stops there.
constexpr ClassData kClassData[] = {
    {"Knight", {"tactics", "defense"}},
    {"Priest", {"life", "healing"}},
    {"Lord", {"nobility", "estates"}},
    {"Mage", {"order", "enchantment"}},
    {"Death Knight", {"tactics", "offense"}},
    {"Necromancer", {"death", "black"}},
    {"Thief", {"scouting", "stealth"}},
    {"Sorcerer", {"chaos", "conjuration"}},
    {"Archer", {"toughness", "archery"}},
    {"Druid", {"nature", "herbalism"}},
    {"Barbarian", {"toughness", "combat", "resistance"}},
};

// Indexed by the same faction number as kFactionNames in Portrait, so the two have to stay in the
// same order.
constexpr const char* kArmies[kFactionCount][2] = {
    {"squire", "crossbowman"}, {"dwarf", "halfling"}, {"skeleton", "imp"},
    {"orc", "bandit"},         {"wolf", "sprite"},    {"berserker", "centaur"}};

// Row 0 is skipped, row 1 holds the column titles, and creatures start at row 2.
constexpr size_t kCreatureHeaderRow = 1;

// A number outside the table, negative ones included, gives an empty title and no skills, so
// callers need no check of their own.
ClassData ClassOf(int hero_class) {
  return hero_class >= 0 && hero_class < std::ssize(kClassData) ? kClassData[hero_class]
                                                                : ClassData{};
}

bool IsFaction(int faction) {
  return faction >= 0 && faction < static_cast<int>(kFactionCount);
}

// A table that cannot be read comes back without rows, which Load notices by its maps staying
// empty.
std::vector<std::vector<std::string>> TableIn(const Resources& res, std::string_view name) {
  std::vector<uint8_t> bytes;
  if (!res.Read(name, bytes)) return {};
  return ReadTable(bytes);
}

}  // namespace

bool HeroArt::Load(const Resources& res) {
  res_ = &res;
  for (const auto& row : TableIn(res, "table.skills.qvd")) {
    // A later row with the same key replaces the earlier name, whereas ReadCreatures keeps the
    // first.
    if (row.size() >= 2 && !row[0].empty()) skill_names_[ascii::Lower(row[0])] = row[1];
  }
  ReadCreatures(TableIn(res, "table.creatures.qvd"));
  return !skill_names_.empty() && !creatures_.empty();
}

// Columns are found by their titles and not by position, so their order in the table does not
// matter. A table of fewer than three rows adds nothing, and its header is then never touched.
void HeroArt::ReadCreatures(const Table& table) {
  for (size_t i = kCreatureHeaderRow + 1; i < table.size(); ++i) {
    const auto &header = table[kCreatureHeaderRow], &row = table[i];
    if (row.empty() || row[0].empty()) continue;
    const auto cell = [&](std::string_view title) {
      // A title that is missing gives header.size(), which fails the test below, as does a column
      // beyond the end of a short row; both yield an empty string.
      const auto column = static_cast<size_t>(std::ranges::find(header, title) - header.begin());
      return column < std::min(header.size(), row.size()) ? row[column] : std::string();
    };
    const auto number = [&](std::string_view title) { return ascii::LeadingInt(cell(title)); };
    creatures_.emplace(ascii::Lower(row[0]), Creature{.plural = cell("Plural Name"),
                                                      .level = number("Level"),
                                                      .attack = number("Attack"),
                                                      .defense = number("Defense"),
                                                      .hit_points = number("Hit Points"),
                                                      .low = number("Low"),
                                                      .high = number("High"),
                                                      .speed = number("Speed"),
                                                      .move = number("Move"),
                                                      .growth = number("Weekly Growth")});
  }
}

std::string_view HeroArt::ClassTitle(int hero_class) {
  return ClassOf(hero_class).title;
}

std::vector<std::string> HeroArt::ClassSkills(int hero_class) {
  const ClassData data = ClassOf(hero_class);
  // Stops at the first empty name: the Knight gets two skills, while the Barbarian has no empty
  // one and gets all three.
  return {data.skills.begin(), std::ranges::find(data.skills, "")};
}

std::vector<std::string> HeroArt::Army(int faction) {
  if (!IsFaction(faction)) return {};
  return {std::begin(kArmies[faction]), std::end(kArmies[faction])};
}

// Starts from fixed values and raises a few by the class's skills. The Barbarian has toughness and
// combat, so melee attack and both defenses are 15 and spell points stay at 10; the Priest has
// healing and gets 10 + 10 * 1 = 20. An unknown class gets the plain values.
std::array<int, HeroArt::kStatCount> HeroArt::Stats(int hero_class) {
  const ClassData data = ClassOf(hero_class);
  const auto has = [&](std::string_view skill) {
    return std::ranges::count(data.skills, skill) > 0;
  };
  std::array<int, kStatCount> stats{};
  stats[kMeleeAttack] = has("combat") ? 15 : 10;
  stats[kRangedAttack] = 10;
  stats[kSpellPoints] =
      10 + 10 * static_cast<int>(std::ranges::count_if(kSkillsWithSpellPoints, has));
  stats[kMeleeDefense] = stats[kRangedDefense] = has("toughness") ? 15 : 10;
  stats[kHitPoints] = 100;
  stats[kDamage] = 16;
  stats[kSpeed] = 6;
  stats[kMovement] = 24;
  return stats;
}

const HeroArt::Creature* HeroArt::FindCreature(std::string_view keyword) const {
  return recomp::FindIn(creatures_, ascii::Lower(keyword));
}

std::string HeroArt::SkillName(const std::string& keyword) const {
  // The keys were lowered in Load but the keyword is used as it comes, so it has to be in lower
  // case. Without an entry, "archery" is shown as "Archery".
  const auto found = skill_names_.find(keyword + "_basic");
  if (found != skill_names_.end()) return found->second;
  return keyword.empty() ? keyword : ascii::Upper(keyword[0]) + keyword.substr(1);
}

const Image* HeroArt::Portrait(int faction, std::string_view keyword, std::string_view name) const {
  if (!IsFaction(faction)) return nullptr;
  const std::string sheet = "layers.portraits." + std::string(kFactionNames[faction]) + ".82.qvd";
  // The keyword goes first and the name is the second try, on the same sheet, which is not read
  // again for it.
  const Image* const portrait = Find(sheet, keyword);
  return portrait ? portrait : Find(sheet, name);
}

// A skill outside the groups gives null without any sheet being read.
const Image* HeroArt::SkillIcon(std::string_view keyword) const {
  for (const SkillGroup& group : kSkillGroups) {
    if (std::ranges::count(group.skills, keyword) == 0) continue;
    return Find("layers.icons.skills." + std::string(group.sheet) + ".52.qvd", keyword);
  }
  return nullptr;
}

const Image* HeroArt::CreatureIcon(std::string_view keyword) const {
  return Find("layers.icons.creatures.52.qvd", keyword);
}

const Image* HeroArt::StatIcon(std::string_view key) const {
  return Find("layers.icons.stats.27.qvd", key);
}

const Image* HeroArt::MoodIcon(const std::string& key) const {
  return Find("layers.icons.morale.34.qvd", "0 " + key);
}

const Image* HeroArt::Find(const std::string& sheet, std::string_view layer) const {
  // The entry is made before the reading, so a sheet that yields no layers is remembered too and
  // not read again at each frame. Entries of a std::map stay where they are and none is erased
  // here, so pointers given out earlier survive the loading of other sheets.
  const auto [entry, is_new] = sheets_.try_emplace(sheet);
  Layers& layers = entry->second;
  if (is_new && res_) layers = ReadLayers(*res_, sheet);
  const auto found = layers.find(ascii::Lower(layer));
  return found == layers.end() || found->second.empty() ? nullptr : &found->second;
}

}  // namespace qv::random_map
