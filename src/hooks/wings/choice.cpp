/*
 * Picks a side picture's name from the game's state: whose faction is at hand and how light the
 * screen is. Factions are read from guest memory behind checks, and whatever cannot be read or is
 * out of range becomes kNoFaction. FieldLuma samples the primary surface, and the caller turns its
 * result into the dark_screen flag for FactionWing.
 */
#include "hooks/wings/choice.h"

#include <algorithm>
#include <array>
#include <random>

#include "hooks/screen.h"
#include "hooks/surfaces.h"
#include "hooks/wings/pictures.h"
#include "random_map/heroes.h"

namespace recomp::gen {
namespace {

constexpr const auto& kFactions = qv::random_map::kFactionNames;
constexpr size_t kFactionCount = std::size(kFactions);

int FactionAt(gaddr address) {
  // The comparison is unsigned, so a stored -1 is out of range as well and gives kNoFaction.
  return Readable(address, 4) && Rd32(address) < kFactionCount ? RdInt(address) : kNoFaction;
}

int FactionOfStack(uint32_t stack) {
  constexpr uint32_t kStackSize = 256;
  if (!Readable(stack, kStackSize)) return kNoFaction;
  const uint32_t kind = Rd32(stack + kStackKind);
  if (kind == kHeroStackVtable) return FactionAt(stack + kHeroAlignment);
  const uint32_t type = Rd32(stack + kCreatureType);
  // The type must be checked before it serves as an index into the traits table below.
  if (kind != kCreatureStackVtable || type > kLastCreatureType) return kNoFaction;
  return FactionAt(kCreatureTraits + kTraitsSize * type + kTraitsAlignment);
}

uint32_t Luma(uint32_t red, uint32_t green, uint32_t blue) {
  // The weights add up to 256, so the shift keeps the result within 0 to 255.
  return (77 * red + 150 * green + 29 * blue) >> 8;
}

uint32_t LumaAt(const SurfacePixels& pixels, int x, int y) {
  const uint32_t at = pixels.At(x, y);
  if (pixels.bits != 16) return Luma(Rd8(at + 2), Rd8(at + 1), Rd8(at));
  const Channels565 pixel(Rd16(at));
  // The shifts leave the low bits empty, so white in 16 bits measures 250 and not 255.
  return Luma(pixel.red << 3, pixel.green << 2, pixel.blue << 3);
}

}  // namespace

Factions FactionsOfBattle(uint32_t battle) {
  const gaddr armies = gaddr{Rd32(battle + kCombatContext)} + kContextArmies;
  if (!Readable(armies, 8)) return {};
  return {ArmyFaction(Rd32(armies)), ArmyFaction(Rd32(armies + 4))};
}

int ArmyFaction(uint32_t army) {
  using Stacks = std::array<uint32_t, kStackSlots>;
  const gaddr slots = gaddr{army} + kArraySlots;
  if (!Readable(slots, sizeof(Stacks))) return kNoFaction;
  std::array<int, kStackSlots> factions;
  std::ranges::transform(Rd<Stacks>(slots), factions.begin(), FactionOfStack);
  // Each slot is rated by how often its faction occurs, and max keeps the first of equals: 2, 5,
  // 5, 2 with the rest empty gives 2. Empty slots rate 0, so kNoFaction comes out only if no slot
  // has a faction.
  return std::ranges::max(factions, {}, [&](int faction) {
    return faction == kNoFaction ? 0 : std::ranges::count(factions, faction);
  });
}

int FactionOfTown(uint32_t town) {
  const bool is_town = Readable(town, kTownType + 4) && VtableOf(town) == kTownVtable;
  return is_town ? FactionAt(town + kTownType) : kNoFaction;
}

int FieldLuma(Ctx& c) {
  constexpr int kGrid = 7;
  Rect field = Layout();
  // Leaves out the right fifth of the layout: of a width of 800, the left 640 are sampled.
  field.right = field.left + field.width() * 4 / 5;
  uint64_t sum = 0, samples = 0;
  WithPixels(c, Rd32(kPrimarySurface), [&](const SurfacePixels& pixels) {
    const Rect area = Intersection(field, pixels.bounds);
    for (int y = area.top; y < area.bottom; y += kGrid) {
      for (int x = area.left; x < area.right; x += kGrid, ++samples) sum += LumaAt(pixels, x, y);
    }
  });
  return samples ? static_cast<int>(sum / samples) : -1;
}

std::string FactionWing(int faction, bool dark_screen) {
  static std::mt19937 random{std::random_device{}()};
  const std::string name(kFactions[faction == kNoFaction ? random() % kFactionCount : faction]);
  const std::string first = name + (dark_screen ? "_light" : "_dark");
  const std::string second = name + (dark_screen ? "_dark" : "_light");
  // The other shade stands in only when its file exists and the wanted one's does not. With
  // neither there, the wanted name is returned all the same.
  return !WingFile(first) && WingFile(second) ? second : first;
}

}  // namespace recomp::gen
