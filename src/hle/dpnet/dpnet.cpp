/*
 * Connects DirectPlay to the rest of the program. EnableDirectPlay registers the two COM classes
 * and prepares their interfaces, and PumpDirectPlay, when called, polls the network, advances the
 * enumeration and delivers what has arrived.
 */
#include "hle/dpnet/dpnet.h"

#include <utility>

#include "base/little_endian.h"
#include "hle/dpnet/interface.h"
#include "hle/dpnet/objects.h"
#include "hle/dpnet/peer.h"
#include "hle/dpnet/turn.h"
#include "hle/wsock32/host_entry.h"
#include "runtime/memory/heaps.h"

namespace recomp::hle {
namespace dpnet {
namespace {

// The game looks its own name up to show the address under which others reach it.
uint64_t GetLocalHostByName(Ctx& c) {
  const gaddr name = Arg(c, 0);
  if (name != 0 && GStr(name) != "localhost") return 0;
  return LocalHostEntry(le::ReadU32(lan::net_local_ipv4().ip.data()));
}

}  // namespace

uint32_t NewObject(const Interface& interface) {
  const auto object = static_cast<uint32_t>(HeapAllocProcess(2 * sizeof(uint32_t), true));
  if (object != 0) Wr32(object, interface.Vtable());
  return object;
}

}  // namespace dpnet

void EnableDirectPlay() {
  using namespace dpnet;
  com::RegisterCoClass(kPeerClass, CreatePeer);
  com::RegisterCoClass(kAddressClass, CreateAddress);
  static bool registered = false;
  // The classes are registered on each call, the interfaces and the export on the first one alone.
  if (std::exchange(registered, true)) return;
  PeerInterface();
  AddressInterface();
  Registrar("wsock32.dll", "#52", 1, GetLocalHostByName, false, kPortPriority);
}

void PumpDirectPlay(Ctx& ctx) {
  using namespace dpnet;
  const Turn turn;
  // Nothing is pumped without a handler to deliver to, during a delivery, which a nested call
  // would disturb, or during a join.
  if (Peer().handler == 0 || Peer().deliverer || Peer().joining) return;
  if (lan::net_is_open()) lan::net_poll();
  enum_step();
  deliver(ctx);
}

}  // namespace recomp::hle
