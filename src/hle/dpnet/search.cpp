// Finding sessions: the game's search in rounds, and the short look that Connect takes by itself.
#include <algorithm>

#include "hle/dpnet/peer.h"

namespace recomp::hle::dpnet {
namespace {

// LookForSession waits this long, counted anew for as long as net_enum_resolves() holds.
constexpr uint32_t kLookMs = 1500;

// The message is posted before the handle is cleared, since it carries that handle.
void EndSearch(uint32_t result) {
  Search& search = Peer().search;
  post({MessageType::kAsyncComplete, search.handle, search.context, result});
  search.handle = 0;
  lan::net_enum_stop();
}

void ReportNewSessions(Search& search) {
  for (const lan::net_session& session : lan::net_sessions()) {
    if (std::ranges::count(search.reported, session.instance) != 0) continue;
    // An all-zero wish for the application lets sessions of every application through.
    if (search.app != lan::Guid{} && search.app != session.app) continue;
    search.reported.push_back(session.instance);
    post({.type = MessageType::kHostAnswer, .context = search.context, .session = session});
  }
}

}  // namespace

void StartSearch(const std::string& host, const lan::Guid& app, SearchTiming timing,
                 uint32_t context) {
  constexpr ProviderCaps kUsual;
  const uint64_t count = timing.count ? timing.count : kUsual.enum_count;
  const uint32_t retry = timing.retry_ms ? timing.retry_ms : kUsual.enum_retry_ms;
  const uint32_t timeout = timing.timeout_ms ? timing.timeout_ms : kUsual.enum_timeout_ms;
  // Ends a running search while its own handle and context are still there to be told.
  CancelSearch();
  const uint64_t now = lan::net_ms();
  // The end lies one timeout after the last retry: 3 rounds of 1000 ms with a timeout of 500 give
  // now + 3500. An end of 0 means that only cancelling stops it.
  Peer().search = {.handle = new_handle(),
                   .context = context,
                   .app = app,
                   .retry_ms = retry,
                   .end = count == kEnumForever ? 0 : now + retry * count + timeout,
                   .next_round = now + retry};
  lan::net_enum_start(host, true);
}

void enum_step() {
  Search& search = Peer().search;
  // A join looks for sessions through the same transport calls, so the game's search stands still
  // meanwhile.
  if (search.handle == 0 || Peer().joining) return;
  lan::net_enum_poll();
  ReportNewSessions(search);
  const uint64_t now = lan::net_ms();
  if (search.end != 0 && now >= search.end) {
    EndSearch(kS_OK);
  } else if (now >= search.next_round) {
    // Each round reports the sessions afresh, so one that still answers is told to the game again.
    search.reported.clear();
    lan::net_enum_start(std::nullopt, false);
    search.next_round = now + search.retry_ms;
  }
}

void FinishSearch() {
  // Rest gives up the turn, so another thread may cancel or replace the search. Comparing handles
  // ends the wait in both cases.
  for (const uint32_t handle = Peer().search.handle; Peer().search.handle == handle;) {
    Rest();
    enum_step();
  }
}

void CancelSearch() {
  if (Peer().search.handle != 0) EndSearch(kCancelled);
}

lan::Guid LookForSession(const std::string& host, const lan::Guid& app) {
  lan::net_enum_start(host, true);
  for (uint64_t end = lan::net_ms() + kLookMs; lan::net_ms() < end;) {
    Rest();
    if (lan::net_enum_resolves()) end = lan::net_ms() + kLookMs;
    lan::net_enum_poll();
  }
  lan::net_enum_stop();
  for (const lan::net_session& session : lan::net_sessions()) {
    // Here the application must match exactly; all zero is no wildcard as it is in
    // ReportNewSessions.
    if (session.app == app) return session.instance;
  }
  return {};
}

}  // namespace recomp::hle::dpnet
