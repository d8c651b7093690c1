// What each frame does. Anybody may have sent it: one that is malformed, out of turn or about a
// player that is not its sender's is ignored, without an answer.
#include <utility>

#include "lan/state.h"

namespace recomp::lan {
namespace {

// The player with that id, if this connection may speak for it.
net_player* PlayerOf(int conn, std::optional<uint32_t> id) {
  // On a joiner, other machines' players carry kHostConnection, so the host may speak for them.
  // This machine's own player carries it too, and is kept out by its local flag.
  net_player* const player = id ? net_player_by_id(*id) : nullptr;
  return player && !player->local && player->conn == conn ? player : nullptr;
}

// All players have to fit into one welcome, or nobody could join any more.
bool DropIfGreedy(int conn, const net_player& record) {
  const bool greedy = g_net.host && RecordSize(record) > kFairShare;
  if (greedy) g_net.conns[conn]->Fail();
  return greedy;
}

void AddAnnounced(net_player record, bool existing) {
  // A player may be announced twice, in the welcome and on its own; the first record stays and no
  // second event is raised.
  if (net_player_by_id(record.id)) return;
  record.conn = kHostConnection;
  if (const net_player* const player = AddPlayer(std::move(record))) {
    Raise(g_events.player_new, *player, existing);
  }
}

void OnWelcome(Reader payload) {
  if (g_net.welcomed) return;
  while (auto record = payload.Player()) {
    AddAnnounced(std::move(*record), true);
    // The event handler may have closed the session, and the remaining players must not be added
    // to a closed one.
    if (!g_net.open) return;
  }
  g_net.welcomed = true;
}

void OnCreateRequest(int conn, Reader payload) {
  // One player for each connection: a second request changes nothing.
  if (HasPlayer(conn)) return;
  const uint32_t limit = g_net.session.max_players;
  if (limit != 0 && net_player_count() >= limit) return;
  std::optional<net_player> record = payload.Player();
  if (!record || DropIfGreedy(conn, *record)) return;
  net_player* const player = AddPlayer(std::move(*record));
  if (!player) return;
  // The id, flags and connection are the host's to set, whatever the record said. The id is drawn
  // only after a slot was found.
  player->id = g_net.next_id++;
  player->flags = 0;
  player->conn = conn;
  // Queued before the event is raised, so that whatever the handler sends to this joiner arrives
  // behind its id.
  g_net.conns[conn]->send_frame(F_PLAYER_ID, IdPayload(player->id));
  SendToAll(F_PLAYER_NEW, PlayerPayload(*player), conn);
  Raise(g_events.player_new, *player, false);
}

void OnPlayerId(Reader payload) {
  // An id that nobody waits for is dropped. A malformed one becomes 0, which CreateOnJoiner takes
  // as no answer yet.
  if (g_net.awaiting_id) g_net.pending_id = payload.Id().value_or(0);
}

void OnPlayerNew(Reader payload) {
  if (auto record = payload.Player()) AddAnnounced(std::move(*record), false);
}

void OnPlayerGone(Reader payload) {
  const auto id = payload.Id();
  if (const net_player* const player = id ? net_player_by_id(*id) : nullptr) PlayerLeft(*player);
}

void OnData(int conn, Reader payload) {
  const auto from = payload.Id();
  const auto to = payload.Id();
  // The host checks that the sender owns the player it speaks for. A joiner cannot, as the host
  // passes on data from everybody's players over the one connection.
  if (!from || !to || (g_net.host && !PlayerOf(conn, from))) return;
  route(*from, *to, payload.rest(), conn);
}

void OnDestroyRequest(int conn, Reader payload) {
  if (const net_player* const player = PlayerOf(conn, payload.Id())) PlayerLeft(*player);
}

void OnPlayerSet(int conn, Reader payload) {
  std::optional<net_player> record = payload.Player();
  net_player* const player = record ? PlayerOf(conn, record->id) : nullptr;
  if (!player || DropIfGreedy(conn, *record)) return;
  // Just these three fields are taken over. Flags, context and connection belong to this machine's
  // own record and stay as they were.
  player->short_name = std::move(record->short_name);
  player->long_name = std::move(record->long_name);
  player->data = std::move(record->data);
  // Built from the stored player, as the record's fields have been moved out by now.
  if (g_net.host) SendToAll(F_PLAYER_SET, PlayerPayload(*player), conn);
  Raise(g_events.player_data, *player);
}

void OnSession(Reader payload) {
  const std::optional<SessionRecord> record = payload.Session();
  if (!record) return;
  g_net.session = record->session;
  // The handler gets the local record, which stays unchanged even if it replaces g_net.session.
  Raise(g_events.session_changed, record->session);
}

// The type is whatever byte came in, so the cases listed are what a joiner may ask for. A welcome
// or a player's end sent to the host falls through to the default and has no effect.
void HandleOnHost(int conn, FrameType type, Reader payload) {
  switch (type) {
    case F_CREATE_REQ:
      return OnCreateRequest(conn, payload);
    case F_DATA:
      return OnData(conn, payload);
    case F_DESTROY_REQ:
      return OnDestroyRequest(conn, payload);
    case F_PLAYER_SET:
      return OnPlayerSet(conn, payload);
    default:
      return;
  }
}

void HandleOnJoiner(FrameType type, Reader payload) {
  switch (type) {
    case F_WELCOME:
      return OnWelcome(payload);
    case F_PLAYER_ID:
      return OnPlayerId(payload);
    case F_PLAYER_NEW:
      return OnPlayerNew(payload);
    case F_PLAYER_GONE:
      return OnPlayerGone(payload);
    case F_DATA:
      return OnData(kHostConnection, payload);
    case F_PLAYER_SET:
      return OnPlayerSet(kHostConnection, payload);
    case F_SESSION:
      return OnSession(payload);
    default:
      return;
  }
}

}  // namespace

void HandleFrame(int conn, const Frame& frame) {
  // Handlers take the Reader by value, so each starts at the beginning of the payload.
  const Reader payload(frame.payload);
  g_net.host ? HandleOnHost(conn, frame.type, payload) : HandleOnJoiner(frame.type, payload);
}

}  // namespace recomp::lan
