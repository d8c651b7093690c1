// The settings of a map as the player edits them, and the rules by which they change: there are two
// to six players, one of them human, and not all in one team.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "random_map/catalog.h"
#include "random_map/map_settings.h"
#include "random_map/template_library.h"

namespace qv::random_map {

inline constexpr uint32_t kSeedCount = 1'000'000'000;

class Form {
 public:
  const MapSetup& setup() const { return setup_; }
  int rows() const { return static_cast<int>(setup_.players.size()); }
  int Humans() const;
  bool random_players() const { return setup_.random_humans || setup_.random_computers; }

  // A new map: one human, and all that can be left to chance is.
  void ResetSetup(uint32_t seed);
  // The settings that a generated map has stored.
  void Load(const MapSetup& setup);

  void SetSeed(uint32_t seed) { setup_.seed = seed; }

  // Each of these takes the number of an option in its row. The size's are those of kMapSizes.
  static constexpr int kRandomSize = 4, kRandomUnderground = 2;
  int size_option() const { return setup_.random_size ? kRandomSize : size_index_; }
  int underground_option() const;
  void ChooseSize(int option);
  void ChooseUnderground(int option);
  void ChooseWater(int option) { setup_.water = option; }
  void ChooseMonsters(int option) { setup_.monsters = option; }
  void ChooseObelisks(int option) { setup_.obelisks = option == 1; }
  void ChooseTreasures(int option) { setup_.treasures = option; }

  // Puts the humans first.
  void SetPlayers(int want);
  // The rows then hold the most players that a seed can give; it picks the leading ones of each
  // kind, and at least so many.
  void ChooseRandomPlayers();

  // A player's row; `dir` is 1 or -1. False when it cannot be changed.
  bool OffersWho(int row) const;
  bool ToggleWho(int row);
  void StepFaction(int row, int dir);
  bool StepHero(int row, int dir, const Catalog* catalog);
  void StepTeam(int row, int dir);
  const HeroChoice* HeroOf(int row, const Catalog* catalog) const;  // null when left to the game

  const std::vector<TemplateInfo>& templates() const { return templates_; }
  void SetTemplates(std::vector<TemplateInfo> templates);
  std::string_view template_name() const;
  bool Fits(const TemplateInfo& info) const;
  // Moves the players and the size to the nearest that the template serves.
  void ChooseTemplate(const TemplateInfo& info);

 private:
  int32_t FixedSize() const { return setup_.random_size ? 0 : setup_.size; }
  void Regroup(int humans, int computers);
  void FitRandomRows();
  void SeparateTeams();
  void RefreshTemplateText();
  void MoveToVariant(const TemplateUse& variant);
  void ApplyTemplateTeams(const TemplateInfo& info);

  MapSetup setup_;
  int size_index_ = 0;  // the fixed size, kept while the size is random
  std::vector<TemplateInfo> templates_;
};

}  // namespace qv::random_map
