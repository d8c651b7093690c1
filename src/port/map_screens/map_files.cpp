/*
 * Finds and removes generated maps, and gathers the templates that a map can be made from. Guest
 * paths are turned into host paths before the disk is touched. LoadTemplates first has
 * ShipTemplates bring the shipped files up to date, which relies on the sums kept in a record
 * file, and then reads the text files of each host folder. What they hold is added behind the
 * built-in templates, and a name that is already taken is passed over.
 */
#include "port/map_screens/map_files.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <sstream>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/ascii.h"
#include "base/bytes.h"
#include "platform/files.h"
#include "port/game_files.h"
#include "port/map_screens/map_screens.h"
#include "random_map/catalog.h"
#include "random_map/storage.h"
#include "random_map/templates_shipped.h"

namespace qv {
namespace {

namespace fs = std::filesystem;
using random_map::TemplateInfo;
using random_map::TemplateSum;
using recomp::AsBytes;
using recomp::PathAccess;

constexpr int kFileLayers = 3;  // the overlay, the translation's folder, the game's

std::optional<std::string> ReadText(const fs::path& file) {
  std::vector<uint8_t> bytes;
  if (!random_map::ReadFile(file, bytes)) return std::nullopt;
  return std::string(bytes.begin(), bytes.end());
}

// The sum of each file as it was shipped. A file that still has it is ours to replace.
using Sums = std::map<std::string, std::string>;

// Writes a missing file, and replaces one only if its sum is the recorded one. With A recorded and
// B shipped now, a file with sum A becomes B, while one with sum C stays and the record keeps A.
void Put(const fs::path& folder, const std::string& name, std::string_view text, Sums& shipped) {
  const fs::path file = recomp::platform::PathIn(folder, name);
  const std::string sum = TemplateSum(text);
  bool current = true;
  if (const std::optional<std::string> there = ReadText(file); !there) {
    current = random_map::WriteNewFile(file, AsBytes(text), nullptr);
  } else if (const std::string its_sum = TemplateSum(*there); its_sum != sum) {
    // `contains` has to come first: the index operator would add an empty entry, and the record
    // would then seem changed.
    current = shipped.contains(name) && shipped[name] == its_sum &&
              random_map::ReplaceFile(file, AsBytes(text), nullptr);
  }
  if (current) shipped[name] = sum;
}

void ShipTemplates(const fs::path& folder) {
  std::error_code ignored;
  // Has to be asked before Put writes anything into the folder.
  const bool is_new = !fs::exists(folder, ignored);

  const fs::path record = folder / ".shipped";
  Sums recorded;
  // A missing record counts as an empty one. Names and sums are split at white space, so a shipped
  // name must not contain any.
  std::istringstream pairs(ReadText(record).value_or(""));
  for (std::string name, sum; pairs >> name >> sum;) recorded[name] = sum;

  Sums shipped = recorded;
  for (const auto& [name, text] : random_map::kShippedTemplates) {
    Put(folder, std::string(name), text, shipped);
  }
  // Whoever deletes the example does not get it back.
  const std::string example(random_map::kTemplateExampleName);
  if (is_new || (shipped.contains(example) &&
                 fs::exists(recomp::platform::PathIn(folder, example), ignored))) {
    Put(folder, example, random_map::kTemplateExample, shipped);
  }

  if (shipped == recorded) return;
  std::string lines;
  for (const auto& [name, sum] : shipped) lines += name + " " + sum + "\n";
  random_map::ReplaceFile(record, AsBytes(lines), nullptr);
}

// Of two templates with one name the first counts.
void AddTemplates(const std::string& file, const std::string& text,
                  std::vector<TemplateInfo>& list) {
  std::vector<random_map::Template> parsed;
  // One error rejects the whole file, with a line on stderr; the other files still count.
  if (std::string error; !random_map::ParseTemplates(text, parsed, &error)) {
    std::fprintf(stderr, "qv: random map template %s: %s\n", file.c_str(), error.c_str());
    return;
  }
  for (TemplateInfo& info : random_map::TemplatesOf(text)) {
    if (std::ranges::count(list, info.name, &TemplateInfo::name) == 0) {
      list.push_back(std::move(info));
    }
  }
}

}  // namespace

bool IsRandomMapsFolder(const std::string& folder) {
  constexpr std::string_view kEnd = "\\randommaps\\";
  // The length is tested first, since the subtraction would wrap around for a shorter path.
  return folder.size() >= kEnd.size() &&
         ascii::EqualNoCase(std::string_view(folder).substr(folder.size() - kEnd.size()), kEnd);
}

std::string RandomMapsFolder(const std::string& folder) {
  if (IsRandomMapsFolder(folder)) return folder;
  constexpr std::string_view kMaps = "\\maps\\";
  // The last such part counts: "C:\Game\Maps\Old\" gives "C:\Game\Maps\RandomMaps\". A path
  // without one gets the folder appended. Lowering ASCII letters keeps the length, so the position
  // holds for the original too.
  const size_t maps = ascii::Lower(folder).rfind(kMaps);
  return (maps == folder.npos ? folder : folder.substr(0, maps + kMaps.size())) + "RandomMaps\\";
}

bool MapExists(const std::string& path) {
  std::error_code ignored;
  return fs::exists(GuestToHost(path, PathAccess::kRead), ignored);
}

bool RemoveMap(const std::string& path) {
  // Removing one copy can uncover another in a lower layer, so the path is resolved anew in every
  // round. The bound ends the loop should a file still be found after its removal.
  for (int layer = 0; layer < kFileLayers && MapExists(path); ++layer) {
    const std::string file = GuestToHost(path, PathAccess::kRead);
    if (const std::error_code error = recomp::platform::RemoveFile(file)) {
      std::fprintf(stderr, "qv: random map: could not remove %s: %s\n", file.c_str(),
                   error.message().c_str());
      return false;
    }
    std::printf("qv: random map: removed %s\n", file.c_str());
  }
  return !MapExists(path);
}

std::vector<TemplateInfo> LoadTemplates(const std::string& folder) {
  const std::string templates = RandomMapsFolder(folder) + "Templates\\";
  ShipTemplates(GuestToHost(templates, PathAccess::kWrite));

  std::vector<TemplateInfo> list = random_map::BuiltInTemplates();
  std::set<std::string> read;
  for (const fs::path host : recomp::HostDirs(InGameFolder(templates))) {
    std::vector<std::string> names = recomp::platform::NamesIn(host);
    // Sorted, so that which of two equal template names wins does not depend on the order in which
    // the folder is listed.
    std::ranges::sort(names);
    for (const std::string& name : names) {
      if (!ascii::EqualNoCase(fs::path(name).extension().string(), ".txt")) continue;
      const std::optional<std::string> text = ReadText(host / name);
      // A file name counts once, from the first folder where it can be read. An unreadable copy
      // does not take the name, but one that fails to parse does.
      if (text && read.insert(name).second) AddTemplates(name, *text, list);
    }
  }
  return list;
}

}  // namespace qv
