/*
 * Calls the guest's Winsock functions as a game would and checks results, error codes and the
 * exact bytes written to guest memory. The sockets are real ones on the loopback address, and a
 * host socket stands by as witness to learn which port the system has given to the guest's. A
 * failing call is checked through the thread's last error, which is cleared first. Most tests call
 * with 32-bit conventions, while one loads registers and stack as a 64-bit caller does. Structures
 * are written as little-endian words, so addresses and ports in network order look reversed.
 */
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <thread>
#include <utility>
#include <vector>

#include "base/scoped_value.h"
#include "platform/sockets.h"
#include "runtime/guest_process.h"
#include "runtime/process/process.h"
#include "wait_until.h"

namespace recomp {
namespace {

// Stands for a failed call as well as for an invalid socket, as both are -1.
constexpr uint32_t kFailed = 0xFFFFFFFF;

class Winsock : public testing::Test, protected GuestProcess {
 protected:
  template <class... Args>
  uint32_t Ws(const char* name, const Args&... args) {
    return Call("ws2_32.dll", name, args...);
  }
  // The error of a call that has to fail.
  template <class... Args>
  uint32_t Error(const char* name, const Args&... args) {
    // Clears what an earlier failure has left, so that only this call can have set the code
    // returned.
    Ws("WSASetLastError", 0);
    EXPECT_EQ(Ws(name, args...), kFailed) << name;
    return Ws("WSAGetLastError");
  }

  // As a 64-bit guest calls: four arguments in registers, the rest above their home on the stack.
  uint64_t Ws64(const char* name, std::vector<uint64_t> args) {
    constexpr size_t kMostArguments = 6;
    // Arguments not given become 0, so each register and stack slot below has a defined value.
    args.resize(kMostArguments);
    Ctx& c = ctx();
    const ScopedValue x64(g_proc->x64, true);
    // Seven slots of 8 bytes: the return address, the home of the four register arguments and two
    // arguments on the stack. Hence the fifth is at 8 + 32 = 40. The old stack pointer comes back
    // when the scope ends.
    const ScopedValue stack(c.rsp, c.rsp - 8 * (1 + kMostArguments));
    c.rcx = args[0];
    c.rdx = args[1];
    c.r8 = args[2];
    c.r9 = args[3];
    Wr64(c.rsp + 40, args[4]);
    Wr64(c.rsp + 48, args[5]);
    hle::CallThunk(c, hle::ThunkFor("ws2_32.dll", name));
    return c.rax;
  }

  // On the loopback address, at a port that the host's system has found free. The guest cannot ask
  // for that port, so it sends a first datagram to a witness.
  struct Pair {
    // Two datagram sockets: a is bound, b is not yet, and address_of_a is a guest pointer to where
    // a can be reached.
    uint32_t a, b, address_of_a;
  };
  Pair Sockets() {
    platform::Socket witness;
    witness.Open(platform::Family::kIpv4, platform::Socket::kDatagram);
    witness.Bind(platform::kLoopback);
    const auto address = [this](uint16_t port) {
      // The low half of the first word is the family, 2 for IPv4, and the upper half the port in
      // network order. 0x0100007F is 127.0.0.1.
      return Words({2 | Ws("htons", port) << 16, 0x0100007F, 0, 0});
    };
    const uint32_t a = Ws("socket", 2, 2, 17);
    EXPECT_EQ(Ws("bind", a, address(0), 16), 0u);
    // Binding to port 0 lets the system choose. The witness reads the choice from the sender of
    // this datagram.
    EXPECT_EQ(Ws("sendto", a, "x", 1, 0, address(witness.LocalAddress()->port), 16), 1u);
    uint8_t byte[1];
    return {a, Ws("socket", 2, 2, 0), address(witness.Receive(byte).sender->port)};
  }

  // More than the largest UDP datagram can carry, for the test of a send that is too long.
  const uint32_t buffer_ = Alloc(70000);
};

TEST_F(Winsock, StartsAsVersionTwoWhateverIsAsked) {
  // The 32-bit structure ends at 400, in the middle of this word. Its lower half must be cleared
  // and the upper half, beyond the end, left alone.
  Wr32(buffer_ + 398, 0xFFFFFFFF);
  // By ordinal, 115 is WSAStartup. The guest asks for version 1.1 here.
  EXPECT_EQ(Ws("#115", 0x0101, buffer_), 0u);
  EXPECT_EQ(Rd32(buffer_), 0x02020202u);
  EXPECT_EQ(GStr(buffer_ + 4) + GStr(buffer_ + 261), "WinSock 2.0Running");
  EXPECT_EQ(Rd32(buffer_ + 398), 0xFFFF0000);
}

TEST_F(Winsock, DatagramsGoThereAndBack) {
  const auto [a, b, address_of_a] = Sockets();
  // Ones mark the sender's 16 bytes, of which the length admits only 8, so anything written too
  // far shows.
  const uint32_t sender = Words({1, 1, 1, 1}), length = Words({8}), count = Words({0});
  EXPECT_EQ(Ws("sendto", b, "hello", 5, 0x8000, address_of_a, 16), 5u);  // Linux would hold it back
  EXPECT_TRUE(
      test::WaitUntil([&] { return Ws("ioctlsocket", a, 0x4004667F, count), Rd32(count); }));
  EXPECT_EQ(Rd32(count), 5u);
  // Flag 2 only peeks. Four bytes of room for five give 10040, message too long, but those four
  // are still delivered.
  EXPECT_EQ(Error("recvfrom", a, buffer_, 4, 2, sender, length), 10040u);
  EXPECT_EQ(GStr(buffer_), "hell");
  // Reports the size of the whole address, not the 8 bytes that were copied. The next lines
  // confirm the IP and the untouched 1 behind it.
  EXPECT_EQ(Rd32(length), 16u);
  EXPECT_EQ(Rd64(sender + 4), 0x1'0100007Fu);
  // Peeking has left the datagram in the queue, and the length, now 16, admits the whole address
  // to reply to.
  EXPECT_EQ(Ws("recvfrom", a, buffer_, 5, 0, sender, length), 5u);
  EXPECT_EQ(Ws("sendto", a, "back", 4, 0, sender, 16), 4u);
  EXPECT_EQ(Ws("recvfrom", b, buffer_, 70000, 0, sender, length), 4u);
  EXPECT_EQ(Rd64(sender), Rd64(address_of_a));
}

TEST_F(Winsock, DatagramsGoOverIpv6) {
  const auto address = [this](uint16_t port) {
    // 28 bytes: family 23 with the port, the flow label, four words of address that spell ::1, and
    // the scope.
    return Words({23 | Ws("htons", port) << 16, 0, 0, 0, 0, 0x01000000, 0});
  };
  platform::Socket witness;
  const platform::SocketAddress loopback = *platform::ParseAddress(platform::Family::kIpv6, "::1");
  // Many containers have IPv6 switched off. The guest then has to hear just that.
  if (Failed(witness.Open(loopback.family, platform::Socket::kDatagram))) {
    EXPECT_EQ(Error("socket", 23, 2, 17), 10047u);
    return;
  }
  if (Failed(witness.Bind(loopback))) {
    EXPECT_EQ(Error("bind", Ws("socket", 23, 2, 17), address(0), 28), 10049u);
    return;
  }
  const uint32_t address_of_witness = address(witness.LocalAddress()->port);

  const uint32_t socket = Ws("socket", 23, 2, 17);
  // The witness holds this port already, hence 10048, address in use.
  EXPECT_EQ(Error("bind", socket, address_of_witness, 28), 10048u);
  EXPECT_EQ(Ws("bind", socket, address(0), 28), 0u);
  // One byte short of an IPv6 address.
  EXPECT_EQ(Error("sendto", socket, "x", 1, 0, address_of_witness, 27), 10047u);
  ASSERT_EQ(Ws("sendto", socket, "x", 1, 0, address_of_witness, 28), 1u);
  uint8_t byte[1];
  const platform::SocketAddress guest = witness.Receive(byte).sender.value();
  EXPECT_EQ(guest.ip_text(), "::1");
  witness.Send(byte, guest);

  // Room for 16 of 28 bytes at first. The nines show where writing stopped, here and after the
  // second call, which offers 32 and must use 28.
  const uint32_t sender = Words({9, 9, 9, 9, 9, 9, 9, 9}), length = Words({16});
  EXPECT_EQ(Ws("recvfrom", socket, buffer_, 9, 2, sender, length), 1u);
  EXPECT_EQ(Rd32(length), 28u);
  EXPECT_EQ(Rd32(sender + 16), 9u) << "beyond the room that there was";
  Wr32(length, 32);
  EXPECT_EQ(Ws("recvfrom", socket, buffer_, 9, 0, sender, length), 1u);
  using Address = std::array<uint32_t, 7>;
  EXPECT_EQ(Rd<Address>(sender), Rd<Address>(address_of_witness));
  EXPECT_EQ(std::pair(Rd32(length), Rd32(sender + 28)), std::pair(28u, 9u));
}

TEST_F(Winsock, ServesASixtyFourBitGuest) {
  // The same check as for 32 bits, but with wider pointers and their fields moved to the front the
  // structure ends at 408.
  Wr32(buffer_ + 406, 0xFFFFFFFF);
  EXPECT_EQ(Ws64("WSAStartup", {0x0202, buffer_}), 0u);
  EXPECT_EQ(Rd32(buffer_), 0x02020202u);
  EXPECT_EQ(GStr(buffer_ + 16) + GStr(buffer_ + 273), "WinSock 2.0Running");
  EXPECT_EQ(Rd32(buffer_ + 406), 0xFFFF0000);
  // The failure must fill all 64 bits, as a socket is as wide as a pointer there.
  EXPECT_EQ(Ws64("socket", {17, 2, 0}), UINT64_MAX);
  EXPECT_EQ(Ws64("WSAGetLastError", {}), 10047u);

  // Above an argument of 32 bits, its register or stack slot holds anything.
  constexpr uint64_t kJunk = 0xDEADBEEF'00000000;
  const uint32_t sender = Alloc(16), length = Words({16});
  const auto [a, unused, address_of_a] = Sockets();
  const uint64_t b = Ws64("socket", {kJunk | 2, kJunk | 2, kJunk});
  ASSERT_EQ(Ws64("sendto", {b, Text("hello"), kJunk | 5, kJunk, address_of_a, kJunk | 16}), 5u);
  EXPECT_EQ(Ws64("recvfrom", {a, buffer_, kJunk | 9, kJunk, sender, length}), 5u);
  EXPECT_EQ(GStr(buffer_), "hello");
  // The size of the buffer is a full 64-bit number, unlike the family. Cut to 32 bits it would be
  // 0, and the call would fail.
  EXPECT_EQ(Ws64("inet_ntop", {kJunk | 2, sender + 4, buffer_, 1ull << 32}), buffer_);
  EXPECT_EQ(GStr(buffer_), "127.0.0.1");
  EXPECT_EQ(Ws64("closesocket", {b}), 0u);
  EXPECT_EQ(static_cast<uint32_t>(Ws64("closesocket", {b})), kFailed);
}

TEST_F(Winsock, FailsWithWinsocksCodes) {
  const auto [a, b, address_of_a] = Sockets();
  EXPECT_EQ(Error("socket", 17, 2, 0), 10047u);
  // 15 bytes are one too few for an IPv4 address, just as 27 are for the IPv6 one below.
  EXPECT_EQ(Error("bind", b, address_of_a, 15), 10047u);
  EXPECT_EQ(Error("bind", b, Words({23, 0, 0, 0, 0, 0, 0}), 27), 10047u);
  EXPECT_EQ(Error("bind", b, address_of_a, 16), 10048u);
  EXPECT_EQ(Error("sendto", b, buffer_, 70000, 0, address_of_a, 16), 10040u);
  EXPECT_EQ(Error("sendto", b, buffer_, -1, 0, address_of_a, 16), 10022u);
  EXPECT_EQ(Error("sendto", Ws("socket", 2, 1, 0), "x", 1, 0, 0, 0), 10050u);  // and no signal
  EXPECT_EQ(Error("ioctlsocket", a, 0x40047307, buffer_), 10022u);
  // Makes the socket non-blocking, so that the receive below returns 10035, would block, instead
  // of waiting for a datagram that nobody sends.
  EXPECT_EQ(Ws("ioctlsocket", a, 0x8004667E, Words({1})), 0u);
  EXPECT_EQ(Error("recvfrom", a, buffer_, 9, 0, 0, 0), 10035u);
  // The last error belongs to each thread: a new one sees 0, although this one has just failed.
  std::thread([] {
    Ctx other;
    EXPECT_EQ(hle::FindHandler("ws2_32.dll", "WSAGetLastError")->fn(other), 0u);
  }).join();
  // A valid handle, but to something other than a socket.
  EXPECT_EQ(Error("closesocket", Kernel("CreateEventA", 0, 0, 0, 0)), 10038u);
  EXPECT_EQ(Ws("closesocket", a), 0u);
  EXPECT_EQ(Error("closesocket", a), 10038u);
}

TEST_F(Winsock, ClosingASocketEndsTheWaitForADatagram) {
  const uint32_t socket = Sockets().a;
  std::atomic<bool> waits = false;
  std::atomic<uint32_t> error = 0;
  const gaddr receive = Function(1, [&](Ctx&) {
    // Set just before the call, so it cannot prove that the wait has begun. The pause below leaves
    // time for that: closed too early, the socket would give another error than 10004,
    // interrupted.
    waits = true;
    error = Error("recvfrom", socket, buffer_, 9, 0, 0, 0);
    return 0;
  });
  const uint32_t thread = Kernel("CreateThread", 0, 0, receive, 0, 0, 0);
  EXPECT_TRUE(test::WaitUntil([&] { return waits.load(); }));
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(Ws("closesocket", socket), 0u);
  ASSERT_EQ(Kernel("WaitForSingleObject", thread, 10'000), 0u);
  EXPECT_EQ(error, 10004u);
}

TEST_F(Winsock, ConvertsNumbersAndAddresses) {
  // Only the low 16 bits count: 0x5678 becomes 0x7856.
  EXPECT_EQ(Ws("htons", 0x12345678), 0x7856u);
  EXPECT_EQ(Ws("ntohl", 0x12345678), 0x78563412u);
  const uint32_t ip = Alloc(16);
  // 10 is the family's number on Linux. The guest has to use 23.
  EXPECT_EQ(Error("inet_pton", 10, "::1", ip), 10047u);
  // Text that is no address returns 0, which is not the failure value.
  EXPECT_EQ(Ws("inet_pton", 2, "192.168.0", ip), 0u);
  EXPECT_EQ(Ws("inet_pton", 2, "192.168.0.1", ip), 1u);
  // Read as 64 bits to show that just four bytes were written.
  EXPECT_EQ(Rd64(ip), 0x0100A8C0u);
  // The text has 11 characters and needs a twelfth byte for its end.
  EXPECT_EQ(Ws("inet_ntop", 2, ip, buffer_, 11), 0u);
  EXPECT_EQ(Ws("WSAGetLastError"), 10022u);
  EXPECT_EQ(GStr(Ws("inet_ntop", 2, ip, buffer_, 12)), "192.168.0.1");
  EXPECT_EQ(Ws("inet_pton", 23, "FE80:0::0:1", ip), 1u);
  EXPECT_EQ(GStr(Ws("inet_ntop", 23, ip, buffer_, 64)), "fe80::1");
}

}  // namespace
}  // namespace recomp
