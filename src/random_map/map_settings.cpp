/*
 * Turns a map's settings into a one-line description and recovers them from a finished map file.
 * DescribeSetup writes the line; ReadSetup unpacks the file, lets ReadRules take size,
 * underground, players, factions and teams from the binary rules block, and parses the rest out of
 * the description stored there. Both directions share the phrase constants, so a changed phrase
 * also changes what can be read from existing maps. ReadRules has to come first, because it
 * creates the player entries that ReadComputers and ReadHeroes then fill in.
 */
#include "random_map/map_settings.h"

#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

#include "base/ascii.h"
#include "base/little_endian.h"
#include "game_data/code_page.h"
#include "game_data/resources.h"
#include "random_map/catalog.h"
#include "random_map/template_library.h"

namespace qv::random_map {
namespace {

// Indexed by player: the position of a colour is the index of its player, both when writing and
// when reading.
constexpr std::string_view kColours[kMaxPlayers] = {"red",    "blue",   "green",
                                                    "orange", "purple", "teal"};

constexpr std::string_view kSeed = "seed ";
constexpr std::string_view kComputers = ", computers ";
constexpr std::string_view kTemplate = ", template ";
constexpr std::string_view kTemplateSum = " #";
constexpr std::string_view kTreasures = ", treasures ";
constexpr std::string_view kGenerator = ", generator ";
constexpr std::string_view kStartingHeroes = " Starting heroes: ";

// Values that are set by a phrase; the usual one, 1, has none.
struct Phrase {
  int32_t value;
  std::string_view text;
};
// Matched by plain substring search when read back, so no phrase may occur inside another one.
constexpr Phrase kMonsters[] = {
    {0, ", weak monsters"}, {2, ", strong monsters"}, {3, ", random monsters"}};
constexpr Phrase kWater[] = {{0, ", no water"}, {2, ", islands"}, {3, ", random water"}};

constexpr std::string_view kNoObelisks = ", no obelisks";

struct FlagPhrase {
  bool MapSetup::*flag;
  std::string_view text;
};
constexpr FlagPhrase kFlags[] = {{&MapSetup::random_humans, ", random humans"},
                                 {&MapSetup::random_computers, ", random computers"},
                                 {&MapSetup::random_size, ", random size"},
                                 {&MapSetup::random_underground, ", random underground"}};

std::string_view PhraseOf(std::span<const Phrase> phrases, int32_t value) {
  // A value without a phrase yields an empty text, so the usual setting adds nothing to the
  // description.
  for (const Phrase& phrase : phrases) {
    if (phrase.value == value) return phrase.text;
  }
  return {};
}

std::string_view HeroName(const Catalog& catalog, const PlayerSetup& player) {
  // A hero's index has a meaning only within his faction's list, so without a faction there is no
  // name to look up.
  if (player.faction < 0 || player.hero < 0) return "random";
  const std::vector<HeroChoice>& heroes = catalog.Heroes(player.faction);
  const size_t hero = static_cast<size_t>(player.hero);
  return hero < heroes.size() ? std::string_view(heroes[hero].name) : "random";
}

bool Contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

// The text behind the first `word`; nothing when the word does not occur.
std::optional<std::string_view> After(std::string_view text, std::string_view word) {
  const size_t at = text.find(word);
  if (at == std::string_view::npos) return std::nullopt;
  return text.substr(at + word.size());
}

// The number behind the first `word`, or 0.
int32_t NumberAfter(std::string_view text, std::string_view word) {
  return ascii::LeadingInt(After(text, word).value_or(""));
}

// The start of a map file's payload, read front to back.
class RulesReader {
 public:
  explicit RulesReader(std::span<const uint8_t> payload) : payload_(payload) {}

  size_t Left() const { return payload_.size() - at_; }
  // Neither this nor the number readers check the bounds; callers compare with Left() first.
  void Skip(size_t n) { at_ += n; }
  uint8_t U8() { return payload_[at_++]; }
  uint16_t U16() {
    Skip(2);
    return le::ReadU16(&payload_[at_ - 2]);
  }
  // False when the payload ends inside the text.
  bool Text(std::string& text) {
    if (Left() < 2) return false;
    const uint16_t size = U16();
    if (Left() < size) return false;
    text.assign(payload_.begin() + at_, payload_.begin() + at_ + size);
    Skip(size);
    return true;
  }

 private:
  std::span<const uint8_t> payload_;
  size_t at_ = 0;
};

// Version 4, size 2, levels 1, terrain seed 4 and player count 1 make 12 bytes, as
// EncodeScenarioRules writes them.
constexpr size_t kRulesHead = 12;
constexpr size_t kPlayerRecord = 5;

// Reads the part of the settings that the rules block holds, and the description.
bool ReadRules(std::span<const uint8_t> payload, MapSetup& setup, std::string& description) {
  if (payload.size() < kRulesHead) return false;
  RulesReader in(payload);
  in.Skip(4);
  setup.size = in.U16();
  // The byte counts the map's levels: 2 means surface and underground.
  setup.underground = in.U8() == 2;
  in.Skip(4);
  const size_t n = in.U8();
  if (n < kMinPlayers || n > kMaxPlayers || in.Left() < n * kPlayerRecord) return false;
  for (size_t i = 0; i < n; ++i) {
    PlayerSetup& player = setup.players.emplace_back();
    in.Skip(1);
    player.human = in.U8() != 0;
    in.Skip(2);
    // One set bit names a fixed faction: 0x08 gives 3, kChaos. A random player's 0x3F has six bits
    // set, so his faction stays -1.
    const unsigned factions = in.U8() & 0x3F;
    if (std::has_single_bit(factions)) player.faction = std::countr_zero(factions);
  }
  // Besides the title, the byte skipped next must be there.
  if (!in.Text(setup.title) || in.Left() == 0) return false;
  in.Skip(1);
  if (!in.Text(description)) return false;

  // A payload that ends here is still accepted; the players then keep team -1.
  if (in.Left() < 3) return true;
  in.Skip(2);
  const size_t count = in.U8();
  // A cut payload may hold fewer masks than it announces; those that are there still count.
  const size_t teams = std::min(count, in.Left());
  for (size_t team = 0; team < teams; ++team) {
    const uint8_t members = in.U8();
    for (size_t i = 0; i < n; ++i) {
      // Bit i stands for player i: a mask of 5 puts players 0 and 2 into this team.
      if (members >> i & 1) setup.players[i].team = static_cast<int32_t>(team);
    }
  }
  return true;
}

// Fails unless a digit follows the first "seed ", which is how ReadSetup turns down maps that
// carry no such description.
bool ReadSeed(std::string_view description, uint32_t& seed) {
  const auto digits = After(description, kSeed);
  if (!digits || digits->empty() || !ascii::IsDigit(digits->front())) return false;
  uint64_t value = 0;
  for (char c : *digits) {
    // A value above 999999999 already has ten digits, so no further one is taken and the 64-bit
    // sum cannot overflow.
    if (!ascii::IsDigit(c) || value > 999999999) break;
    value = value * 10 + static_cast<uint64_t>(c - '0');
  }
  seed = static_cast<uint32_t>(value);
  return true;
}

// Takes the listed numbers, counted from 1, as computers and everyone else as human. From version
// 3 on, a missing list means that all are human.
void ReadComputers(std::string_view head, std::vector<PlayerSetup>& players) {
  const auto numbers = After(head, kComputers);
  // Until version 3 the players' records told who is human.
  if (!numbers && NumberAfter(head, kGenerator) < 3) return;
  for (PlayerSetup& player : players) player.human = true;
  const std::string_view list = numbers.value_or("");
  for (size_t i = 0; i < list.size() && ascii::IsDigit(list[i]); ++i) {
    const size_t player = static_cast<size_t>(list[i] - '0');
    if (player >= 1 && player <= players.size()) players[player - 1].human = false;
    // Steps over a comma between numbers. In "2,4, template" the comma after 4 is skipped too, and
    // the space behind it ends the loop.
    if (i + 1 < list.size() && list[i + 1] == ',') ++i;
  }
}

// Splits ", template Foo #12, generator 3." into the name "Foo" and the sum "12". The name ends at
// the first comma or full stop; without " #" the sum stays empty.
void ReadTemplate(std::string_view head, MapSetup& setup) {
  std::string_view name = After(head, kTemplate).value_or("");
  name = name.substr(0, name.find_first_of(",."));
  setup.template_sum = After(name, kTemplateSum).value_or("");
  setup.template_name = name.substr(0, name.find(kTemplateSum));
}

// Reads an item such as "red Edwin". Of heroes of one name the last is taken.
void ReadHero(const Catalog& catalog, std::string_view item, std::vector<PlayerSetup>& players) {
  const size_t space = std::min(item.find(' '), item.size());
  const auto* colour = std::find(std::begin(kColours), std::end(kColours), item.substr(0, space));
  const size_t player = static_cast<size_t>(colour - std::begin(kColours));
  // An unknown colour gives index 6, which is past the last player since ReadRules admits at most
  // 6. A player without a fixed faction has no list to search, so his hero stays -1.
  if (space == item.size() || player >= players.size() || players[player].faction < 0) return;
  const std::vector<HeroChoice>& heroes = catalog.Heroes(players[player].faction);
  for (size_t hero = 0; hero < heroes.size(); ++hero) {
    if (heroes[hero].name == item.substr(space + 1)) {
      players[player].hero = static_cast<int32_t>(hero);
    }
  }
}

// Cuts "red Edwin, blue random." into its items. An item that matches no hero, as "random"
// normally does, leaves the player's hero at -1.
void ReadHeroes(const Catalog& catalog, std::string_view list, std::vector<PlayerSetup>& players) {
  if (list.ends_with('.')) list.remove_suffix(1);
  while (!list.empty()) {
    const std::string_view item = list.substr(0, list.find(", "));
    ReadHero(catalog, item, players);
    // The last item has no separator behind it, so the step is capped at what is left.
    list.remove_prefix(std::min(item.size() + 2, list.size()));
  }
}

}  // namespace

// Builds the line from left to right, leaving out settings at their usual value; ReadSetup takes a
// missing phrase for that value. The player count and ", underground" are there for people, as
// ReadSetup gets both from the rules block.
std::string DescribeSetup(const Catalog& catalog, const MapSetup& setup) {
  std::string text = "Random map, " + std::string(kSeed) + std::to_string(setup.seed) + ", " +
                     std::to_string(setup.players.size()) + " players";
  if (setup.underground) text += ", underground";
  text += PhraseOf(kMonsters, setup.monsters);
  text += PhraseOf(kWater, setup.water);
  if (!setup.obelisks) text += kNoObelisks;
  if (setup.treasures != 0) text += std::string(kTreasures) + std::to_string(setup.treasures);
  for (const FlagPhrase& phrase : kFlags) {
    if (setup.*phrase.flag) text += phrase.text;
  }

  // The first computer brings the phrase, later ones just a comma: players 2 and 4 give ",
  // computers 2,4". With no computers nothing is written.
  std::string_view separator = kComputers;
  for (size_t i = 0; i < setup.players.size(); ++i) {
    if (setup.players[i].human) continue;
    text += separator;
    text += std::to_string(i + 1);
    separator = ",";
  }

  if (!setup.template_name.empty() && setup.template_name != kClassicTemplate) {
    text += kTemplate;
    text += setup.code_page == 0 ? setup.template_name
                                 : EncodeUnlessEncoded(setup.template_name, setup.code_page).bytes;
    // The sum is worked out afresh from the template's text; setup.template_sum is not consulted.
    if (!setup.template_text.empty()) {
      text += kTemplateSum;
      text += TemplateMapSum(setup.template_text);
    }
  }
  // Writes this generator's own version, not setup.generator_version, so settings read from an
  // older map are labelled with the current one.
  text += kGenerator;
  text += std::to_string(kGeneratorVersion) + ".";

  // The heroes must stay last, because ReadSetup searches for settings only in the text before
  // them.
  text += kStartingHeroes;
  for (size_t i = 0; i < std::min(setup.players.size(), std::size(kColours)); ++i) {
    if (i > 0) text += ", ";
    text += kColours[i];
    text += ' ';
    text += HeroName(catalog, setup.players[i]);
  }
  return text + ".";
}

bool ReadSetup(const Catalog& catalog, std::span<const uint8_t> file, MapSetup& setup) {
  constexpr std::string_view kMagic = "QVCAMPAIGN";
  constexpr size_t kHead = 15;
  constexpr size_t kEnough = 65536;  // The rules stand at the payload's start.
  std::vector<uint8_t> payload;
  // The size check comes first, so that comparing the magic cannot run past the end of the file.
  if (file.size() <= kHead || !std::equal(kMagic.begin(), kMagic.end(), file.begin()) ||
      !Gunzip(file.data() + kHead, file.size() - kHead, payload, kEnough)) {
    return false;
  }

  // Everything is gathered here and moved to `setup` at the very end, which keeps the caller's
  // settings intact on failure.
  MapSetup read;
  std::string description;
  if (!ReadRules(payload, read, description) || !ReadSeed(description, read.seed)) return false;

  // Cutting off the hero list keeps hero names from being taken for settings. Without a list the
  // whole description is searched.
  const std::string_view head =
      std::string_view(description).substr(0, description.find(kStartingHeroes));
  for (const Phrase& phrase : kMonsters) {
    if (Contains(head, phrase.text)) read.monsters = phrase.value;
  }
  for (const Phrase& phrase : kWater) {
    if (Contains(head, phrase.text)) read.water = phrase.value;
  }
  read.obelisks = !Contains(head, kNoObelisks);
  for (const FlagPhrase& phrase : kFlags) read.*phrase.flag = Contains(head, phrase.text);
  ReadComputers(head, read.players);
  ReadTemplate(head, read);
  read.generator_version = NumberAfter(head, kGenerator);
  // A missing phrase gives 0, and a number beyond the range is pulled back to 4.
  read.treasures = std::clamp(NumberAfter(head, kTreasures), 0, 4);
  // Needs the factions that ReadRules found, since heroes are looked up by faction.
  ReadHeroes(catalog, After(description, kStartingHeroes).value_or(""), read.players);
  setup = std::move(read);
  return true;
}

}  // namespace qv::random_map
