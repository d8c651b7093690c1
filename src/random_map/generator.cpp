/*
 * Runs the making of a map from the settings to the packed file. Whatever the settings leave to
 * chance is settled once, then checked, and only then do the attempts begin, so that all of them
 * share size and players and differ in their seed. Refusal goes through the same Settle and Check,
 * and so judges the settings that GenerateMap would work with. Draws made here depend on the seed
 * and a salt rather than on a running random state, so adding a draw does not shift the others.
 */
#include "random_map/generator.h"

#include <algorithm>
#include <cfenv>
#include <iterator>
#include <limits>
#include <memory>
#include <utility>

#include "random_map/container.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"
#include "random_map/template.h"
#include "random_map/template_library.h"

namespace qv::random_map {
namespace {

// The error text at the end of GenerateMap spells this number out and has to change with it.
constexpr int32_t kAttempts = 10;
constexpr uint32_t kAttemptSeedStep = 7919;
// Taken from the two ends of the list, so kMapSizes must stay in ascending order.
constexpr int32_t kMinSize = kMapSizes[0];
constexpr int32_t kMaxSize = std::end(kMapSizes)[-1];

// Changing a salt changes what existing seeds give.
constexpr uint32_t kSizeSalt = 0x73697A;
constexpr uint32_t kUndergroundSalt = 0x756E64;
constexpr uint32_t kHumansSalt = 0x68756D;
constexpr uint32_t kTotalSalt = 0x746F74;
constexpr uint32_t kComputersSalt = 0x636F6D;

// A thread inherits the rounding mode of the one that made it, and the mode decides the last bits
// of every sum.
class DefaultFloatingPoint {
 public:
  DefaultFloatingPoint() {
    std::fegetenv(&before_);
    std::fesetenv(FE_DFL_ENV);
  }
  ~DefaultFloatingPoint() { std::fesetenv(&before_); }
  DefaultFloatingPoint(const DefaultFloatingPoint&) = delete;
  DefaultFloatingPoint& operator=(const DefaultFloatingPoint&) = delete;

 private:
  std::fenv_t before_;
};

int32_t DrawChoice(uint32_t seed, uint32_t salt, int32_t count) {
  // An index from 0 to count - 1: a hash of 17 with 5 choices gives 2. An empty range gives 0 and
  // avoids a division by zero.
  return count < 1 ? 0 : static_cast<int32_t>(ChoiceHash(seed, salt) % count);
}

bool UsesTemplate(const MapSetup& setup) {
  return !setup.template_name.empty() && setup.template_name != kClassicTemplate;
}

// The variants of the template that the settings name.
std::vector<Template> VariantsOf(const MapSetup& setup) {
  std::vector<Template> templates;
  // Text that cannot be parsed counts as no variants: SizeBounds then allows all sizes, and
  // FitSize leaves the size alone.
  if (!ParseTemplates(setup.template_text, templates)) return {};
  std::erase_if(templates, [&](const Template& t) { return t.name != setup.template_name; });
  return templates;
}

// The smallest and the largest size that any of them serves; all sizes when there is none.
std::pair<int32_t, int32_t> SizeBounds(const std::vector<Template>& variants) {
  // The bounds start the wrong way round, which is how the last line notices that there were no
  // variants. Gaps between the variants' ranges are lost here; FitSize makes up for that.
  int32_t min_size = kMaxSize;
  int32_t max_size = kMinSize;
  for (const Template& variant : variants) {
    min_size = std::min(min_size, variant.min_size);
    max_size = std::max(max_size, variant.max_size);
  }
  return min_size <= max_size ? std::pair(min_size, max_size) : std::pair(kMinSize, kMaxSize);
}

// A size within the bounds of all variants together may have none for these players. Only then is
// it drawn again, so that all other seeds keep their maps.
void FitSize(const std::vector<Template>& variants, MapSetup& setup) {
  const auto players = static_cast<int32_t>(setup.players.size());
  const auto serves = [&](int32_t size) {
    return std::any_of(variants.begin(), variants.end(),
                       [&](const Template& variant) { return variant.Fits(players, size); });
  };
  if (serves(setup.size)) return;
  std::vector<int32_t> sizes;
  std::copy_if(std::begin(kMapSizes), std::end(kMapSizes), std::back_inserter(sizes), serves);
  // When no size serves, the drawn one stays and is left for Check to judge.
  if (!sizes.empty()) {
    setup.size = sizes[DrawChoice(setup.seed, kSizeSalt, static_cast<int32_t>(sizes.size()))];
  }
}

MapSetup Settle(const MapSetup& asked) {
  // The bounds have no effect here, as ResolvePlayers uses them only for a random size.
  if (!asked.random_size) return ResolvePlayers(asked, kMinSize, kMaxSize);
  const std::vector<Template> variants = VariantsOf(asked);
  const auto [min_size, max_size] = SizeBounds(variants);
  MapSetup setup = ResolvePlayers(asked, min_size, max_size);
  // Comes after ResolvePlayers because whether a variant fits depends on the final number of
  // players.
  if (UsesTemplate(setup)) FitSize(variants, setup);
  return setup;
}

// What is wrong with the settings, or nothing.
std::string_view FaultOf(const MapSetup& setup) {
  const std::vector<PlayerSetup>& players = setup.players;
  if (!IsMapSize(setup.size)) return "unknown map size";
  if (players.size() < kMinPlayers || players.size() > kMaxPlayers) return "2 to 6 players";
  // A faction of -1 is accepted beside the real indexes.
  if (std::any_of(players.begin(), players.end(), [](const PlayerSetup& player) {
        return player.faction < -1 || player.faction >= static_cast<int32_t>(kFactionCount);
      })) {
    return "unknown faction";
  }
  if (std::none_of(players.begin(), players.end(),
                   [](const auto& player) { return player.human; })) {
    return "at least one player must be human";
  }
  if (OneTeam(players)) return "all players are in one team";
  return {};
}

// The same with the template, which is read into `tpl`.
std::string Check(const MapSetup& setup, Template& tpl) {
  std::string fault(FaultOf(setup));
  // The template is read only for a known size and a valid number of players.
  if (fault.empty() && UsesTemplate(setup)) {
    MakeTemplate(setup.template_name, setup.template_text,
                 static_cast<int32_t>(setup.players.size()), setup.size, tpl, &fault);
  }
  return fault;
}

void AppendRejection(const std::vector<std::string>& problems, GeneratedMap& out) {
  std::string line = "attempt " + std::to_string(out.attempts) + ":";
  for (const std::string& problem : problems) line += " " + problem + ";";
  out.log.push_back(line + " retrying");
}

}  // namespace

int32_t TeamOf(const std::vector<PlayerSetup>& players, size_t i) {
  return players[i].team >= 0 ? players[i].team : static_cast<int32_t>(i);
}

bool OneTeam(const std::vector<PlayerSetup>& players) {
  // Lists of one player or none count as one team. So do a first player without a team and a
  // second one in team 0, since TeamOf gives 0 for both.
  for (size_t i = 1; i < players.size(); ++i) {
    if (TeamOf(players, i) != TeamOf(players, 0)) return false;
  }
  return true;
}

std::string TitleOf(const MapSetup& setup) {
  return setup.title.empty() ? "_Random_Map_" + std::to_string(setup.seed) : setup.title;
}

std::string Refusal(const MapSetup& asked) {
  Template tpl;
  return Check(Settle(asked), tpl);
}

PlayerCounts CountsOf(const MapSetup& setup) {
  auto humans = static_cast<int32_t>(std::ranges::count(setup.players, true, &PlayerSetup::human));
  const int32_t computers = static_cast<int32_t>(setup.players.size()) - humans;
  // These are the limits of each kind alone; ResolvePlayers keeps the sum within kMaxPlayers.
  if (setup.random_humans && setup.random_computers) {
    return {1, kMaxPlayers - 1, 1, kMaxPlayers - 1};
  }
  if (setup.random_humans) {
    // With limits of 2 and 6 players, 2 fixed computers leave room for 1 to 4 humans; without
    // computers there must be 2 humans.
    return {computers == 0 ? kMinPlayers : 1, kMaxPlayers - computers, computers, computers};
  }
  if (setup.random_computers) {
    // At least one human is needed to pass FaultOf. With the same limits, 1 human gets 1 to 5
    // computers and 3 humans get 0 to 3.
    humans = std::max(humans, 1);
    return {humans, humans, std::max(kMinPlayers - humans, 0), kMaxPlayers - humans};
  }
  return {humans, humans, computers, computers};
}

MapSetup ResolvePlayers(const MapSetup& in, int32_t min_size, int32_t max_size) {
  MapSetup out = in;
  const auto draw = [&](uint32_t salt, int32_t count) { return DrawChoice(in.seed, salt, count); };

  if (in.random_size) {
    std::vector<int32_t> sizes;
    std::copy_if(std::begin(kMapSizes), std::end(kMapSizes), std::back_inserter(sizes),
                 [&](int32_t size) { return min_size <= size && size <= max_size; });
    if (!sizes.empty()) out.size = sizes[draw(kSizeSalt, static_cast<int32_t>(sizes.size()))];
  }
  if (in.random_underground) out.underground = draw(kUndergroundSalt, 2) != 0;
  // With both numbers fixed, the order and the teams of the players stay as they were given.
  if (!in.random_humans && !in.random_computers) return out;

  std::vector<PlayerSetup> humans;
  std::vector<PlayerSetup> computers;
  for (const PlayerSetup& player : in.players) {
    (player.human ? humans : computers).push_back(player);
  }
  const auto between = [&](uint32_t salt, int32_t least, int32_t most) {
    // If `most` is below `least`, DrawChoice sees an empty range and the result is `least`.
    return least + draw(salt, most - least + 1);
  };
  const PlayerCounts counts = CountsOf(in);
  int32_t human_count = between(kHumansSalt, counts.min_humans, counts.max_humans);
  int32_t computer_count = between(kComputersSalt, counts.min_computers, counts.max_computers);
  // Replaces both draws above, which could add up to too many players. The total comes first: of 4
  // players, 1 to 3 are human and the rest, at least one, are computers.
  if (in.random_humans && in.random_computers) {
    const int32_t total = between(kTotalSalt, kMinPlayers, kMaxPlayers);
    human_count = between(kHumansSalt, 1, total - 1);
    computer_count = total - human_count;
  }
  // The first players of each kind keep their settings; surplus ones are dropped and missing ones
  // get defaults.
  humans.resize(human_count, PlayerSetup{.human = true});
  computers.resize(computer_count, PlayerSetup{});

  out.players = std::move(humans);
  out.players.insert(out.players.end(), computers.begin(), computers.end());
  const auto count = static_cast<int32_t>(out.players.size());
  for (PlayerSetup& player : out.players) {
    // Team numbers must stay below the number of players: among 4 players, team 4 becomes no team.
    if (player.team >= count) player.team = -1;
  }
  // Dropping players can leave a single team, which FaultOf would refuse, so then everyone plays
  // alone.
  if (OneTeam(out.players)) {
    for (PlayerSetup& player : out.players) player.team = -1;
  }
  return out;
}

bool GenerateMap(const Catalog& catalog, const MapSetup& asked, GeneratedMap& out,
                 std::string* error, const std::atomic<bool>* cancel) {
  return GenerateMap(catalog, asked, out, error, cancel, nullptr);
}

bool GenerateMap(const Catalog& catalog, const MapSetup& asked, GeneratedMap& out,
                 std::string* error, const std::atomic<bool>* cancel,
                 const std::function<void(const Generator&)>& look) {
  // Declared first so that all the work, `look` included, runs in the default mode and each way
  // out restores the caller's.
  const DefaultFloatingPoint floating_point;
  const auto fail = [&](std::string_view reason) {
    if (error) *error = reason;
    return false;
  };

  const MapSetup setup = Settle(asked);
  Template tpl;
  if (const std::string fault = Check(setup, tpl); !fault.empty()) return fail(fault);

  // Cleared only now: refused settings leave `out` as it was.
  out = GeneratedMap{};
  out.title = TitleOf(setup);
  const std::string description = DescribeSetup(catalog, setup);

  // Some templates cut a zone off or leave a player poor whatever the seed: then the map with the
  // fewest flaws is taken, and those of the start zones count most.
  std::unique_ptr<Generator> best;
  std::vector<uint8_t> best_payload;
  // Pairs compare by poor starts first and by all problems second, so (0, 3) beats (1, 1). These
  // start values let the loop begin and let the first map with a payload win.
  std::pair fewest(std::numeric_limits<size_t>::max(), size_t{1});
  for (int32_t attempt = 0; attempt < kAttempts && fewest.second > 0; ++attempt) {
    // The first attempt uses the seed itself; seed 100 goes on with 8019 and 15938.
    const uint32_t seed = setup.seed + attempt * kAttemptSeedStep;
    auto generator = std::make_unique<Generator>(catalog, setup, seed, cancel,
                                                 UsesTemplate(setup) ? &tpl : nullptr);
    std::vector<uint8_t> payload;
    std::vector<std::string> problems;
    try {
      problems = generator->Generate(payload, out.title, description);
    } catch (const Failure& failure) {
      // Cancelling has to leave the loop here, or it would pass for a failed attempt and the next
      // would start.
      if (failure.what == kCancelled) return fail(kCancelled);
      problems = {failure.what};
    }
    // Set before AppendRejection, which reads the number from `out`.
    out.attempts = attempt + 1;
    std::move(generator->log.begin(), generator->log.end(), std::back_inserter(out.log));
    if (!problems.empty()) AppendRejection(problems, out);
    // Only an attempt with a payload can serve as a fallback; its problems then decide its rank.
    if (payload.empty()) continue;
    const std::pair flaws(generator->PoorStarts().size(), problems.size());
    if (flaws < fewest) {
      fewest = flaws;
      best = std::move(generator);
      best_payload = std::move(payload);
    }
  }
  if (!best) return fail("no valid map in 10 attempts");
  // Packing waits for the final choice, so its cost falls once and not for each attempt.
  if (!PackScenario(best_payload, out.file)) return fail("the map could not be written");
  out.objects = best->written();
  out.zones = best->zones();
  // `out` is complete by now. The generator dies when this function returns, so `look` must not
  // keep the reference.
  if (look) look(*best);
  return true;
}

}  // namespace qv::random_map
