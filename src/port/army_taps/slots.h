// Which army slot lies at a pixel of the frame, as the game's windows tell. For the main thread.
#pragma once

#include <cstdint>
#include <vector>

namespace qv::army_taps {

// Told by its army, as the next town's windows may get the addresses of the last one's.
struct Slot {
  uint32_t army = 0;
  int index = -1;       // -1 for none
  bool filled = false;  // with creatures or a hero

  bool SamePlaceAs(const Slot& other) const { return army == other.army && index == other.index; }
};

Slot SlotAt(int x, int y);

// The top window and the uppermost of its descendants there, one within the other.
std::vector<uint32_t> PathAt(int x, int y);

}  // namespace qv::army_taps
