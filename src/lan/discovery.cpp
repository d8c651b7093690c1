// Both sides of the search for sessions, and this machine's own address.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <future>
#include <utility>

#include "lan/state.h"
#include "platform/host_thread.h"

namespace recomp::lan {
namespace {

using platform::Family;
using platform::Socket;
using platform::SocketAddress;

constexpr size_t kMaxFound = 16;
constexpr int kDatagramsPerPoll = 64;  // so that a flood does not stop the game
constexpr size_t kLargestDatagram = 4096;

using Lookup = std::shared_future<std::optional<SocketAddress>>;

}  // namespace

struct Search {
  Socket disc;
  std::string extra_host;
  Lookup lookup;  // of that name
  bool asked = true;
  std::vector<FoundSession> found;
};

namespace {

Search g_search;

// On a thread of its own: a name server that does not answer is given many seconds.
Lookup LookUp(const std::string& name) {
  constexpr size_t kStackSize = 1 << 20;
  const auto task = std::make_shared<std::packaged_task<std::optional<SocketAddress>()>>(
      [name] { return platform::ResolveIpv4(name); });
  Lookup lookup = task->get_future().share();
  const auto run = [task] { (*task)(); };
  if (!platform::StartDetachedThread(kStackSize, run)) run();
  return lookup;
}

// Hands over the datagrams that wait. Those of a wrong size are passed over, or a few of them would
// keep the others waiting for as many polls.
template <class Handle>
void ReadDatagrams(Socket& socket, size_t least_size, Handle handle) {
  std::array<uint8_t, kLargestDatagram> buffer;
  for (int i = 0; socket && i < kDatagramsPerPoll; ++i) {
    const platform::Transfer datagram = socket.Receive(buffer);
    if (!datagram.sender) return;
    if (Failed(datagram.error) || datagram.size < least_size) continue;
    handle(Reader(ByteView(buffer).first(datagram.size)), *datagram.sender);
  }
}

std::vector<SocketAddress> QueryTargets() {
  if (!g_search.extra_host.empty()) {
    const auto& host = g_search.lookup.get();
    return host ? std::vector{*host} : std::vector<SocketAddress>{};
  }
  // This machine's own game comes first, so that it is played without any network.
  std::vector<SocketAddress> targets{platform::kLoopback};
  // The general broadcast takes the default route, which a LAN of its own may not have.
  for (const platform::Network& network : platform::Networks()) {
    targets.push_back(network.broadcast);
  }
  targets.push_back(platform::kBroadcast);
  return targets;
}

// Again as soon as the host's address is known, when it is not yet.
void SendQueries() {
  g_search.asked = !net_enum_resolves();
  if (!g_search.asked) return;
  for (FoundSession& entry : g_search.found) ++entry.unanswered;
  for (SocketAddress target : QueryTargets()) {
    target.port = g_settings.discovery_port;
    g_search.disc.Send(kQueryTag, target);
  }
}

FoundSession* Cached(const Guid& instance) {
  for (FoundSession& entry : g_search.found) {
    if (entry.session.instance == instance) return &entry;
  }
  return nullptr;
}

// A host that is busy misses a query or answers late. One that has left three unanswered is gone;
// the latest does not count, as its answer may be under way.
bool Answers(const FoundSession& entry) {
  constexpr int kQueries = 3;
  constexpr uint64_t kLeastMs = 3000;  // when they follow each other closely
  return entry.unanswered <= kQueries || net_ms() - entry.answered_ms < kLeastMs;
}

void Remember(FoundSession answer) {
  std::vector<FoundSession>& found = g_search.found;
  if (FoundSession* const known = Cached(answer.session.instance)) {
    // A host on the same LAN and VPN answers each query both ways. The shorter one comes first, but
    // not always at once: on the LAN the two machines may have to find each other.
    if (known->unanswered == 0) {
      known->session = std::move(answer.session);
    } else {
      *known = std::move(answer);
    }
  } else if (found.size() < kMaxFound) {
    found.push_back(std::move(answer));
  } else if (const auto gone = std::ranges::find_if_not(found, Answers); gone != found.end()) {
    *gone = std::move(answer);
  }
}

}  // namespace

void OpenDiscoveryPort() {
  // The system hands that port out like any other, so it may be taken for a moment only.
  constexpr uint64_t kRetryMs = 1000;
  const uint64_t now = net_ms();
  if (g_net.port_tried_ms && now - *g_net.port_tried_ms < kRetryMs) return;
  const bool is_retry = std::exchange(g_net.port_tried_ms, now).has_value();
  Socket udp;
  udp.Open(Family::kIpv4, Socket::kDatagram);
  udp.AllowAddressReuse();
  udp.SetNonBlocking(true);
  if (!Failed(udp.Bind({.port = g_settings.discovery_port}))) {
    g_net.udp = std::move(udp);
  } else if (!is_retry) {
    std::fprintf(stderr, "[dplay] discovery port %d is taken: others will not find this game\n",
                 g_settings.discovery_port);
  }
}

void AnswerQueries() {
  if (!g_net.udp) OpenDiscoveryPort();
  ReadDatagrams(g_net.udp, sizeof kQueryTag, [](Reader query, const SocketAddress& sender) {
    if (!query.Tag(kQueryTag)) return;
    Bytes answer(std::begin(kAnswerTag), std::end(kAnswerTag));
    AppendOwnSession(answer);
    g_net.udp.Send(answer, sender);
  });
}

void net_enum_start(std::optional<std::string_view> extra_host, bool forget) {
  if (extra_host) {
    const std::string name = CutName(*extra_host);
    // Each search asks anew, unless the last one's question is still open.
    if (name != g_search.extra_host || !net_enum_resolves()) {
      g_search.lookup = name.empty() ? Lookup() : LookUp(name);
    }
    g_search.extra_host = name;
  }
  if (forget) g_search.found.clear();
  Socket& disc = g_search.disc;
  if (!disc) {
    if (Failed(disc.Open(Family::kIpv4, Socket::kDatagram))) return;
    disc.AllowBroadcast();
    disc.SetNonBlocking(true);
  }
  SendQueries();
}

bool net_enum_resolves() {
  const Lookup& lookup = g_search.lookup;
  return lookup.valid() && lookup.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
}

void net_enum_poll() {
  if (!g_search.asked) SendQueries();
  constexpr size_t kAnswerSize = sizeof kAnswerTag + kSessionRecordSize;
  ReadDatagrams(g_search.disc, kAnswerSize, [](Reader answer, SocketAddress host) {
    if (!answer.Tag(kAnswerTag)) return;
    SessionRecord record = answer.Session().value();
    host.port = record.port;
    Remember({std::move(record.session), host, net_ms()});
  });
}

void net_enum_stop() {
  g_search.disc = {};
}

net_enum_aside::net_enum_aside() : outer_(std::make_unique<Search>(std::exchange(g_search, {}))) {}

net_enum_aside::~net_enum_aside() {
  g_search = std::move(*outer_);
}

std::vector<net_session> net_sessions() {
  std::vector<net_session> sessions;
  for (const FoundSession& entry : g_search.found) {
    if (Answers(entry)) sessions.push_back(entry.session);
  }
  return sessions;
}

std::optional<FoundSession> FindSession(const Guid& instance) {
  const FoundSession* const entry = Cached(instance);
  return entry ? std::optional(*entry) : std::nullopt;
}

std::optional<SocketAddress> net_session_host(const Guid& instance) {
  const FoundSession* const entry = Cached(instance);
  return entry ? std::optional(entry->address) : std::nullopt;
}

SocketAddress net_local_ipv4() {
  // To connect a datagram socket sends nothing, but makes the system choose its address.
  Socket probe;
  probe.Open(Family::kIpv4, Socket::kDatagram);
  if (!Failed(probe.Connect(g_settings.route_probe, {}))) {
    const SocketAddress chosen = probe.LocalAddress().value_or(SocketAddress{});
    if (chosen.ip != SocketAddress{}.ip) return {.ip = chosen.ip};
  }
  // Without a router there is no way to that address, but others on the same network reach us.
  const std::vector<platform::Network> networks = platform::Networks();
  return networks.empty() ? platform::kLoopback : networks.front().own;
}

std::string net_local_ip() {
  return net_local_ipv4().ip_text();
}

}  // namespace recomp::lan
