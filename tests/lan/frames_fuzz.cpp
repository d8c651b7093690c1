// A stranger's stream, taken by a host and by a joiner.
#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "lan/state.h"
#include "mutate.h"

using namespace recomp::lan;

std::vector<Bytes> FuzzSeeds() {
  const Bytes record = PlayerPayload({.id = 257, .short_name = "Ann", .data = {1, 2, 3}});
  Bytes session;
  AppendSession(session, {.name = "Here", .app_data = {4, 5}}, 2302);
  const Frame frames[] = {{F_WELCOME, record},
                          {F_CREATE_REQ, record},
                          {F_PLAYER_SET, record},
                          {F_DATA, DataPayload(257, 0, record)},
                          {F_DESTROY_REQ, IdPayload(257)},
                          {F_PLAYER_GONE, IdPayload(257)},
                          {F_PLAYER_NEW, record},
                          {F_PLAYER_ID, IdPayload(258)},
                          {F_SESSION, session}};
  Bytes stream;
  for (const Frame& frame : frames) {
    // A frame is sent as its length, its type and its payload. The length counts the type byte
    // too, so an empty payload would give 1; IdPayload writes it, as an id has the same form.
    for (const Bytes& part :
         {IdPayload(1 + frame.payload.size()), Bytes{frame.type}, frame.payload}) {
      std::ranges::copy(part, std::back_inserter(stream));
    }
  }
  return {stream};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  for (const bool host : {true, false}) {
    // The state is global, so the session of the last run has to go before the next begins.
    net_close();
    g_net.open = true;
    g_net.host = host;
    g_net.conns[0].emplace(recomp::platform::Socket());
    if (host) net_create_player("Host", "", {}, 0, 0);
    FrameReader reader;
    // The pieces of 100 cut frames wherever they happen to fall: 250 bytes come as 100, 100 and
    // 50.
    for (size_t at = 0; at < size; at += 100) {
      reader.Add({data + at, std::min<size_t>(100, size - at)});
      while (const auto frame = reader.Next()) HandleFrame(0, *frame);
    }
    // Whatever it says, a stranger gets one player and leaves the host's alone.
    const net_player* const own = net_player_by_id(kFirstPlayerId);
    // Two players are the host's own and the stranger's one. A joiner has no such rule to keep and
    // only has to survive the input.
    if (host && (net_player_count() > 2 || !own || own->short_name != "Host")) std::abort();
  }
  return 0;
}
