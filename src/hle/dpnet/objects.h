// The two interfaces that the game calls, and the address objects that it holds.
#pragma once

#include <cstdint>
#include <string_view>

#include "hle/com_methods.h"
#include "hle/dpnet/address.h"

namespace recomp::hle::dpnet {

// Registered at the first call.
const Interface& PeerInterface();
const Interface& AddressInterface();
// A guest block with the vtable and a free word; 0 without memory.
uint32_t NewObject(const Interface& interface);

uint32_t CreatePeer(uint32_t iid, uint32_t* out);
uint32_t CreateAddress(uint32_t iid, uint32_t* out);

uint32_t addr_new(const Address& contents);  // with one reference; 0 without memory
inline uint32_t addr_for(std::string_view host, uint16_t port) {
  return addr_new(TcpIpAddress(host, port));
}
Address* addr_of(uint32_t object);       // null for what is no address object
uint32_t addr_release(uint32_t object);  // the references that are left

}  // namespace recomp::hle::dpnet
