// Makes a map from every shipped template at every size and number of players that it serves, and
// prints how many attempts and how long each took, as the table of docs/random-map-templates.md.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "random_map/catalog.h"
#include "random_map/generator.h"
#include "random_map/map_settings.h"
#include "random_map/template_library.h"
#include "random_map/templates_shipped.h"

namespace {

using namespace qv::random_map;

constexpr char kUsage[] =
    "usage: survey_templates GAME_FOLDER [SEED [WATER [UNDERGROUND]]]\n"
    "Prints a table of the shipped templates; the settings are numbers as make_map takes them.\n";

struct Survey {
  Catalog catalog;
  MapSetup settings;
  int maps = 0;
  int failures = 0;

  // One cell of the table: attempts and seconds.
  std::string Make(const TemplateInfo& info, int32_t players, int32_t size) {
    if (!info.Fits(players, size)) return "";
    MapSetup setup = settings;
    setup.size = size;
    setup.players.assign(players, PlayerSetup{.human = true});
    setup.template_name = info.name;
    setup.template_text = info.text;
    GeneratedMap map;
    std::string error;
    const auto begin = std::chrono::steady_clock::now();
    const bool made = GenerateMap(catalog, setup, map, &error, nullptr);
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - begin;
    ++maps;
    if (!made) {
      ++failures;
      std::fprintf(stderr, "%s, %d players, size %d: %s\n", info.name.c_str(), players, size,
                   error.c_str());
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

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2 || argc > 5) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  Survey survey;
  std::string error;
  if (!survey.catalog.Load(std::string(argv[1]), &error)) {
    std::fprintf(stderr, "survey_templates: %s\n", error.c_str());
    return 1;
  }
  survey.settings.seed = argc > 2 ? std::strtoul(argv[2], nullptr, 10) : 1;
  if (argc > 3) survey.settings.water = std::atoi(argv[3]);
  survey.settings.underground = argc > 4 && std::atoi(argv[4]) != 0;

  std::printf(
      "| template | players | small | medium | large | huge |\n|---|---|---|---|---|---|\n");
  for (const ShippedTemplate& shipped : kShippedTemplates) {
    for (const TemplateInfo& info : TemplatesOf(shipped.text)) {
      for (int32_t players = 2; players <= 6; ++players) {
        if (!info.Fits(players, 0)) continue;
        std::string row = "| " + info.name + " | " + std::to_string(players) + " |";
        for (const int32_t size : kMapSizes) row += " " + survey.Make(info, players, size) + " |";
        std::puts(row.c_str());
        std::fflush(stdout);
      }
    }
  }
  std::fprintf(stderr, "%d maps, %d failures\n", survey.maps, survey.failures);
  return survey.failures == 0 ? 0 : 1;
}
