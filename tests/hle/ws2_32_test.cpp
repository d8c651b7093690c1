#include <gtest/gtest.h>

#include <thread>

#include "platform/sockets.h"
#include "runtime/guest_process.h"
#include "wait_until.h"

namespace recomp {
namespace {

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
    Ws("WSASetLastError", 0);
    EXPECT_EQ(Ws(name, args...), kFailed) << name;
    return Ws("WSAGetLastError");
  }

  // On the loopback address, at a port that the host's system has found free. The guest cannot ask
  // for that port, so it sends a first datagram to a witness.
  struct Pair {
    uint32_t a, b, address_of_a;
  };
  Pair Sockets() {
    platform::Socket witness;
    witness.Open(platform::Family::kIpv4, platform::Socket::kDatagram);
    witness.Bind(platform::kLoopback);
    const auto address = [this](uint16_t port) {
      return Words({2 | Ws("htons", port) << 16, 0x0100007F, 0, 0});
    };
    const uint32_t a = Ws("socket", 2, 2, 17);
    EXPECT_EQ(Ws("bind", a, address(0), 16), 0u);
    EXPECT_EQ(Ws("sendto", a, "x", 1, 0, address(witness.LocalAddress()->port), 16), 1u);
    uint8_t byte[1];
    return {a, Ws("socket", 2, 2, 0), address(witness.Receive(byte).sender->port)};
  }

  const uint32_t buffer_ = Alloc(70000);
};

TEST_F(Winsock, StartsAsVersionTwoWhateverIsAsked) {
  Wr32(buffer_ + 398, 0xFFFFFFFF);
  EXPECT_EQ(Ws("#115", 0x0101, buffer_), 0u);
  EXPECT_EQ(Rd32(buffer_), 0x02020202u);
  EXPECT_EQ(GStr(buffer_ + 4) + GStr(buffer_ + 261), "WinSock 2.0Running");
  EXPECT_EQ(Rd32(buffer_ + 398), 0xFFFF0000);
}

TEST_F(Winsock, DatagramsGoThereAndBack) {
  const auto [a, b, address_of_a] = Sockets();
  const uint32_t sender = Words({1, 1, 1, 1}), length = Words({8}), count = Words({0});
  EXPECT_EQ(Ws("sendto", b, "hello", 5, 0x8000, address_of_a, 16), 5u);  // Linux would hold it back
  EXPECT_TRUE(
      test::WaitUntil([&] { return Ws("ioctlsocket", a, 0x4004667F, count), Rd32(count); }));
  EXPECT_EQ(Rd32(count), 5u);
  EXPECT_EQ(Error("recvfrom", a, buffer_, 4, 2, sender, length), 10040u);
  EXPECT_EQ(GStr(buffer_), "hell");
  EXPECT_EQ(Rd32(length), 16u);
  EXPECT_EQ(Rd64(sender + 4), 0x1'0100007Fu);
  EXPECT_EQ(Ws("recvfrom", a, buffer_, 5, 0, sender, length), 5u);
  EXPECT_EQ(Ws("sendto", a, "back", 4, 0, sender, 16), 4u);
  EXPECT_EQ(Ws("recvfrom", b, buffer_, 70000, 0, sender, length), 4u);
  EXPECT_EQ(Rd64(sender), Rd64(address_of_a));
}

TEST_F(Winsock, FailsWithWinsocksCodes) {
  const auto [a, b, address_of_a] = Sockets();
  EXPECT_EQ(Error("socket", 17, 2, 0), 10047u);
  EXPECT_EQ(Error("bind", b, address_of_a, 15), 10047u);
  EXPECT_EQ(Error("bind", b, Words({23, 0, 0, 0, 0, 0, 0}), 27), 10047u);
  EXPECT_EQ(Error("bind", b, address_of_a, 16), 10048u);
  EXPECT_EQ(Error("sendto", b, buffer_, 70000, 0, address_of_a, 16), 10040u);
  EXPECT_EQ(Error("sendto", b, buffer_, -1, 0, address_of_a, 16), 10022u);
  EXPECT_EQ(Error("sendto", Ws("socket", 2, 1, 0), "x", 1, 0, 0, 0), 10050u);  // and no signal
  EXPECT_EQ(Error("ioctlsocket", a, 0x40047307, buffer_), 10022u);
  EXPECT_EQ(Ws("ioctlsocket", a, 0x8004667E, Words({1})), 0u);
  EXPECT_EQ(Error("recvfrom", a, buffer_, 9, 0, 0, 0), 10035u);
  std::thread([] {
    Ctx other;
    EXPECT_EQ(hle::FindHandler("ws2_32.dll", "WSAGetLastError")->fn(other), 0u);
  }).join();
  EXPECT_EQ(Error("closesocket", Kernel("CreateEventA", 0, 0, 0, 0)), 10038u);
  EXPECT_EQ(Ws("closesocket", a), 0u);
  EXPECT_EQ(Error("closesocket", a), 10038u);
}

TEST_F(Winsock, ConvertsNumbersAndAddresses) {
  EXPECT_EQ(Ws("htons", 0x12345678), 0x7856u);
  EXPECT_EQ(Ws("ntohl", 0x12345678), 0x78563412u);
  const uint32_t ip = Alloc(16);
  EXPECT_EQ(Error("inet_pton", 10, "::1", ip), 10047u);
  EXPECT_EQ(Ws("inet_pton", 2, "192.168.0", ip), 0u);
  EXPECT_EQ(Ws("inet_pton", 2, "192.168.0.1", ip), 1u);
  EXPECT_EQ(Rd64(ip), 0x0100A8C0u);
  EXPECT_EQ(Ws("inet_ntop", 2, ip, buffer_, 11), 0u);
  EXPECT_EQ(Ws("WSAGetLastError"), 10022u);
  EXPECT_EQ(GStr(Ws("inet_ntop", 2, ip, buffer_, 12)), "192.168.0.1");
  EXPECT_EQ(Ws("inet_pton", 23, "FE80:0::0:1", ip), 1u);
  EXPECT_EQ(GStr(Ws("inet_ntop", 23, ip, buffer_, 64)), "fe80::1");
}

}  // namespace
}  // namespace recomp
