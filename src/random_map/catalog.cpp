/*
 * Gathers from the game's resources what a map can be built with: footprints, scenery by use,
 * heroes and artifacts by level. Loading first reads the footprints whose names are of interest,
 * then sorts them into cave walls and obstacles, and last reads the two tables. The scenery lists
 * hold pointers to the entries of `footprints_`, so these must neither move nor go while the lists
 * are in use. Lookups afterwards change nothing.
 */
#include "random_map/catalog.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/ascii.h"
#include "base/find_in.h"
#include "platform/fd.h"
#include "platform/files.h"

namespace qv::random_map {

namespace platform = recomp::platform;

namespace {

constexpr std::string_view kObjectPrefix = "adv_object.";
constexpr std::string_view kObjectSuffix = ".qvd";
constexpr std::string_view kCaveWallPrefix = "internal.walls.cavern.";

// A footprint stands at the start of its resource, before the object's pictures.
constexpr size_t kUsualFootprint = 2048;

constexpr int kMaxObstacleSide = 3;

// Artifacts that no reward may hand out.
constexpr uint16_t kHiddenArtifacts[] = {124, 166};
// Told by its name in the table's first column, not by its id.
constexpr std::string_view kGrail = "grail";

// The obstacles that suit each terrain.
const std::vector<std::string_view> kObstaclePrefixes[] = {
    {},
    {"trees.pine.", "trees.grass.", "rocks.grass."},
    {"mountains.rough.", "rocks.rough.", "trees.dead."},
    {"trees.swamps.", "rocks.swamp."},
    {"trees.dead.", "rocks.lava.", "mountains.lava."},
    {"trees.snow.", "rocks.snow.", "mountains.snow."},
    {"trees.desert.", "rocks.sand.", "mountains.desert.", "shrubs.cactus."},
    {"trees.grass.", "trees.pine.", "rocks.rough.", "mountains.rough."},
    {"mountains.subterranean.", "rocks.subterranean."}};

// A whole prefix, final dot included, is the group's key in `decor_`. The dot matters: it keeps
// "shrubs.snow." from taking in "shrubs.snow tufts.".
constexpr std::string_view kDecorPrefixes[] = {"shrubs.grass.",
                                               "shrubs.rough.",
                                               "shrubs.brush.",
                                               "shrubs.vines.",
                                               "shrubs.snow.",
                                               "shrubs.snow tufts.",
                                               "shrubs.reeds.",
                                               "shrubs.cattails.",
                                               "trees.autumn.",
                                               "trees.subterranean.",
                                               "farms.green.",
                                               "farms.snow.",
                                               "dunes.sand.",
                                               "dunes.snow.",
                                               "stumps.",
                                               "cracks-holes.lava.",
                                               "walls.fence.",
                                               "walls.regular.",
                                               "walls.evil.",
                                               "water objects.lily pads.",
                                               "water objects.kelp.",
                                               "rocks.water.",
                                               "water objects.ice flows.",
                                               "water objects.iceberg."};

// An empty list matches nothing, which is why terrain 0 gets no obstacles.
bool HasPrefixOf(std::string_view key, const std::vector<std::string_view>& prefixes) {
  return std::any_of(prefixes.begin(), prefixes.end(),
                     [&](std::string_view prefix) { return key.starts_with(prefix); });
}

// Looks at the name alone, so it can be asked before a resource is read; IsObstacle needs the
// footprint as well.
bool IsObstacleName(std::string_view key) {
  return std::any_of(std::begin(kObstaclePrefixes), std::end(kObstaclePrefixes),
                     [&](const auto& prefixes) { return HasPrefixOf(key, prefixes); });
}

// The whole rectangle must be blocked: a model of 2 by 3 passes with a count of 6, but not with 5.
// One of 4 by 1 is too long.
bool IsObstacle(const Footprint& fp) {
  return fp.kind[0] == "decorative" && fp.w <= kMaxObstacleSide && fp.h <= kMaxObstacleSide &&
         fp.blocked_count == fp.w * fp.h;
}

// The longest group that the name belongs to; empty for none.
std::string_view DecorGroup(std::string_view key) {
  std::string_view group;
  for (const std::string_view prefix : kDecorPrefixes) {
    if (key.starts_with(prefix) && prefix.size() > group.size()) group = prefix;
  }
  return group;
}

// Row 1 holds the headings and the artifacts start at row 2, so row 126 is artifact 124. The first
// row with an empty first cell ends the list.
void ReadArtifacts(const std::vector<std::vector<std::string>>& table,
                   std::map<std::string, std::vector<uint16_t>, std::less<>>& artifacts) {
  if (table.size() < 2) return;
  const auto& header = table[1];
  const auto last = std::find(header.rbegin(), header.rend(), "Level");
  if (last == header.rend()) return;
  // Turns the reverse iterator into an index: with five columns and the last "Level" in the
  // fourth, the distance is 4 and the index 3.
  const auto level = static_cast<size_t>(header.rend() - last) - 1;
  for (size_t r = 2; r < table.size() && !table[r].empty() && !table[r][0].empty(); ++r) {
    const auto id = static_cast<uint16_t>(r - 2);
    const bool hidden = std::count(std::begin(kHiddenArtifacts), std::end(kHiddenArtifacts), id);
    // Skipped rows still use up their ids, since an id comes from the row's number. The last test
    // guards against rows that are too short to have a level.
    if (hidden || table[r][0] == kGrail || level >= table[r].size()) continue;
    artifacts[table[r][level]].push_back(id);
  }
}

}  // namespace

// The order matters: Find and ListScenery both need the footprints. Lists are added to without
// being cleared first, so call this on a fresh catalog. `error` may be null.
bool Catalog::Load(const Resources& res, const std::vector<uint8_t>& exe, std::string* error) {
  const auto fail = [error](std::string message) {
    if (error) *error = std::move(message);
    return false;
  };
  ReadFootprints(res);
  for (const std::string_view model : kModels) {
    if (!Find(model)) return fail("the game's data have no " + std::string(model));
  }
  ListScenery();
  // Skips terrain 0, whose list is always empty; each of the others needs at least one obstacle.
  if (std::any_of(obstacles_.begin() + 1, obstacles_.end(),
                  [](const Footprints& obstacles) { return obstacles.empty(); })) {
    return fail("the game's data have no obstacles");
  }

  std::vector<uint8_t> bytes;
  // A table that cannot be read is treated like an empty one, and either ends the loading.
  const auto hero_table = res.Read("table.heroes.qvd", bytes)
                              ? ReadTable(bytes)
                              : std::vector<std::vector<std::string>>();
  if (hero_table.empty()) return fail("the game's data have no hero table");
  heroes_ = ReadHeroes(hero_table, ExePortraits(exe), std::move(heroes_));

  // The artifacts are optional: without their table, Artifacts() answers with empty lists.
  if (res.Read("table.artifacts.qvd", bytes)) ReadArtifacts(ReadTable(bytes), artifacts_);
  return true;
}

// Fills `footprints_` and `decor_`. Models whose resources are damaged are left out.
void Catalog::ReadFootprints(const Resources& res) {
  std::set<std::string> wanted;
  // In lower case, as Find looks them up.
  for (const std::string_view model : kModels) wanted.insert(ascii::Lower(model));

  for (const std::string& name : res.Names(kObjectPrefix)) {
    std::string key = name.substr(kObjectPrefix.size());
    if (key.size() > kObjectSuffix.size() && key.ends_with(kObjectSuffix)) {
      key.resize(key.size() - kObjectSuffix.size());
    }
    const std::string_view group = DecorGroup(key);
    // Decided by name, so that resources of no interest are not read at all.
    if (group.empty() && !IsObstacleName(key) && !wanted.contains(key) &&
        !key.starts_with(kCaveWallPrefix)) {
      continue;
    }
    std::vector<uint8_t> bytes;
    Footprint fp;
    // Tries the first bytes alone and reads the whole resource only if these are not enough. The
    // footprint is reset in between, so that nothing from the first attempt is left in it.
    if (!res.Read(name, bytes, kUsualFootprint) || !ParseFootprint(bytes, fp)) {
      fp = Footprint();
      if (!res.Read(name, bytes) || !ParseFootprint(bytes, fp)) continue;
    }
    // Takes the resource's own spelling, cut to the key's length to lose the suffix. This must
    // come before the key is moved away on the next line.
    fp.model = res.Spelling(name).substr(kObjectPrefix.size(), key.size());
    // If the key is there already, the first footprint stays and `kept` refers to that one. The
    // reference is to the map's entry, not to the local `fp`, so its address can be stored.
    const Footprint& kept = footprints_.try_emplace(std::move(key), std::move(fp)).first->second;
    if (!group.empty()) decor_[std::string(group)].push_back(&kept);
  }
}

// Fills `cave_walls_` and `obstacles_`, each in the order of the models' names.
void Catalog::ListScenery() {
  for (const auto& [key, fp] : footprints_) {
    if (key.starts_with(kCaveWallPrefix) && fp.w == 1 && fp.h == 1) {
      // "internal.walls.cavern.12" gives 12, whatever follows the digits. A name without a number
      // gives 0 and is left out by the test below, as is a number beyond the array.
      const int n = ascii::LeadingInt(std::string_view(key).substr(kCaveWallPrefix.size()));
      if (n >= 1 && n < static_cast<int>(cave_walls_.size())) cave_walls_[n].push_back(&fp);
    }
    // Goes on after a match, because a model may suit several terrains: "trees.pine." is listed
    // for 1 and 7.
    for (size_t terrain = 1; terrain < obstacles_.size() && IsObstacle(fp); ++terrain) {
      if (HasPrefixOf(key, kObstaclePrefixes[terrain])) obstacles_[terrain].push_back(&fp);
    }
  }
}

bool Catalog::Load(const std::string& game_dir, std::string* error) {
  Resources res;
  if (!res.Open(platform::PathIn(game_dir, "data").string(), error)) return false;
  std::vector<uint8_t> exe;
  // The result is ignored on purpose of the flow here: an unreadable program file does not stop
  // the loading by itself.
  ReadFile(platform::PathIn(game_dir, "varnholt.exe").string(), exe);
  return Load(res, exe, error);
}

// Accepts any case. The pointer leads into the catalog and lasts no longer than it; null means
// that the model was not loaded.
const Footprint* Catalog::Find(std::string_view model) const {
  return recomp::FindIn(footprints_, ascii::Lower(model));
}

// `group` must be a full entry of kDecorPrefixes, such as "stumps.". The static empty list lets
// the reference stay valid when there is no such group.
const Catalog::Footprints& Catalog::Decor(std::string_view group) const {
  static const Footprints kNone;
  const auto it = decor_.find(group);
  return it == decor_.end() ? kNone : it->second;
}

// `level` is compared with the text of the table's "Level" column as it stands.
const std::vector<uint16_t>& Catalog::Artifacts(std::string_view level) const {
  static const std::vector<uint16_t> kNone;
  const auto it = artifacts_.find(level);
  return it == artifacts_.end() ? kNone : it->second;
}

bool ReadFile(const std::string& path, std::vector<uint8_t>& out) {
  platform::FileStatus status;
  // GetStatus gives an error, so true means failure. Up to the read, a failure leaves `out` as it
  // was.
  if (platform::GetStatus(path, status) || !status.regular) return false;
  const platform::Fd file(path, {.read = true});
  if (file.error()) return false;
  const std::string bytes = file.Read(0, status.size);
  const bool whole = bytes.size() == status.size;
  // A short read empties `out` instead of leaving part of the file in it. An empty file counts as
  // whole.
  out.assign(bytes.begin(), whole ? bytes.end() : bytes.begin());
  return whole;
}

}  // namespace qv::random_map
