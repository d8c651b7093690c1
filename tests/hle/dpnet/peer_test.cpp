// The peer as a game meets it. Messages are noted as their low type and all their words, in hex.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <atomic>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/format.h"
#include "hle/dpnet/game.h"
#include "hle/dpnet/peer.h"
#include "lan/net.h"
#include "lan/other_side.h"
#include "private_lan.h"
#include "refuse_call.h"
#include "runtime/memory/heaps.h"

namespace recomp::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

std::string TextAt(uint32_t address, uint32_t size) {
  return {GPtr(address), GPtr(address) + size};
}

// Numbers are in hex without leading zeros, one space between them: the words 12 and 256 read "c
// 100".
std::string WordsAt(uint32_t address, uint32_t count) {
  std::string text;
  for (uint32_t i = 0; i < count; ++i) text += FormatText(i ? " %x" : "%x", Rd32(address + 4 * i));
  return text;
}

// The constructor sets a handler and gives this side a name and four bytes of info. A message is
// noted before the test's own react_ sees it, so inside react_ heard_.size() already counts the
// current one, and a context that react_ writes shows up only in later messages.
class DirectPlay : public testing::Test, protected Game {
 protected:
  DirectPlay() {
    Listen();
    Peer(kSetPeerInfo, Words({24, 3, WideText(u"Me"), Text("info"), 4, 0}), 0, 0, kSync);
  }
  // There is one peer in a process.
  ~DirectPlay() override {
    // A test's react_ refers to its locals, which are gone by now, and kClose may still deliver
    // messages.
    react_ = nullptr;
    Peer(kClose, 0);
    // The peer belongs to the process, so its state would otherwise pass to the next test.
    hle::dpnet::Peer() = {};
  }

  void Listen() {
    Initialize([this](MessageId id, uint32_t message) {
      {
        // The lock is let go before react_ runs. A handler may wait for a thread whose kClose
        // comes through here too, and holding the lock meanwhile would block both.
        const std::lock_guard lock(heard_mu_);
        heard_.push_back(FormatText("%x: ", id) + Describe(id, message));
      }
      return react_ ? react_(id, message) : 0;
    });
  }

  // A message starts with its size in bytes, so "c 100 aa" is a size of 12 and then two words. The
  // three special cases leave out pointers, which no expected text could name, and show the text
  // they lead to where that matters.
  std::string Describe(MessageId id, uint32_t m) {
    if (id == kReceive) return WordsAt(m, 3) + " " + TextAt(Rd32(m + 12), Rd32(m + 16));
    if (id == kIndicateConnect) return WordsAt(m, 1) + " " + TextAt(Rd32(m + 4), Rd32(m + 8));
    if (id == kHostAnswer) return WordsAt(m, 1) + " " + WordsAt(m + 16, 4);
    return WordsAt(m, Rd32(m) / 4);
  }

  std::string Url(uint32_t address) {
    Own(address);
    const uint32_t buffer = Alloc(512);
    Call("dpnet.dll", "IDirectPlay8Address::GetURLA", address, buffer, Words({512}));
    return GStr(buffer);
  }

  // What has been heard since the last time, once there is that much.
  std::vector<std::string> Heard(size_t count = 0) {
    // The Pump comes before the check, so a count of 0 is met by the first round. The result may
    // be longer than count, and taking it leaves heard_ empty for the next expectation.
    WaitUntil([&] { return Pump(), heard_.size() >= count; });
    return std::exchange(heard_, {});
  }

  // Hosting tells of the host's own player, 0x100 with context 0xaa, before Host returns. That
  // message is taken away here, so the lists in the tests start after it.
  void HostQuietly() {
    ASSERT_EQ(Host(Description(u"Café")), 0u);
    ASSERT_THAT(std::exchange(heard_, {}), ElementsAre("7: c 100 aa"));
  }

  // Connect asks only once, and the other side may still be starting.
  void AwaitHost(uint32_t address = 0) {
    // The search is kept going until the first answer and then cancelled. The last Heard drops the
    // message about its end, so the test that follows starts with an empty list.
    Peer(kEnumHosts, 0, address, 0, 0, 0, -1, 20, 0, 0, 0, 0);
    Heard(1);
    Peer(kCancelAsyncOperation, 0, 0);
    Heard();
  }

  // On another of the game's threads.
  uint32_t Start(std::function<void()> body) {
    // The body moves into the function and so outlives this call. What it captures by reference
    // does not, so a test has to see the thread end before its locals go.
    const gaddr entry = Function(1, [body = std::move(body)](Ctx&) { return body(), 0; });
    return Kernel("CreateThread", 0, 0, entry, 0, 0, 0);
  }
  // With 0 milliseconds this asks without blocking, which lets the main thread go on pumping
  // between two questions.
  bool Ends(uint32_t thread, uint32_t milliseconds = 60'000) {
    return Kernel("WaitForSingleObject", thread, milliseconds) == 0;
  }

  PrivateLan lan_;
  std::mutex heard_mu_;  // a thread that closes also hears messages while another's handler waits
  std::vector<std::string> heard_;
  Handler react_;
  const uint32_t out_ = Alloc(2000);
  // Goes in as the room in out_ and comes back as the size needed, so a call that was too small
  // succeeds when it is simply repeated.
  const uint32_t size_ = Alloc(4);
};

TEST_F(DirectPlay, HostSeesAJoinerComeTalkAndGo) {
  HostQuietly();
  uint32_t kept = 0;
  react_ = [&](MessageId id, uint32_t m) {
    if (id == kIndicateConnect) {
      EXPECT_THAT(Url(Rd32(m + 28)), EndsWith(";hostname=127.0.0.1;port=0"));
      EXPECT_THAT(Url(Rd32(m + 32)), EndsWith(";hostname=0.0.0.0;port=0"));
      // The context given here comes back in the message that creates the player, as the 50 in "7:
      // c 101 50". The handler then adds one, which makes it 0x51 from there on.
      Wr32(m + 24, 0x50);
    }
    if (id == kCreatePlayer) Wr32(m + 8, Rd32(m + 8) + 1);
    if (id == kReceive) kept = Rd32(m + 20);
    // kPending on a received message means that the game keeps its buffer until it hands it back
    // with kReturnBuffer.
    return id == kReceive ? kPending : 0;
  };
  OtherSide joiner("game_joiner");
  EXPECT_THAT(Heard(2), ElementsAre("e: 24 ticket", "7: c 101 50"));

  EXPECT_EQ(Peer(kEnumPlayersAndGroups, out_, size_, 1), kTooSmall);
  EXPECT_EQ(Peer(kEnumPlayersAndGroups, out_, size_, 1), 0u);
  // For this call size_ counts ids, not bytes: two of them, the host 0x100 and the joiner 0x101.
  EXPECT_EQ(WordsAt(out_, Rd32(size_)), "100 101");
  EXPECT_EQ(Peer(kGetPeerInfo, 257, out_, size_, 0), kTooSmall);
  // 24 bytes of structure, 8 for the three letters of the name and their end in UTF-16, and 2 for
  // the info. The pointers checked below follow from it: the name at 24, the info at 32.
  EXPECT_EQ(Rd32(size_), 24u + 8 + 2);
  EXPECT_EQ(Peer(kGetPeerInfo, 257, out_, size_, 0), 0u);
  EXPECT_EQ(WordsAt(out_, 6), FormatText("18 3 %x %x 2 0", out_ + 24, out_ + 32));
  EXPECT_EQ(GWStr(out_ + 24), u"Zoë");
  EXPECT_EQ(TextAt(out_ + 32, 2), "zz");
  Peer(kGetPeerInfo, 256, out_, size_, 0);
  EXPECT_EQ(Rd32(out_ + 20), 6u);
  EXPECT_EQ(Peer(kGetPlayerContext, 257, out_, 0), 0u);
  EXPECT_EQ(Rd32(out_), 0x51u) << "as the handler left it";
  // 258 is an id that nobody has. The same error comes back for 257 at the end of the test, once
  // that player is gone.
  EXPECT_EQ(Peer(kGetPeerAddress, 258, out_, 0), 0x801583B0);
  EXPECT_EQ(Peer(kGetPeerAddress, 257, out_, 0), 0u);
  EXPECT_THAT(Url(Rd32(out_)), EndsWith(";hostname=127.0.0.1;port=0"));

  const uint32_t parts = Words({4, Text("two "), 5, Text("parts")});
  // The two parts, 4 and 5 bytes long, go out as one message. The handle put into out_, 0x4001,
  // and the context 0xDD come back in the message that tells of its completion.
  EXPECT_EQ(Peer(kSendTo, 257, parts, 2, 0, 0xDD, out_, 0), kPending);
  EXPECT_EQ(Rd32(out_), 0x4001u);
  EXPECT_THAT(Heard(3), ElementsAre("14: 14 4001 dd 0 0", "11: 18 101 51 keep", "10: c 101 51"));
  EXPECT_EQ(TextAt(kept, 4), "keep");
  EXPECT_EQ(HeapSizeProcess(kept), 4u);
  Peer(kReturnBuffer, kept, 0);
  // kReturnBuffer has freed the block already, so there is nothing left to free.
  EXPECT_FALSE(HeapFreeProcess(kept));
  Peer(kGetPeerInfo, 257, out_, size_, 0);
  EXPECT_EQ(WordsAt(out_ + 12, 2), "0 0") << "an info size that lies counts as none";

  const uint32_t description = Description(u"New");
  Wr32(description + 24, 0xBAD);
  Peer(kSetApplicationDesc, description, 0);
  // The last word of "9:" tells why the player ended. It is 2 when the player went by itself;
  // tests below get 1 from this side's kClose, 3 when the session ended and 4 when the host
  // removed the player.
  EXPECT_THAT(Heard(2), ElementsAre("2: 4", "9: 10 101 51 2"));
  EXPECT_EQ(joiner.Wait(), 0);
  EXPECT_EQ(Peer(kGetPlayerContext, 257, out_, 0), 0x801583B0);
}

TEST_F(DirectPlay, PlayerThatTheGameTurnsDownIsRemovedUnheard) {
  HostQuietly();
  // The error turns the player down, so neither a creation nor an end is told for it: the question
  // stays the one message heard.
  react_ = [](MessageId, uint32_t) { return 0x80004005; };
  EXPECT_TRUE(OtherSide("game_unwanted_joiner").Succeeds([this] { Pump(); }));
  EXPECT_THAT(Heard(), ElementsAre("e: 24 "));
}

TEST_F(DirectPlay, PlayerTurnedDownTooLateIsNotMistakenForOneOfTheNextSession) {
  const uint32_t there = Description();
  // Words 2 to 5, bytes 8 to 23, are the id of the session itself, so this description asks for
  // that one session.
  for (uint32_t word = 2; word < 6; ++word) Wr32(there + 4 * word, 0x49494949);
  // The count is the question about the passer-by plus what the Connect tells: one message when it
  // fails, eight when it gets in. A stray message about the player turned down would make it more.
  const std::pair<const char*, size_t> hosts[] = {{"game_host_that_is_full", 2},
                                                  {"game_host_of_passers_by", 9}};
  for (const auto& [role, messages] : hosts) {
    OtherSide host(role);
    AwaitHost();
    HostQuietly();
    uint32_t thread = 0;
    react_ = [&](MessageId id, uint32_t) {
      if (id != kIndicateConnect) return 0u;
      // The Connect is started while the question is still unanswered, and the wait gives it up to
      // a second to get under way. The refusal is thus meant for a session that is being left.
      thread = Start([&] { Connect(there, 0, 0, 0); });
      Ends(thread, 1000);
      return 0x80004005;
    };
    const OtherSide joiner("game_passer_by");
    EXPECT_TRUE(WaitUntil([&] { return Pump(), thread != 0 && Ends(thread, 0); }));
    EXPECT_EQ(Heard().size(), messages) << role;
    Peer(kClose, 0);
    EXPECT_EQ(host.Wait(), 0) << role;
    Listen();
    Heard();
  }
}

TEST_F(DirectPlay, PlayerThatLeavesAtOnceIsDestroyedWithItsContext) {
  HostQuietly();
  react_ = [](MessageId id, uint32_t m) {
    if (id == kCreatePlayer) Wr32(m + 8, 0x77);
    return 0;
  };
  // The creation is noted with context 0, before the handler writes 0x77; the end then has to
  // carry the 0x77.
  const OtherSide joiner("game_passer_by");
  EXPECT_THAT(Heard(3), ElementsAre("e: 24 ", "7: c 101 0", "9: 10 101 77 2"));
}

TEST_F(DirectPlay, LastMessageOfAPlayerHasItsContextAndName) {
  HostQuietly();
  react_ = [this](MessageId id, uint32_t m) {
    if (id == kCreatePlayer) Wr32(m + 8, 0x77);
    // The player may have left already when its last message is delivered, yet its name and
    // context have to be there for the handler.
    if (id == kReceive) {
      Wr32(size_, 100);
      EXPECT_EQ(Peer(kGetPeerInfo, 257, out_, size_, 0), 0u);
      EXPECT_EQ(GWStr(out_ + 24), u"Eve");
      EXPECT_EQ(Peer(kGetPlayerContext, 257, out_, 0), 0u);
    }
    return 0;
  };
  OtherSide joiner("game_joiner_that_says_goodbye");
  Heard(2);
  Send(257, "hello");
  // The joiner has ended before the next Pump, so its goodbye and its leaving are both waiting
  // when delivery goes on.
  ASSERT_EQ(joiner.Wait(), 0);
  EXPECT_THAT(Heard(2), ElementsAre("11: 18 101 77 bye", "9: 10 101 77 2"));
  // The handler read the context into out_ last, over the info it had asked for before.
  EXPECT_EQ(Rd32(out_), 0x77u);
  EXPECT_EQ(Peer(kGetPlayerContext, 257, out_, 0), 0x801583B0);
  EXPECT_EQ(Peer(kGetPeerInfo, 257, out_, size_, 0), 0x801583B0);
}

TEST_F(DirectPlay, JoinerFindsItsHostAndIsRemovedByIt) {
  OtherSide host("game_host");
  uint32_t address = 0;
  react_ = [&](MessageId id, uint32_t m) {
    if (id != kHostAnswer) return 0;
    const uint32_t description = Rd32(m + 12);
    EXPECT_EQ(GWStr(Rd32(description + 48)), u"Over there");
    EXPECT_EQ(TextAt(Rd32(description + 64), Rd32(description + 68)), "map");
    address = Own(Rd32(m + 4));
    // The address is used for the Connect below, long after this message, so it needs a reference
    // of its own.
    Call("dpnet.dll", "IDirectPlay8Address::AddRef", address);
    return 0;
  };
  EXPECT_EQ(Peer(kEnumHosts, Description(), 0, 0, 0, 0, -1, 20, 0, 0xEE, out_, 0), kPending);
  EXPECT_THAT(Heard(2), testing::Each("b: 20 0 0 ee a")) << "again in each round";
  Peer(kCancelAsyncOperation, Rd32(out_), 0);
  // The handle and context are those of the search, and the last word is the result of an
  // operation that was cancelled.
  EXPECT_THAT(Heard(), ElementsAre("3: 10 4001 ee 80158580"));

  const uint32_t description = Description();
  Wr32(description + 24, 0xBAD);  // the address alone has to lead to the session
  EXPECT_EQ(Connect(description, address, out_, 0), kPending);
  // Without kSync, Connect returns before anything is told; the players and the result come with
  // the next Pump.
  EXPECT_THAT(heard_, IsEmpty());
  EXPECT_THAT(Heard(), ElementsAre("7: c 100 0", "7: c 101 bb", "5: 18 4002 cc 0 0 0"));
  // A joiner cannot remove the host.
  EXPECT_EQ(Peer(kDestroyPeer, 256, 0, 0, 0), 0x801583B0);
  EXPECT_EQ(Peer(kGetApplicationDesc, 0, size_, 0), kTooSmall);
  // 72 bytes of structure, 22 for the ten letters of "Over there" and their end, and 3 for "map".
  // The name is therefore at 72 and the data at 94.
  EXPECT_EQ(Rd32(size_), 72u + 22 + 3);
  EXPECT_EQ(Peer(kGetApplicationDesc, out_, size_, 0), 0u);
  EXPECT_EQ(WordsAt(out_ + 36, 9), FormatText("7070707 8 2 %x 0 0 0 %x 3", out_ + 72, out_ + 94));

  Send(256, "change it");
  EXPECT_THAT(Heard(1), ElementsAre("2: 4"));
  EXPECT_EQ(Peer(kGetApplicationDesc, out_, size_, 0), 0u);
  EXPECT_EQ(GWStr(Rd32(out_ + 48)), u"Changed");

  EXPECT_EQ(Peer(kSetPeerInfo, Words({24, 1, WideText(u"Renamed"), 0, 0, 0}), 5, 0, 0), kPending);
  // The host answers by removing the player, which may be gone when the first message is delivered.
  EXPECT_THAT(Heard(4), ElementsAre("10: c 101 bb", "3: 10 4003 5 0", "16: 10 80158270 0 0",
                                    "9: 10 101 bb 4"));
  Peer(kClose, 0);
  // This side's own player ended with its removal, so closing tells only of the host's.
  EXPECT_THAT(Heard(), ElementsAre("9: 10 100 0 1"));
  EXPECT_EQ(host.Wait(), 0);
}

TEST_F(DirectPlay, EachOfManyPassersByIsDestroyedWithItsContext) {
  const OtherSide host("game_host_of_passers_by");
  AwaitHost();
  react_ = [this](MessageId id, uint32_t m) {
    // The list has 1, 3 and 5 entries at the three creations, which gives the contexts 0x71, 0x73
    // and 0x75. They keep the passers-by apart although all three have the id 0x12c.
    if (id == kCreatePlayer) Wr32(m + 8, 0x70 + static_cast<uint32_t>(heard_.size()));
    return 0;
  };
  EXPECT_EQ(Connect(Description(), 0, 0, kSync), 0u);
  EXPECT_THAT(heard_,
              ElementsAre("7: c 12c 0", "9: 10 12c 71 2", "7: c 12c 0", "9: 10 12c 73 2",
                          "7: c 12c 0", "9: 10 12c 75 2", "7: c 101 bb", "5: 18 4002 cc 0 0 0"));
}

TEST_F(DirectPlay, ConnectThatFailsLeavesNothingBehind) {
  for (const char* role : {"game_host_that_is_full", "game_host_that_turns_players_away",
                           "game_host_that_floods_instead_of_welcoming"}) {
    OtherSide host(role);
    AwaitHost();
    // The one message is the result of the Connect: no player is told of, and the next round
    // connects with the same peer without closing it first.
    EXPECT_EQ(Connect(Description(), 0, 0, kSync), 0x80158400) << role;
    EXPECT_THAT(Heard(), ElementsAre(EndsWith(" cc 80158400 0 0"))) << role;
    EXPECT_EQ(host.Wait(), 0) << role;
  }
}

TEST_F(DirectPlay, NextSessionStartsBesideAllThatStillWaits) {
  Peer(kClose, 0);
  // 64 << 20 is 64 MiB, in a message that still waits when the Connect below begins.
  hle::dpnet::post({.type = hle::dpnet::MessageType::kReceive, .data = lan::Bytes(64 << 20)});
  const OtherSide host("game_host_of_passers_by");
  // The search goes straight to the network layer here, and goes on until a session is listed,
  // since Connect asks only once.
  WaitUntil([] {
    lan::net_enum_start("", true);
    lan::net_sleep(10);
    return lan::net_enum_poll(), !lan::net_sessions().empty();
  });
  EXPECT_EQ(Connect(Description(), 0, 0, kSync), 0u);
}

TEST_F(DirectPlay, TwoGamesMeetByHostNameAtTheSecondTryAndOneDies) {
  // The host is a process of its own, so that it can be killed without a word of farewell. It is
  // told to die with its parent, in case the test ends early.
  const pid_t host = ::fork();
  if (host == 0) {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    react_ = [this, welcome = false](MessageId id, uint32_t m) mutable {
      if (id == kReceive) Send(Rd32(m + 4), "pong");
      // The first question finds welcome false and is refused; the exchange sets it, so later ones
      // are let in.
      return id != kIndicateConnect || std::exchange(welcome, true) ? 0 : 0x80004005;
    };
    Host(Description());
    ::_exit(WaitUntil([this] { return Pump(), false; }));
  }
  const uint32_t address = NewAddress();
  Call("dpnet.dll", "IDirectPlay8Address::BuildFromURLA", address, "hostname=localhost");
  AwaitHost(address);
  EXPECT_EQ(Connect(Description(), address, 0, kSync), 0x80158400) << "turned away";
  // A refused Connect tells only its result. The one that succeeds tells of the two players as
  // well, which makes three.
  EXPECT_EQ(std::exchange(heard_, {}).size(), 1u);
  ASSERT_EQ(Connect(Description(), address, 0, kSync), 0u);
  EXPECT_EQ(std::exchange(heard_, {}).size(), 3u);
  // 0x20 keeps a message to everybody from coming back to its sender, so the pong is the only
  // thing heard.
  Send(0, "ping", kSync | 0x20);
  EXPECT_THAT(Heard(1), ElementsAre("11: 18 100 0 pong"));
  ::kill(host, SIGKILL);
  ::waitpid(host, nullptr, 0);
  // Losing the host ends the whole session: first the session is told of, then both players, for
  // the reason 3.
  EXPECT_THAT(Heard(3), ElementsAre("16: 10 80158160 0 0", "9: 10 100 0 3", "9: 10 102 bb 3"));
}

TEST_F(DirectPlay, PlayerComesBackToTheSessionItLeft) {
  const OtherSide host("game_host_with_a_regular");
  const uint32_t there = NewAddress(), elsewhere = NewAddress();
  Call("dpnet.dll", "IDirectPlay8Address::BuildFromURLA", there, "hostname=localhost");
  Call("dpnet.dll", "IDirectPlay8Address::BuildFromURLA", elsewhere, "hostname=127.0.0.2");
  AwaitHost(there);
  Peer(kEnumHosts, 0, elsewhere, 0, 0, 0, -1, 0, 0, 0, 0, 0);  // the game's list does not have it
  ASSERT_EQ(Connect(Description(), there, 0, kSync), 0u);
  Wr32(size_, 2000);
  // out_ now holds the description of the joined session with its id, which the Connects below use
  // to find it again.
  ASSERT_EQ(Peer(kGetApplicationDesc, out_, size_, 0), 0u);
  // Once with the address and once with none, where the id alone has to lead back.
  for (const uint32_t address : {there, 0u}) {
    Peer(kClose, 0);
    Listen();
    EXPECT_EQ(Connect(out_, address, 0, kSync), 0u);
  }
  // Changes the first word of the session's id. The host still answers at that address, but not
  // for this id.
  Wr32(out_ + 8, 1);
  EXPECT_EQ(Connect(out_, there, 0, kSync), 0x80158400) << "another session is played there now";
}

TEST_F(DirectPlay, SearchGoesOnAfterAConnectToAnAddressWhereNobodyPlays) {
  const OtherSide host("host_that_is_mute");
  Peer(kEnumHosts, 0, 0, 0, 0, 0, -1, 20, 0, 0xEE, 0, 0);
  Heard(1);
  const uint32_t address = NewAddress();
  Call("dpnet.dll", "IDirectPlay8Address::BuildFromURLA", address, "hostname=127.0.0.2");
  EXPECT_EQ(Connect(Description(), address, 0, kSync), 0x80158400);
  // The search goes on beside the Connect, so its answers may stand anywhere around the result.
  EXPECT_THAT(std::exchange(heard_, {}), Contains(EndsWith(" cc 80158400 0 0")));
  EXPECT_THAT(Heard(1), Contains("b: 20 0 0 ee a"));
}

TEST_F(DirectPlay, SearchesEndAndAConnectToNobodyFails) {
  Peer(kEnumHosts, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0);
  const uint64_t start = lan::net_ms();
  EXPECT_EQ(Peer(kEnumHosts, 0, 0, 0, 0, 0, -1, 10, 30, 2, 0, kSync), 0u);
  // Five rounds 10 ms apart and a last wait of 30 ms make at least 80 ms.
  EXPECT_GE(lan::net_ms() - start, 5u * 10 + 30);
  const uint32_t description = Description();
  Wr32(description + 8, 1);
  EXPECT_EQ(Connect(description, 0, 0, kSync), 0x80158400);
  // The first search ends as a cancelled one does, the second one runs out with 0. Handles count
  // on from 0x4001 even though no call here asked for one.
  EXPECT_THAT(heard_,
              ElementsAre("3: 10 4001 1 80158580", "3: 10 4002 2 0", "5: 18 4003 cc 80158400 0 0"));
}

TEST_F(DirectPlay, CallsFromOtherThreadsTakeTheirTurn) {
  constexpr size_t kThreads = 3, kRounds = 300;
  HostQuietly();
  react_ = [main = std::this_thread::get_id()](MessageId, uint32_t) {
    // Whichever thread makes a call, with kSync or without, its messages reach the handler on the
    // thread that pumps.
    EXPECT_EQ(std::this_thread::get_id(), main);
    return 0;
  };
  std::atomic<size_t> running = kThreads;
  for (size_t thread = 0; thread < kThreads; ++thread) {
    // The memory is set up here on the main thread, a separate piece for each thread, so that none
    // writes over another's sizes.
    Start([&, info = Words({24, 1, WideText(u"Renamed"), 0, 0, 0}), out = Alloc(2000)] {
      for (size_t round = 0; round < kRounds; ++round) {
        Send(0, "to all");
        Peer(kSetPeerInfo, info, 0, 0, kSync);
        // The call writes the size back, so the room is set anew in each round.
        Wr32(out, 1000);
        EXPECT_EQ(Peer(kGetPeerInfo, 256, out + 4, out, 0), 0u);
        EXPECT_EQ(Peer(kGetPeerAddress, 256, out, 0), 0u);
        EXPECT_EQ(Method(Rd32(out), kRelease), 0u);
      }
      --running;
    });
  }
  while (running > 0) Pump();
  // A round makes two messages, one from the Send and one from the new name: 3 * 300 * 2 is 1800.
  EXPECT_EQ(Heard().size(), kThreads * kRounds * 2);
}

TEST_F(DirectPlay, ThreadMayCallWhileTheMainThreadWaitsForIt) {
  HostQuietly();
  react_ = [this](MessageId, uint32_t) {
    if (heard_.size() == 1) {
      // The Send has to return while the main thread is still inside the handler. Its message is
      // delivered only afterwards, and the check of the size keeps that one from starting another
      // thread.
      EXPECT_TRUE(Ends(Start([this] { Send(0, "from a thread"); })));
    }
    return 0;
  };
  Send(0, "from the main one");
  EXPECT_THAT(Heard(),
              ElementsAre("11: 18 100 aa from the main one", "11: 18 100 aa from a thread"));
}

TEST_F(DirectPlay, ThreadClosesWhateverTheMainThreadDoesMeanwhile) {
  const uint32_t section = Alloc(24);
  Kernel("InitializeCriticalSection", section);
  // Closes while holding a lock that the handler needs as well. If kClose waited for a running
  // handler without limit, neither thread could go on, hence the bound of 1.5 seconds.
  const auto close = [&] {
    Kernel("EnterCriticalSection", section);
    const uint64_t start = lan::net_ms();
    Peer(kClose, 0);
    EXPECT_LT(lan::net_ms() - start, 1500u);
    heard_.push_back("closed");
    Kernel("LeaveCriticalSection", section);
  };
  // Without pumping, the main thread sits in the wait and the closing thread has to deliver what
  // is left itself. Its handler can enter the section again, as a critical section lets its owner
  // in repeatedly.
  for (const bool pumps : {false, true}) {
    react_ = nullptr;
    HostQuietly();
    react_ = [&](MessageId, uint32_t) {
      Kernel("EnterCriticalSection", section);
      Kernel("LeaveCriticalSection", section);
      return 0;
    };
    Send(0, "the end");
    const uint32_t closer = Start(close);
    EXPECT_TRUE(pumps ? WaitUntil([&] { return Pump(), Ends(closer, 0); }) : Ends(closer));
    Listen();
    EXPECT_THAT(Heard(), ElementsAre("11: 18 100 aa the end", "9: 10 100 aa 1", "closed"));
  }
}

TEST_F(DirectPlay, ThreadClosesWhileTheHandlerWaitsForIt) {
  HostQuietly();
  react_ = [&](MessageId, uint32_t) {
    if (heard_.size() == 1) {
      // The handler ends only after kClose has returned, so kClose must not wait for it for good.
      // The closing thread delivers "second" and the end of the player meanwhile.
      EXPECT_TRUE(Ends(Start([this] { Peer(kClose, 0); }), 1500));
    }
    return 0;
  };
  Send(0, "first");
  Send(0, "second");
  EXPECT_THAT(Heard(),
              ElementsAre("11: 18 100 aa first", "11: 18 100 aa second", "9: 10 100 aa 1"));
}

TEST_F(DirectPlay, OtherThreadEntersAndLeavesASessionWhileTheMainOnePumps) {
  const OtherSide host("game_host_of_passers_by");
  AwaitHost();
  std::atomic<size_t> heard = 0;
  // Counts in an atomic, since the other thread reads the number while the main one may be
  // delivering.
  react_ = [&](MessageId, uint32_t) { return ++heard, 0; };
  const uint32_t thread = Start([&] {
    EXPECT_EQ(Connect(Description(), 0, 0, kSync), 0u);
    EXPECT_EQ(heard, 8u) << "all that a Connect on the main thread would have told";
    Peer(kClose, 0);
    EXPECT_EQ(heard, 9u) << "and the end of its own player";
  });
  EXPECT_TRUE(WaitUntil([&] { return Pump(), Ends(thread, 0); }));
  EXPECT_THAT(heard_.back(), "9: 10 101 bb 1");
}

TEST_F(DirectPlay, OtherThreadsGoOnWhileOneConnects) {
  const OtherSide host("host_that_is_mute");
  AwaitHost();
  std::atomic<bool> connecting = true;
  const uint32_t sender = Start([&] {
    lan::net_sleep(500);
    // Has to return while the Connect is still trying. Host on the other hand waits until the
    // Connect is over, which the handler marks by its first message.
    Send(0, "", kSync | 0x20);
    EXPECT_TRUE(connecting);
    EXPECT_EQ(Host(Description()), 0u) << "in its turn";
    EXPECT_FALSE(connecting);
  });
  react_ = [&](MessageId, uint32_t) { return connecting = false, 0; };
  EXPECT_EQ(Connect(Description(), 0, 0, kSync), 0x80158400);
  EXPECT_TRUE(WaitUntil([&] { return Pump(), Ends(sender, 0); }));
  EXPECT_TRUE(lan::net_is_host());
}

TEST_F(DirectPlay, OtherThreadClosesTheSessionUnderAFlood) {
  HostQuietly();
  const OtherSide flood("flood");
  Heard(1000);
  std::atomic<bool> closed = false;
  react_ = [&](MessageId, uint32_t) {
    // Once kClose has returned on the other thread, no further message may reach the handler,
    // however much the flood has left behind; the extra Pump below tries for one.
    EXPECT_FALSE(closed);
    return 0;
  };
  const uint32_t closer = Start([&] {
    Peer(kClose, 0);
    closed = true;
  });
  EXPECT_TRUE(WaitUntil([&] { return Pump(), Ends(closer, 0); }));
  Pump();
  EXPECT_THAT(heard_.back(), "9: 10 101 0 1");
}

TEST_F(DirectPlay, PlayerIsNotHeardOfAfterItsEnd) {
  // Other threads go on meanwhile, as the handler does here.
  const uint32_t info = Words({24, 1, WideText(u"Renamed"), 0, 0, 0});
  react_ = [&](MessageId id, uint32_t) {
    // The three calls below are made while the host's own player ends, and none may lead to a
    // message. The bound on the size keeps a failing test from going round without end.
    if (id == kDestroyPlayer && heard_.size() < 10) {
      Send(0, "too late");
      Peer(kSetPeerInfo, info, 0, 0, kSync);
      Peer(kDestroyPeer, 256, 0, 0, 0);
    }
    return 0;
  };
  HostQuietly();
  Peer(kTerminateSession, 0, 0, 0);
  Send(0, "to nobody");
  EXPECT_THAT(Heard(), ElementsAre("16: 10 80158270 0 0", "9: 10 100 aa 3"));
  // Ending the session leaves the peer in use, so it can host again without a new Listen.
  HostQuietly();
  Peer(kClose, 0);
  EXPECT_THAT(Heard(), ElementsAre("9: 10 100 aa 1"));
}

TEST_F(DirectPlay, DeliveriesDoNotNestAndStopAtClose) {
  HostQuietly();
  react_ = [this](MessageId, uint32_t) {
    if (heard_.size() == 1) Send(0, "third");
    if (heard_.size() >= 2) Peer(kClose, 0);
    const size_t count = heard_.size();
    // A Pump inside the handler delivers nothing. "third", sent during "first", therefore comes
    // after "second", and what waits at kClose is still delivered before the player's end.
    Pump();
    EXPECT_EQ(heard_.size(), count);
    return 0;
  };
  Send(0, "not for me", 0x22);
  Send(0, "first");
  Send(0, "second");
  EXPECT_THAT(Heard(), ElementsAre("11: 18 100 aa first", "11: 18 100 aa second",
                                   "11: 18 100 aa third", "9: 10 100 aa 1"));
  react_ = nullptr;
  Listen();
  EXPECT_THAT(Heard(), IsEmpty());
}

TEST_F(DirectPlay, HostRemovesAPlayerOrEndsTheSession) {
  HostQuietly();
  const OtherSide joiner("game_joiner");
  Heard(2);
  EXPECT_EQ(Peer(kDestroyPeer, 257, 0, 0, 0), 0u);
  Peer(kTerminateSession, 0, 0, 0);
  // Both calls deliver before they return, so heard_ is complete without a Pump.
  EXPECT_THAT(heard_, ElementsAre("9: 10 101 0 4", "16: 10 80158270 0 0", "9: 10 100 aa 3"));
  EXPECT_FALSE(lan::net_is_open());
}

TEST_F(DirectPlay, DeliveryEndsUnderAFloodAlsoWhenTheHandlerAsksForThePlayers) {
  constexpr size_t kMoreThanOnePollReads = 100'000;
  HostQuietly();
  react_ = [this](MessageId, uint32_t) {
    // Asking for the players is a call into the peer in the midst of delivery, and must not keep
    // the delivery supplied with new messages. The close below ends the test should it go on
    // regardless.
    if (heard_.size() % 100 == 0) Peer(kEnumPlayersAndGroups, out_, size_, 1);
    if (heard_.size() == kMoreThanOnePollReads) Peer(kClose, 0);
    return 0;
  };
  const OtherSide flood("flood");
  EXPECT_LT(Heard(1000).size(), kMoreThanOnePollReads);
}

TEST_F(DirectPlay, IdlePollingMakesNoSystemCall) {
  HostQuietly();
  Peer(kEnumHosts, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
  Peer(kClose, 0);
  Listen();
  // Runs in the child process of EXPECT_EXIT, so the ban does not reach the test itself. The child
  // leaves by the bare system call, because a normal exit would first do other work that needs
  // system calls.
  const auto poll_under_watch = [this] {
    ForbidSystemCalls();
    Pump();
    ::syscall(SYS_exit_group, 0);
  };
  EXPECT_EXIT(poll_under_watch(), testing::ExitedWithCode(0), "");
}

TEST_F(DirectPlay, IsOneObjectThatOutlivesItsReferences) {
  const uint32_t peer = NewPeer();
  const uint32_t held = Method(peer, kAddRef);
  EXPECT_EQ(Method(peer, kQueryInterface, 0, out_), 0u);
  EXPECT_EQ(Rd32(out_), peer);
  // The query added one reference to those counted by held. With held at 2 there are 3, and the
  // releases give 2, 1 and then 0; further ones stay at 0 and leave the object usable.
  for (uint32_t left = held; left > 0; --left) EXPECT_EQ(Method(peer, kRelease), left);
  EXPECT_EQ(Method(peer, kRelease), 0u);
  EXPECT_EQ(Method(peer, kRelease), 0u);
  EXPECT_EQ(NewPeer(), peer);
  EXPECT_EQ(Method(peer, kAddRef), 2u);
  HostQuietly();
}

TEST_F(DirectPlay, AnswersQuestionsAboutItself) {
  EXPECT_EQ(Peer(kEnumServiceProviders, 0, 0, 0, size_, out_, 0), kTooSmall);
  // One provider: 32 bytes for its entry and 72 for the 35 letters of its name and their end.
  EXPECT_EQ(std::pair(Rd32(size_), Rd32(out_)), std::pair(104u, 1u));
  Peer(kEnumServiceProviders, 0, 0, out_, size_, Alloc(4), 0);
  EXPECT_EQ(WordsAt(out_, 8),
            FormatText("0 ebfe7ba0 11d2628d 60000fae 1114b097 %x 0 0", out_ + 32));
  EXPECT_EQ(GWStr(out_ + 32), u"DirectPlay8 TCP/IP Service Provider");
  Peer(kGetSPCaps, 0, out_, 0);
  EXPECT_EQ(WordsAt(out_ + 4, 8), "0 2 5 5dc 5dc 3d7 1 2000");
  Peer(kGetCaps, out_, 0);
  EXPECT_EQ(WordsAt(out_ + 4, 4), "0 c8 e ea60");
  Wr32(out_, 24);
  Peer(kGetConnectionInfo, 0, out_, 0);
  // The structure has 24 bytes, 0x18. The seventh word, 3d7, is left from kGetSPCaps above and
  // shows that nothing was written past the end.
  EXPECT_EQ(WordsAt(out_, 7), "18 14 f4240 f4240 0 0 3d7");
  Peer(kGetSendQueueInfo, 0, out_ + 4, out_ + 12, 0);
  // The two results go to words 1 and 3; words 0 and 2 keep what the call before left there.
  EXPECT_EQ(WordsAt(out_, 4), "18 0 f4240 0");
}

TEST_F(DirectPlay, TellsThisMachinesAddress) {
  EXPECT_EQ(Call("wsock32.dll", "#52", "elsewhere"), 0u);
  const uint32_t entry = Call("wsock32.dll", "#52", "localhost");
  // Ordinal 52 is gethostbyname, and this is its hostent in 32 bits. The third word holds two
  // halves: address family 2 below, address length 4 above.
  EXPECT_EQ(WordsAt(entry, 4), FormatText("%x %x 40002 %x", entry + 16, entry + 44, entry + 40));
  const uint8_t* ip = GPtr(Rd32(entry + 40));
  EXPECT_NE(ip[0], 0);
  EXPECT_EQ(Peer(kGetLocalHostAddresses, out_, size_, 0), kTooSmall);
  EXPECT_EQ(Peer(kGetLocalHostAddresses, out_, size_, 0), 0u);
  // The peer has to name the same address as the lookup by name did.
  EXPECT_THAT(Url(Rd32(out_)),
              EndsWith(FormatText("=%d.%d.%d.%d;port=0", *ip, ip[1], ip[2], ip[3])));
}

}  // namespace
}  // namespace recomp::test
