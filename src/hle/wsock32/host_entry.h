// What gethostbyname gives the guest.
#pragma once

#include <cstdint>

namespace recomp::hle {

// The entry of a host named "localhost" with this address, which is in network order. It is the
// same guest block at every call; 0 when there is no memory for it.
uint32_t LocalHostEntry(uint32_t ipv4);

}  // namespace recomp::hle
