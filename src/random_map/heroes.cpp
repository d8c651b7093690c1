/*
 * Builds the list of heroes to choose from for each faction, out of the game's executable and a
 * table of texts. ExePortraits finds the portrait table in the executable's bytes, with Executable
 * translating between file offsets and the addresses that the loaded image uses. A record's
 * position in its result is the portrait's number. ReadHeroes takes that result, matches it to the
 * rows of the text table by keyword and sorts each faction's heroes by name. Input that is too
 * short or does not match leads to empty results or skipped rows, not to errors.
 */
#include "random_map/heroes.h"

#include <algorithm>
#include <array>
#include <optional>

#include "base/ascii.h"
#include "base/little_endian.h"

namespace qv::random_map {
namespace {

// The game's first hero: the portrait table is where the address of this name is stored.
constexpr std::array<uint8_t, 7> kFirst = {0, 'e', 'd', 'w', 'i', 'n', 0};

// Keywords are in lower case because ReadHeroes lowers the table's text before it compares. A
// row's index becomes the hero's class number, so the rows must keep their order.
struct ClassInfo {
  std::string_view keyword;
  int faction;
};

// Maps name a hero's class by its row here.
constexpr ClassInfo kClasses[] = {
    {"knight", kLife},        {"priest", kLife},       {"lord", kOrder},     {"mage", kOrder},
    {"death_knight", kDeath}, {"necromancer", kDeath}, {"thief", kChaos},    {"sorcerer", kChaos},
    {"archer", kNature},      {"druid", kNature},      {"barbarian", kMight}};

// The executable as its own headers lay it out.
class Executable {
 public:
  // Offset 60 holds the position of the PE header. If the checks fail, no sections are stored and
  // every later lookup finds nothing.
  explicit Executable(const std::vector<uint8_t>& d) : d_(d) {
    const uint64_t pe = U32(60);
    if (d.size() < 64 || d.size() < pe + 120 || U32(pe) != kSignature) return;
    base_ = U32(pe + 52);
    // The section headers, 40 bytes each, follow the optional header, whose size is stored at pe +
    // 20.
    const uint64_t headers = pe + 24 + U16(pe + 20);
    for (uint64_t i = 0; i < U16(pe + 6); ++i) {
      const uint64_t at = headers + 40 * i;
      sections_.push_back({U32(at + 12), U32(at + 16), U32(at + 20)});
    }
  }

  uint16_t U16(uint64_t at) const {
    // Tests the size first, because the unsigned subtraction would wrap on a shorter file. Reads
    // past the end give 0.
    return d_.size() >= 2 && at <= d_.size() - 2 ? le::ReadU16(&d_[at]) : 0;
  }
  uint32_t U32(uint64_t at) const {
    return d_.size() >= 4 && at <= d_.size() - 4 ? le::ReadU32(&d_[at]) : 0;
  }

  // Where the loaded image has a byte of the file; 0 when nowhere.
  uint32_t AddressOf(uint64_t offset) const {
    for (const Sec& s : sections_) {
      // Comparing the difference avoids a sum that could overflow. With base 0x400000 and a
      // section at 0x1000 stored from 0x400, offset 0x450 becomes 0x401050.
      if (offset >= s.raw && offset - s.raw < s.raw_size) {
        return static_cast<uint32_t>(base_ + s.va + (offset - s.raw));
      }
    }
    return 0;
  }

  // The reverse of AddressOf. The offset may still lie past the end of the file, as the sections'
  // sizes are not checked against it.
  std::optional<uint64_t> OffsetOf(uint64_t address) const {
    for (const Sec& s : sections_) {
      const uint64_t start = base_ + s.va;
      if (address >= start && address - start < s.raw_size) return s.raw + (address - start);
    }
    return std::nullopt;
  }

 private:
  static constexpr uint32_t kSignature = 'P' | 'E' << 8;
  struct Sec {
    uint64_t va, raw_size, raw;
  };

  const std::vector<uint8_t>& d_;
  uint64_t base_ = 0;
  std::vector<Sec> sections_;
};

}  // namespace

std::vector<std::pair<std::string, int>> ExePortraits(const std::vector<uint8_t>& exe) {
  std::vector<std::pair<std::string, int>> portraits;
  const Executable image(exe);
  const auto name = std::search(exe.begin(), exe.end(), kFirst.begin(), kFirst.end());
  if (name == exe.end()) return portraits;
  // The pattern starts with a zero byte so that it matches only a whole string; the 1 steps over
  // that byte to the name itself.
  const uint32_t address = image.AddressOf(static_cast<uint64_t>(name - exe.begin()) + 1);
  if (address == 0) return portraits;
  std::array<uint8_t, 4> stored;
  // Addresses are stored with the lowest byte first.
  for (int i = 0; i < 4; ++i) stored[i] = static_cast<uint8_t>(address >> (8 * i));
  // If the address is stored nowhere, this is the end of the file and the loop below does not run.
  const auto table = std::search(exe.begin(), exe.end(), stored.begin(), stored.end());

  // Each record holds the address of a keyword and the hero's faction.
  for (auto p = static_cast<size_t>(table - exe.begin()); p + 8 <= exe.size(); p += 8) {
    const auto offset = image.OffsetOf(image.U32(p));
    const uint32_t faction = image.U32(p + 4);
    // The table has no length that is read here: it ends at the first record whose address is in
    // no section or whose faction is out of range.
    if (!offset || faction >= kFactionCount) break;
    // A section may claim more bytes than the file has.
    const auto begin =
        exe.begin() + static_cast<ptrdiff_t>(std::min<uint64_t>(*offset, exe.size()));
    portraits.emplace_back(std::string(begin, std::find(begin, exe.end(), 0)), faction);
  }
  return portraits;
}

// Heroes passed in are kept, and sorted together with those read from the table.
std::array<std::vector<HeroChoice>, kFactionCount> ReadHeroes(
    const std::vector<std::vector<std::string>>& table,
    const std::vector<std::pair<std::string, int>>& portraits,
    std::array<std::vector<HeroChoice>, kFactionCount> heroes) {
  if (table.empty()) return heroes;
  const auto column = [&header = table[0]](std::string_view name) {
    // A missing column yields the header's length, for which `cell` returns an empty text even in
    // a row that is longer than the header.
    return static_cast<size_t>(std::find(header.begin(), header.end(), name) - header.begin());
  };
  const size_t keyword = column("Keyword");
  const size_t name = column("Name");
  const size_t sex = column("Sex");
  const size_t hero_class = column("Class");
  const size_t biography = column("Biography");
  const size_t allowed = column("Allowed By Default");

  for (size_t r = 1; r < table.size(); ++r) {
    const auto& row = table[r];
    const auto cell = [&row, &table](size_t i) {
      return i < row.size() && i < table[0].size() ? row[i] : std::string();
    };
    // Without the last column looked up above, no row passes.
    if (row.size() < 5 || row[0].empty() || cell(allowed) != "X") continue;
    const auto* const info = std::find_if(
        std::begin(kClasses), std::end(kClasses),
        [text = ascii::Lower(cell(hero_class))](const ClassInfo& c) { return c.keyword == text; });
    if (info == std::end(kClasses)) continue;

    HeroChoice hero;
    hero.keyword = cell(keyword);
    hero.name = cell(name);
    hero.biography = cell(biography);
    hero.faction = info->faction;
    hero.hero_class = static_cast<uint8_t>(info - kClasses);
    const std::string sex_text = ascii::Lower(cell(sex));
    // Any other text leaves the field's default.
    if (sex_text == "female") hero.sex = 0;
    if (sex_text == "male") hero.sex = 1;
    const auto portrait = std::find_if(portraits.begin(), portraits.end(), [&](const auto& p) {
      return ascii::EqualNoCase(p.first, hero.keyword);
    });
    if (portrait != portraits.end()) {
      hero.portrait = static_cast<int16_t>(portrait - portraits.begin());
      // The executable's faction overrides the one that the class implies.
      hero.faction = portrait->second;
    }
    heroes[hero.faction].push_back(std::move(hero));
  }
  for (auto& list : heroes) {
    // Heroes of the same name keep the order in which they were added.
    std::stable_sort(list.begin(), list.end(),
                     [](const HeroChoice& a, const HeroChoice& b) { return a.name < b.name; });
  }
  return heroes;
}

}  // namespace qv::random_map
