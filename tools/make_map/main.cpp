// Makes random maps from the command line, for tests and for people who work on the generator.

#include <array>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <string>
#include <string_view>

#include "base/ascii.h"
#include "make_map/picture.h"
#include "random_map/catalog.h"
#include "random_map/generator.h"
#include "random_map/map_settings.h"
#include "random_map/template_library.h"
#include "random_map/templates_shipped.h"

namespace {

using namespace qv::random_map;

constexpr char kUsage[] =
    R"(usage: make_map GAME_FOLDER MAP [SETTING=VALUE]...

Writes the map file MAP and prints the generator's log.

  seed=N  size=76|152|228|304  underground=0|1  treasures=0..4  obelisks=0|1  title=TEXT
  humans=N  computers=N     players, the humans first (default: 2 humans)
  monsters=0..3             weak, normal, strong, random
  water=0..3                none, normal, islands, random
  template=NAME             a template that comes with the program, or one of the next file
  file=PATH                 a template file
  picture=PATH              also draws the map as a PNG picture
)";

// Settings that MapSetup can hold go straight into setup; Run later turns the player counts and
// the template file into parts of it.
struct Request {
  MapSetup setup;
  int32_t humans = 2;
  int32_t computers = 0;
  std::string template_file;
  std::string picture;
};

// Leaves out as it was when the text is no number; the caller learns of it by the result.
template <class Number>
bool ReadNumber(std::string_view value, Number& out) {
  const auto number = ascii::ParseNumber<Number>(value);
  out = number.value_or(out);
  return number.has_value();
}

bool ReadFlag(std::string_view value, bool& out) {
  out = value == "1";
  return value == "0" || value == "1";
}

// False for an unknown name and for an unreadable value alike; main reports both the same way.
// When a setting is given twice, the later value stays.
bool ReadSetting(std::string_view name, std::string_view value, Request& request) {
  MapSetup& setup = request.setup;
  if (name == "seed") return ReadNumber(value, setup.seed);
  if (name == "size") return ReadNumber(value, setup.size);
  if (name == "underground") return ReadFlag(value, setup.underground);
  if (name == "treasures") return ReadNumber(value, setup.treasures);
  if (name == "obelisks") return ReadFlag(value, setup.obelisks);
  if (name == "humans") return ReadNumber(value, request.humans);
  if (name == "computers") return ReadNumber(value, request.computers);
  if (name == "monsters") return ReadNumber(value, setup.monsters);
  if (name == "water") return ReadNumber(value, setup.water);
  // These take the value as it is, even an empty one, so all that is left is to pick the string it
  // goes into.
  const auto text = name == "title"      ? &setup.title
                    : name == "template" ? &setup.template_name
                    : name == "file"     ? &request.template_file
                    : name == "picture"  ? &request.picture
                                         : nullptr;
  if (text) *text = value;
  return text != nullptr;
}

// The text of the shipped file that holds a template.
std::string ShippedText(std::string_view name) {
  for (const ShippedTemplate& shipped : kShippedTemplates) {
    for (const TemplateInfo& info : TemplatesOf(shipped.text)) {
      if (info.name == name) return info.text;
    }
  }
  // No shipped template has this name: Run then hands over an empty text along with the name.
  return {};
}

int Fail(const std::string& message) {
  std::fprintf(stderr, "make_map: %s\n", message.c_str());
  return 1;
}

// The map file comes last, so it is written only when both the generator and the picture have
// succeeded.
int Run(const std::string& game_dir, const std::string& map_path, Request request) {
  MapSetup& setup = request.setup;
  // humans=1 computers=2 gives three players, the first one human; a count of zero or less adds
  // nobody.
  for (int32_t i = 0; i < request.humans; ++i) setup.players.push_back({.human = true});
  for (int32_t i = 0; i < request.computers; ++i) setup.players.push_back({});
  if (!request.template_file.empty()) {
    std::vector<uint8_t> text;
    if (!ReadFile(request.template_file, text)) return Fail("no file " + request.template_file);
    setup.template_text.assign(text.begin(), text.end());
  } else {
    setup.template_text = ShippedText(setup.template_name);
  }

  std::string error;
  Catalog catalog;
  if (!catalog.Load(game_dir, &error)) return Fail(error);

  GeneratedMap map;
  // True from the start, so that a run without a picture does not count as a failed one.
  bool drawn = true;
  const auto draw = [&](const Generator& generator) {
    if (!request.picture.empty()) drawn = MapPicture(generator).WritePng(request.picture);
  };
  const auto begin = std::chrono::steady_clock::now();
  // The picture is drawn inside this call, while the generator is at hand, so its time counts too.
  const bool made = GenerateMap(catalog, setup, map, &error, nullptr, draw);
  const std::chrono::duration<double> took = std::chrono::steady_clock::now() - begin;
  // Printed before the result is checked, so a failed run shows its log too.
  for (const std::string& line : map.log) std::printf("%s\n", line.c_str());
  if (!made) return Fail(error);
  if (!drawn) return Fail("cannot write " + request.picture);
  std::printf("%s: %d objects, %d zones, %d attempts, %.3f s\n", map.title.c_str(), map.objects,
              map.zones, map.attempts, took.count());

  std::ofstream out(map_path, std::ios::binary);
  out.write(reinterpret_cast<const char*>(map.file.data()),
            static_cast<std::streamsize>(map.file.size()));
  // A stream that failed to open or to write stays failed, so one check covers all the steps;
  // flush brings out errors that the destructor would swallow.
  return out.flush() ? 0 : Fail("cannot write " + map_path);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 3) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  Request request;
  for (int i = 3; i < argc; ++i) {
    const std::string_view setting = argv[i];
    // The first = splits, so title=a=b sets the title to a=b.
    const size_t equals = setting.find('=');
    // The test for npos must come first: npos + 1 is 0, so a bare "water" would otherwise be
    // passed on as name and value at once.
    if (equals == setting.npos ||
        !ReadSetting(setting.substr(0, equals), setting.substr(equals + 1), request)) {
      std::fprintf(stderr, "make_map: what is %s?\n%s", argv[i], kUsage);
      return 2;
    }
  }
  return Run(argv[1], argv[2], request);
}
