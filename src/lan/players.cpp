// The table of players, what this machine does with it, and the way of data between players.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "base/scope_exit.h"
#include "lan/state.h"

namespace recomp::lan {
namespace {

uint32_t CreateOnHost(net_player wanted) {
  // The same counter serves OnCreateRequest, so host and joiners never get the same id. If the
  // table is full, the number is skipped, which leaves a gap but no duplicate.
  wanted.id = g_net.next_id++;
  const net_player* const player = AddPlayer(std::move(wanted));
  if (!player) return 0;
  SendToAll(F_PLAYER_NEW, PlayerPayload(*player));
  return player->id;
}

uint32_t CreateOnJoiner(net_player wanted) {
  SendToAll(F_CREATE_REQ, PlayerPayload(wanted));
  // An id left from an earlier request would otherwise end the wait at once.
  g_net.pending_id = 0;
  g_net.awaiting_id = true;
  // Also after a failure: an id that comes too late must not hold up the frames behind it.
  const ScopeExit stop_waiting([] { g_net.awaiting_id = false; });
  AwaitHost([] { return g_net.pending_id != 0; });
  if (g_net.pending_id == 0) {
    std::fputs("[dplay] the host did not assign a player ID\n", stderr);
    return 0;
  }
  wanted.id = g_net.pending_id;
  wanted.conn = kHostConnection;
  const net_player* const player = AddPlayer(std::move(wanted));
  return player ? player->id : 0;
}

// One yes is enough, however many local players there are. A broadcast from player 1 counts if
// player 2 is local as well, but not if 1 is the only local one. Data addressed to a single player
// counts even when it comes from that player itself.
bool IsForThisMachine(uint32_t from, uint32_t to) {
  return std::ranges::any_of(g_net.players, [&](const auto& player) {
    return player && player->local && (to == kAllPlayers ? player->id != from : player->id == to);
  });
}

// Null on a joiner, for a local player, and when the connection's slot is empty. Otherwise
// player.conn must be a valid index; OnCreateRequest sets it for the players of joiners.
Connection* OwnerOf(const net_player& player) {
  if (!g_net.host || player.local) return nullptr;
  auto& slot = g_net.conns[player.conn];
  return slot ? &*slot : nullptr;
}

}  // namespace

// Takes the first free slot and returns null when there is none. The pointer holds as long as the
// player stays in the table.
net_player* AddPlayer(net_player player) {
  for (auto& slot : g_net.players) {
    if (slot) continue;
    slot = std::make_shared<net_player>(std::move(player));
    return slot.get();
  }
  return nullptr;
}

void RemovePlayer(uint32_t id) {
  for (auto& slot : g_net.players) {
    if (slot && slot->id == id) return slot.reset();
  }
}

bool HasPlayer(int conn) {
  return std::ranges::any_of(g_net.players,
                             [conn](const auto& player) { return player && player->conn == conn; });
}

void PlayerLeft(const net_player& player) {
  // Copied because the handler may remove the player itself, and the reference would then dangle.
  // RemovePlayer does nothing for an id that is gone. The player leaves the table after the event,
  // so the handler can still look it up.
  const uint32_t id = player.id;
  if (g_net.host) SendToAll(F_PLAYER_GONE, IdPayload(id), player.conn);
  Raise(g_events.player_gone, player);
  RemovePlayer(id);
}

uint32_t net_create_player(std::string_view short_name, std::string_view long_name, ByteView data,
                           uint32_t flags, uint32_t context) {
  if (!g_net.open) return 0;
  net_player player{.flags = flags,
                    .short_name = CutName(short_name),
                    .long_name = CutName(long_name),
                    .data = {data.begin(), data.end()},
                    .local = true,
                    .context = context};
  return g_net.host ? CreateOnHost(std::move(player)) : CreateOnJoiner(std::move(player));
}

bool net_destroy_player(uint32_t id) {
  if (!net_player_by_id(id)) return false;
  RemovePlayer(id);
  // A joiner asks the host, whose PlayerLeft then tells the others.
  SendToAll(g_net.host ? F_PLAYER_GONE : F_DESTROY_REQ, IdPayload(id));
  return true;
}

bool net_set_player(uint32_t id, std::optional<std::string_view> short_name,
                    std::optional<std::string_view> long_name, std::optional<ByteView> data,
                    bool local_only) {
  net_player* const player = net_player_by_id(id);
  if (!player) return false;
  if (short_name) player->short_name = CutName(*short_name);
  if (long_name) player->long_name = CutName(*long_name);
  if (data) player->data = Bytes(data->begin(), data->end());
  if (!local_only) SendToAll(F_PLAYER_SET, PlayerPayload(*player));
  return true;
}

// Delivers here first, then, on the host, to the connections of the players addressed. Suppose
// player 1 is the host's own, 3 is on connection 0 and 4 on connection 1: a broadcast from 3
// raises one event here and sends one frame, to connection 1. The source is handed on to
// send_frame, which counts the bytes against its share of the reader's queue.
void route(uint32_t from, uint32_t to, ByteView data, int source) {
  if (IsForThisMachine(from, to)) Raise(g_events.receive, from, to, data);
  if (!g_net.host) return;
  // By player and not by connection: who has none, or was thrown out, does not listen in.
  Bytes payload;
  for (const auto& player : g_net.players) {
    if (!player || (to != kAllPlayers && to != player->id)) continue;
    Connection* const owner = OwnerOf(*player);
    if (!owner || player->conn == source) continue;
    // Built once, and not at all when no other machine is addressed.
    if (payload.empty()) payload = DataPayload(from, to, data);
    owner->send_frame(F_DATA, payload, source);
  }
}

void net_send(uint32_t from, uint32_t to, ByteView data) {
  if (!g_net.host) {
    const net_player* const target = net_player_by_id(to);
    // Data for a local player need not travel. An id that is not in the table, as with a
    // broadcast, goes to the host, which will not send it back here; route below serves the local
    // players.
    if (!target || !target->local) SendToAll(F_DATA, DataPayload(from, to, data));
  }
  route(from, to, data, kNoConnection);
}

net_player* net_player_by_id(uint32_t id) {
  // The table's own reference keeps the player alive after the temporary one is gone, so the
  // pointer must not be used once the player is removed.
  return net_player_record(id).get();
}

std::shared_ptr<net_player> net_player_record(uint32_t id) {
  for (const auto& slot : g_net.players) {
    if (slot && slot->id == id) return slot;
  }
  return nullptr;
}

net_player* net_player_at(size_t slot) {
  return slot < kMaxPlayers ? g_net.players[slot].get() : nullptr;
}

std::vector<net_player*> net_players() {
  std::vector<net_player*> players;
  for (size_t slot = 0; slot < kMaxPlayers; ++slot) {
    if (net_player* const player = net_player_at(slot)) players.push_back(player);
  }
  return players;
}

uint32_t net_player_count() {
  return static_cast<uint32_t>(net_players().size());
}

std::string net_player_ip(uint32_t id) {
  const net_player* const player = net_player_by_id(id);
  // A joiner knows no owners, so it gets the loopback address for every player.
  const Connection* const owner = player ? OwnerOf(*player) : nullptr;
  const auto address = owner ? owner->socket().PeerAddress() : std::nullopt;
  return address.value_or(platform::kLoopback).ip_text();
}

}  // namespace recomp::lan
