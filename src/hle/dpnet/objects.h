// The two interfaces that the game calls, and the address objects that it holds.
#pragma once

#include <cstdint>
#include <span>

#include "hle/dpnet/address.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::dpnet {

struct Method {
  const char* name;
  int32_t nargs = 0;  // the object among them
  Fn fn = nullptr;    // without one, a call ends the program
};

struct Interface {
  const char* name;
  std::span<const Method> methods;  // in the order of their slots
  uint32_t vtable = 0;

  void Register() const;
  uint32_t NewObject();  // a guest block with the vtable and a free word; 0 without memory
};
extern Interface g_peer_interface;
extern Interface g_address_interface;

uint32_t CreatePeer(uint32_t iid, uint32_t* out);
uint32_t CreateAddress(uint32_t iid, uint32_t* out);

uint32_t addr_new(const Address& contents);  // with one reference; 0 without memory
inline uint32_t addr_for(std::string_view host, uint16_t port) {
  return addr_new(TcpIpAddress(host, port));
}
Address* addr_of(uint32_t object);       // null for what is no address object
uint32_t addr_release(uint32_t object);  // the references that are left

}  // namespace recomp::hle::dpnet
