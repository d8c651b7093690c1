// The one DirectPlay peer, below its methods: its state, the messages that tell the game what has
// happened, and the work of finding, entering and leaving sessions.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "hle/dpnet/address.h"
#include "hle/dpnet/interface.h"
#include "lan/net.h"
#include "runtime/cpu/ctx.h"

namespace recomp::hle::dpnet {

// A message that waits for the game's handler.
struct dmsg {
  MessageType type;
  uint32_t subject = 0;  // a player's id, or an operation's handle
  uint32_t context = 0;  // the operation's
  uint32_t result = 0;   // or why the player is destroyed
  Bytes data;
  lan::net_session session;                 // of a host's answer
  std::shared_ptr<lan::net_player> player;  // with what the game has attached to it
  size_t size = 0;                          // in the queue
  uint32_t number = 0;                      // in the order of posting
};

// A search for sessions. Each round reports them all again.
struct Search {
  uint32_t handle = 0;  // 0 while none runs
  uint32_t context = 0;
  lan::Guid app{};  // all zero for any
  uint32_t retry_ms = 0;
  uint64_t end = 0;  // 0 for never
  uint64_t next_round = 0;
  std::vector<lan::Guid> reported;
};

struct PeerState {
  uint32_t obj = 0;
  uint32_t refs = 0;

  uint32_t handler = 0;  // the game's function for messages
  uint32_t user = 0;     // its first argument
  std::deque<dmsg> queue;
  uint32_t n_posted = 0;
  size_t queue_bytes = 0;
  size_t queue_limit = 0;          // beyond it the transport hears nobody
  const Ctx* deliverer = nullptr;  // the thread on which the handler hears them now
  uint32_t n_heard = 0;

  // While a thread enters a session, the game hears nothing: it may have to be forgotten again.
  bool joining = false;
  // The game has been told that all players go. Nobody is heard any more.
  bool ended = false;
  const Ctx* closer = nullptr;  // the thread that calls Close

  // This machine's player.
  uint32_t local = 0;
  std::string name;
  Bytes info;

  Search search;
  uint32_t next_handle = 0;
  uint32_t n_sent = 0;
  uint32_t n_received = 0;
};

// Only for whoever has the turn.
PeerState& Peer();
// Gives the turn up for a few milliseconds.
void Rest();

// messages.cpp
void post(dmsg message);
void PostDestroyPlayer(uint32_t id, DestroyReason reason);
void PostDestroyAll(DestroyReason reason);  // once for each session
void PostSessionEnd(uint32_t result);
// Takes back what a session has had to tell after the first `n_before` messages.
void ForgetSession(uint32_t n_before);
// Until the game has heard that the player is gone.
std::shared_ptr<const lan::net_player> KnownPlayer(uint32_t id);
void ListenToTransport();
// Calls the game's handler for each message, on the calling thread. Inside that handler, and
// without one, they wait. Those that another thread is delivering have been heard afterwards, too.
void deliver(Ctx& ctx);
std::string TraceBytes(ByteView data);

// search.cpp
struct SearchTiming {
  uint32_t count, retry_ms, timeout_ms;  // 0 for the usual
};
void StartSearch(const std::string& host, const lan::Guid& app, SearchTiming timing,
                 uint32_t context);
void enum_step();
void FinishSearch();  // waits for its end
void CancelSearch();
// The instance of that application's first session at the host; all zero for none. Waits.
lan::Guid LookForSession(const std::string& host, const lan::Guid& app);

// session.cpp
uint32_t new_handle();
bool HostSession(const lan::net_session& description, uint32_t player_context);
// Gives an HRESULT.
uint32_t JoinSession(const lan::net_session& description, const Address* host,
                     ByteView connect_data, uint32_t player_context);
void LeaveSession();
void AnnounceOwnInfo();
void Send(uint32_t to, Bytes data, uint32_t flags);

}  // namespace recomp::hle::dpnet
