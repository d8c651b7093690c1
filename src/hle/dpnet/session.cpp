// The peer in a session, with this machine's one player.
#include <algorithm>
#include <utility>

#include "base/scoped_value.h"
#include "hle/dpnet/peer.h"
#include "hle/dpnet/turn.h"
#include "runtime/process/log.h"

namespace recomp::hle::dpnet {
namespace {

PeerState g_peer;

// Null once the game is told that the player goes. It hears no more of it then, also when another
// of its threads goes on with the session.
const lan::net_player* OwnPlayer() {
  const lan::net_player* const player = lan::net_player_by_id(Peer().local);
  return player && player->local && !Peer().ended ? player : nullptr;
}

bool CreateOwnPlayer(ByteView connect_data, uint32_t flags, uint32_t context) {
  PeerState& peer = Peer();
  const Bytes data = local_data({peer.info, connect_data});
  peer.local = lan::net_create_player(peer.name, peer.name, data, flags, context);
  if (peer.local != 0) post({MessageType::kCreatePlayer, peer.local});
  return peer.local != 0;
}

// All zero when only a look at the host can tell it.
lan::Guid InstanceToJoin(const lan::net_session& description, const Address* host) {
  lan::Guid instance = description.instance;
  const comp* const found = host ? host->Find(kInstanceComponent) : nullptr;
  if (instance == lan::Guid{} && found) {
    std::copy_n(found->value.begin(), instance.size(), instance.begin());
  }
  return instance;
}

// The host's transport gives a player its id before the host's game is asked. One that the game
// turns down is taken out again right after.
bool StaysInSession() {
  constexpr uint32_t kVerdictMs = 100;
  const auto inside = [] {
    return lan::net_is_open() && lan::net_player_by_id(Peer().local) != nullptr;
  };
  for (const uint64_t end = lan::net_ms() + kVerdictMs; inside() && lan::net_ms() < end;) {
    Rest();
    lan::net_poll();
  }
  return inside();
}

}  // namespace

PeerState& Peer() {
  return g_peer;
}

void Rest() {
  constexpr uint32_t kRestMs = 10;
  OutOfTurn([] { lan::net_sleep(kRestMs); });
}

uint32_t new_handle() {
  constexpr uint32_t kHandleMark = 0x4000;
  return ++Peer().next_handle | kHandleMark;
}

bool HostSession(const lan::net_session& description, uint32_t player_context) {
  const ScopedValue joining(Peer().joining, true);
  ListenToTransport();
  return lan::net_host(description) && CreateOwnPlayer({}, PlayerInfo::kHost, player_context);
}

uint32_t JoinSession(const lan::net_session& description, const Address* host,
                     ByteView connect_data, uint32_t player_context) {
  PeerState& peer = Peer();
  const ScopedValue joining(peer.joining, true);
  lan::Guid instance = InstanceToJoin(description, host);
  std::optional<lan::net_enum_aside> look;  // beside the game's own search
  // A game may also come back to a session that its search has forgotten or never found.
  lan::net_enum_poll();
  if (instance == lan::Guid{} || !lan::net_session_host(instance)) {
    look.emplace();
    const lan::Guid first = LookForSession(host ? host->comp_text() : "", description.app);
    if (instance == lan::Guid{}) instance = first;
  }
  ListenToTransport();
  const uint32_t n_before = peer.n_posted;
  if (lan::net_join(instance)) {
    if (CreateOwnPlayer(connect_data, 0, player_context) && StaysInSession()) return kS_OK;
    LeaveSession();
  }
  ForgetSession(n_before);
  return kNoConnection;
}

void LeaveSession() {
  Peer().local = 0;  // first, since another thread may enter the next session meanwhile
  lan::net_close();
}

void AnnounceOwnInfo() {
  const PeerState& peer = Peer();
  const lan::net_player* const player = OwnPlayer();
  if (!player) return;
  const Bytes data = local_data({peer.info, peer_data(player->data).connect});
  lan::net_set_player(peer.local, peer.name, peer.name, data);
  post({MessageType::kPeerInfo, peer.local});
}

void Send(uint32_t to, Bytes data, uint32_t flags) {
  constexpr uint32_t kSendsPerSummary = 200;
  PeerState& peer = Peer();
  ++peer.n_sent;
  if (g_trace) {
    if (peer.n_sent % kSendsPerSummary == 0) {
      WarnF("[dpnet] %u messages sent, %u received\n", peer.n_sent, peer.n_received);
    }
    WarnF("[dpnet] send to %#x, %zu bytes, flags 0x%x:%s\n", to, data.size(), flags,
          TraceBytes(data).c_str());
  }
  lan::net_send(peer.local, to, data);
  if (to == lan::kAllPlayers && !(flags & kSendNoLoopback) && OwnPlayer()) {
    post({.type = MessageType::kReceive, .subject = peer.local, .data = std::move(data)});
  }
}

}  // namespace recomp::hle::dpnet
