/*
 * Decodes binary object resources into footprints. ParseFootprint reads a version and the grid
 * size, then takes the bit maps in file order through Bits, whose position carries over from one
 * map to the next. A file that is too short does not stop Bits at once: it sets a flag, which is
 * tested after the last bit map and before the position is used to find the kind texts. The entry
 * cells are derived from marked edges or from marked cells, and both ways fill the same sorted
 * set.
 */
#include "random_map/footprint.h"

#include <set>

#include "base/bytes.h"
#include "base/little_endian.h"

namespace qv::random_map {
namespace {

// Limits what a damaged size field can make the parser allocate: the largest bit map read has 64 *
// 65 = 4160 bits.
constexpr int kMaxSide = 64;

// Reads bit maps that follow one another, each padded to whole bytes.
struct Bits {
  // Borrowed, so the bytes must outlive the reader.
  const std::vector<uint8_t>& d;
  // Byte offset of the next bit map; a failed Take leaves it where it was.
  size_t p;
  // Once false it stays false, even if a later and smaller bit map would fit.
  bool ok = true;

  // Gives one byte of 0 or 1 for each bit. When too few bytes are left the result still has n
  // entries, all zero, so that callers may index it first and look at `ok` later. A map of 9 bits
  // uses up 2 bytes, and the last 7 bits are passed over.
  std::vector<uint8_t> Take(int n) {
    std::vector<uint8_t> bits(static_cast<size_t>(n));
    const size_t bytes = (bits.size() + 7) / 8;
    // The position is compared first because the unsigned difference would wrap if it lay past the
    // end.
    if (p > d.size() || d.size() - p < bytes) {
      ok = false;
      return bits;
    }
    // The lowest bit of a byte comes first: bit 10 is in byte 1, shifted down by 2.
    for (size_t i = 0; i < bits.size(); ++i) bits[i] = d[p + i / 8] >> (i % 8) & 1;
    p += bytes;
    return bits;
  }
};

}  // namespace

bool ParseFootprint(const std::vector<uint8_t>& d, Footprint& fp) {
  // Nine bytes cover the longer of the two heads: from version 3 on the height lies at offsets 7
  // and 8, in older files at 5 and 6.
  if (d.size() <= 8) return false;
  // Version 3 brought a flag that tells in which of two ways the entry cells are stored.
  const int version = le::ReadU16(&d[0]);
  const bool has_edges = version >= 3 && le::ReadU16(&d[3]) != 0;
  const size_t size_at = version >= 3 ? 5 : 3;
  const int w = le::ReadU16(&d[size_at]);
  const int h = le::ReadU16(&d[size_at + 2]);
  // The index arithmetic below relies on both sides being 1 to 64.
  if (w == 0 || w > kMaxSide || h == 0 || h > kMaxSide) return false;
  fp.w = w;
  fp.h = h;
  Bits bits{d, size_at + 4};
  fp.blocked = bits.Take(w * h);
  fp.blocked_count = 0;
  for (const uint8_t bit : fp.blocked) fp.blocked_count += bit;

  // The set drops cells that are named more than once and orders them by x, then y, which gives
  // `entry` its sorted order.
  std::set<std::pair<int, int>> entry;
  const auto add = [&](int x, int y) {
    const bool inside = x >= 0 && y >= 0 && x < w && y < h;
    // Outside the grid the model blocks nothing, so such a cell is taken unseen, and the test also
    // keeps the index in range. A marked, blocked 1 by 1 model gets (-1, 0), (0, -1), (0, 1) and
    // (1, 0).
    if (!inside || !fp.blocked[y * w + x]) entry.emplace(x, y);
  };
  if (has_edges) {
    // `first` holds the edges crossed along y, in h + 1 lines of w bits; `second` those crossed
    // along x, in w + 1 lines of h bits. With w = 2 and h = 3, cell (1, 2) has bits 5 and 7 of
    // `first` and bits 5 and 8 of `second`.
    const auto first = bits.Take(w * (h + 1));
    const auto second = bits.Take((w + 1) * h);
    for (int y = 0; y < h; ++y) {
      for (int x = 0; x < w; ++x) {
        const bool upper = first[y * w + x];
        const bool lower = first[(y + 1) * w + x];
        const bool left = second[x * h + y];
        const bool right = second[(x + 1) * h + y];
        const bool blocked = fp.blocked[y * w + x];
        // A marked edge counts if its cell is blocked or if it lies on the rim of the grid. One
        // such edge is enough for all marked edges of the cell to be followed; an open cell with
        // marks only towards its neighbours inside is passed over.
        const bool counts = (upper && (blocked || y == 0)) || (lower && (blocked || y == h - 1)) ||
                            (left && (blocked || x == 0)) || (right && (blocked || x == w - 1));
        if (!counts) continue;
        if (upper) add(x, y - 1);
        if (lower) add(x, y + 1);
        if (left) add(x - 1, y);
        if (right) add(x + 1, y);
      }
    }
  } else {
    // Here whole cells are marked, and each marked cell can be entered from its four sides but not
    // across a corner.
    const auto trigger = bits.Take(w * h);
    for (int c = 0; c < w * h; ++c) {
      if (!trigger[c]) continue;
      const int x = c % w;
      const int y = c / w;
      add(x, y - 1);
      add(x, y + 1);
      add(x - 1, y);
      add(x + 1, y);
    }
  }
  // After a failed Take the position no longer points behind the bit maps, so nothing may be read
  // from it.
  if (!bits.ok) return false;

  size_t p = bits.p;
  // Version 6 put more data before the texts, which is skipped unread: for w = 2 and h = 3 it is 2
  // + 3 + 12 = 17 bytes.
  if (version >= 6) p += (2 * w * (h + 1) + 7) / 8 + (2 * h * (w + 1) + 7) / 8 + (w + 1) * (h + 1);
  if (version >= 2) {
    p += 2;
    // Each record is an id and a length of two bytes each, then the text: 5 characters make 9
    // bytes. Files before version 2 have no records and leave the kinds as they were.
    for (int i = 0; i < 3; ++i) {
      // The skips above are unchecked and may have led past the end, hence the comparison before
      // the subtraction.
      if (p > d.size() || d.size() - p < 4) return false;
      const size_t length = le::ReadU16(&d[p + 2]);
      if (d.size() - p < 4 + length) return false;
      fp.kind_ids[i] = le::ReadU16(&d[p]);
      fp.kind[i] = recomp::AsText({d.data() + p + 4, length});
      p += 4 + length;
    }
  }
  fp.entry.assign(entry.begin(), entry.end());
  return true;
}

// clang-format off
const std::array<std::string_view, 181> kModels = {
    "movement modifiers.Tunnel_Down", "movement modifiers.Tunnel_Up", "Random creatures.RandomLv1",
    "Random creatures.RandomLv2", "Random creatures.RandomLv3", "Random creatures.RandomLv4",
    "mine.Crystal", "mine.Crystal R", "mine.Gem", "mine.Gem R", "mine.Sulfur", "mine.Sulfur R",
    "mine.Alchemists Lab", "mine.Alchemists Lab R", "mine.Sawmill", "mine.Sawmill R",
    "mine.ore pit", "mine.Ore Pit R", "mine.Gold", "mine.Gold R", "Resources.Random Resource",
    "Resources.Treasure Chest", "Resources.Campfire", "power ups.Fountain of Fortune",
    "power ups.Fountain of Strength", "power ups.Fountain of Vigor", "power ups.Spring of Speed",
    "power ups.Pool of Power", "Mana Rechargers.magic well", "movement modifiers.Water Trough",
    "moral-luck boosters.Adventurers Totem", "power ups.Ruby", "power ups.Emerald",
    "power ups.Opal", "power ups.Sapphire", "Skill Enhancer.Library", "Skill Enhancer.Witch's Hut",
    "Skill Enhancer.School of Magic", "Skill Enhancer.School of War",
    "Skill Enhancer.Veteran's_Guild", "Skill Enhancer.beastmaster's hut",
    "Skill Enhancer.Magic University", "Skill Enhancer.War College", "creature bank.Bandit Camp",
    "creature bank.Keep", "creature bank.Lair", "creature bank.Imp Cache",
    "creature bank.Graveyard", "creature bank.Crypt", "creature bank.Harpy Nest",
    "creature bank.Forest Glenn", "creature bank.Griffin Nest",
    "creature generators.Random Creature 2x1", "creature generators.Random Creature 2x2",
    "creature generators.Random Creature 2x3", "creature generators.Random Creature 3x3",
    "artifacts.random artifact.Minor", "artifacts.random artifact.Major",
    "artifacts.random artifact.Treasure", "artifacts.random artifact.Item", "shrines.Random 1",
    "shrines.Random 2", "shrines.Random 3", "Scholars.Random Scholar",
    "moral-luck boosters.Random Temple", "castle.Random Town", "castle.Random Town R",
    "castle.Haven.Fort", "castle.Haven.Fort R", "castle.Academy.Fort", "castle.Academy.Fort R",
    "castle.Necropolis.Fort", "castle.Necropolis.fort r", "castle.Asylum.Fort",
    "castle.Asylum.Fort R", "castle.Preserve.fort", "castle.Preserve.fort r",
    "castle.Stronghold.fort", "castle.Stronghold.fort r", "Resources.Gold", "Resources.Wood",
    "Resources.Ore", "Resources.Gem", "Resources.Crystal", "Resources.Sulfur", "Resources.Mercury",
    "Resources.Traveler's backpack", "Resources.Mage's Chest", "Resources.Skeleton",
    "Resources.Medicine Wagon", "movement modifiers.Stables", "Mana Rechargers.magic spring",
    "Mana Rechargers.Magic Fountain", "Mana Rechargers.Magician's Pool",
    "moral-luck boosters.Faerie Ring", "moral-luck boosters.Clover Field",
    "moral-luck boosters.Rainbow", "moral-luck boosters.luck Stone", "mine.Weekly.windmill",
    "artifacts.random artifact.Potion", "miscellaneous.Sanctuary", "Shroud Removers.Tower",
    "moral-luck boosters.Temple of Light", "moral-luck boosters.Temple of Nature",
    "moral-luck boosters.Temple of Order", "moral-luck boosters.Temple of Chaos",
    "moral-luck boosters.Temple of Darkness", "power ups.Tree of Knowledge",
    "Power Ups.Learning Stone", "power ups.Training Grounds", "power ups.Mercenary Camp",
    "power ups.arena_might", "power ups.arena_magic", "power ups.Arena",
    "power ups.Sacred Fountain", "miscellaneous.Trading Post", "mine.Weekly.Leprechaun",
    "mine.Weekly.Imp Pit", "mine.Weekly.Apprentice's Lab", "mine.Weekly.Water Wheel",
    "mine.Weekly.Crystal Pool", "mine.Weekly.Miner's Guilds", "miscellaneous.Shipyard",
    "miscellaneous.Shipyard R", "water objects.flotsam", "water objects.Sea Chest",
    "water objects.buoy", "movement modifiers.whirlpool", "movement modifiers.Lighthouse",
    "movement modifiers.Bridge.wood.L", "movement modifiers.Bridge.wood.R",
    "water objects.Shipwreck Survivor", "water objects.Dolphin School", "creature bank.Dragon City",
    "creature bank.Ivory Tower", "creature bank.Labyrinth", "creature bank.Magic Lamp",
    "creature bank.Pyramid", "creature bank.Red Dwarf Mines", "creature bank.Ruins",
    "creature bank.Temple", "creature bank.Faerie Ring", "creature bank.Derelict Ship",
    "creature bank.Pirate Islands", "creature bank.Shipwreck", "creature bank.Shipwreck 2",
    "movement modifiers.Winter Lodge", "movement modifiers.Brimstone Lodge",
    "movement modifiers.Desert Hut", "movement modifiers.Barbarian's Camp",
    "movement modifiers.Wet Log Inn", "movement modifiers.Oasis", "movement modifiers.Rally Flag",
    "Shroud Removers.Redwood Tree", "Shroud Removers.Spires of Ice", "Shroud Removers.Cartographer",
    "Mana Rechargers.Enchanted Lake", "Mana Rechargers.Mana Vortex", "power ups.Fountain of Youth",
    "power ups.Sphinx", "miscellaneous.BlackSmith", "miscellaneous.Obelisks.Gold",
    "miscellaneous.Obelisks.Black", "miscellaneous.Obelisks.Purple",
    "miscellaneous.Obelisks.Orange", "miscellaneous.Obelisks.Brown",
    "miscellaneous.Obelisks.Silver", "miscellaneous.Obelisks.Bronze", "miscellaneous.tavern",
    "Scholars.Combat", "Scholars.Tactician", "Scholars.Sorcerer", "Scholars.Druid",
    "Scholars.Priest", "Scholars.Scholar", "Scholars.Scout", "Scholars.Noble", "Scholars.Lich",
    "artifacts.random artifact.Staff", "artifacts.random artifact.Tome",
    "moral-luck boosters.Oyster",
};
// clang-format on

}  // namespace qv::random_map
