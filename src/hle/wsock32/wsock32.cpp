// The old Winsock, which the game imports by ordinal to learn its host's name and address. None of
// its sockets ever opens: LAN play goes through DirectPlay.
#include <cstring>
#include <string_view>

#include "base/format.h"
#include "hle/answer.h"
#include "hle/wsock32/host_entry.h"
#include "platform/sockets.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/guest_block.h"

namespace recomp::hle {
namespace {

constexpr uint32_t kSocketError = 0xFFFFFFFF;
constexpr uint32_t kNoAddress = 0xFFFFFFFF;
constexpr uint32_t kLoopback = 0x0100007F;  // in network order

// WSADATA
struct WsaData {
  uint16_t version = 0x0101, high_version = 0x0202;
  char description[257] = "WinSock 2.0";
  char system_status[129] = "Running";
  uint16_t max_sockets = 0x7FFF, max_datagram = 0xFFBB;
  uint16_t padding = 0;
  uint32_t vendor_info = 0;
};
static_assert(sizeof(WsaData) == 400);

uint64_t hle_WSAStartup(Ctx& c) {
  Wr(Arg(c, 1), WsaData{});
  return 0;
}
const Registrar r_WSAStartup("wsock32.dll", "#115", 2, hle_WSAStartup);
const Registrar r_WSACleanup("wsock32.dll", "#116", 0, Answer<0>);

uint64_t hle_gethostname(Ctx& c) {
  constexpr std::string_view kName = "localhost";
  const gaddr buffer = Arg(c, 0);
  const auto size = static_cast<int32_t>(Arg32(c, 1));
  if (size <= std::ssize(kName)) return kSocketError;
  PutStr(buffer, kName);
  return 0;
}
const Registrar r_gethostname("wsock32.dll", "#57", 2, hle_gethostname);

// For every name. With LAN play on, DirectPlay answers instead.
uint64_t hle_gethostbyname(Ctx&) {
  return LocalHostEntry(kLoopback);
}
const Registrar r_gethostbyname("wsock32.dll", "#52", 1, hle_gethostbyname);

uint64_t hle_ntohl(Ctx& c) {
  return __builtin_bswap32(Arg32(c, 0));
}
const Registrar r_ntohl("wsock32.dll", "#14", 1, hle_ntohl);

uint64_t hle_QV_htons(Ctx& c) {
  return __builtin_bswap16(static_cast<uint16_t>(Arg32(c, 0)));
}
const Registrar r_htons("wsock32.dll", "#9", 1, hle_QV_htons, false, kPortPriority);

// Each text takes the last one's place.
uint64_t hle_QV_inet_ntoa(Ctx& c) {
  static const gaddr text = GuestBlock(4096);
  const uint32_t address = Arg32(c, 0);
  const auto byte = [address](int i) { return address >> 8 * i & 0xFF; };
  PutStr(text, FormatText("%u.%u.%u.%u", byte(0), byte(1), byte(2), byte(3)));
  return text;
}
const Registrar r_inet_ntoa("wsock32.dll", "#11", 1, hle_QV_inet_ntoa, false, kPortPriority);

// ws2_32.dll has another function under this ordinal, with more arguments.
uint64_t hle_inet_addr(Ctx& c) {
  const auto address = platform::ParseAddress(platform::Family::kIpv4, GStr(Arg(c, 0)));
  uint32_t ipv4 = kNoAddress;
  if (address) std::memcpy(&ipv4, address->ip.data(), sizeof ipv4);
  return ipv4;
}
const Registrar r_inet_addr("wsock32.dll", "#10", 1, hle_inet_addr);

const Registrar r_socket("wsock32.dll", "#23", 3, Answer<kSocketError>, false, kPortPriority);
const Registrar r_connect("wsock32.dll", "#4", 3, Answer<kSocketError>, false, kPortPriority);
const Registrar r_getsockname("wsock32.dll", "#6", 3, Answer<kSocketError>, false, kPortPriority);
const Registrar r_closesocket("wsock32.dll", "#3", 1, Answer<0>, false, kPortPriority);

}  // namespace
}  // namespace recomp::hle
