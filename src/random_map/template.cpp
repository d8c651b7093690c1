/*
 * Turns the text of a template file into checked Template values, one line at a time. Parser fills
 * a single open template, cur_: a name line checks and closes the one before it and opens the
 * next, and the other keywords add to whichever is open. What a line can show by itself is tested
 * where it is read; what concerns the template as a whole, such as links that join its zones,
 * waits until the next name or the end of the text closes it. Trouble travels up as a text, and
 * the first one ends the parse.
 */
#include "random_map/template.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "base/ascii.h"
#include "base/take.h"
#include "base/utf8.h"
#include "random_map/map_settings.h"

namespace qv::random_map {
namespace {

// The message in Zone spells this number out, so the two must change together.
constexpr size_t kMaxZones = 40;

// What is wrong with a line or a template, for the player who wrote it; empty when all is well.
using Fault = std::string;

using Words = std::vector<std::string_view>;

std::string Text(std::string_view a, std::string_view b, std::string_view c = {}) {
  return std::string(a).append(b).append(c);
}

// The words of a line. An equals sign that stands alone only separates.
Words Split(std::string_view line) {
  // The words are views into the line, so the file's text must outlive them. "players = 2-4" gives
  // players and 2-4, while "size=2" stays one word for Zone to take apart.
  Words words;
  while (!(line = ascii::Trim(line)).empty()) {
    const auto* const end = std::find_if(line.begin(), line.end(), ascii::IsSpace);
    const auto length = static_cast<size_t>(end - line.begin());
    if (line.substr(0, length) != "=") words.push_back(line.substr(0, length));
    line.remove_prefix(length);
  }
  return words;
}

// The size in cells that a word names; 0 for none.
int32_t SizeOf(std::string_view word) {
  static constexpr std::pair<std::string_view, int32_t> kWords[] = {
      {"s", 76},     {"small", 76},       {"76", 76},           {"m", 152},   {"medium", 152},
      {"152", 152},  {"l", 228},          {"large", 228},       {"228", 228}, {"xl", 304},
      {"huge", 304}, {"extralarge", 304}, {"extra-large", 304}, {"304", 304}};
  // Whole words are compared, in any case. A range such as small-large therefore gives 0, and
  // Sizes takes it apart.
  const std::string lower = ascii::Lower(word);
  for (const auto& [name, size] : kWords) {
    if (name == lower) return size;
  }
  return 0;
}

// The guard strength that a word names, with or without "guard=" in front. An unknown word gives
// nullopt, since -1 already means auto.
std::optional<int32_t> GuardOf(std::string_view word) {
  static constexpr std::pair<std::string_view, int32_t> kWords[] = {
      {"auto", -1},  {"open", 0},   {"none", 0},  {"weak", 1},
      {"normal", 2}, {"strong", 3}, {"deadly", 4}};
  std::string lower = ascii::Lower(word);
  if (lower.starts_with("guard=")) lower.erase(0, 6);
  for (const auto& [name, guard] : kWords) {
    if (name == lower) return guard;
  }
  return std::nullopt;
}

// A finite decimal number, whatever the locale.
std::optional<double> Decimal(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  const auto value = ascii::ParseNumber<double>(text);
  return value && std::isfinite(*value) ? value : std::nullopt;
}

// A number or a fraction of two, as "3/8".
std::optional<double> Number(std::string_view text) {
  const size_t slash = text.find('/');
  if (slash == std::string_view::npos) return Decimal(text);
  const auto a = Decimal(text.substr(0, slash));
  const auto b = Decimal(text.substr(slash + 1));
  // Two finite numbers can still have an infinite quotient, as 1e300/1e-300, so the result is
  // tested as well as its parts.
  if (!a || !b || *b == 0 || !std::isfinite(*a / *b)) return std::nullopt;
  return *a / *b;
}

// A number of digits alone, however large.
std::optional<int> WholeNumber(std::string_view text) {
  // all_of holds for an empty text, so that is refused by itself; this makes "2-" a fault in
  // Players.
  if (text.empty() || !std::ranges::all_of(text, ascii::IsDigit)) return std::nullopt;
  return ascii::LeadingInt(text);
}

// Good for a single Parse call: Parse empties out_ but does not reset cur_ or open_ at its start,
// so another text needs a new Parser.
class Parser {
 public:
  explicit Parser(std::vector<Template>& out) : out_(out) {}

  bool Parse(std::string_view text, std::string* error) {
    out_.clear();
    recomp::TakePrefix(text, utf8::kByteOrderMark);
    while (!text.empty()) {
      const size_t end = std::min(text.find('\n'), text.size());
      ++line_no_;
      if (const Fault fault = Line(text.substr(0, end)); !fault.empty()) return Fail(fault, error);
      text.remove_prefix(std::min(end + 1, text.size()));
    }
    // The last template has no name line after it to close it. Its message gives the line where it
    // began, so Fail must not add another.
    line_no_ = 0;
    if (const Fault fault = Close(); !fault.empty()) return Fail(fault, error);
    return !out_.empty() || Fail("no template in it", error);
  }

 private:
  bool Fail(const Fault& fault, std::string* error) const {
    const std::string line = line_no_ != 0 ? Text("line ", std::to_string(line_no_), ": ") : "";
    if (error) *error = line + fault;
    return false;
  }

  // The keyword is matched in any case and may end in = or :, as "Players: 2-4". Blank lines and
  // lines of comment alone pass without a fault, even before the first name.
  Fault Line(std::string_view line) {
    line = line.substr(0, line.find('#'));
    Words words = Split(line);
    if (words.empty()) return {};
    const std::string_view first = words[0];
    std::string keyword = ascii::Lower(first);
    if (keyword.ends_with('=')) keyword.pop_back();
    if (keyword.ends_with(':')) keyword.pop_back();
    if (keyword == "name") {
      // Name gets the raw rest of the line instead of the words, so that spaces inside a name
      // survive.
      return Name(line.substr(static_cast<size_t>(first.data() + first.size() - line.data())));
    }
    if (!open_) return "a template starts with its name (name <its name>)";
    words.erase(words.begin());
    if (keyword == "players") return Players(words);
    if (keyword == "sizes" || keyword == "size") return Sizes(words);
    if (keyword == "zone") return Zone(words);
    if (keyword == "teams") return Teams(words);
    if (keyword == "link") return Link(words);
    return Text("unknown: ", first);
  }

  Fault Name(std::string_view rest) {
    if (Fault fault = Close(); !fault.empty()) {
      line_no_ = 0;  // The fault is the earlier template's, not this line's.
      return fault;
    }
    rest = ascii::Trim(rest);
    if (rest.starts_with('=') || rest.starts_with(':')) rest.remove_prefix(1);
    std::string name(rest);
    std::erase_if(name, [](char c) { return c == ',' || c == '.' || c == '\r'; });
    cur_.name = ascii::Trim(name);
    if (cur_.name.empty()) return "an empty name";
    open_ = true;
    block_line_ = line_no_;
    return {};
  }

  Fault Players(const Words& words) {
    constexpr char kForm[] = "players: a number or a range, as 2-4";
    if (words.size() != 1) return kForm;
    const size_t dash = words[0].find('-');
    const auto least = WholeNumber(words[0].substr(0, dash));
    const auto most =
        dash == std::string_view::npos ? least : WholeNumber(words[0].substr(dash + 1));
    if (!least || !most) return kForm;
    cur_.min_players = *least;
    cur_.max_players = *most;
    if (cur_.min_players < kMinPlayers || cur_.max_players > kMaxPlayers ||
        cur_.max_players < cur_.min_players) {
      return "players: 2 to 6";
    }
    players_given_ = true;
    return {};
  }

  Fault Sizes(const Words& words) {
    if (words.size() != 1) return "sizes: a size or a range, as small-large";
    const std::string_view word = words[0];
    // A plain size sets both ends and skips the loop. Otherwise dashes are tried until both sides
    // are sizes: "extra-large-huge" fails at the first, as large-huge is no size, and gives 304 to
    // 304 at the second.
    cur_.min_size = cur_.max_size = SizeOf(word);
    // One size word has a dash of its own, so the first dash need not be the range's.
    for (size_t dash = word.find('-', 1); cur_.min_size == 0 && dash != std::string_view::npos;
         dash = word.find('-', dash + 1)) {
      cur_.max_size = SizeOf(word.substr(dash + 1));
      cur_.min_size = cur_.max_size != 0 ? SizeOf(word.substr(0, dash)) : 0;
    }
    if (cur_.min_size == 0 || cur_.min_size > cur_.max_size) {
      return "sizes: small, medium, large or huge, or a range of them";
    }
    return {};
  }

  // Options may come in any order, and a repeated one replaces the earlier. The zone is built
  // aside and joins cur_ after its position has been checked as a whole: x with y, or r with turn,
  // or neither pair.
  Fault Zone(const Words& words) {
    if (words.size() < 2) return "zone <name> start|treasure [rich] [size=N] [town] [x=N y=N]";
    TemplateZone zone;
    zone.id = words[0];
    if (FindZone(zone.id) >= 0) return Text("zone ", zone.id, " twice");
    const std::string kind = ascii::Lower(words[1]);
    if (kind != "start" && kind != "treasure") {
      return Text("a zone is start or treasure, not ", words[1]);
    }
    zone.start = kind == "start";
    zone.tier = zone.start ? 0 : 1;

    std::optional<double> x, y, r, turn;
    for (const std::string_view word : Words(words.begin() + 2, words.end())) {
      const std::string lower = ascii::Lower(word);
      const size_t equals = lower.find('=');
      if (lower == "rich" || lower == "normal") {
        if (!zone.start) zone.tier = lower == "rich" ? 2 : 1;
      } else if (lower == "town") {
        zone.town = !zone.start;
      } else if (equals == std::string::npos) {
        return Text("unknown: ", word);
      } else {
        const std::string key = lower.substr(0, equals);
        const auto value = Number(std::string_view(lower).substr(equals + 1));
        if (!value) return Text("unknown: ", word);
        if (key == "size") {
          if (*value < 0.25 || *value > 4) return "size: 0.25 to 4";
          zone.size = *value;
        } else if (key == "x" || key == "y") {
          if (*value < -0.4 || *value > 0.4) return key + ": -0.4 to 0.4";
          (key == "x" ? x : y) = value;
        } else if (key == "r") {
          if (*value < 0 || *value > 0.4) return "r: 0 to 0.4";
          r = value;
        } else if (key == "turn") {
          // So large a number is of whole turns only, and would overflow in the zone layout.
          turn = std::abs(*value) < 0x1p53 ? *value : 0;
        } else {
          return Text("unknown: ", word);
        }
      }
    }
    if (x.has_value() != y.has_value()) return "x and y go together";
    if (r.has_value() != turn.has_value()) return "r and turn go together";
    if (x && r) return "x and y, or r and turn: not both";
    zone.placed = x.has_value();
    zone.x = x.value_or(0);
    zone.y = y.value_or(0);
    zone.polar = r.has_value();
    zone.r = r.value_or(0);
    zone.turn = turn.value_or(0);
    cur_.zones.push_back(std::move(zone));
    if (cur_.zones.size() > kMaxZones) return "40 zones at most";
    return {};
  }

  Fault Teams(const Words& words) {
    if (words.size() < 2) return "teams: two or more groups of players, as 1,3 2,4";
    // A second teams line replaces the first. "1,3 2,4" gives 0, 1, 0, 1, -1, -1: players left out
    // belong to no group.
    cur_.teams.assign(kMaxPlayers, -1);
    for (size_t group = 0; group < words.size(); ++group) {
      for (std::string_view list = words[group]; !list.empty();) {
        const size_t comma = std::min(list.find(','), list.size());
        // 0 stands for what is no number, such as the empty entry in "1,,2", and fails the range
        // test. That test must come before the lookup, to keep player - 1 inside teams.
        const int player = WholeNumber(list.substr(0, comma)).value_or(0);
        if (player < 1 || player > kMaxPlayers || cur_.teams[player - 1] >= 0) {
          return "teams: players 1 to 6, each once";
        }
        cur_.teams[player - 1] = static_cast<int32_t>(group);
        list.remove_prefix(std::min(comma + 1, list.size()));
      }
    }
    return {};
  }

  Fault Link(const Words& words) {
    if (words.size() < 2) return "link <zone> <zone> [open|weak|normal|strong|deadly]";
    for (const std::string_view id : {words[0], words[1]}) {
      if (FindZone(id) < 0) return Text("no zone ", id, " (above this line)");
    }
    TemplateLink link{FindZone(words[0]), FindZone(words[1])};
    if (link.a == link.b) return "a zone linked to itself";
    for (const TemplateLink& other : cur_.links) {
      // Ordering both pairs makes a link the same in either direction: after 0 to 1, a link from 1
      // to 0 is refused.
      if (std::minmax(other.a, other.b) == std::minmax(link.a, link.b)) {
        return "these zones are linked already";
      }
    }
    for (const std::string_view word : Words(words.begin() + 2, words.end())) {
      const auto guard = GuardOf(word);
      if (!guard) return Text("unknown guard: ", word);
      link.guard = *guard;
    }
    cur_.links.push_back(link);
    return {};
  }

  // The zone's index, or -1. Ids must match in case, unlike keywords and options. Links can keep
  // the index because zones are only appended while a template is open.
  int32_t FindZone(std::string_view id) const {
    const auto it = std::find_if(cur_.zones.begin(), cur_.zones.end(),
                                 [&](const TemplateZone& zone) { return zone.id == id; });
    return it == cur_.zones.end() ? -1 : static_cast<int32_t>(it - cur_.zones.begin());
  }

  // Checks the open template, if there is one, and moves it to the result.
  Fault Close() {
    if (!open_) return {};
    if (const Fault fault = Finish(); !fault.empty()) {
      return Text("the template from line ", std::to_string(block_line_), ": ") + cur_.name + fault;
    }
    // The fresh Template left in cur_ keeps zones, teams and limits from carrying over into the
    // next one.
    out_.push_back(std::exchange(cur_, Template()));
    open_ = players_given_ = false;
    return {};
  }

  // What the template as a whole lacks, to follow its name.
  Fault Finish() {
    const auto starts = static_cast<int32_t>(
        std::count_if(cur_.zones.begin(), cur_.zones.end(), [](const auto& z) { return z.start; }));
    if (starts < 2) return ": 2 start zones at least";
    if (starts > kMaxPlayers) return ": 6 start zones at most";
    // Four start zones without a players line give 2 to 4 players. With such a line there may be
    // more start zones than players; MakeTemplate turns the spare ones into treasure zones.
    if (!players_given_) cur_.max_players = starts;
    if (starts < cur_.max_players) return ": more players than start zones";

    // Spreads from zone 0, which exists because two start zones were found above. Links stand in
    // any order, so passes repeat until one adds nothing: with links 1-2 and 0-1, the first pass
    // reaches zone 1, the second zone 2, and the third ends the loop.
    std::vector<bool> reached(cur_.zones.size());
    reached[0] = true;
    for (bool grown = true; grown;) {
      grown = false;
      for (const TemplateLink& link : cur_.links) {
        if (reached[link.a] == reached[link.b]) continue;
        reached[link.a] = reached[link.b] = grown = true;
      }
    }
    const auto lost = std::find(reached.begin(), reached.end(), false) - reached.begin();
    if (static_cast<size_t>(lost) == reached.size()) return {};
    return Text(": zone ", cur_.zones[lost].id, " is not linked to the others");
  }

  std::vector<Template>& out_;
  // A fault may leave this half filled; parsing stops there, so it does not reach out_.
  Template cur_;
  bool open_ = false;
  // Needed because max_players has a default, which by itself does not show whether a players line
  // was read.
  bool players_given_ = false;
  int line_no_ = 0;     // 0 once a fault belongs to no single line.
  int block_line_ = 0;  // Where the open template began.
};

}  // namespace

bool ParseTemplates(std::string_view text, std::vector<Template>& out, std::string* error) {
  return Parser(out).Parse(text, error);
}

}  // namespace qv::random_map
