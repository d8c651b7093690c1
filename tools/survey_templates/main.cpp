// Surveys the classic layout and the shipped templates at every size and number of players that
// they serve, as the tables of docs/random-map-templates.md: how many attempts a map took, or what
// each player's start zone has to offer.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "random_map/catalog.h"
#include "random_map/generator.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"
#include "random_map/template_library.h"
#include "random_map/templates_shipped.h"

namespace {

using namespace qv::random_map;

constexpr char kUsage[] =
    "usage: survey_templates GAME_FOLDER [SEED [WATER [UNDERGROUND]]]\n"
    "       survey_templates GAME_FOLDER starts [SEEDS [WATER [TEMPLATE]]]\n"
    "The first prints how many attempts and how long a map of each kind took; the settings are\n"
    "numbers as make_map takes them. The second prints how many things to visit lie in the start\n"
    "zones of players 1, 2, ..., as the mean over so many seeds, and how many of these maps put a\n"
    "player far behind the others. Without WATER there is none.\n";

// Prints a table with a row for each template and number of players and a column for each map
// size. A subclass fills settings_ in its constructor and supplies Cell, which makes the maps of
// one cell and counts what is wrong in faults_. The catalog is held by reference and must outlive
// the survey.
class Survey {
 public:
  explicit Survey(const Catalog& catalog) : catalog_(catalog) {}
  virtual ~Survey() = default;

  // False when something in the table is not as it should be.
  bool Print(std::string_view only) {
    std::printf(
        "| template | players | small | medium | large | huge |\n|---|---|---|---|---|---|\n");
    std::vector<TemplateInfo> infos = BuiltInTemplates();
    for (const ShippedTemplate& shipped : kShippedTemplates) {
      std::ranges::move(TemplatesOf(shipped.text), std::back_inserter(infos));
    }
    for (const TemplateInfo& info : infos) {
      // A name that no template has leaves the table empty, without a fault.
      if (only.empty() || only == info.name) PrintRows(info);
    }
    // Goes to stderr, so that the table on stdout can be sent to a file by itself.
    std::fprintf(stderr, "%d cells, %d faults\n", cells_, faults_);
    return faults_ == 0;
  }

 protected:
  virtual std::string Cell(const MapSetup& setup) = 0;

  MapSetup settings_;
  const Catalog& catalog_;
  int faults_ = 0;

 private:
  void PrintRows(const TemplateInfo& info) {
    for (int32_t players = 2; players <= 6; ++players) {
      // Size 0 asks about the row as a whole. Below, a size that does not fit leaves a blank cell,
      // so the columns stay in line.
      if (!info.Fits(players, 0)) continue;
      std::string row = "| " + info.name + " | " + std::to_string(players) + " |";
      for (const int32_t size : kMapSizes) {
        row += ' ';
        if (info.Fits(players, size)) {
          MapSetup setup = settings_;
          setup.size = size;
          setup.players.assign(players, PlayerSetup{.human = true});
          setup.template_name = info.name;
          setup.template_text = info.text;
          row += Cell(setup);
          ++cells_;
        }
        row += " |";
      }
      std::puts(row.c_str());
      // Shows each row as soon as it is done, even through a pipe, since the maps of a row take
      // time.
      std::fflush(stdout);
    }
  }

  int cells_ = 0;
};

// Makes one map for each cell, all with the same seed. A cell reads like "3, 0.42 s", or "none"
// when no map was made, which is a fault; the error and the log's lines on attempts then go to
// stderr.
class Attempts : public Survey {
 public:
  Attempts(const Catalog& catalog, uint32_t seed, int32_t water, bool underground)
      : Survey(catalog) {
    settings_.seed = seed;
    settings_.water = water;
    settings_.underground = underground;
  }

 private:
  std::string Cell(const MapSetup& setup) override {
    GeneratedMap map;
    std::string error;
    const auto begin = std::chrono::steady_clock::now();
    const bool made = GenerateMap(catalog_, setup, map, &error, nullptr);
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - begin;
    if (!made) {
      ++faults_;
      std::fprintf(stderr, "%s, %zu players, size %d: %s\n", setup.template_name.c_str(),
                   setup.players.size(), setup.size, error.c_str());
      for (const std::string& line : map.log) {
        if (line.starts_with("attempt")) std::fprintf(stderr, "  %s\n", line.c_str());
      }
      return "none";
    }
    char cell[32];
    std::snprintf(cell, sizeof cell, "%d, %.2f s", map.attempts, took.count());
    return cell;
  }
};

// Makes maps with the seeds 1 to seeds_ for each cell and adds up, player by player, what the
// start zones offer.
class Starts : public Survey {
 public:
  Starts(const Catalog& catalog, int seeds, int32_t water) : Survey(catalog), seeds_(seeds) {
    settings_.water = water;
  }

 private:
  // How far the richest start may lie above the poorest: sums of 100 and 114 are fair, 100 and 116
  // are not.
  static constexpr double kMostUnequal = 1.15;

  std::string Cell(const MapSetup& asked) override {
    MapSetup setup = asked;
    std::vector<int> offers(setup.players.size());
    int maps = 0;
    int poor = 0;
    for (int seed = 1; seed <= seeds_; ++seed) {
      setup.seed = seed;
      GeneratedMap map;
      // The result is not looked at: a map counts when the callback runs, so a seed for which it
      // does not run drops out of the mean.
      GenerateMap(catalog_, setup, map, nullptr, nullptr, [&](const Generator& generator) {
        std::ranges::transform(offers, generator.StartOffers(), offers.begin(), std::plus());
        if (!generator.PoorStarts().empty()) ++poor;
        ++maps;
      });
    }
    const auto [least, most] = std::minmax_element(offers.begin(), offers.end());
    // Without maps all sums are 0 and would pass as equal, hence the first test.
    const bool fair = maps > 0 && *most <= kMostUnequal * *least;
    if (!fair || poor > 0) ++faults_;
    std::string cell;
    for (const int offer : offers) {
      // Rounds to the nearest: a sum of 47 over 20 maps gives 57 / 20 = 2, one of 50 gives 60 / 20
      // = 3. std::max prevents a division by zero when there are no maps.
      cell += (cell.empty() ? "" : " ") + std::to_string((offer + maps / 2) / std::max(maps, 1));
    }
    if (!fair) cell += " unfair";
    return poor == 0 ? cell : cell + ", " + std::to_string(poor) + " poor";
  }

  const int seeds_;
};

}  // namespace

int main(int argc, char** argv) {
  const bool starts = argc > 2 && std::string_view(argv[2]) == "starts";
  if (argc < 2 || argc > (starts ? 6 : 5)) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  Catalog catalog;
  std::string error;
  if (!catalog.Load(std::string(argv[1]), &error)) {
    std::fprintf(stderr, "survey_templates: %s\n", error.c_str());
    return 1;
  }
  const auto number = [&](int i, int otherwise) {
    // A missing argument gives the default, one that is no number gives 0.
    return argc > i ? static_cast<int>(std::strtoul(argv[i], nullptr, 10)) : otherwise;
  };
  if (starts) {
    return Starts(catalog, number(3, 20), number(4, 0)).Print(argc > 5 ? argv[5] : "") ? 0 : 1;
  }
  const MapSetup usual;
  return Attempts(catalog, number(2, 1), number(3, usual.water), number(4, 0) != 0).Print("") ? 0
                                                                                              : 1;
}
