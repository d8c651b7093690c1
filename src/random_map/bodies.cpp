/*
 * Builds the bodies of armies, heroes, towns and other objects as plain byte strings. Each builder
 * chains calls on an Out, which appends little-endian numbers, strings and runs of equal bytes,
 * and then moves the finished vector out. The order and width of the writes are the format itself,
 * so one byte more or less shifts whatever follows. A body that is not empty begins with a 16-bit
 * version number.
 */
#include "random_map/bodies.h"

#include <algorithm>
#include <array>

#include "base/little_endian.h"

namespace qv::random_map {
namespace {

constexpr uint8_t kNobody = 6;  // The owner byte of what belongs to no player.
constexpr uint8_t kEmptySlot = 0xFF;
constexpr size_t kFurtherSlots = 6;  // An army has seven slots; the first is always taken.

// Every method returns the object itself, so that a chain of calls reads in the order of the
// bytes.
class Out {
 public:
  Out& u8(uint32_t v) { return number(v, 1); }
  Out& u16(uint32_t v) { return number(v, 2); }
  Out& u32(uint32_t v) { return number(v, 4); }
  Out& str(std::string_view s) {
    le::AppendString(b, s);
    return *this;
  }
  // Copies the bytes as they are, with no count before them; the reader has to know the length.
  template <typename Bytes>
  Out& raw(const Bytes& bytes) {
    b.insert(b.end(), std::begin(bytes), std::end(bytes));
    return *this;
  }
  Out& fill(size_t n, uint8_t v) {
    b.insert(b.end(), n, v);
    return *this;
  }

  // A kind entry that names no kind.
  Out& kind_none() { return u16(0).str("none"); }

  Out& empty_event() {
    return u16(0).u16(2).str("seq").u16(0).str("").fill(28, 0).u8(0x7F).u8(0x03);
  }
  // An object's events, all empty, and the three empty lists that follow them.
  Out& empty_events(int n) {
    for (int i = 0; i < n; ++i) empty_event();
    return u16(0).u16(0).u16(0);
  }

  // A stack takes nine bytes and starts with 0, where an empty slot is the single byte kEmptySlot.
  Out& creatures(uint32_t creature, uint32_t count) {
    return u8(0).u16(1).u16(creature).u16(count).u16(0);
  }
  // Closes both kinds of army; the last byte is 1 for a hero's and 0 for a creature's.
  Out& army_tail(bool hero) { return u8(0).empty_events(3).u8(0xFF).u8(0).u8(hero); }

  std::vector<uint8_t> b;

 private:
  Out& number(uint32_t v, size_t size) {
    le::Append(b, v, size);
    return *this;
  }
};

// `skills` is written unchanged into the body, so its five bytes are already in the game's layout.
struct School {
  std::string_view subtype;
  std::array<uint8_t, 5> skills;
};

constexpr School kSchools[] = {
    {"library", {0xF0, 0x01, 0xE0, 0xFF, 0x0F}},
    {"magic_university", {0x00, 0x00, 0xE0, 0xFF, 0x0F}},
    {"school_of_magic", {0xF0, 0x01, 0x00, 0x00, 0x00}},
    {"witchs_hut", {0xF0, 0x01, 0x00, 0x00, 0x00}},
    {"school_of_war", {0x0F, 0x00, 0x00, 0x00, 0x00}},
    {"beastmasters_hut", {0x0F, 0x00, 0x00, 0x00, 0x00}},
    {"war_institute", {0x0F, 0xFE, 0x1F, 0x00, 0x00}},
    {"war_college", {0x00, 0xFE, 0x1F, 0x00, 0x00}},
};

// Types whose body is a version number alone.
constexpr std::string_view kPlainTypes[] = {
    "academy",
    "arena",
    "blacksmith",
    "learning_stone",
    "bridge",
    "buoy",
    "campfire",
    "cartographer",
    "clover_field",
    "coliseum",
    "corpse",
    "creature_bank",
    "decorative",
    "dolphin_school",
    "exhausted_mine",
    "faerie_ring",
    "flotsam",
    "fountain",
    "idol_of_fortune",
    "magic_gem",
    "mana_recharger",
    "material_pile",
    "medicine_wagon",
    "mercenary_camp",
    "movement_booster",
    "nothing",
    "obelisk",
    "oyster",
    "pathfinder",
    "rainbow",
    "random_artifact",
    "random_material_pile",
    "random_potion",
    "random_staff",
    "sacred_grove",
    "sanctuary",
    "shipwreck_survivor",
    "sphinx",
    "subterranean_gate",
    "system_object",
    "tavern",
    "teacher",
    "temple",
    "tower",
    "trading_post",
    "training_grounds",
    "treasure",
    "tree_of_knowledge",
    "whirlpool",
};

// Types that a player can own and that hold nothing else.
constexpr std::string_view kOwnedTypes[] = {"weekly_material_generator", "windmill", "shipyard",
                                            "lighthouse"};

template <typename List>
bool Contains(const List& list, std::string_view name) {
  return std::find(std::begin(list), std::end(list), name) != std::end(list);
}

}  // namespace

// One stack and six empty slots make up the seven. The count of 0 is what leaves the number to the
// game.
std::vector<uint8_t> CreatureArmy(int32_t creature) {
  Out out;
  out.u16(9).u8(kNobody).u16(0);
  out.creatures(static_cast<uint32_t>(creature), 0).fill(kFurtherSlots, kEmptySlot);
  out.army_tail(false);
  // A member of a local is not moved by a plain return, so without std::move the bytes would be
  // copied.
  return std::move(out.b);
}

std::vector<uint8_t> HeroArmy(uint8_t owner, const HeroRecord& hero) {
  Out out;
  out.u16(9).u8(owner).u16(0);

  // The hero takes the first slot, which starts with 1 instead of a stack's 0. The cast keeps a
  // negative portrait to its 16 bits: -1 becomes 0xFFFF.
  out.u8(1).u16(10).u16(static_cast<uint16_t>(hero.portrait)).u8(hero.hero_class).u8(hero.sex);
  // The biography goes before the name, the reverse of their order in HeroRecord.
  out.u8(0).u16(0).u16(0).str(hero.biography).str(hero.name);
  out.u8(0).u8(2).fill(24, 0).fill(14, 0).u16(0).empty_events(3).u8(0);

  // Stacks beyond the sixth are dropped. The limit also keeps the subtraction below from wrapping
  // round to a huge fill: two stacks leave four empty slots, six leave none.
  const size_t stacks = std::min(hero.army.size(), kFurtherSlots);
  for (size_t i = 0; i < stacks; ++i) {
    // Cast by way of 16 bits, so that a negative id is not extended to 32.
    out.creatures(static_cast<uint16_t>(hero.army[i].first), hero.army[i].second);
  }
  out.fill(kFurtherSlots - stacks, kEmptySlot);
  out.army_tail(true);
  return std::move(out.b);
}

std::vector<uint8_t> TownBody(int32_t faction, uint8_t owner) {
  Out out;
  // Only the sign of the faction matters here: its number is not written, so the caller must
  // convey it elsewhere. A given faction and an open one differ in this first part and share the
  // rest.
  if (faction >= 0) {
    out.u16(4).u8(2).fill(24, 0).u8(2).fill(23, 0xFF).u8(0x0F);
  } else {
    out.u16(7).kind_none();
  }
  out.u16(8).u8(owner).str("").u8(0).u8(0).u8(1).empty_events(4).u8(0).u8(0);
  return std::move(out.b);
}

// Names must match exactly, case included. The result is also empty for a school whose subtype is
// not in kSchools, whereas a plain type yields two zero bytes, so a caller can tell "unknown" from
// "nothing to add".
std::vector<uint8_t> ObjectBody(std::string_view type, std::string_view subtype) {
  Out out;
  if (type == "school") {
    const auto* school = std::find_if(std::begin(kSchools), std::end(kSchools),
                                      [&](const School& s) { return s.subtype == subtype; });
    if (school != std::end(kSchools)) out.u16(1).u8(0).raw(school->skills).u8(0).fill(5, 0);
  } else if (Contains(kPlainTypes, type)) {
    out.u16(0);
  } else if (Contains(kOwnedTypes, type)) {
    // Objects are written as nobody's; a caller has no way to name an owner here.
    out.u16(2).u8(kNobody).u16(0);
  } else if (type == "mine") {
    out.u16(2).u8(kNobody).empty_events(4).u8(0);
  } else if (type == "random_monster") {
    out.u16(4).u8(0).empty_events(3).kind_none().u32(0).u32(0);
  } else if (type == "random_creature_dwelling") {
    out.u16(3).u8(kNobody).u16(0).kind_none();
  } else if (type == "random_temple") {
    out.u16(1).kind_none();
  } else if (type == "random_shrine") {
    out.u16(3).u8(2).fill(4, 0xFF).u8(0x9F).fill(18, 0xFF).u8(0).kind_none();
  } else if (type == "random_teacher") {
    out.u16(1).u16(0x01FF).kind_none();
  }
  return std::move(out.b);
}

}  // namespace qv::random_map
