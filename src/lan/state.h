// What the transport's files share. An event may close the session or start another, so nothing in
// here is held across one: connections are named by slot, players by id.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "lan/connection.h"
#include "lan/net.h"
#include "platform/sockets.h"

namespace recomp::lan {

inline constexpr int kHostConnection = 0;  // a joiner's only one
inline constexpr uint32_t kFirstPlayerId = 256;

using Connections = std::array<std::optional<Connection>, kMaxConnections>;

struct State {
  bool open = false;
  bool host = false;
  net_session session;
  std::array<std::shared_ptr<net_player>, kMaxPlayers> players;
  Connections conns;

  // The host's.
  uint32_t next_id = kFirstPlayerId;
  platform::Socket udp;  // on the discovery port, once that is free
  std::optional<uint64_t> port_tried_ms;
  platform::Socket listener;
  std::array<uint64_t, kMaxConnections> accepted_ms{};

  // A joiner's.
  bool welcomed = false;
  bool awaiting_id = false;
  uint32_t pending_id = 0;

  // What follows a new player's id may be for that player, so it waits until the player is stored.
  bool held() const { return awaiting_id && pending_id != 0; }
};
extern State g_net;
extern net_events g_events;

template <class Event, class... Args>
void Raise(Event event, const Args&... args) {
  if (event) event(args...);
}

// session.cpp
void SendToAll(FrameType type, ByteView payload, int source = kNoConnection);  // but that one
void AppendOwnSession(Bytes& bytes);
// Polls until the answer is there, the session ends or the host has had its time.
void AwaitHost(bool (*answered)());

// discovery.cpp
struct FoundSession {
  net_session session;
  platform::SocketAddress address;  // where its host listens
  uint64_t answered_ms = 0;
  int unanswered = 0;  // queries since then
};
std::optional<FoundSession> FindSession(const Guid& instance);
void OpenDiscoveryPort();  // tries it once a second at most
void AnswerQueries();

// players.cpp
net_player* AddPlayer(net_player player);  // null when the table is full
void RemovePlayer(uint32_t id);
bool HasPlayer(int conn);
// Another machine's doing: the host tells the other joiners, and the event is raised.
void PlayerLeft(const net_player& player);
void route(uint32_t from, uint32_t to, ByteView data, int source);

// frames.cpp
void HandleFrame(int conn, const Frame& frame);

}  // namespace recomp::lan
