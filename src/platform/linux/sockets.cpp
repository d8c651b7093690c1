/*
 * Offers sockets that report Windows error codes on top of the Linux calls. Addresses go into the
 * kernel through ToHost and come back through FromHost, and WsaError translates what errno says
 * after a failure. Accepting, sending, receiving and the wait in Connect are repeated when a
 * signal interrupts them. A Socket owns one descriptor, which Open or Accept sets, the other
 * methods use and the destructor closes.
 */
#include "platform/sockets.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/tcp.h>  // its tcp_info knows the window, which the C library's does not
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/scope_exit.h"

namespace recomp::platform {
namespace {

using enum SocketError;

// Open hands the type to the system unchanged, so the two numberings have to agree.
static_assert(Socket::kStream == SOCK_STREAM && Socket::kDatagram == SOCK_DGRAM);

constexpr int kTcpRtoMaxMs = 44;  // Linux 6.15 and later; the headers may be older

// The first entry lets a pending error of 0 in Connect pass as success. A number that is not
// listed becomes kWsaENetDown.
constexpr std::pair<int, SocketError> kErrors[] = {
    {0, kNone},
    {EAGAIN, kWsaEWouldBlock},
    {EINPROGRESS, kWsaEWouldBlock},
    {EACCES, kWsaEAcces},
    {EPERM, kWsaEAcces},
    {EINVAL, kWsaEInval},
    {ENOTSOCK, kWsaENotSock},
    {EBADF, kWsaENotSock},
    {EMSGSIZE, kWsaEMsgSize},
    {EAFNOSUPPORT, kWsaEAfNoSupport},
    {EADDRINUSE, kWsaEAddrInUse},
    {EADDRNOTAVAIL, kWsaEAddrNotAvail},
    {ENETUNREACH, kWsaENetUnreach},
    {ECONNRESET, kWsaEConnReset},
    {ETIMEDOUT, kWsaETimedOut},
    {ECONNREFUSED, kWsaEConnRefused},
    {EHOSTUNREACH, kWsaEHostUnreach},
};

SocketError WsaError(int host_error) {
  for (const auto& [host, ours] : kErrors) {
    if (host == host_error) return ours;
  }
  return kWsaENetDown;
}

// Reads errno, so nothing that may change it can come between the system call and this.
SocketError ErrorOf(ssize_t result) {
  return result < 0 ? WsaError(errno) : kNone;
}

// Repeats a call that a signal broke off. Any other failure is returned with errno still set for
// the caller to read.
template <class Call>
auto Uninterrupted(Call call) {
  for (;;) {
    if (const auto result = call(); result >= 0 || errno != EINTR) return result;
  }
}

int HostFamily(Family family) {
  return family == Family::kIpv4 ? AF_INET : AF_INET6;
}

int HostFlags(TransferFlags flags) {
  return (flags.out_of_band ? MSG_OOB : 0) | (flags.peek ? MSG_PEEK : 0) |
         (flags.dont_route ? MSG_DONTROUTE : 0);
}

// The size starts as the room in the union, which getsockname and getpeername need to be told, and
// ToHost cuts it to the length of the real address. The storage is zeroed, so an address that the
// system never filled in has no known family and FromHost gives std::nullopt for it.
struct HostAddress {
  union {
    sockaddr_storage storage{};
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6;
  };
  socklen_t size = sizeof storage;
};

// Only the port changes its byte order; the bytes of the IP are kept in network order and are
// copied as they are.
HostAddress ToHost(const SocketAddress& address) {
  HostAddress host;
  if (address.family == Family::kIpv4) {
    host.v4 = {.sin_family = AF_INET, .sin_port = htons(address.port)};
    std::memcpy(&host.v4.sin_addr, address.ip.data(), sizeof host.v4.sin_addr);
    host.size = sizeof host.v4;
  } else {
    host.v6 = {AF_INET6, htons(address.port), address.flow, {}, address.scope};
    std::memcpy(&host.v6.sin6_addr, address.ip.data(), sizeof host.v6.sin6_addr);
    host.size = sizeof host.v6;
  }
  return host;
}

// The whole address of its family must lie behind the reference, since an IPv6 one is longer than
// a plain sockaddr. For IPv4 the family stays at the default of SocketAddress.
std::optional<SocketAddress> FromHost(const sockaddr& host) {
  SocketAddress address;
  if (host.sa_family == AF_INET) {
    sockaddr_in v4;
    std::memcpy(&v4, &host, sizeof v4);
    address.port = ntohs(v4.sin_port);
    std::memcpy(address.ip.data(), &v4.sin_addr, sizeof v4.sin_addr);
  } else if (host.sa_family == AF_INET6) {
    sockaddr_in6 v6;
    std::memcpy(&v6, &host, sizeof v6);
    address = {Family::kIpv6, {}, ntohs(v6.sin6_port), v6.sin6_flowinfo, v6.sin6_scope_id};
    std::memcpy(address.ip.data(), &v6.sin6_addr, sizeof v6.sin6_addr);
  } else {
    return std::nullopt;
  }
  return address;
}

// A failure is not reported: an option that the kernel does not know simply has no effect.
void SetOption(int fd, int level, int option, int value = 1) {
  ::setsockopt(fd, level, option, &value, sizeof value);
}

int Milliseconds(std::chrono::milliseconds time) {
  return static_cast<int>(time.count());
}

}  // namespace

std::string SocketAddress::ip_text() const {
  char text[INET6_ADDRSTRLEN] = {};
  ::inet_ntop(HostFamily(family), ip.data(), text, sizeof text);
  return text;
}

std::optional<SocketAddress> ParseAddress(Family family, const std::string& text) {
  SocketAddress address{family};
  if (::inet_pton(HostFamily(family), text.c_str(), address.ip.data()) != 1) return std::nullopt;
  return address;
}

// Waits for the name lookup and takes the first address found. Its port is 0, as no service is
// asked for.
std::optional<SocketAddress> ResolveIpv4(const std::string& name) {
  const addrinfo wanted{.ai_family = AF_INET};
  addrinfo* list = nullptr;
  if (::getaddrinfo(name.c_str(), nullptr, &wanted, &list) != 0) return std::nullopt;
  const ScopeExit free_list([list] { ::freeaddrinfo(list); });
  return FromHost(*list->ai_addr);
}

std::vector<Network> Networks() {
  ifaddrs* list = nullptr;
  if (::getifaddrs(&list) != 0) return {};
  const ScopeExit free_list([list] { ::freeifaddrs(list); });
  std::vector<Network> networks;
  size_t running = 0;
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    if (!(entry->ifa_flags & IFF_UP) || !(entry->ifa_flags & IFF_BROADCAST)) continue;
    // After this check FromHost is sure to find an IPv4 address, so its result can be dereferenced
    // below.
    if (!entry->ifa_addr || !entry->ifa_netmask || entry->ifa_addr->sa_family != AF_INET) continue;
    // From the mask, since an address that was set by hand often names no broadcast address.
    const SocketAddress own = *FromHost(*entry->ifa_addr);
    const SocketAddress mask = FromHost(*entry->ifa_netmask).value_or(kBroadcast);
    SocketAddress broadcast = own;
    for (size_t i = 0; i < own.ip_bytes().size(); ++i) broadcast.ip[i] |= ~mask.ip[i];
    // Networks that are running come first, each group in the system's order. With A down, then B
    // and C running, the list grows from A to B, A and then to B, C, A.
    const size_t place = entry->ifa_flags & IFF_RUNNING ? running++ : networks.size();
    networks.insert(networks.begin() + static_cast<ptrdiff_t>(place), {own, broadcast});
  }
  return networks;
}

Socket::~Socket() {
  if (fd_ >= 0) ::close(fd_);
}

SocketError Socket::Open(Family family, int type, int protocol) {
  *this = {};
  // With SOCK_CLOEXEC, programs that we start do not inherit the descriptor and keep the port
  // busy.
  fd_ = ::socket(HostFamily(family), type | SOCK_CLOEXEC, protocol);
  if (fd_ < 0) return WsaError(errno);
  // As on Windows, the two families do not take each other's ports.
  if (family == Family::kIpv6) SetOption(fd_, IPPROTO_IPV6, IPV6_V6ONLY);
  return kNone;
}

SocketError Socket::SetNonBlocking(bool on) {
  int value = on;
  return ErrorOf(::ioctl(fd_, FIONBIO, &value));
}

// Without this the system refuses to send to a broadcast address.
void Socket::AllowBroadcast() {
  SetOption(fd_, SOL_SOCKET, SO_BROADCAST);
}

void Socket::AllowAddressReuse() {
  SetOption(fd_, SOL_SOCKET, SO_REUSEADDR);
}

// Small writes then leave at once instead of waiting for the receipt of earlier ones.
void Socket::SendWithoutDelay() {
  SetOption(fd_, IPPROTO_TCP, TCP_NODELAY);
}

void Socket::KeepAlive(std::chrono::seconds limit, std::chrono::seconds longest_pause) {
  // A probe each second. A peer that was full tells of its new room only once; when that gets lost,
  // the answer to the next probe says it.
  SetOption(fd_, IPPROTO_TCP, TCP_KEEPIDLE, 1);
  SetOption(fd_, IPPROTO_TCP, TCP_KEEPINTVL, 1);
  SetOption(fd_, SOL_SOCKET, SO_KEEPALIVE);
  // How long probes, and data that waits for its receipt, may stay without any answer.
  SetOption(fd_, IPPROTO_TCP, TCP_USER_TIMEOUT, Milliseconds(limit));
  // Limits how far the pause between repeated transmissions can grow. Kernels without this option
  // refuse it, and the settings above still hold.
  SetOption(fd_, IPPROTO_TCP, kTcpRtoMaxMs, Milliseconds(longest_pause));
}

SocketError Socket::Bind(const SocketAddress& address) {
  const HostAddress host = ToHost(address);
  return ErrorOf(::bind(fd_, &host.any, host.size));
}

SocketError Socket::Listen(int backlog) {
  return ErrorOf(::listen(fd_, backlog));
}

Socket Socket::Accept() {
  Socket accepted;
  // The new socket starts out blocking even if the listening one is not, as Linux does not pass
  // that mode on. After a failure its descriptor is negative.
  accepted.fd_ = Uninterrupted([&] { return ::accept4(fd_, nullptr, nullptr, SOCK_CLOEXEC); });
  return accepted;
}

// The patience covers the wait below. On a blocking socket the first call may itself wait for
// longer.
SocketError Socket::Connect(const SocketAddress& address, std::chrono::milliseconds patience) {
  using Clock = std::chrono::steady_clock;
  const auto deadline = Clock::now() + patience;
  const HostAddress host = ToHost(address);
  if (::connect(fd_, &host.any, host.size) == 0) return kNone;
  // After EINTR, too, the connection is still being made in the background, so the call is not
  // repeated but its outcome awaited.
  if (errno != EINPROGRESS && errno != EINTR) return WsaError(errno);

  const int ready = Uninterrupted([&] {
    // Counted anew after each signal, so that signals do not prolong the wait. Rounding up turns
    // 0.3 ms into 1 rather than giving up early; a deadline that has passed gives 0, since a
    // negative number would make poll wait without end.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
    pollfd writable{.fd = fd_, .events = POLLOUT};
    return ::poll(&writable, 1, std::max(0, static_cast<int>(left.count())));
  });
  if (ready == 0) return kWsaETimedOut;
  // A socket also becomes writable when connecting has failed; only SO_ERROR tells the two apart.
  int pending = 0;
  socklen_t size = sizeof pending;
  if (ready < 0 || ::getsockopt(fd_, SOL_SOCKET, SO_ERROR, &pending, &size) != 0) pending = errno;
  return WsaError(pending);
}

std::optional<SocketAddress> Socket::LocalAddress() const {
  HostAddress host;
  return ::getsockname(fd_, &host.any, &host.size) == 0 ? FromHost(host.any) : std::nullopt;
}

std::optional<SocketAddress> Socket::PeerAddress() const {
  HostAddress host;
  return ::getpeername(fd_, &host.any, &host.size) == 0 ? FromHost(host.any) : std::nullopt;
}

// A stream may take fewer bytes than offered; the caller has to send the rest. Without an address
// they go to the connected peer.
Transfer Socket::Send(std::span<const uint8_t> bytes, const std::optional<SocketAddress>& to,
                      TransferFlags flags) {
  const HostAddress host = to ? ToHost(*to) : HostAddress{};
  const ssize_t sent = Uninterrupted([&] {
    // MSG_NOSIGNAL turns the SIGPIPE for a connection that the peer has closed into an ordinary
    // error.
    return ::sendto(fd_, bytes.data(), bytes.size(), HostFlags(flags) | MSG_NOSIGNAL,
                    to ? &host.any : nullptr, to ? host.size : 0);
  });
  if (sent < 0) return {.error = WsaError(errno)};
  return {static_cast<size_t>(sent)};
}

Transfer Socket::Receive(std::span<uint8_t> buffer, TransferFlags flags) {
  HostAddress sender;
  iovec part{buffer.data(), buffer.size()};
  msghdr message{
      .msg_name = &sender.any, .msg_namelen = sender.size, .msg_iov = &part, .msg_iovlen = 1};
  const ssize_t size = Uninterrupted([&] { return ::recvmsg(fd_, &message, HostFlags(flags)); });
  if (size < 0) return {.error = WsaError(errno)};
  // A datagram that did not fit gives both a count and an error: 1500 bytes into a buffer of 1000
  // give 1000 and kWsaEMsgSize. The rest is lost unless it was only peeked at. On a stream, 0
  // bytes for a buffer with room mean that the peer has finished sending.
  return {static_cast<size_t>(size), message.msg_flags & MSG_TRUNC ? kWsaEMsgSize : kNone,
          FromHost(sender.any)};
}

void Socket::WakeReceivers() {
  ::shutdown(fd_, SHUT_RDWR);  // of a datagram socket without a peer too, although that then fails
}

size_t Socket::Unconfirmed() const {
  int size = 0;
  ::ioctl(fd_, TIOCOUTQ, &size);  // tells the last size for ever once the connection is broken
  // With no events asked for, poll reports only errors and hang-ups, so 0 means that the
  // connection still stands.
  pollfd broken{.fd = fd_};
  return ::poll(&broken, 1, 0) == 0 ? static_cast<size_t>(size) : 0;
}

size_t Socket::PeerRoom() const {
  // In this order: what arrives in between then only makes the answer too small.
  const size_t under_way = Unconfirmed();
  tcp_info info{.tcpi_snd_wnd = UINT32_MAX};  // stays so where the system does not tell
  socklen_t size = sizeof info;
  ::getsockopt(fd_, IPPROTO_TCP, TCP_INFO, &info, &size);
  // Never below zero: a window of 60000 with 20000 under way leaves 40000, one of 10000 leaves 0.
  return info.tcpi_snd_wnd - std::min<size_t>(info.tcpi_snd_wnd, under_way);
}

// For a datagram socket this is the size of the next datagram, not of all that wait. The count is
// meaningful only without an error.
SocketError Socket::BytesReadable(uint32_t& count) const {
  return ErrorOf(::ioctl(fd_, FIONREAD, &count));
}

}  // namespace recomp::platform
