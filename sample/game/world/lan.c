/*
 * Pairs two games over DirectPlay: one side hosts, the other searches, connects and waits for a
 * first report. The role decides what a message does: a searching peer connects to a host that
 * answers, a host greets a newcomer with its map and march, and an arriving peer loads that map
 * before it becomes a guest. From then on both sides send reports, which move the other party
 * here. The peer object outlives a session, while LeaveLan resets the role.
 */
#include "game/world/lan.h"

#include "crt/dplay.h"
#include "game/engine/text.h"
#include "game/screens/screens.h"
#include "game/world/land.h"
#include "game/world/party.h"

// Sent as raw bytes, so both sides need the same layout; Hear drops a message of another size.
typedef struct Report {
  char map[sizeof land.path];
  Point next, goal;
} Report;

typedef enum Role { kAlone, kHost, kSearching, kArriving, kGuest } Role;

static const GUID kApplication = {0x5A3B1E70, 0x44C2, 0x4F0D, {0x91, 0x7E, 2, 3, 5, 7, 11, 13}};

static const GUID kAnyInterface;  // a peer has only one

static IDirectPlay8Peer* peer;
static Role role;
static DWORD search;

void TellOtherPlayer(void) {
  if (role != kHost && role != kGuest) return;
  Report report = {.next = own_party.next, .goal = own_party.goal};
  Print(report.map, "%s", land.path);
  // The group includes the sender, hence NOLOOPBACK. SYNC keeps the call from returning while the
  // report on the stack is still needed.
  CALL(peer, SendTo, DPNID_ALL_PLAYERS_GROUP, &(DPN_BUFFER_DESC){sizeof report, &report}, 1, 0,
       NULL, NULL, DPNSEND_SYNC | DPNSEND_NOLOOPBACK);
}

// The other side may be anybody: it names one of our maps and places on it, or nothing happens.
static BOOL IsOurMap(const Report* report) {
  // Stopping one byte early keeps at[1] inside the array. A path with no terminator before the
  // last byte is refused.
  for (const char* at = report->map; at + 1 < report->map + sizeof report->map; ++at) {
    if (at[0] == '.' && at[1] == '.') return 0;
    if (!*at) return StartsWith(report->map, MAPS_FOLDER);
  }
  return 0;
}

static void Receive(const Report* report) {
  if (role == kArriving && IsOurMap(report) && LoadLand(report->map)) {
    // TellOtherPlayer is silent for an arriving peer, so the role changes first, and the journey
    // begins before the reply because that carries the party's place.
    role = kGuest;
    BeginJourney();
    OpenAdventure();
    TellOtherPlayer();
  }
  // An arriving peer whose map was refused stops here. The goal needs no check, as NextCell stays
  // put when it cannot be walked on.
  if ((role != kHost && role != kGuest) || !Walkable(report->next)) return;
  if (!other_party.present) {
    PutParty(&other_party, report->next);
    Log("another player has come");
  }
  WalkTo(&other_party, report->goal);
}

static void Connect(const DPNMSG_ENUM_HOSTS_RESPONSE* found) {
  DWORD operation;
  // Set first, so that further answers to the search start no second connection.
  role = kArriving;
  CALL(peer, CancelAsyncOperation, search, 0);
  CALL(peer, Connect, found->pApplicationDescription, found->pAddressSender, NULL, NULL, NULL, NULL,
       0, NULL, NULL, &operation, 0);
}

static int WINAPI Hear(void* context, DWORD type, void* message) {
  (void)context;
  const DPNMSG_RECEIVE* const received = message;
  if (type == DPN_MSGID_ENUM_HOSTS_RESPONSE && role == kSearching) Connect(message);
  if (type == DPN_MSGID_CREATE_PLAYER && role == kHost) TellOtherPlayer();
  if (type == DPN_MSGID_RECEIVE && received->dwReceiveDataSize == sizeof(Report))
    Receive(received->pReceiveData);
  if (type == DPN_MSGID_DESTROY_PLAYER && other_party.present) {
    RemoveParty(&other_party);
    Log("the other player has gone");
  }
  return 0;
}

static BOOL Begin(void) {
  LeaveLan();
  if (!peer &&
      CoCreateInstance(&CLSID_DirectPlay8Peer, NULL, 1, &kAnyInterface, (void**)&peer) != 0) {
    Log("no LAN play");
    return 0;
  }
  CALL(peer, Initialize, NULL, Hear, 0);
  return 1;
}

static DPN_APPLICATION_DESC Session(void) {
  return (DPN_APPLICATION_DESC){.dwSize = sizeof(DPN_APPLICATION_DESC),
                                .guidApplication = kApplication,
                                .dwMaxPlayers = 2,
                                .pwszSessionName = L"A sample"};
}

void HostGame(void) {
  const DPN_APPLICATION_DESC session = Session();
  if (role == kHost || !Begin() || CALL(peer, Host, &session, NULL, 0, NULL, NULL, NULL, 0) != 0)
    return;
  role = kHost;
  Log("hosting");
}

void JoinGame(void) {
  enum { kAskAgainAfter = 500 };
  const DPN_APPLICATION_DESC session = Session();
  if (!Begin()) return;
  role = kSearching;
  CALL(peer, EnumHosts, &session, NULL, NULL, NULL, 0, INFINITE, kAskAgainAfter, 0, NULL, &search,
       0);
  Log("looking for a game");
}

void LeaveLan(void) {
  if (role == kAlone) return;
  // Cleared before Close, so that a report still coming in is ignored.
  role = kAlone;
  CALL(peer, Close, 0);
  if (other_party.present) RemoveParty(&other_party);
}
