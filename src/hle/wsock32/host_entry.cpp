/*
 * Builds the answer to a host lookup as one block on the guest's heap, in which the structure, its
 * name, its address and its lists sit together and point at one another by guest address.
 */
#include "hle/wsock32/host_entry.h"

#include <cstddef>

#include "runtime/memory/heaps.h"

namespace recomp::hle {
namespace {

// A HOSTENT, then all that it points to.
struct HostEntry {
  uint32_t name, aliases;
  uint16_t family = 2, address_size = 4;
  uint32_t addresses;

  char name_text[16] = "localhost";
  uint32_t address, unused;
  uint32_t address_list, end_of_list;  // the end alone is the empty list of aliases
  uint32_t spare[4];
};
static_assert(sizeof(HostEntry) == 64);

}  // namespace

uint32_t LocalHostEntry(uint32_t ipv4) {
  static uint32_t block = 0;
  // Allocated once and then kept; a failed attempt leaves 0, so the next call tries again.
  if (block == 0) block = static_cast<uint32_t>(HeapAllocProcess(sizeof(HostEntry), true));
  if (block == 0) return 0;
  const auto at = [](size_t offset) { return static_cast<uint32_t>(block + offset); };
  Wr(block, HostEntry{.name = at(offsetof(HostEntry, name_text)),
                      .aliases = at(offsetof(HostEntry, end_of_list)),
                      .addresses = at(offsetof(HostEntry, address_list)),
                      .address = ipv4,
                      .address_list = at(offsetof(HostEntry, address))});
  return block;
}

}  // namespace recomp::hle
