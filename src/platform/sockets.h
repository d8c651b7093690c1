// Internet sockets. No call raises a signal or is cut short by one, and no child process inherits a
// socket.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace recomp::platform {

// Numbered as Winsock numbers them, on every host: the game and the log get these values.
enum class SocketError : uint32_t {
  kNone = 0,
  kWsaEIntr = 10004,
  kWsaEAcces = 10013,
  kWsaEInval = 10022,
  kWsaEWouldBlock = 10035,
  kWsaENotSock = 10038,
  kWsaEMsgSize = 10040,
  kWsaEAfNoSupport = 10047,
  kWsaEAddrInUse = 10048,
  kWsaEAddrNotAvail = 10049,
  kWsaENetDown = 10050,  // also whatever has no name here
  kWsaENetUnreach = 10051,
  kWsaEConnReset = 10054,
  kWsaETimedOut = 10060,
  kWsaEConnRefused = 10061,
  kWsaEHostUnreach = 10065,
};

constexpr bool Failed(SocketError error) {
  return error != SocketError::kNone;
}

enum class Family { kIpv4, kIpv6 };

// As it stands this is any port on all IPv4 interfaces.
struct SocketAddress {
  Family family = Family::kIpv4;
  std::array<uint8_t, 16> ip{};  // in network order; IPv4 uses the first four
  uint16_t port = 0;
  uint32_t flow = 0;  // IPv6 only, in network order
  uint32_t scope = 0;

  std::span<const uint8_t> ip_bytes() const {
    return std::span(ip).first(family == Family::kIpv4 ? 4 : ip.size());
  }
  std::string ip_text() const;
};

inline constexpr SocketAddress kLoopback{.ip = {127, 0, 0, 1}};
inline constexpr SocketAddress kBroadcast{.ip = {255, 255, 255, 255}};

std::optional<SocketAddress> ParseAddress(Family family, const std::string& text);

// A dotted address, or the first IPv4 address of a host's name. May wait for a name server.
std::optional<SocketAddress> ResolveIpv4(const std::string& name);

// An IPv4 network that this machine is on with others. Those with nobody at the other end, such as
// one whose cable is out, come last.
struct Network {
  SocketAddress own;  // the machine's address there
  SocketAddress broadcast;
};
std::vector<Network> Networks();

struct TransferFlags {
  bool out_of_band = false;
  bool peek = false;
  bool dont_route = false;
};

struct Transfer {
  size_t size = 0;
  SocketError error = SocketError::kNone;
  std::optional<SocketAddress> sender;  // of a received datagram
};

// Owns its socket. Without one, every operation fails.
class Socket {
 public:
  static constexpr int kStream = 1;
  static constexpr int kDatagram = 2;

  Socket() = default;
  Socket(Socket&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Socket& operator=(Socket other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~Socket();

  SocketError Open(Family family, int type, int protocol = 0);
  explicit operator bool() const { return fd_ >= 0; }

  SocketError SetNonBlocking(bool on);
  void AllowBroadcast();
  void AllowAddressReuse();
  void SendWithoutDelay();
  // The connection fails about this long after the other machine has vanished without a word. It
  // also fails when the other end reads nothing for that long and was sent more than PeerRoom().
  // What waits for its receipt is sent again after ever longer pauses; `longest_pause` bounds them
  // where the system can.
  void KeepAlive(std::chrono::seconds limit, std::chrono::seconds longest_pause);

  SocketError Bind(const SocketAddress& address);
  SocketError Listen(int backlog);
  Socket Accept();  // none when nobody waits
  // A non-blocking socket waits for the answer too, but no longer than this.
  SocketError Connect(const SocketAddress& address, std::chrono::milliseconds patience);

  std::optional<SocketAddress> LocalAddress() const;
  std::optional<SocketAddress> PeerAddress() const;

  Transfer Send(std::span<const uint8_t> bytes, const std::optional<SocketAddress>& to = {},
                TransferFlags flags = {});
  // A datagram that is longer than the buffer fills it, and fails with kWsaEMsgSize.
  Transfer Receive(std::span<uint8_t> buffer, TransferFlags flags = {});
  SocketError BytesReadable(uint32_t& count) const;
  // Ends the waits of other threads in Receive, for good.
  void WakeReceivers();
  // What the other end of a stream has been sent and may still confirm.
  size_t Unconfirmed() const;
  // What it still has room for beside that.
  size_t PeerRoom() const;

 private:
  int fd_ = -1;
};

}  // namespace recomp::platform
