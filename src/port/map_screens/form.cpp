/*
 * Holds a map's settings while they are edited and repairs whatever a change upsets. Changes to
 * the number of players go through Regroup, which puts the humans first and resizes both kinds;
 * FitRandomRows calls it again while a count is random, and SeparateTeams breaks up a single team.
 * Choosing a template may move the players and the size to one of its variants, and only then are
 * that template's teams applied.
 */
#include "port/map_screens/form.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <utility>

#include "game_data/code_page.h"
#include "random_map/generator.h"

namespace qv::random_map {
namespace {

constexpr int kRandomLevel = 3;  // of water and of monsters
constexpr int kRandom = -1;      // a faction or a hero
constexpr int kOwnTeam = -1;
// A template's variant for the right players is nearer than any for the right size.
constexpr int kCostOfAPlayer = 1000;

int Modulo(int value, int count) {
  // The remainder of a negative value is negative, so `count` is added once: -1 of 5 gives -1,
  // then 4.
  return (value % count + count) % count;
}

// Through kRandom, 0, ... count - 1.
int Cycled(int value, int dir, int count) {
  // Shifted by one so that kRandom counts as 0. From kRandom, a step of -1 with 9 choices gives
  // Modulo(-1, 10) = 9 and so the last choice, 8.
  return Modulo(value + 1 + dir, count + 1) - 1;
}

int Outside(int value, int least, int most) {
  // How far the value lies from the range, 0 within it: for 2 to 4, a 6 gives 2.
  return std::max({0, least - value, value - most});
}

}  // namespace

void Form::ResetSetup(uint32_t seed) {
  setup_ = {};
  setup_.seed = seed;
  setup_.random_size = setup_.random_underground = true;
  setup_.monsters = setup_.water = kRandomLevel;
  size_index_ = 0;
  // Comes last, since it builds the rows from the settings made above.
  ChooseRandomPlayers();
}

void Form::Load(const MapSetup& setup) {
  setup_ = setup;
  if (const auto size = std::ranges::find(kMapSizes, setup.size); size != std::end(kMapSizes)) {
    size_index_ = static_cast<int>(size - kMapSizes);
  }
  // A stored size that is not in the table is replaced by the one chosen before, so that the size
  // and its index agree.
  setup_.size = kMapSizes[size_index_];
  RefreshTemplateText();
  FitRandomRows();
}

int Form::underground_option() const {
  return setup_.random_underground ? kRandomUnderground : setup_.underground;
}

void Form::ChooseSize(int option) {
  setup_.random_size = option == kRandomSize;
  // The fixed size and its index stay as they were, ready for when the size is no longer random.
  if (setup_.random_size) return;
  size_index_ = option;
  setup_.size = kMapSizes[option];
}

void Form::ChooseUnderground(int option) {
  setup_.random_underground = option == kRandomUnderground;
  if (!setup_.random_underground) setup_.underground = option == 1;
}

int Form::Humans() const {
  return static_cast<int>(std::ranges::count(setup_.players, true, &PlayerSetup::human));
}

// Rows are added to or dropped from the end of their kind.
void Form::Regroup(int humans, int computers) {
  std::vector<PlayerSetup> first, second;
  for (const PlayerSetup& player : setup_.players) {
    (player.human ? first : second).push_back(player);
  }
  first.resize(static_cast<size_t>(humans), {.human = true});
  second.resize(static_cast<size_t>(computers));
  setup_.players = std::move(first);
  setup_.players.insert(setup_.players.end(), second.begin(), second.end());
  // Runs once the new rows are in place, as rows() must give the new number. After going from six
  // rows to four, teams 4 and 5 no longer exist and their players fall back to their own.
  for (PlayerSetup& player : setup_.players) {
    if (player.team >= rows()) player.team = kOwnTeam;
  }
}

void Form::FitRandomRows() {
  if (setup_.random_humans && setup_.random_computers) {
    // With both counts random, one row stands for each kind.
    Regroup(1, 1);
  } else if (random_players()) {
    const PlayerCounts counts = CountsOf(setup_);
    // At least one human row stays, and the computers leave room for it.
    Regroup(std::max(counts.max_humans, 1), std::min(counts.max_computers, kMaxPlayers - 1));
  }
}

void Form::SeparateTeams() {
  if (!OneTeam(setup_.players)) return;
  setup_.players.back().team = kOwnTeam;
  // If the shared team has the last row's number, sending the last player to his own team changes
  // nothing, so the first player leaves as well.
  if (TeamOf(setup_.players, 0) == rows() - 1) setup_.players.front().team = kOwnTeam;
}

void Form::SetPlayers(int want) {
  setup_.random_humans = setup_.random_computers = false;
  // The humans are kept as far as they fit and computers fill the rest: one human and a `want` of
  // 4 give three computers, while three humans and a `want` of 2 give two humans and none. `want`
  // must be at least 1.
  const int humans = std::clamp(Humans(), 1, want);
  Regroup(humans, want - humans);
  SeparateTeams();
}

void Form::ChooseRandomPlayers() {
  setup_.random_humans = false;
  setup_.random_computers = true;
  FitRandomRows();
}

bool Form::OffersWho(int row) const {
  if (setup_.random_humans) return false;
  // While the computers are random, one place must remain for them. Once the humans hold all the
  // others, only a human's row can still be switched.
  return !setup_.random_computers || Humans() < kMaxPlayers - 1 || setup_.players[row].human;
}

bool Form::ToggleWho(int row) {
  PlayerSetup& player = setup_.players[row];
  if (player.human && Humans() == 1) return false;
  player.human = !player.human;
  // This can replace the rows and change their order, so `player` must not be used after it.
  FitRandomRows();
  return true;
}

void Form::StepFaction(int row, int dir) {
  PlayerSetup& player = setup_.players[row];
  player.faction = Cycled(player.faction, dir, kFactionCount);
  // The hero is a number within the faction's list and would mean a different hero in another one.
  player.hero = kRandom;
}

bool Form::StepHero(int row, int dir, const Catalog* catalog) {
  PlayerSetup& player = setup_.players[row];
  if (!catalog || player.faction < 0) return false;
  const auto heroes = static_cast<int>(catalog->Heroes(player.faction).size());
  // A faction without heroes leaves the choice alone, though the result is still true.
  if (heroes > 0) player.hero = Cycled(player.hero, dir, heroes);
  return true;
}

void Form::StepTeam(int row, int dir) {
  int steps = 0;
  // Skips a team that would unite all players. With two players this leads back to the team it
  // started from, and the count of steps ends the loop in any case.
  do {
    setup_.players[row].team = Modulo(TeamOf(setup_.players, row) + dir, rows());
  } while (++steps < rows() && OneTeam(setup_.players));
}

const HeroChoice* Form::HeroOf(int row, const Catalog* catalog) const {
  const PlayerSetup& player = setup_.players[row];
  if (!catalog || player.faction < 0 || player.hero < 0) return nullptr;
  const std::vector<HeroChoice>& heroes = catalog->Heroes(player.faction);
  // A number beyond the list, as when the catalog holds fewer heroes than the setting expects,
  // counts as no choice.
  return player.hero < std::ssize(heroes) ? &heroes[player.hero] : nullptr;
}

void Form::SetTemplates(std::vector<TemplateInfo> templates) {
  templates_ = std::move(templates);
  RefreshTemplateText();
}

// Its file may have been edited. A stored map has told its name in the game's code page.
void Form::RefreshTemplateText() {
  auto info = std::ranges::find(templates_, setup_.template_name, &TemplateInfo::name);
  if (info == templates_.end()) {
    // The exact name is tried first. Only then is each template's name encoded in the setup's code
    // page and compared with the stored one.
    info = std::ranges::find(templates_, setup_.template_name, [&](const TemplateInfo& other) {
      return EncodeUnlessEncoded(other.name, setup_.code_page).bytes;
    });
  }
  // A template that is not in the list keeps the name and text that the setup has.
  if (info == templates_.end()) return;
  setup_.template_name = info->name;
  setup_.template_text = info->text;
}

std::string_view Form::template_name() const {
  return setup_.template_name.empty() ? kClassicTemplate : setup_.template_name;
}

bool Form::Fits(const TemplateInfo& info) const {
  // Zero stands for a number of players or a size that is left open.
  return info.Fits(random_players() ? 0 : rows(), FixedSize());
}

void Form::ChooseTemplate(const TemplateInfo& info) {
  // The classic template is stored as an empty name, which template_name() turns back.
  setup_.template_name = info.name == kClassicTemplate ? "" : info.name;
  setup_.template_text = info.text;

  bool fits = true;
  // A fixed number of players is tested once. A random one needs the template to serve every
  // number from kMinPlayers to kMaxPlayers, or the form moves to a variant.
  for (int players = random_players() ? kMinPlayers : rows();
       players <= (random_players() ? kMaxPlayers : rows()); ++players) {
    fits = fits && info.Fits(players, FixedSize());
  }
  if (!fits) {
    // The variant with the lowest cost wins: one that is a player off costs 1000, so one that is
    // 72 off in size is preferred to it.
    MoveToVariant(*std::ranges::min_element(info.variants, {}, [&](const auto& variant) {
      return kCostOfAPlayer * Outside(rows(), variant.min_players, variant.max_players) +
             (setup_.random_size ? 0 : Outside(setup_.size, variant.min_size, variant.max_size));
    }));
  }
  // Has to follow the move, because the teams are looked up by the number of rows and the size
  // that result from it.
  ApplyTemplateTeams(info);
}

void Form::MoveToVariant(const TemplateUse& variant) {
  if (random_players() || !variant.Fits(rows(), 0)) {
    // This also ends a random choice of players, keeping the present number of rows if the variant
    // allows it.
    SetPlayers(std::clamp(rows(), variant.min_players, variant.max_players));
  }
  if (setup_.random_size) return;
  const auto distance = [&](int option) { return std::abs(kMapSizes[option] - setup_.size); };
  std::optional<int> nearest;
  for (int option = 0; option < std::ssize(kMapSizes); ++option) {
    if (!variant.Fits(0, kMapSizes[option])) continue;
    // Only a smaller distance replaces the nearest, so of two equally near sizes the earlier
    // option stays.
    if (!nearest || distance(option) < distance(*nearest)) nearest = option;
  }
  // If the variant serves none of the sizes, the present one is kept.
  if (nearest) ChooseSize(*nearest);
}

void Form::ApplyTemplateTeams(const TemplateInfo& info) {
  const auto variant = std::ranges::find_if(
      info.variants, [&](const auto& v) { return v.Fits(rows(), FixedSize()); });
  if (variant == info.variants.end() || variant->teams.empty()) return;
  for (size_t i = 0; i < setup_.players.size(); ++i) {
    // Rows beyond the variant's list of teams play on their own.
    setup_.players[i].team = i < variant->teams.size() ? variant->teams[i] : kOwnTeam;
  }
  SeparateTeams();  // The template may serve fewer players than its teams are for.
}

}  // namespace qv::random_map
