// The part of Winsock 2 that the game imports, on the host's sockets. Data passes through host
// buffers: a system call fails on a closed guest page, where a copy would have it fetched.
#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "hle/answer.h"
#include "hle/kernel32/objects.h"
#include "platform/sockets.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

using platform::Family;
using platform::SocketAddress;
using platform::SocketError;
using enum platform::SocketError;

constexpr uint32_t kSocketError = 0xFFFFFFFF;
constexpr uint16_t kAfInet = 2;
// This is the Windows number. Other systems number IPv6 differently, which is why FamilyOf maps
// the value instead of passing it on.
constexpr uint16_t kAfInet6 = 23;
constexpr uint16_t kVersion = 0x0202;

constexpr uint32_t kSetNonBlocking = 0x8004667E;
constexpr uint32_t kCountReadable = 0x4004667F;

constexpr uint32_t kMsgOutOfBand = 1;
constexpr uint32_t kMsgPeek = 2;
constexpr uint32_t kMsgDontRoute = 4;

// Caps the host buffer of a receive whatever length the guest names. At 65536 bytes it is still
// larger than any UDP payload, so the cap cuts no datagram short.
constexpr int32_t kLargestDatagram = 0x10000;

// Byte offsets into the guest's WSADATA. The 64-bit form has its counts and vendor pointer ahead
// of the texts, so the description starts at 16 instead of 4; the status follows its 257 bytes, at
// 273 or 261.
struct StartupLayout {
  uint32_t size, version, highest_version, description, status;
};
constexpr StartupLayout kStartup32{400, 0, 2, 4, 261};
constexpr StartupLayout kStartup64{408, 0, 2, 16, 273};

// The guest's socket addresses. Ports are in network order.
struct GuestIpv4 {
  uint16_t family, port;
  uint8_t ip[4], zero[8];
};
struct GuestIpv6 {
  uint16_t family, port;
  uint32_t flow;
  std::array<uint8_t, 16> ip;
  uint32_t scope;
};
static_assert(sizeof(GuestIpv4) == 16 && sizeof(GuestIpv6) == 28);

// The handle table and a running call share ownership, so a socket closed by one thread outlives
// the call that another thread is still making on it.
struct SocketObject : KObject {
  SocketObject() : KObject(Type::Socket) {}
  platform::Socket socket;
};

// Each thread has its own, as in Winsock. A call that succeeds leaves the old value in place.
thread_local uint32_t t_wsa_error = 0;

// The enum's value goes to the guest unchanged, so its enumerators must carry the Winsock numbers.
// Callers pass a result of their own where failure is not -1, as inet_ntop does with null.
uint64_t FailWith(SocketError error, uint64_t result = kSocketError) {
  t_wsa_error = static_cast<uint32_t>(error);
  return result;
}

uint64_t Outcome(SocketError error, uint64_t success = 0) {
  return Failed(error) ? FailWith(error) : success;
}

// Null also for a live handle to some other kind of object, so callers answer kWsaENotSock in both
// cases.
std::shared_ptr<SocketObject> SocketOf(uint32_t handle) {
  return std::dynamic_pointer_cast<SocketObject>(GetHandle(handle));
}

uint16_t Swap16(uint16_t value) {
  return __builtin_bswap16(value);
}

std::optional<Family> FamilyOf(uint32_t family) {
  if (family == kAfInet) return Family::kIpv4;
  if (family == kAfInet6) return Family::kIpv6;
  return std::nullopt;
}

platform::TransferFlags FlagsOf(uint32_t flags) {
  return {.out_of_band = (flags & kMsgOutOfBand) != 0,
          .peek = (flags & kMsgPeek) != 0,
          .dont_route = (flags & kMsgDontRoute) != 0};
}

// Both layouts keep family and port in the first four bytes, so the IPv4 form is read first to
// learn which one it is. IPv6 then needs its full 28 bytes: family 23 with a length of 20 gives
// nothing.
std::optional<SocketAddress> ToHost(gaddr address, int32_t length) {
  if (address == 0 || length < int32_t{sizeof(GuestIpv4)}) return std::nullopt;
  const auto v4 = Rd<GuestIpv4>(address);
  SocketAddress host{.port = Swap16(v4.port)};
  if (v4.family == kAfInet) {
    std::ranges::copy(v4.ip, host.ip.begin());
    return host;
  }
  if (v4.family != kAfInet6 || length < int32_t{sizeof(GuestIpv6)}) return std::nullopt;
  const auto v6 = Rd<GuestIpv6>(address);
  return SocketAddress{Family::kIpv6, v6.ip, host.port, v6.flow, v6.scope};
}

// As much as the guest has room for; its length then tells the whole size.
void ToGuest(const std::optional<SocketAddress>& host, gaddr address, gaddr length) {
  const auto put = [&](const auto& guest) {
    const int32_t size = sizeof guest;
    // The guest's length is read as the room it has before the next line overwrites it with the
    // full size. With 8 given for an IPv4 address, 8 bytes are copied and 16 is stored; a negative
    // length copies none.
    std::memcpy(GPtr(address), &guest, std::clamp(Rd<int32_t>(length), 0, size));
    Wr(length, size);
  };
  // With no sender to tell of, a length of 0 says so and the address bytes stay untouched.
  if (!host) {
    Wr32(length, 0);
  } else if (host->family == Family::kIpv4) {
    // The members left out here are zeroed, so the padding the guest sees holds no stray host
    // bytes.
    GuestIpv4 v4{kAfInet, Swap16(host->port)};
    std::copy_n(host->ip.begin(), sizeof v4.ip, v4.ip);
    put(v4);
  } else {
    put(GuestIpv6{kAfInet6, Swap16(host->port), host->flow, host->ip, host->scope});
  }
}

// Games import these functions by name or by ordinal.
struct Export {
  Export(const char* name, const char* ordinal, int32_t nargs, Fn fn)
      : by_name("ws2_32.dll", name, nargs, fn, kAlso64),
        by_ordinal("ws2_32.dll", ordinal, nargs, fn, kAlso64) {}
  Registrar by_name, by_ordinal;
};

// The version that the guest asks for is not looked at: both fields say 2.2. Clearing the whole
// structure first leaves the counts and the vendor pointer zero.
uint64_t ws_WSAStartup(Ctx& c) {
  const gaddr data = Arg(c, 1);
  const StartupLayout& layout = g_proc->x64 ? kStartup64 : kStartup32;
  std::memset(GPtr(data), 0, layout.size);
  Wr16(data + layout.version, kVersion);
  Wr16(data + layout.highest_version, kVersion);
  PutStr(data + layout.description, "WinSock 2.0");
  PutStr(data + layout.status, "Running");
  return 0;
}
const Export r_WSAStartup("WSAStartup", "#115", 2, ws_WSAStartup);

// Startups are not counted, and sockets that are still open stay open.
const Export r_WSACleanup("WSACleanup", "#116", 0, Answer<0>);

uint64_t ws_WSAGetLastError(Ctx&) {
  return t_wsa_error;
}
const Export r_WSAGetLastError("WSAGetLastError", "#111", 0, ws_WSAGetLastError);

uint64_t ws_WSASetLastError(Ctx& c) {
  t_wsa_error = Arg32(c, 0);
  return 0;
}
const Export r_WSASetLastError("WSASetLastError", "#112", 1, ws_WSASetLastError);

// The handle is made only after the socket has opened; on failure the object goes away with its
// last reference. The error result is an invalid handle rather than kSocketError, because callers
// expect a handle here.
uint64_t ws_socket(Ctx& c) {
  const auto family = FamilyOf(Arg32(c, 0));
  const auto type = static_cast<int>(Arg32(c, 1));
  const auto protocol = static_cast<int>(Arg32(c, 2));
  const auto object = std::make_shared<SocketObject>();
  const SocketError error =
      family ? object->socket.Open(*family, type, protocol) : kWsaEAfNoSupport;
  return Failed(error) ? FailWith(error, HandleRet(kInvalidHandle)) : NewHandle(object);
}
const Export r_socket("socket", "#23", 3, ws_socket);

uint64_t ws_closesocket(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const auto object = SocketOf(handle);
  if (!object || !CloseHandleValue(handle)) return FailWith(kWsaENotSock);
  // The handle has to be gone before receivers wake: ws_recvfrom looks it up again after its wait
  // and takes a missing one to mean that the socket was closed. The local reference keeps the
  // object alive for this call.
  object->socket.WakeReceivers();
  return 0;
}
const Export r_closesocket("closesocket", "#3", 1, ws_closesocket);

uint64_t ws_bind(Ctx& c) {
  const auto object = SocketOf(Arg32(c, 0));
  if (!object) return FailWith(kWsaENotSock);
  const auto address = ToHost(Arg(c, 1), static_cast<int32_t>(Arg32(c, 2)));
  return Outcome(address ? object->socket.Bind(*address) : kWsaEAfNoSupport);
}
const Export r_bind("bind", "#2", 3, ws_bind);

uint64_t ws_ioctlsocket(Ctx& c) {
  const auto object = SocketOf(Arg32(c, 0));
  const uint32_t command = Arg32(c, 1);
  const gaddr value = Arg(c, 2);
  if (!object) return FailWith(kWsaENotSock);
  // Any nonzero value turns blocking off, and 0 turns it on again.
  if (command == kSetNonBlocking) return Outcome(object->socket.SetNonBlocking(Rd32(value) != 0));
  if (command == kCountReadable) {
    uint32_t count = 0;
    const SocketError error = object->socket.BytesReadable(count);
    // On failure the guest's variable keeps what it held.
    if (!Failed(error)) Wr32(value, count);
    return Outcome(error);
  }
  WarnF("ioctlsocket(%08X): not supported\n", command);
  return FailWith(kWsaEInval);
}
const Export r_ioctlsocket("ioctlsocket", "#10", 3, ws_ioctlsocket);

uint64_t ws_sendto(Ctx& c) {
  const auto object = SocketOf(Arg32(c, 0));
  const gaddr buffer = Arg(c, 1);
  const auto length = static_cast<int32_t>(Arg32(c, 2));
  const uint32_t flags = Arg32(c, 3);
  const gaddr address = Arg(c, 4);
  if (!object) return FailWith(kWsaENotSock);
  const auto target = ToHost(address, static_cast<int32_t>(Arg32(c, 5)));
  // A null address is allowed and sends without a target, as on a connected socket. One that is
  // given but unusable must fail here, or it would look the same as none.
  if (address && !target) return FailWith(kWsaEAfNoSupport);
  // Checked before the copy, since a negative length would put the end of the range before its
  // start.
  if (length < 0) return FailWith(kWsaEInval);
  const std::vector<uint8_t> bytes(GPtr(buffer), GPtr(buffer) + length);
  const platform::Transfer sent = object->socket.Send(bytes, target, FlagsOf(flags));
  return Outcome(sent.error, sent.size);
}
const Export r_sendto("sendto", "#20", 6, ws_sendto);

uint64_t ws_recvfrom(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const auto object = SocketOf(handle);
  const gaddr buffer = Arg(c, 1);
  const auto length = static_cast<int32_t>(Arg32(c, 2));
  const uint32_t flags = Arg32(c, 3);
  const gaddr sender_out = Arg(c, 4);
  const gaddr sender_length = Arg(c, 5);
  if (!object) return FailWith(kWsaENotSock);
  if (length < 0) return FailWith(kWsaEInval);
  std::vector<uint8_t> bytes(std::min(length, kLargestDatagram));
  const platform::Transfer received = object->socket.Receive(bytes, FlagsOf(flags));
  // This comes ahead of the look at the error, so a close during the wait is reported as an
  // interruption whatever Receive returned, and data that did arrive is dropped.
  if (!SocketOf(handle)) return FailWith(kWsaEIntr);  // closed meanwhile
  // Of a datagram that is too long the guest still gets what fits, and the sender.
  if (Failed(received.error) && received.error != kWsaEMsgSize) return FailWith(received.error);
  std::copy_n(bytes.begin(), received.size, GPtr(buffer));
  if (sender_out && sender_length) ToGuest(received.sender, sender_out, sender_length);
  // An oversized datagram ends here as a failure although its data is delivered: with a buffer of
  // 100 bytes and a datagram of 300, the guest has the part that fits and the sender, but gets
  // kSocketError with kWsaEMsgSize.
  return Outcome(received.error, received.size);
}
const Export r_recvfrom("recvfrom", "#17", 6, ws_recvfrom);

// Reversing the bytes is its own inverse, so ntohl shares this function: 0x7F000001 becomes
// 0x0100007F and back.
uint64_t ws_htonl(Ctx& c) {
  return __builtin_bswap32(Arg32(c, 0));
}
const Export r_htonl("htonl", "#8", 1, ws_htonl);
const Export r_ntohl("ntohl", "#14", 1, ws_htonl);

uint64_t ws_htons(Ctx& c) {
  // Only the low 16 bits of the argument count. Port 8080, 0x1F90, becomes 0x901F.
  return Swap16(static_cast<uint16_t>(Arg32(c, 0)));
}
const Export r_htons("htons", "#9", 1, ws_htons);
const Export r_ntohs("ntohs", "#15", 1, ws_htons);

uint64_t hle_inet_pton(Ctx& c) {
  const auto family = FamilyOf(Arg32(c, 0));
  const gaddr text = Arg(c, 1);
  const gaddr ip_out = Arg(c, 2);
  if (!family) return FailWith(kWsaEAfNoSupport);
  const auto address = platform::ParseAddress(*family, GStr(text));
  if (address) std::ranges::copy(address->ip_bytes(), GPtr(ip_out));
  // There are three results: 1 for an address, 0 for text that does not parse, which leaves the
  // last error alone, and kSocketError for an unknown family. The output is written only for 1.
  return address.has_value();
}
const Registrar r_inet_pton("ws2_32.dll", "inet_pton", 3, hle_inet_pton, kAlso64);

uint64_t hle_inet_ntop(Ctx& c) {
  const auto family = FamilyOf(Arg32(c, 0));
  const gaddr ip = Arg(c, 1);
  const gaddr buffer = Arg(c, 2);
  const uint64_t size = Arg(c, 3);
  if (!family) return FailWith(kWsaEAfNoSupport, 0);
  SocketAddress address{*family};
  std::copy_n(GPtr(ip), address.ip_bytes().size(), address.ip.begin());
  const std::string text = address.ip_text();
  if (text.size() >= size) return FailWith(kWsaEInval, 0);
  PutStr(buffer, text);
  return buffer;
}
const Registrar r_inet_ntop("ws2_32.dll", "inet_ntop", 4, hle_inet_ntop, kAlso64);

}  // namespace
}  // namespace recomp::hle
