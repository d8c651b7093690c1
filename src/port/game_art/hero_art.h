// What a hero's card shows beside the catalogue's entry: skills, statistics, army and pictures.
// Pictures are read when they are first asked for, so one thread at a time may use an object.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "game_data/layers.h"
#include "game_data/resources.h"

namespace qv::random_map {

class HeroArt {
 public:
  HeroArt() = default;
  HeroArt(const HeroArt&) = delete;
  HeroArt& operator=(const HeroArt&) = delete;

  // `res` has to outlive the object. False when the skills or the creatures are missing; the rest
  // still works.
  bool Load(const Resources& res);

  // What the game gives a new hero. Empty for an unknown class or faction.
  static std::string_view ClassTitle(int hero_class);  // English
  static std::vector<std::string> ClassSkills(int hero_class);
  static std::vector<std::string> Army(int faction);

  enum Stat {
    kMeleeAttack,
    kRangedAttack,
    kSpellPoints,
    kMeleeDefense,
    kRangedDefense,
    kHitPoints,
    kDamage,  // the least; the most is kDamageHigh
    kSpeed,
    kMovement,
    kStatCount
  };
  static constexpr std::string_view kStats[kStatCount] = {
      "melee_attack", "ranged_attack", "spell_points", "melee_defense", "ranged_defense",
      "hit_points",   "damage",        "speed",        "movement"};
  static constexpr std::string_view kStatTitles[kStatCount] = {
      "Melee Attack", "Ranged Attack", "Spell Points", "Melee Defense", "Ranged Defense",
      "Hit Points",   "Damage",        "Speed",        "Movement"};
  static constexpr int kDamageHigh = 24;
  static std::array<int, kStatCount> Stats(int hero_class);

  // From the game's tables, in the code page of its fonts.
  struct Creature {
    std::string plural;
    int32_t level = 0, attack = 0, defense = 0, hit_points = 0;
    int32_t low = 0, high = 0;  // damage
    int32_t speed = 0, move = 0;
    int32_t growth = 0;  // in a week
  };
  const Creature* FindCreature(std::string_view keyword) const;
  std::string SkillName(const std::string& keyword) const;

  // Null for what the game lacks. Pictures last as long as the object.
  const Image* Portrait(int faction, std::string_view keyword, std::string_view name) const;
  const Image* SkillIcon(std::string_view keyword) const;
  const Image* CreatureIcon(std::string_view keyword) const;
  const Image* StatIcon(std::string_view key) const;
  const Image* MoodIcon(const std::string& key) const;
  const Image* Find(const std::string& sheet, std::string_view layer) const;

 private:
  using Table = std::vector<std::vector<std::string>>;
  void ReadCreatures(const Table& table);

  const Resources* res_ = nullptr;
  std::map<std::string, std::string> skill_names_;
  std::map<std::string, Creature> creatures_;
  mutable std::map<std::string, Layers> sheets_;
};

}  // namespace qv::random_map
