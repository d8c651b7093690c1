// A guest that uses DirectPlay as a game does: objects from CoCreateInstance, methods by their
// slot, structures word by word.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "hle/dpnet/dpnet.h"
#include "hle/dpnet/objects.h"
#include "runtime/guest_process.h"

namespace recomp::test {

// The three methods with which the table of each COM object begins.
enum ObjectSlot : uint32_t { kQueryInterface, kAddRef, kRelease };

// Numbers count from the start of the table; the gaps are methods that have no name here.
enum PeerSlot : uint32_t {
  kInitialize = 3,
  kEnumServiceProviders = 4,
  kCancelAsyncOperation = 5,
  kConnect = 6,
  kSendTo = 7,
  kGetSendQueueInfo = 8,
  kHost = 9,
  kGetApplicationDesc = 10,
  kSetApplicationDesc = 11,
  kEnumPlayersAndGroups = 18,
  kSetPeerInfo = 20,
  kGetPeerInfo = 21,
  kGetPeerAddress = 22,
  kGetLocalHostAddresses = 23,
  kClose = 24,
  kEnumHosts = 25,
  kDestroyPeer = 26,
  kReturnBuffer = 27,
  kGetPlayerContext = 28,
  kGetCaps = 30,
  kGetSPCaps = 33,
  kGetConnectionInfo = 34,
  kTerminateSession = 36,
};

// Added to a call's flags to have it done before it returns. Without it a call may answer
// kPending, which is a success code.
inline constexpr uint32_t kSync = 0x80000000;
inline constexpr uint32_t kPending = 0x0015800E;
// The answer when a buffer lacks room; the size needed is left in the caller's size.
inline constexpr uint32_t kTooSmall = 0x80158100;

// The low half of a message's type.
enum MessageId : uint16_t {
  kCreatePlayer = 0x07,
  kDestroyPlayer = 0x09,
  kHostAnswer = 0x0B,
  kIndicateConnect = 0x0E,
  kReceive = 0x11,
};

// Initialize must come before the calls that go through Peer, since it makes the peer that they
// use.
class Game : public GuestProcess {
 public:
  using Handler = std::function<uint32_t(MessageId, uint32_t message)>;

  Game() { hle::EnableDirectPlay(); }
  // There is room for so many addresses in a process.
  ~Game() {
    // A test may have left several references, so each address is released until it can no longer
    // be found.
    for (const uint32_t address : addresses_) {
      while (hle::dpnet::addr_of(address)) hle::dpnet::addr_release(address);
    }
  }

  // The class id is written as the four words in which it lies in memory. The address is owned at
  // once, unlike a peer.
  uint32_t NewAddress() { return Own(Create({0x934A9523, 0x4BC5A3CA, 0xD9D6A0AD, 0x2194975D})); }
  // For an address that the game has been given: it is released at the end.
  uint32_t Own(uint32_t address) { return addresses_.emplace_back(address); }
  uint32_t NewPeer() { return Create({0x286F484D, 0x4458375E, 0x38B172A2, 0x6A0AF8E2}); }

  template <class... Args>
  uint32_t Method(uint32_t object, uint32_t slot, const Args&... args) {
    // An object's first word points to its table, and each entry there is four bytes.
    return Call(Rd32(Rd32(object) + 4 * slot), object, args...);
  }
  template <class... Args>
  uint32_t Peer(PeerSlot slot, const Args&... args) {
    return Method(peer_, slot, args...);
  }

  void Initialize(Handler handler) {
    constexpr uint32_t kUser = 0xC0FFEE;
    const gaddr function = Function(3, [handler](Ctx& c) {
      // Checks that the context came back and that the type's high half is 0xFFFF. If not, the
      // handler gets 0, which is none of the message ids, so a bad call cannot pass for a real
      // one: 0xFFFF0011 arrives as kReceive.
      const bool sound = hle::Arg32(c, 0) == kUser && hle::Arg32(c, 1) >> 16 == 0xFFFF;
      return handler(static_cast<MessageId>(sound ? hle::Arg32(c, 1) & 0xFFFF : 0),
                     hle::Arg32(c, 2));
    });
    // Made before the call below, because Peer goes through peer_.
    peer_ = NewPeer();
    Peer(kInitialize, kUser, function, 0);
  }

  // Of a session of the application whose id is all sevens.
  uint32_t Description(std::u16string_view name = u"", uint32_t max_players = 4) {
    constexpr uint32_t k7 = 0x07070707;
    // 18 words are the 72 bytes that the first one states. The last two are the application's own
    // data and its length, without a terminator.
    return Words({72, 0x41, 0, 0, 0, 0, k7, k7, k7, k7, max_players, 9, WideText(name), 0, 0, 0,
                  Text("rules"), 5});
  }

  uint32_t Host(uint32_t description) { return Peer(kHost, description, 0, 0, 0, 0, 0xAA, 0); }
  uint32_t Connect(uint32_t description, uint32_t address, uint32_t handle_out, uint32_t flags) {
    // The ticket is six bytes without its terminator. 0xBB and 0xCC are marks that a test can
    // recognise when they come back.
    return Peer(kConnect, description, address, 0, 0, 0, "ticket", 6, 0xBB, 0xCC, handle_out,
                flags);
  }
  uint32_t Send(uint32_t to, std::string_view text, uint32_t flags = kSync) {
    // A buffer is described by its length and its address. One is sent, and its text may contain
    // zeros.
    const uint32_t buffer = Words({static_cast<uint32_t>(text.size()), Text(text)});
    return Peer(kSendTo, to, buffer, 1, 0, 0xDD, 0, flags);
  }
  void Pump() { hle::PumpDirectPlay(ctx()); }

 private:
  uint32_t Create(std::initializer_list<uint32_t> class_id) {
    const uint32_t out = Alloc(4);
    // No outer object, and no interface id is given.
    Call("ole32.dll", "CoCreateInstance", Words(class_id), 0, 1, 0, out);
    return Rd32(out);
  }

  uint32_t peer_ = 0;
  std::vector<uint32_t> addresses_;
};

}  // namespace recomp::test
