// A session from its start to its end, and the polling of its connections.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <new>
#include <random>
#include <thread>
#include <utility>

#include "lan/state.h"
#include "platform/clock.h"

namespace recomp::lan {

State g_net;
net_events g_events;

namespace {

using platform::Family;
using platform::Socket;
using platform::SocketError;

// Limits the TCP connect, the wait for the host, the wait for receipts, and a newcomer's hold on
// its slot without a player.
constexpr uint32_t kPatienceMs = 3000;
constexpr uint32_t kWaitStepMs = 5;
constexpr int kBacklog = 2 * kMaxConnections;  // all may join while the host's game loads

// One poll does only so much for one peer, or a peer that never pauses would stop the game. The
// rest waits in the system's buffers for the next poll.
constexpr int kAcceptsPerPoll = kMaxConnections;
constexpr int kReceivesPerPoll = 256;
constexpr uint32_t kReceiveMsPerPoll = 10;

Guid NewInstance() {
  std::random_device random;
  Guid instance;
  for (uint8_t& byte : instance) byte = static_cast<uint8_t>(random());
  return instance;
}

// The instance comes by value because net_set_session passes the very one that the first
// assignment overwrites. Name and application data are cut to what a session record holds.
void Describe(const net_session& description, Guid instance) {
  g_net.session = description;
  g_net.session.instance = instance;
  g_net.session.name = CutName(description.name);
  if (description.app_data.size() > kMaxAppData) g_net.session.app_data.resize(kMaxAppData);
}

// Adds up the sizes first, so a list beyond kMaxPayload fails the newcomer before it is built.
void Welcome(Connection& newcomer) {
  size_t size = 0;
  for (const net_player* player : net_players()) size += RecordSize(*player);
  if (size > kMaxPayload) return newcomer.Fail();
  Bytes records;
  records.reserve(size);
  for (const net_player* player : net_players()) AppendPlayer(records, *player);
  newcomer.send_frame(F_WELCOME, records);
}

// A free slot, or else that of a connection which has had its time to ask for a player and has
// none.
std::optional<int> SlotForNewcomer() {
  for (int conn = 0; conn < kMaxConnections; ++conn) {
    if (!g_net.conns[conn]) return conn;
  }
  for (int conn = 0; conn < kMaxConnections; ++conn) {
    // Accepted at 10,000 ms, a connection without a player can be displaced from 13,000 ms on.
    if (!HasPlayer(conn) && net_ms() - g_net.accepted_ms[conn] >= kPatienceMs) return conn;
  }
  return std::nullopt;
}

void AcceptNewcomers() {
  for (int i = 0; i < kAcceptsPerPoll; ++i) {
    Socket socket = g_net.listener.Accept();
    if (!socket) return;
    if (const std::optional<int> conn = SlotForNewcomer()) {
      // The others keep their lag by source slot, so what they hold against the slot's former
      // owner must not count against the newcomer.
      for (auto& other : g_net.conns) {
        if (other) other->ForgetSource(*conn);
      }
      g_net.accepted_ms[*conn] = net_ms();
      Welcome(g_net.conns[*conn].emplace(std::move(socket)));
    }
  }
}

// Empties the slot first, so SendToAll skips it when departures are announced. A joiner has no
// other connection, so its session ends; on the host only that slot's players leave.
void drop_conn(int conn) {
  g_net.conns[conn].reset();
  if (!g_net.host) {
    g_net.open = false;
    return Raise(g_events.session_lost);
  }
  for (const auto& player : g_net.players) {
    if (player && player->conn == conn) PlayerLeft(*player);
  }
}

// Holds back the sender's next frame according to the worst lag among the other connections. A
// joiner has no others, so there the lag stays kNone.
bool WaitsForSlowReader(int conn) {
  Connection& sender = *g_net.conns[conn];
  const size_t size = sender.in.NextSize();
  if (size == 0) return false;
  auto lag = Connection::Lag::kNone;
  for (int other = 0; other < kMaxConnections; ++other) {
    auto& reader = g_net.conns[other];
    if (other != conn && reader) lag = std::max(lag, reader->LagBehind(conn, size));
  }
  return sender.WaitsFor(lag);
}

// False when nothing more is to be read from the connection now.
bool take_frames(int conn) {
  auto& slot = g_net.conns[conn];
  // Each round tests everything again: the frame just handled may have led to a closed session and
  // an empty slot, or to an id whose player is not stored yet.
  while (slot && !slot->failed() && !g_net.held() && !WaitsForSlowReader(conn)) {
    const std::optional<Frame> frame = slot->in.Next();
    if (!frame) return !slot->in.broken();
    HandleFrame(conn, *frame);
  }
  return false;
}

// Takes frames before it receives, as an earlier poll may have left some in the buffer. What the
// 256th receive brought is still handled before the limit ends the loop, and slow handling of old
// frames cannot cost a connection its first receive.
void ReadFrames(int conn) {
  const uint64_t deadline = net_ms() + kReceiveMsPerPoll;
  for (int receives = 0; take_frames(conn); ++receives) {
    if (receives == kReceivesPerPoll || (receives > 0 && net_ms() >= deadline)) return;
    if (!g_net.conns[conn]->Receive()) return;
  }
}

// Expects a filled slot. Output is flushed even when the game has no room for input. After
// reading, the slot is tested again, since an event may have emptied it.
void Service(int conn, bool reads) {
  auto& slot = g_net.conns[conn];
  slot->flush_output();
  try {
    if (reads && !slot->failed()) ReadFrames(conn);
  } catch (const std::bad_alloc&) {
    if (slot) slot->Fail();  // its frames ask for more memory than there is
  }
  if (slot && slot->failed()) drop_conn(conn);
}

// connect_to_host reads its result right afterwards from a local that the callable refers to, so
// the game's hook must have run it before returning.
void Wait(const std::function<void()>& wait) {
  g_events.wait ? g_events.wait(wait) : wait();
}

SocketError connect_to_host(Socket& socket, const platform::SocketAddress& address) {
  if (const SocketError error = socket.Open(Family::kIpv4, Socket::kStream); Failed(error)) {
    return error;
  }
  socket.SetNonBlocking(true);
  SocketError error{};
  Wait([&] { error = socket.Connect(address, std::chrono::milliseconds(kPatienceMs)); });
  return error;
}

// What is not confirmed when a connection ends is lost as soon as the other side speaks.
void AwaitReceipts(Connections& conns) {
  constexpr uint32_t kStandstillMs = 500;
  const uint64_t start = net_ms();
  uint64_t last_progress = start;
  // SIZE_MAX makes the first round count as progress. If the remainder last shrinks at 200 ms, the
  // wait ends at about 700 ms; steady progress is cut off at 3,000 ms.
  for (size_t before = SIZE_MAX;;) {
    size_t left = 0;
    for (auto& conn : conns) left += conn ? conn->Finish() : 0;
    const uint64_t now = net_ms();
    if (left < before) last_progress = now;
    before = left;
    if (left == 0 || now - start >= kPatienceMs || now - last_progress >= kStandstillMs) return;
    Wait([] { net_sleep(kWaitStepMs); });
  }
}

}  // namespace

void net_set_events(const net_events& events) {
  g_events = events;
}

bool net_host(const net_session& description) {
  const net_session wanted = description;  // it may be the one that ends here
  net_enum_stop();
  net_close();
  // Has to follow net_close, which resets the whole of g_net, the description and the discovery
  // socket included.
  Describe(wanted, NewInstance());
  OpenDiscoveryPort();
  Socket& listener = g_net.listener;
  if (Failed(listener.Open(Family::kIpv4, Socket::kStream)) || Failed(listener.Bind({})) ||
      Failed(listener.Listen(kBacklog))) {
    std::fputs("[dplay] cannot listen for players\n", stderr);
    net_close();
    return false;
  }
  listener.SetNonBlocking(true);
  // Set last, so net_poll neither answers queries nor accepts anyone before the listener is ready.
  g_net.open = g_net.host = true;
  return true;
}

bool net_join(const Guid& instance) {
  net_enum_poll();
  const std::optional<FoundSession> found = FindSession(instance);
  if (!found) {
    std::fprintf(stderr, "[dplay] the selected session address was not found (%zu cached)\n",
                 net_sessions().size());
    return false;
  }
  // The found session is a copy and outlives the search. From here on the old session is gone,
  // even if the connect fails.
  net_enum_stop();
  net_close();
  Socket socket;
  if (const SocketError error = connect_to_host(socket, found->address); Failed(error)) {
    std::fprintf(stderr, "[dplay] TCP connect failed (socket error %d)\n", static_cast<int>(error));
    return false;
  }
  g_net.conns[kHostConnection].emplace(std::move(socket));
  g_net.session = found->session;
  // AwaitHost gives up as soon as this is false, so it is set before the welcome arrives.
  g_net.open = true;
  AwaitHost([] { return g_net.welcomed; });
  if (g_net.welcomed && g_net.open) return true;
  std::fputs("[dplay] the host did not complete the TCP handshake\n", stderr);
  net_close();
  return false;
}

// Polls after each sleep before looking at the time, so an answer that came during the last sleep
// still counts. Events can be raised in here.
void AwaitHost(bool (*answered)()) {
  const uint64_t deadline = net_ms() + kPatienceMs;
  for (net_poll(); !answered() && g_net.open && net_ms() < deadline; net_poll()) {
    Wait([] { net_sleep(kWaitStepMs); });
  }
}

void net_poll() {
  if (g_net.host) {
    AnswerQueries();
    AcceptNewcomers();
  }
  // Asked once, or the first connection could take all the room from the others.
  const bool reads = !g_events.has_room || g_events.has_room();
  for (int conn = 0; conn < kMaxConnections; ++conn) {
    if (g_net.conns[conn]) Service(conn, reads);
  }
}

// The old discovery and listening sockets go before the wait, the connections after it. Without
// connections the wait ends in its first round.
void net_close() {
  // By now there is no session, whatever other threads do meanwhile.
  Connections conns = std::exchange(g_net, {}).conns;
  AwaitReceipts(conns);
}

bool net_is_open() {
  return g_net.open;
}

bool net_is_host() {
  return g_net.host;
}

// Counts the players at each call, so a session record carries the present number.
const net_session& net_current() {
  g_net.session.cur_players = net_player_count();
  return g_net.session;
}

void net_set_session(const net_session& description) {
  Describe(description, g_net.session.instance);
  if (!g_net.host) return;
  Bytes record;
  AppendOwnSession(record);
  SendToAll(F_SESSION, record);
}

void AppendOwnSession(Bytes& bytes) {
  const auto listening = g_net.listener.LocalAddress();
  AppendSession(bytes, net_current(), listening ? listening->port : 0);
}

void SendToAll(FrameType type, ByteView payload, int source) {
  for (int conn = 0; conn < kMaxConnections; ++conn) {
    if (conn != source && g_net.conns[conn]) g_net.conns[conn]->send_frame(type, payload, source);
  }
}

// Rounds down: 1,999,999 ns give 1 ms.
uint64_t net_ms() {
  constexpr uint64_t kNsPerMs = 1'000'000;
  return platform::MonotonicNs() / kNsPerMs;
}

void net_sleep(uint32_t milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace recomp::lan
