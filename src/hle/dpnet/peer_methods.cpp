// IDirectPlay8Peer. There is one peer for the whole run, and there are no groups.
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "base/ascii.h"
#include "hle/answer.h"
#include "hle/arguments.h"
#include "hle/dpnet/objects.h"
#include "hle/dpnet/peer.h"
#include "hle/dpnet/turn.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::hle::dpnet {
namespace {

using enum MessageType;

// The result of an operation whose end a message will tell.
uint32_t Pending(gaddr handle_out, uint32_t handle) {
  // The turn is held from the posting of the end to this line, so no other thread can deliver the
  // end before the game has its handle.
  PutIfAsked(handle_out, handle);
  return kPending;
}

uint32_t PutAddress(gaddr address_out, const std::string& host) {
  const uint32_t address = addr_for(host, 0);
  // On failure the game finds 0 here. Otherwise the one reference of the new object is the game's
  // to release.
  Wr32(address_out, address);
  return address != 0 ? kS_OK : kE_FAIL;
}

Bytes JoinBuffers(gaddr descriptions, uint32_t count) {
  Bytes joined;
  for (uint32_t i = 0; i < count; ++i) {
    // Descriptions lie 8 bytes apart. Two buffers of 4 and 10 bytes become one message of 14.
    const auto buffer = Rd<BufferDesc>(descriptions + i * sizeof(BufferDesc));
    const ByteView bytes = GuestBytes(buffer.data, buffer.size);
    joined.insert(joined.end(), bytes.begin(), bytes.end());
  }
  return joined;
}

// Rest gives up the turn, without which the joining thread could not finish.
void AwaitJoin() {
  while (Peer().joining) Rest();
}

// For what changes the session, or the search for one: another thread may be about to enter one.
template <Fn method>
uint64_t AfterJoin(Ctx& c) {
  // Held until the method has returned. AwaitJoin comes back with the turn and with `joining`
  // false, so nobody can start to join before the method begins.
  const Turn turn;
  AwaitJoin();
  return method(c);
}

// The object.

uint64_t p_AddRef(Ctx&) {
  return ++Peer().refs;
}

uint64_t p_QueryInterface(Ctx& c) {
  const gaddr object_out = Arg(c, 2);
  ++Peer().refs;
  Wr32(object_out, Arg32(c, 0));
  return kS_OK;
}

uint64_t p_Release(Ctx&) {
  // Stops at 0 instead of wrapping. The object itself stays, and CreatePeer hands it out again.
  return Peer().refs == 0 ? 0 : --Peer().refs;
}

uint64_t p_Initialize(Ctx& c) {
  Peer().user = Arg32(c, 1);
  // Close sets this to 0, and deliver leaves the messages in the queue while it is 0, so a peer
  // that was closed needs Initialize again.
  Peer().handler = Arg32(c, 2);
  ListenToTransport();
  return kS_OK;
}

// Finding a session, entering and leaving it.

uint64_t p_EnumHosts(Ctx& c) {
  const gaddr description = Arg(c, 1);
  const Address* const address = addr_of(Arg32(c, 2));
  SearchTiming timing{.count = Arg32(c, 6), .retry_ms = Arg32(c, 7), .timeout_ms = Arg32(c, 8)};
  const uint32_t context = Arg32(c, 9);
  const gaddr handle_out = Arg(c, 10);
  const uint32_t flags = Arg32(c, 11);
  const std::string host = address ? address->comp_text() : "";
  if (g_trace) {
    WarnF("[dpnet] EnumHosts at \"%s\", count %u, retry %u, timeout %u, flags 0x%x\n", host.c_str(),
          timing.count, timing.retry_ms, timing.timeout_ms, flags);
  }
  // Nobody could cancel an endless search that the game waits for.
  if ((flags & kSynchronous) && timing.count == kEnumForever) timing.count = 0;
  StartSearch(host, get_app_desc(description).app, timing, context);
  if (!(flags & kSynchronous)) return Pending(handle_out, Peer().search.handle);
  FinishSearch();
  deliver(c);
  return kS_OK;
}

uint64_t p_CancelAsyncOperation(Ctx& c) {
  const uint32_t handle = Arg32(c, 1);
  // A search alone may still be running when its handle reaches the game; Connect, SendTo and
  // SetPeerInfo have done their work by then. Their handles are accepted and ignored, while 0
  // means the search too.
  if (handle == 0 || handle == Peer().search.handle) CancelSearch();
  return kS_OK;
}

uint64_t p_Host(Ctx& c) {
  const gaddr description = Arg(c, 1);
  const uint32_t player_context = Arg32(c, 6);
  if (description && !GWStr(Rd<ApplicationDesc>(description).password).empty()) {
    WarnF("[dpnet] sessions have no password: anybody on the network can join this one\n");
  }
  if (!HostSession(get_app_desc(description), player_context)) return kE_FAIL;
  deliver(c);
  WarnF("[dpnet] hosting a session, local player %#x\n", Peer().local);
  return kS_OK;
}

uint64_t p_Connect(Ctx& c) {
  const gaddr description = Arg(c, 1);
  const Address* const host = addr_of(Arg32(c, 2));
  const ByteView data = GuestBytes(Arg(c, 6), Arg32(c, 7));
  const uint32_t player_context = Arg32(c, 8);
  const uint32_t context = Arg32(c, 9);
  const gaddr handle_out = Arg(c, 10);
  const uint32_t flags = Arg32(c, 11);
  // The join is done here even for an asynchronous call, which puts off just the news of it. That
  // is why the handle and the message can be made afterwards, with the result in them, for a
  // failure too.
  const uint32_t result = JoinSession(get_app_desc(description), host, data, player_context);
  WarnF("[dpnet] connect result 0x%08x, local player %#x\n", result,
        result == kS_OK ? Peer().local : 0);
  const uint32_t handle = new_handle();
  // Goes behind everything that the join has posted, so the handler hears that first.
  post({kConnectComplete, handle, context, result});
  if (!(flags & kSynchronous)) return Pending(handle_out, handle);
  deliver(c);
  return result;
}

// The game hears all before this returns, and nothing afterwards.
uint64_t p_Close(Ctx& c) {
  PeerState& peer = Peer();
  if (peer.closer == &c) return kS_OK;  // from the handler, which is just hearing of the end
  peer.closer = &c;
  const ScopeExit end([&peer] { peer.closer = nullptr; });
  CancelSearch();
  // This also sets `ended`, which makes QueueHasRoom refuse what the transport would still bring.
  if (lan::net_is_open()) PostDestroyAll(kReasonNormal);
  if (peer.deliverer == &c) peer.deliverer = nullptr;  // inside the handler the rest comes now, too
  deliver(c);
  // AfterJoin has waited already, but the turn was given up while the handler ran, and another
  // thread may have begun to join since.
  AwaitJoin();
  // From here deliver stops in any thread. The byte count has to go with the queue, or
  // QueueHasRoom would go on counting messages that no longer exist.
  peer.handler = 0;
  peer.queue.clear();
  peer.queue_bytes = 0;
  // Last, so that the handler can still ask about the players while it hears of their end.
  LeaveSession();
  return kS_OK;
}

uint64_t p_TerminateSession(Ctx& c) {
  // Before LeaveSession, as it takes the list of players from the open session.
  PostSessionEnd(kHostEndedSession);
  deliver(c);
  LeaveSession();
  return kS_OK;
}

uint64_t p_GetApplicationDesc(Ctx& c) {
  const uint32_t buffer = Arg32(c, 1);
  const gaddr size = Arg(c, 2);
  const lan::net_session& session = lan::net_current();
  if (!HasRoom(buffer, size, desc_size(session))) return kBufferTooSmall;
  put_app_desc(buffer, session);
  return kS_OK;
}

uint64_t p_SetApplicationDesc(Ctx& c) {
  lan::net_session session = get_app_desc(Arg(c, 1));
  // The application's id stays that of the running session, whatever the game puts in the
  // structure.
  session.app = lan::net_current().app;
  lan::net_set_session(session);
  post({kApplicationDesc});
  return kS_OK;
}

// Messages between players.

uint64_t p_SendTo(Ctx& c) {
  const uint32_t to = Arg32(c, 1);
  const gaddr buffers = Arg(c, 2);
  const uint32_t buffer_count = Arg32(c, 3);
  const uint32_t context = Arg32(c, 5);
  const gaddr handle_out = Arg(c, 6);
  const uint32_t flags = Arg32(c, 7);
  try {
    // The sizes come from the game, so joining the buffers may run out of memory. The game then
    // gets kE_FAIL, and neither a handle nor a message.
    Send(to, JoinBuffers(buffers, buffer_count), flags);
  } catch (const std::bad_alloc&) {
    return kE_FAIL;
  }
  if (flags & kSynchronous) return kS_OK;
  const uint32_t handle = new_handle();
  // Posted at once: kS_OK says that Send has taken the data, not that it has arrived. With
  // kSendNoComplete the game still gets a handle, but no message for it.
  if (!(flags & kSendNoComplete)) post({kSendComplete, handle, context, kS_OK});
  return Pending(handle_out, handle);
}

uint64_t p_ReturnBuffer(Ctx& c) {
  const uint32_t buffer = Arg32(c, 1);
  // Meant for data that the handler kept by answering kPending. DeliverReceive frees the rest
  // itself, and those addresses must not come here for a second release.
  if (buffer != 0) HeapFreeProcess(buffer);
  return kS_OK;
}

uint64_t p_GetSendQueueInfo(Ctx& c) {
  const gaddr messages_out = Arg(c, 2);
  const gaddr bytes_out = Arg(c, 3);
  PutIfAsked<uint32_t>(messages_out, 0);
  PutIfAsked<uint32_t>(bytes_out, 0);
  return kS_OK;
}

// The players.

uint64_t p_EnumPlayersAndGroups(Ctx& c) {
  const gaddr ids_out = Arg(c, 1);
  const gaddr count = Arg(c, 2);
  const uint32_t flags = Arg32(c, 3);
  // Not from the handler: with a peer that never pauses, the delivery would then never end.
  if (!Peer().deliverer) lan::net_poll();
  std::vector<lan::net_player*> players;
  if (flags & kEnumPlayers) players = lan::net_players();
  // With no players there is nothing to write, so a lack of room is no error then. Three players
  // would take offsets 0, 4 and 8.
  if (!HasRoom(ids_out, count, players.size()) && !players.empty()) return kBufferTooSmall;
  for (size_t i = 0; i < players.size(); ++i) Wr32(ids_out + i * sizeof(uint32_t), players[i]->id);
  return kS_OK;
}

uint64_t p_SetPeerInfo(Ctx& c) {
  const auto info = Rd<PlayerInfo>(Arg(c, 1));
  const uint32_t context = Arg32(c, 2);
  const gaddr handle_out = Arg(c, 3);
  const uint32_t flags = Arg32(c, 4);
  if (info.info_flags & PlayerInfo::kHasName) Peer().name = wide_to_utf8(info.name, lan::kNameSize);
  if (info.info_flags & PlayerInfo::kHasData) {
    const ByteView data = GuestBytes(info.data, info.data_size);
    Peer().info.assign(data.begin(), data.end());
  }
  AnnounceOwnInfo();
  if (flags & kSynchronous) return kS_OK;
  const uint32_t handle = new_handle();
  post({kAsyncComplete, handle, context, kS_OK});
  return Pending(handle_out, handle);
}

uint64_t p_GetPeerInfo(Ctx& c) {
  const auto player = KnownPlayer(Arg32(c, 1));
  const uint32_t buffer = Arg32(c, 2);
  const gaddr size = Arg(c, 3);
  if (!player) return kNoSuchPlayer;
  const Bytes name = WideBytes(player->short_name);
  const ByteView data = peer_data(player->data).info;
  // Structure, name and data lie in one run: with a name of 8 bytes and 10 bytes of data, the name
  // starts at 24, the data at 32, and 42 bytes are needed.
  if (!HasRoom(buffer, size, sizeof(PlayerInfo) + name.size() + data.size())) {
    return kBufferTooSmall;
  }
  PlayerInfo info{.info_flags = PlayerInfo::kHasName | PlayerInfo::kHasData};
  info.name = buffer + sizeof info;
  const uint32_t behind_name = PutBytes(info.name, name);
  info.data = data.empty() ? 0 : behind_name;
  info.data_size = PutBytes(behind_name, data) - behind_name;
  info.player_flags =
      (player->local ? PlayerInfo::kLocal : 0) | (player->flags & PlayerInfo::kHost);
  Wr(buffer, info);
  return kS_OK;
}

uint64_t p_GetPlayerContext(Ctx& c) {
  const auto player = KnownPlayer(Arg32(c, 1));
  const gaddr context_out = Arg(c, 2);
  if (!player) return kNoSuchPlayer;
  Wr32(context_out, player->context);
  return kS_OK;
}

uint64_t p_GetPeerAddress(Ctx& c) {
  const uint32_t id = Arg32(c, 1);
  const gaddr address_out = Arg(c, 2);
  // Does without KnownPlayer: the address comes from the transport, which must still have the
  // player.
  if (!lan::net_player_by_id(id)) return kNoSuchPlayer;
  return PutAddress(address_out, lan::net_player_ip(id));
}

uint64_t p_GetLocalHostAddresses(Ctx& c) {
  const gaddr addresses_out = Arg(c, 1);
  const gaddr count = Arg(c, 2);
  if (!HasRoom(addresses_out, count, 1)) return kBufferTooSmall;
  return PutAddress(addresses_out, lan::net_local_ip());
}

uint64_t p_DestroyPeer(Ctx& c) {
  const uint32_t id = Arg32(c, 1);
  if (!lan::net_is_host() || !lan::net_player_by_id(id)) return kNoSuchPlayer;
  // Must come before the destruction, since post takes the player's record from the transport.
  PostDestroyPlayer(id, kReasonRemovedByHost);
  lan::net_destroy_player(id);
  return kS_OK;
}

// Fixed answers.

uint64_t p_EnumServiceProviders(Ctx& c) {
  const uint32_t buffer = Arg32(c, 3);
  const gaddr size = Arg(c, 4);
  const gaddr count_out = Arg(c, 5);
  const Bytes name = WideBytes("DirectPlay8 TCP/IP Service Provider");
  // Written before the room is tested, so that a call with too small a buffer still learns the
  // count.
  Wr32(count_out, 1);
  if (!HasRoom(buffer, size, sizeof(ProviderInfo) + name.size())) return kBufferTooSmall;
  const ProviderInfo provider{.name = buffer + uint32_t{sizeof(ProviderInfo)}};
  Wr(buffer, provider);
  PutBytes(provider.name, name);
  return kS_OK;
}

uint64_t p_GetCaps(Ctx& c) {
  const gaddr caps = Arg(c, 1);
  Wr(caps + kSizeField, Caps{});
  return kS_OK;
}

uint64_t p_GetSPCaps(Ctx& c) {
  const gaddr caps = Arg(c, 2);
  Wr(caps + kSizeField, ProviderCaps{});
  return kS_OK;
}

uint64_t p_GetConnectionInfo(Ctx& c) {
  constexpr uint32_t kLargestPlausibleSize = 511;
  const gaddr info = Arg(c, 2);
  // A size outside this range is not believed, and nothing is cleared. With 48, the 44 bytes
  // behind the field are cleared, and the first 12 of them then get the three fixed numbers.
  if (const uint32_t size = Rd32(info); size > kSizeField && size <= kLargestPlausibleSize) {
    std::memset(GPtr(info + kSizeField), 0, size - kSizeField);
  }
  Wr(info + kSizeField, ConnectionInfo{});
  return kS_OK;
}

// The game calls by position, so the order is that of the interface, and a group method keeps its
// place without a function. The number counts the arguments with the object itself. The callee
// takes them off the guest's stack, so a wrong number would unbalance it.
constexpr Method kMethods[] = {
    {"QueryInterface", 3, InTurn<p_QueryInterface>},
    {"AddRef", 1, InTurn<p_AddRef>},
    {"Release", 1, InTurn<p_Release>},
    {"Initialize", 4, InTurn<p_Initialize>},
    {"EnumServiceProviders", 7, InTurn<p_EnumServiceProviders>},
    {"CancelAsyncOperation", 3, AfterJoin<p_CancelAsyncOperation>},
    {"Connect", 12, AfterJoin<p_Connect>},
    {"SendTo", 8, InTurn<p_SendTo>},
    {"GetSendQueueInfo", 5, InTurn<p_GetSendQueueInfo>},
    {"Host", 8, AfterJoin<p_Host>},
    {"GetApplicationDesc", 4, InTurn<p_GetApplicationDesc>},
    {"SetApplicationDesc", 3, AfterJoin<p_SetApplicationDesc>},
    {"CreateGroup"},
    {"DestroyGroup"},
    {"AddPlayerToGroup"},
    {"RemovePlayerFromGroup"},
    {"SetGroupInfo"},
    {"GetGroupInfo"},
    {"EnumPlayersAndGroups", 4, InTurn<p_EnumPlayersAndGroups>},
    {"EnumGroupMembers"},
    {"SetPeerInfo", 5, InTurn<p_SetPeerInfo>},
    {"GetPeerInfo", 5, InTurn<p_GetPeerInfo>},
    {"GetPeerAddress", 4, InTurn<p_GetPeerAddress>},
    {"GetLocalHostAddresses", 4, InTurn<p_GetLocalHostAddresses>},
    {"Close", 2, AfterJoin<p_Close>},
    {"EnumHosts", 12, AfterJoin<p_EnumHosts>},
    {"DestroyPeer", 5, InTurn<p_DestroyPeer>},
    {"ReturnBuffer", 3, InTurn<p_ReturnBuffer>},
    {"GetPlayerContext", 4, InTurn<p_GetPlayerContext>},
    {"GetGroupContext"},
    {"GetCaps", 3, InTurn<p_GetCaps>},
    {"SetCaps", 3, Answer<kS_OK>},
    {"SetSPCaps", 4, Answer<kS_OK>},
    {"GetSPCaps", 4, InTurn<p_GetSPCaps>},
    {"GetConnectionInfo", 4, InTurn<p_GetConnectionInfo>},
    {"RegisterLobby", 4, Answer<kS_OK>},
    {"TerminateSession", 4, AfterJoin<p_TerminateSession>},
};

// Tests that run side by side must not find each other's sessions.
void TakeTestPort() {
  const char* const text = Env("TEST_LAN_PORT");
  if (const auto port = ascii::ParseNumber<uint16_t>(text ? text : "")) {
    lan::g_settings.discovery_port = *port;
  }
}

}  // namespace

const Interface& PeerInterface() {
  static const Interface interface("dpnet.dll", "IDirectPlay8Peer", kMethods);
  return interface;
}

uint32_t CreatePeer(uint32_t, uint32_t* out) {
  const Turn turn;
  PeerState& peer = Peer();
  TakeTestPort();
  // Made once and then shared: a second call gives the same address and one more reference. If it
  // fails, neither `refs` nor the caller's pointer is touched.
  if (peer.obj == 0) peer.obj = NewObject(PeerInterface());
  if (peer.obj == 0) return kE_FAIL;
  ++peer.refs;
  *out = peer.obj;
  return kS_OK;
}

}  // namespace recomp::hle::dpnet
