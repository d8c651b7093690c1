// LAN play on loopback. The other end is a process of its own, and both ends poll without a pause.
#include <benchmark/benchmark.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <utility>
#include <vector>

#include "base/little_endian.h"
#include "base/scope_exit.h"
#include "hle/dpnet/game.h"
#include "lan/connection.h"
#include "lan/net.h"
#include "private_lan.h"

namespace recomp::test {
namespace {

using platform::Family;
using platform::Socket;

// Times message exchange over loopback at three levels: a bare TCP connection, two complete games,
// and a host that relays between sixteen raw connections. For the first two the partner is forked
// off, so it starts with whatever the benchmark had set up by then, and it is killed at the end of
// the scope. The relay benchmark runs the host and its joiners in one thread, so it has to poll
// the host itself whenever a joiner finds nothing to read.
constexpr uint32_t kMessageSize = 32;

// Runs a body that never returns, until the end of the scope.
template <class Body>
auto InOtherProcess(Body body) {
  const pid_t pid = ::fork();
  // The death signal covers a parent that ends without running the scope exit; the child would
  // otherwise poll on for ever.
  if (pid == 0) {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    // If the body returned, the child would leave with a ScopeExit of its own that holds pid 0,
    // and kill(0, SIGKILL) strikes the whole process group.
    body();
  }
  // Waiting after the kill reaps the child, so that no zombie is left behind.
  return ScopeExit([pid] {
    ::kill(pid, SIGKILL);
    ::waitpid(pid, nullptr, 0);
  });
}

Socket ConnectTo(const platform::SocketAddress& address) {
  Socket socket;
  socket.Open(Family::kIpv4, Socket::kStream);
  socket.Connect(address, {});
  socket.SendWithoutDelay();
  socket.SetNonBlocking(true);
  return socket;
}

// Repeats the search until a session answers, without a time limit. It also calls net_poll,
// because in FullHostRelays the host that must answer lives in this same process.
lan::Guid FindSession() {
  lan::net_enum_start("127.0.0.1", true);
  while (lan::net_sessions().empty()) {
    lan::net_enum_start(std::nullopt, false);
    lan::net_poll();
    lan::net_sleep(1);
    lan::net_enum_poll();
  }
  return lan::net_sessions().front().instance;
}

void BareTcpRoundTrip(benchmark::State& state) {
  Socket listener;
  listener.Open(Family::kIpv4, Socket::kStream);
  listener.Bind(platform::kLoopback);
  listener.Listen(1);
  std::array<uint8_t, kMessageSize> message{};
  // The listener already listens when the fork happens, so the child's connection can queue there
  // until the parent accepts it.
  const auto echo = InOtherProcess([&] {
    for (Socket socket = ConnectTo(*listener.LocalAddress());;) {
      if (socket.Receive(message).size > 0) socket.Send(message);
    }
  });
  Socket socket = listener.Accept();
  socket.SendWithoutDelay();
  socket.SetNonBlocking(true);
  for (auto _ : state) {
    socket.Send(message);
    while (socket.Receive(message).size == 0) continue;
  }
}
BENCHMARK(BareTcpRoundTrip)->UseRealTime();

void GuestToGuestAndBack(benchmark::State& state) {
  const PrivateLan lan;
  Game game;
  bool received = false;
  game.Initialize([&](MessageId id, uint32_t) {
    // The flag is only ever added to here, so a later message of another kind in the same pump
    // cannot wipe out a reception. `receive` clears it.
    received |= id == kReceive;
    return 0;
  });
  const uint32_t buffer = game.Words({kMessageSize, game.Alloc(kMessageSize)});
  const auto send = [&](uint32_t to) { game.Peer(kSendTo, to, buffer, 1, 0, 0, 0, kSync); };
  const auto receive = [&] {
    while (!std::exchange(received, false)) game.Pump();
  };
  const uint32_t description = game.Description();
  // The child hosts and answers to player 257, the joiner; the parent sends to 256, the host.
  const auto echo = InOtherProcess([&] {
    for (game.Host(description);; send(257)) receive();
  });
  Wr(description + 8, FindSession());
  if (game.Connect(description, 0, 0, kSync) != 0) return state.SkipWithError("no session");
  for (auto _ : state) {
    send(256);
    receive();
  }
  game.Peer(kClose, 0);
}
BENCHMARK(GuestToGuestAndBack)->UseRealTime();

void PumpWithoutSession(benchmark::State& state) {
  Game game;
  game.Initialize([](MessageId, uint32_t) { return 0; });
  for (auto _ : state) game.Pump();
  game.Peer(kClose, 0);
}
BENCHMARK(PumpWithoutSession);

// Sixteen joiners each send a numbered message to all, and each checks the fifteen that it gets.
void FullHostRelays(benchmark::State& state) {
  constexpr uint32_t kJoiners = 16, kFirstId = 256;
  const PrivateLan lan;
  lan::g_settings.discovery_port = lan.port();
  lan::net_set_events({});
  lan::net_host({});
  const auto host = *lan::net_session_host(FindSession());
  std::vector<lan::Connection> joiners;
  joiners.reserve(kJoiners);
  // Each joiner is admitted before the next one connects. The sender number kFirstId + i below
  // relies on that order.
  while (joiners.size() < kJoiners) {
    joiners.emplace_back(ConnectTo(host)).send_frame(lan::F_CREATE_REQ, lan::PlayerPayload({}));
    while (lan::net_player_count() < joiners.size()) lan::net_poll();
  }
  uint32_t round = 0;
  for (auto _ : state) {
    const lan::Bytes number = lan::IdPayload(++round);
    for (uint32_t i = 0; i < kJoiners; ++i) {
      joiners[i].send_frame(lan::F_DATA, lan::DataPayload(kFirstId + i, lan::kAllPlayers, number));
    }
    lan::net_poll();
    for (lan::Connection& joiner : joiners) {
      for (uint32_t got = 0; got < kJoiners - 1;) {
        const auto frame = joiner.in.Next();
        // When no whole frame is buffered and the socket has nothing new either, the host gets
        // another turn to send what it still holds.
        if (!frame && !joiner.Receive()) lan::net_poll();
        // Frames of other types are passed over and do not count towards the fifteen.
        if (!frame || frame->type != lan::F_DATA) continue;
        if (le::ReadU32(&frame->payload[8]) != round) return state.SkipWithError("out of order");
        ++got;
      }
    }
  }
  // Counts deliveries, not sends: 16 x 15 = 240 for each iteration.
  state.SetItemsProcessed(state.iterations() * kJoiners * (kJoiners - 1));
  lan::net_close();
}
BENCHMARK(FullHostRelays);

}  // namespace
}  // namespace recomp::test
