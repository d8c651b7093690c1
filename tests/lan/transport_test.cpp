// The transport against a second implementation, in both roles and on real sockets.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/format.h"
#include "base/scoped_value.h"
#include "lan/net.h"
#include "lan/other_side.h"
#include "private_lan.h"

// The linker sends this program's calls of getaddrinfo and getifaddrs here.
extern "C" decltype(getaddrinfo) __real_getaddrinfo;
// One name takes a second and a half to resolve, which lets a test see whether a search is held up
// by it.
extern "C" int __wrap_getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                                  addrinfo** list) {
  const bool slow = std::string_view(name) == "slow.test";
  if (slow) recomp::lan::net_sleep(1500);
  return __real_getaddrinfo(slow ? "127.0.0.1" : name, service, hints, list);
}

// The address of the one network that this machine then seems to be on.
static std::optional<in_addr> g_own_address;
extern "C" decltype(getifaddrs) __real_getifaddrs;
// Only while g_own_address is set, the loopback interface passes for a running network with
// broadcast, the others lose their flags and seem to be down, and the IPv4 addresses all become
// that one.
extern "C" int __wrap_getifaddrs(ifaddrs** list) {
  const int result = __real_getifaddrs(list);
  for (ifaddrs* entry = *list; g_own_address && entry; entry = entry->ifa_next) {
    const bool stands_in = entry->ifa_flags & IFF_LOOPBACK;
    entry->ifa_flags = stands_in ? IFF_UP | IFF_RUNNING | IFF_BROADCAST : 0;
    if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET) {
      reinterpret_cast<sockaddr_in*>(entry->ifa_addr)->sin_addr = *g_own_address;
    }
  }
  return result;
}

namespace recomp::lan {
namespace {

using test::OtherSide;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

std::vector<std::string> g_heard;

Bytes Data(std::string_view text) {
  return {text.begin(), text.end()};
}

// Six letters of the name are kept, so a longer one shows up as AAAAAA or Partin in the expected
// lists.
void Hear(const char* event, const net_player& p) {
  g_heard.push_back(FormatText("%s %u %.6s", event, p.id, p.short_name.c_str()));
}

const net_events kListener{
    .player_new = [](const net_player& p, bool existing) { Hear(existing ? "there" : "new", p); },
    .player_gone = [](const net_player& p) { Hear("gone", p); },
    .player_data = [](const net_player& p) { Hear("set", p); },
    .receive =
        [](uint32_t from, uint32_t to, ByteView data) {
          g_heard.push_back(FormatText("%u>%u ", from, to) + std::string(data.begin(), data.end()));
        },
    .session_lost = [] { g_heard.push_back("lost"); },
    .session_changed = [](const net_session&) { g_heard.push_back("session"); },
};

class Transport : public testing::Test {
 protected:
  // The settings are replaced as a whole, so what one test has changed, such as silence_s, does
  // not reach the next.
  Transport() {
    g_settings = {.discovery_port = lan_.port()};
    g_heard.clear();
    net_set_events(kListener);
  }
  ~Transport() override {
    net_close();
    net_enum_stop();
  }

  // The host's own player gets 256, a number that the tests then write out. A failed assertion in
  // here ends this function only, not the test that called it.
  static void Host(uint32_t max_players = 0) {
    net_session session{.max_players = max_players, .flags = 0x41, .name = "Here"};
    session.app.fill(7);
    session.app_data = Data("rules");
    ASSERT_TRUE(net_host(session));
    ASSERT_EQ(net_create_player("Host", "The Host", Data("hi"), 4, 0), 256u);
  }

  // The question is repeated with each try, since datagrams may be lost. If no session turns up in
  // time, at(0) throws and the test fails.
  static Guid Find(const char* host = "") {
    net_enum_start(host, true);
    test::WaitUntil([] {
      net_enum_start(std::nullopt, false);
      net_enum_poll();
      return !net_sessions().empty();
    });
    return net_sessions().at(0).instance;
  }

  // An event heard before the call counts as well, so whoever waits for the same text a second
  // time has to clear g_heard first.
  static bool PollUntil(const std::string& event) {
    return test::WaitUntil([&] { return net_poll(), std::ranges::count(g_heard, event) > 0; });
  }

  // The wait event fails the test as soon as net_close() wants to wait. The usual listener is out
  // meanwhile, so g_heard gets nothing from this close.
  static void CloseWithoutAWait() {
    net_set_events({.wait = [](const std::function<void()>&) { FAIL() << "a wait for nothing"; }});
    net_close();
    net_set_events(kListener);
  }

  test::PrivateLan lan_;
};

TEST_F(Transport, HostKeepsItsJoinersInStep) {
  Host(3);
  OtherSide others("two_joiners");
  ASSERT_TRUE(PollUntil("258>256 your turn"));
  EXPECT_EQ(net_player_by_id(258)->data, Data("new"));
  net_send(256, 257, Data("to Ann"));
  net_send(256, kAllPlayers, {});
  net_set_session({.name = "Changed"});
  net_set_player(256, "Secret", std::nullopt, std::nullopt, true);
  net_set_player(256, "Boss", std::nullopt, std::nullopt);
  EXPECT_TRUE(others.Succeeds(net_poll));
  // What the host does with its own player raises no event on its side: 256 appears only as a
  // receiver.
  EXPECT_THAT(g_heard, ElementsAre("new 257 AAAAAA", "new 258 Bob", "257>0 to all", "set 258 Rob",
                                   "258>256 your turn", "gone 258 Rob", "gone 257 AAAAAA"));
}

TEST_F(Transport, HostBelievesAPeerOnlyAboutItsOwnPlayer) {
  Host();
  EXPECT_TRUE(OtherSide("liar").Succeeds(net_poll));
  ASSERT_TRUE(PollUntil("gone 257 Victim"));
  EXPECT_THAT(g_heard, ElementsAre("new 257 Victim", "new 258 Liar", "258>0 true", "gone 258 Liar",
                                   "gone 257 Victim"));
}

TEST_F(Transport, FullHostRelaysEverythingInOrderAndTurnsNewcomersAway) {
  Host();
  EXPECT_TRUE(OtherSide("full_house").Succeeds(net_poll));
}

TEST_F(Transport, HostRelaysTheLongestFrame) {
  Host();
  EXPECT_TRUE(OtherSide("longest_frame").Succeeds(net_poll));
}

TEST_F(Transport, PeerThatNeverReadsLosesItsConnectionWhenItsQueueIsFull) {
  Host();
  OtherSide others("one_never_reads");
  ASSERT_TRUE(PollUntil("new 258 Reader"));
  const Bytes megabyte(1 << 20);
  int sent = 0;
  // Each round waits for the reader's word, so one peer that takes nothing must not keep the other
  // from its megabyte. Clearing g_heard keeps the word of the last round from counting, and the
  // limit of 100 ends the loop if 257 is never dropped.
  for (; net_player_by_id(257) && sent < 100; ++sent) {
    g_heard.clear();
    net_send(256, kAllPlayers, megabyte);
    ASSERT_TRUE(PollUntil("258>256 more"));
  }
  EXPECT_GT(sent, 32);
  EXPECT_LT(sent, 64);  // the system's buffers take some too
  EXPECT_TRUE(others.Succeeds(net_poll));
}

TEST_F(Transport, PeerThatReadsNothingStaysWhileItsMachineAnswers) {
  // The reader may stand still for longer than this, because its system goes on answering for it,
  // and that has to count as a sign of life.
  g_settings.silence_s = 1;
  Host();
  OtherSide others("pausing_reader");
  ASSERT_TRUE(PollUntil("257>256 pausing"));
  net_send(256, 257, Bytes(10 << 20));
  EXPECT_TRUE(others.Succeeds(net_poll));
}

TEST_F(Transport, PeerWithRoomAgainIsSentMoreAlsoWhenItsWordOfThatIsLost) {
  Host();
  OtherSide others("reader_whose_room_goes_unannounced");
  ASSERT_TRUE(PollUntil("257>256 pausing"));
  net_send(256, 257, Bytes(10 << 20));
  EXPECT_TRUE(others.Succeeds(net_poll));
}

TEST_F(Transport, MachineThatVanishesIsNoticedWhateverWaitsForIt) {
  g_settings.silence_s = 1;
  Host();
  OtherSide others("vanishing_machines");
  // 257 has ten megabytes waiting for it when it vanishes, while 258 is spoken to only after it
  // has gone, so both a full and an empty queue are tried.
  ASSERT_TRUE(PollUntil("260>256 fill the first"));
  net_send(256, 257, Bytes(10 << 20));
  net_send(256, 260, Data("filled"));
  ASSERT_TRUE(PollUntil("260>256 all are gone"));
  net_send(256, 258, Data("anybody?"));
  EXPECT_TRUE(others.Succeeds(net_poll));
}

TEST_F(Transport, LinkThatIsBackAfterAMinuteIsTriedAgainInTime) {
  constexpr uint32_t kSystemsLongestPause = 120;
  for (const uint32_t longest : {g_settings.longest_pause_s, kSystemsLongestPause}) {
    double seconds = 0;
    int attempts = 0;
    // The pauses double from 0.2 s until their sum has passed the minute. With 120 as the longest,
    // nine of them make 0.2 + 0.4 + ... + 51.2 = 102.2 s. If silence_s were shorter than that, the
    // connection would be given up before the link is tried again.
    for (double pause = 0.2; seconds <= 60; pause *= 2, ++attempts) {
      seconds += std::min<double>(pause, longest);
    }
    EXPECT_LT(seconds, g_settings.silence_s);
    EXPECT_LE(attempts, 15) << "of a machine whose own link is down";
  }
  EXPECT_LE(g_settings.silence_s, 130u) << "a dead machine is noticed within about two minutes";
}

TEST_F(Transport, WhatWasSaidDuringACutArrivesSoonAfterIt) {
  g_settings.longest_pause_s = 1;
  Host();
  OtherSide others("cut_off_player");
  ASSERT_TRUE(PollUntil("258>256 cut off"));
  net_send(256, 257, Data("meanwhile"));
  EXPECT_TRUE(others.Succeeds(net_poll));
}

TEST_F(Transport, LastWordsAreHeardAlsoWhenOthersTalk) {
  Host();
  OtherSide others("player_with_last_words");
  ASSERT_TRUE(PollUntil("257>256 listening"));
  net_send(256, 257, Data("chat"));
  ASSERT_EQ(others.Wait(), 0);
  // The peer has exited by now, so these go to a closed socket and may bring a reset. What it said
  // before must be read all the same.
  for (int i = 0; i < 3; ++i) net_send(256, 257, Data("more chat"));
  ASSERT_TRUE(PollUntil("gone 257 Partin"));
  EXPECT_THAT(g_heard, Contains("257>256 last words"));
}

TEST_F(Transport, WhatWasSentBeforeTheEndArrivesWhileOthersTalk) {
  const Bytes saved_game(1 << 20);
  Host();
  OtherSide guests("two_talkative_listeners");
  ASSERT_TRUE(PollUntil("258>256 end it"));
  net_send(256, kAllPlayers, saved_game);
  // Nothing polls after this, so whatever is still queued has to go out within net_close() itself.
  net_close();
  EXPECT_EQ(guests.Wait(), 0);

  OtherSide host("host_that_is_talkative");
  ASSERT_TRUE(net_join(Find()));
  net_send(300, kAllPlayers, saved_game);
  net_close();
  EXPECT_EQ(host.Wait(), 0);
}

TEST_F(Transport, LastWordsAreRepeatedUntilTheyAreHeard) {
  Host();
  OtherSide others("listener_with_a_bad_link");
  ASSERT_TRUE(PollUntil("257>256 end it"));
  net_send(256, 257, Data("last words"));
  net_close();
  EXPECT_EQ(others.Wait(), 0);
}

TEST_F(Transport, CloseWaitsForNobodyWhoReadsNothingOrHasHeardAll) {
  Host();
  OtherSide others("late_listener");
  ASSERT_TRUE(PollUntil("257>256 end it"));
  net_sleep(200);  // while it goes on talking
  net_send(256, 257, Bytes(500'000));
  const uint64_t start = net_ms();
  net_close();
  EXPECT_LT(net_ms() - start, 1500u) << "and it begins to listen only later";
  EXPECT_EQ(others.Wait(), 0);

  Host();
  const OtherSide idle("player_with_nothing_to_say");
  ASSERT_TRUE(PollUntil("new 257 Idle"));
  net_sleep(200);
  CloseWithoutAWait();

  Host();
  const OtherSide leaver("player_who_leaves_first");
  ASSERT_TRUE(PollUntil("new 257 Hasty"));
  net_sleep(200);
  net_send(256, 257, Data("are you there?"));
  // Time for the peer's system to answer, after which the close has nothing left to wait for.
  net_sleep(200);
  CloseWithoutAWait();
}

TEST_F(Transport, ConnectionWithoutAPlayerMakesRoomForANewcomer) {
  Host();
  EXPECT_TRUE(OtherSide("silent_crowd").Succeeds(net_poll));
}

TEST_F(Transport, ConnectionWithoutAPlayerHearsNoData) {
  Host();
  EXPECT_TRUE(OtherSide("eavesdroppers").Succeeds(net_poll));
}

TEST_F(Transport, PlayerThatWouldFillTheWelcomeLosesItsConnection) {
  Host();
  EXPECT_TRUE(OtherSide("greedy_players").Succeeds(net_poll));
}

TEST_F(Transport, FlooderWaitsForASlowReaderAndNobodyElseDoes) {
  // That is about 49 days, so no time limit can end the flooder's wait, only the reader itself.
  g_settings.slow_reader_ms = UINT32_MAX;
  Host();
  EXPECT_TRUE(OtherSide("flooded_reader").Succeeds(net_poll));
}

TEST_F(Transport, SenderDoesNotWaitForEverForAPeerThatNeverReads) {
  g_settings.slow_reader_ms = 50;
  Host();
  EXPECT_TRUE(OtherSide("flooded_deaf").Succeeds(net_poll));
}

TEST_F(Transport, SenderWaitsOnceForAllThatStall) {
  g_settings.slow_reader_ms = 2000;
  for (const char* role :
       {"crowd_that_stalls_together", "crowd_that_stalls_one_by_one", "crowd_that_trickles"}) {
    Host();
    EXPECT_TRUE(OtherSide(role).Succeeds(net_poll)) << role;
  }
}

TEST_F(Transport, NewcomerTakesOverNoDebt) {
  // With so long a limit, a debt passed on to the newcomer would hold it up for the rest of the
  // test instead of lapsing unnoticed.
  g_settings.slow_reader_ms = UINT32_MAX;
  Host();
  EXPECT_TRUE(OtherSide("debtor_and_successor").Succeeds(net_poll));
}

TEST_F(Transport, FullHouseJoinsAtOnceWhileTheHostIsBusy) {
  Host();
  OtherSide others("sixteen_at_once");
  ASSERT_TRUE(PollUntil("257>256 now"));
  // The host does not poll any more, so the system alone has to complete the connections, and its
  // listen queue must have room for them.
  EXPECT_EQ(others.Wait(), 0);
}

TEST_F(Transport, QueryIsAnsweredInThePollThatFindsItBehindRubbish) {
  Host();
  platform::Socket asker;
  asker.Open(platform::Family::kIpv4, platform::Socket::kDatagram);
  asker.SetNonBlocking(true);
  const platform::SocketAddress host{.ip = platform::kLoopback.ip, .port = lan_.port()};
  constexpr int kRunts = 50;
  // A poll that took a single datagram would need 51 to get to the query, which is over the limit
  // below.
  for (int i = 0; i < kRunts; ++i) asker.Send(Data("?"), host);
  asker.Send(Data("CDPQ"), host);
  Bytes answer(2000);
  int polls = 0;
  ASSERT_TRUE(test::WaitUntil([&] { return ++polls, net_poll(), asker.Receive(answer).size > 0; }));
  EXPECT_LT(polls, kRunts);
}

TEST_F(Transport, PollReturnsWhileAPeerFloodsTheHost) {
  // Counts the frames of one poll. They come faster than they are taken, so a poll that went on
  // until nothing was left would not return. After 100,000 the session is closed, which ends the
  // loop, and the last check then fails because 257 is gone.
  static size_t frames;
  Host();
  net_set_events({.receive = [](uint32_t, uint32_t, ByteView) {
    if (++frames % 100 == 0) net_sleep(1);  // slower than the flood
    if (frames > 100'000) net_close();
  }});
  const OtherSide flood("flood");
  int busy_polls = 0;
  EXPECT_TRUE(test::WaitUntil([&] {
    frames = 0;
    net_poll();
    return !net_is_open() || (frames > 0 && ++busy_polls == 10);
  }));
  EXPECT_TRUE(net_player_by_id(257));
}

TEST_F(Transport, EventMayCloseTheSessionThatRaisesIt) {
  Host();
  // The session ends in the middle of handling the frame that brought the player. Frames that are
  // still waiting behind it must not bring a player back.
  net_set_events({.player_new = [](const net_player&, bool) { net_close(); }});
  const OtherSide flood("flood");
  EXPECT_TRUE(test::WaitUntil([] { return net_poll(), !net_is_open(); }));
  EXPECT_EQ(net_player_count(), 0u);
}

TEST_F(Transport, HostIsFoundOnceThePortIsFreeThatWasTaken) {
  platform::Socket squatter;
  squatter.Open(platform::Family::kIpv4, platform::Socket::kDatagram);
  squatter.Bind({});
  g_settings.discovery_port = squatter.LocalAddress()->port;
  CaptureStderr();
  Host();
  net_sleep(1000);
  net_poll();  // tries it again, and says nothing more
  // The text is compared as a whole, so a second message from the repeated try would fail the
  // test.
  EXPECT_EQ(GetCapturedStderr(),
            FormatText("[dplay] discovery port %d is taken: others will not find this game\n",
                       g_settings.discovery_port));
  // Assigning an empty socket closes the old one and frees the port. The host has to find that out
  // by itself in one of the polls.
  squatter = {};
  EXPECT_TRUE(test::WaitUntil([] {
    net_enum_start("localhost", false);
    net_poll();
    net_enum_poll();
    return !net_sessions().empty();
  }));
}

TEST_F(Transport, MachineWithoutARouterTellsItsAddressInTheNetwork) {
  g_settings.route_probe = platform::kBroadcast;  // the system refuses that one as well
  const ScopedValue network(g_own_address, in_addr{htonl(0xC0A80705)});
  EXPECT_EQ(net_local_ip(), "192.168.7.5");
}

TEST_F(Transport, JoinerFollowsItsHost) {
  OtherSide host("host");
  ASSERT_TRUE(net_join(Find("localhost")));
  EXPECT_EQ(net_current().name, "Over there");
  EXPECT_EQ(net_player_by_id(256)->flags, 4u);
  ASSERT_EQ(net_create_player("Joe", "Joseph", Data("j"), 2, 0), 300u);
  ASSERT_TRUE(PollUntil("256>300 at once"));
  net_send(300, 300, Data("to myself"));
  net_send(300, kAllPlayers, Data("to all"));
  net_set_player(300, std::nullopt, std::nullopt, Data("k"));
  ASSERT_TRUE(PollUntil("session"));
  EXPECT_EQ(net_current().name, std::string(63, 'N'));
  EXPECT_EQ(net_current().app_data.size(), 1024u);
  EXPECT_TRUE(net_destroy_player(300));
  EXPECT_TRUE(host.Succeeds(net_poll));
  ASSERT_TRUE(PollUntil("lost"));
  // One more poll, to show that the loss is told only once.
  net_poll();
  EXPECT_THAT(g_heard,
              ElementsAre("there 256 Host", "there 257 Ann", "256>300 at once", "300>300 to myself",
                          "new 258 Bob", "set 257 Anna", "gone 257 Anna", "session", "lost"));
  EXPECT_FALSE(net_is_open());
  // 256 and 258 are left, as 257 has gone and 300 was destroyed. A lost session keeps its players,
  // whereas net_close() clears them.
  EXPECT_EQ(net_player_count(), 2u);
}

TEST_F(Transport, SearchGoesOnWhileANameServerIsSlow) {
  const OtherSide host("host_that_is_mute");
  Find();
  net_enum_stop();
  const uint64_t start = net_ms();
  // The first search has shown that the host answers. This one starts anew with a name that takes
  // 1.5 s, so a session found within 1000 ms would have to come from somewhere else.
  net_enum_start("slow.test", true);
  EXPECT_TRUE(net_enum_resolves());
  EXPECT_LT(net_ms() - start, 1000u);
  EXPECT_TRUE(test::WaitUntil([] { return net_enum_poll(), !net_sessions().empty(); }));
  EXPECT_GT(net_ms() - start, 1000u) << "the answer comes later than that";
}

TEST_F(Transport, CacheHoldsSixteenSessionsAndTheLatestAnswerOfEach) {
  const OtherSide host("host_of_many");
  Find();
  EXPECT_TRUE(test::WaitUntil([] {
    net_enum_start(std::nullopt, false);
    net_enum_poll();
    // The new name has to appear in the entry that is already there, and further games must not
    // push the number beyond 16.
    return net_sessions().at(0).name == "Renamed" && net_sessions().size() >= 16;
  }));
  EXPECT_EQ(net_sessions().size(), 16u);
}

TEST_F(Transport, GameThatAnswersNoMoreMakesRoomForANewOne) {
  const auto ask = [] {
    net_enum_start(std::nullopt, false);
    net_enum_poll();
    return net_sessions();
  };
  {
    const OtherSide hosts("host_of_many");
    Find();
    ASSERT_TRUE(test::WaitUntil([&] { return ask().size() == 16; }));
  }
  // The programs have ended, so these questions get no answer, but so few are not enough to drop a
  // game.
  ask();
  EXPECT_EQ(ask().size(), 16u) << "they may be busy";
  const OtherSide host("host_that_is_mute");
  EXPECT_TRUE(test::WaitUntil([&] {
    const std::vector<net_session> sessions = ask();
    return sessions.size() == 1 && sessions[0].name == "Over there";
  }));
}

TEST_F(Transport, SessionIsJoinedTheWayWhoseAnswerComesFirst) {
  const OtherSide host("host_with_a_vpn");
  const Guid instance = Find("localhost");
  EXPECT_TRUE(test::WaitUntil([&] {
    net_enum_start(std::nullopt, false);
    // Lets the answers to this question collect, so that one poll finds them in the order in which
    // they came.
    net_sleep(50);
    net_enum_poll();
    return net_sessions().at(0).name == "Last" &&
           net_session_host(instance)->ip_text() == "127.0.0.1";
  }));
}

TEST_F(Transport, JoinSaysWhyItFails) {
  for (const auto& [role, line] : {std::pair{"host_that_is_mute", "complete the TCP handshake"},
                                   std::pair{"host_that_is_gone", "(socket error 10061)"}}) {
    const OtherSide host(role);
    const Guid instance = Find();
    CaptureStderr();
    // An empty id matches no session and gives the first text. The real one gets as far as the
    // connection and gives the second; 10061 is Winsock's number for a refused connection.
    EXPECT_FALSE(net_join({}));
    EXPECT_FALSE(net_join(instance));
    EXPECT_THAT(GetCapturedStderr(), AllOf(HasSubstr("not found (1 cached)"), HasSubstr(line)));
    EXPECT_FALSE(net_is_open());
  }
}

TEST_F(Transport, IdThatComesTooLateHoldsNothingUp) {
  const OtherSide host("host_that_is_late");
  ASSERT_TRUE(net_join(Find()));
  // The 0 means that no id came in time. The event awaited below comes after that, so the late id
  // must not block the frames behind it.
  EXPECT_EQ(net_create_player("Joe", "", {}, 0, 0), 0u);
  net_send(0, kAllPlayers, Data("gave up"));
  EXPECT_TRUE(PollUntil("new 301 Behind"));
}

}  // namespace
}  // namespace recomp::lan
