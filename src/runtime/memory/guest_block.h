// Guest memory in a reservation of its own, for what should not lie on the game's heap.
#pragma once

#include <cstdint>

namespace recomp {

// Zeroed, readable and writable. Ends the program when there is no room.
uint32_t GuestBlock(uint32_t size);
void FreeGuestBlock(uint32_t block);

}  // namespace recomp
