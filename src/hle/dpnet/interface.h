// The numbers and structures of the DirectPlay 8 interface, as a 32-bit guest has them.
#pragma once

#include <cstdint>

#include "lan/net.h"
#include "runtime/imports/com.h"

namespace recomp::hle::dpnet {

// Gives the peer's methods and the delivery of messages one shared vocabulary. The structures are
// copied whole to and from guest memory, so the order and width of their fields are the contract:
// a guest pointer is a plain uint32_t, and a field that is inserted or widened shifts all that
// follow it.
inline constexpr guest::GUID kPeerClass{
    0x286F484D, 0x375E, 0x4458, {0xA2, 0x72, 0xB1, 0x38, 0xE2, 0xF8, 0x0A, 0x6A}};
inline constexpr guest::GUID kAddressClass{
    0x934A9523, 0xA3CA, 0x4BC5, {0xAD, 0xA0, 0xD6, 0xD9, 0x5D, 0x97, 0x94, 0x21}};
// The only service provider, and the only device too.
inline constexpr guest::GUID SP_TCPIP{
    0xEBFE7BA0, 0x628D, 0x11D2, {0xAE, 0x0F, 0x00, 0x60, 0x97, 0xB0, 0x14, 0x11}};

// Results.
using com::kE_FAIL;
using com::kE_INVALIDARG;
using com::kS_OK;
// The top bit tells success from failure, as in any HRESULT: kEqual, kNotEqual and kPending have
// it clear, the 0x8015 codes have it set. A test against kS_OK alone therefore takes kPending for
// a failure.
inline constexpr uint32_t kEqual = 0x00158005;
inline constexpr uint32_t kNotEqual = 0x0015800A;
inline constexpr uint32_t kPending = 0x0015800E;
inline constexpr uint32_t kBufferTooSmall = 0x80158100;
inline constexpr uint32_t kConnectionLost = 0x80158160;
inline constexpr uint32_t kNoSuchComponent = 0x80158180;
inline constexpr uint32_t kHostEndedSession = 0x80158270;
inline constexpr uint32_t kNoSuchPlayer = 0x801583B0;
inline constexpr uint32_t kNoConnection = 0x80158400;
inline constexpr uint32_t kCancelled = 0x80158580;

// Flags of the methods.
inline constexpr uint32_t kSynchronous = 0x80000000;
inline constexpr uint32_t kSendNoComplete = 0x2;
inline constexpr uint32_t kSendNoLoopback = 0x20;
inline constexpr uint32_t kEnumPlayers = 0x1;
inline constexpr uint32_t kEnumForever = 0xFFFFFFFF;  // as a count of rounds

enum ComponentType : uint32_t {
  T_WSTRING = 1,
  T_DWORD = 2,
  T_GUID = 3,
  T_BINARY = 4,
  T_ASTRING = 5,
};

enum class MessageType : uint32_t {
  kApplicationDesc = 0xFFFF0002,
  kAsyncComplete = 0xFFFF0003,
  kConnectComplete = 0xFFFF0005,
  kCreatePlayer = 0xFFFF0007,
  kDestroyPlayer = 0xFFFF0009,
  kHostAnswer = 0xFFFF000B,
  kIndicateConnect = 0xFFFF000E,
  kPeerInfo = 0xFFFF0010,
  kReceive = 0xFFFF0011,
  kSendComplete = 0xFFFF0014,
  kTerminateSession = 0xFFFF0016,
};

// Close gives kReasonNormal, a lost peer kReasonConnectionLost, the end of the whole session
// kReasonSessionTerminated. kReasonRemovedByHost stands for DestroyPeer, and for the local player
// when the transport drops it.
enum DestroyReason : uint32_t {
  kReasonNormal = 1,
  kReasonConnectionLost = 2,
  kReasonSessionTerminated = 3,
  kReasonRemovedByHost = 4,
};

struct ApplicationDesc {
  uint32_t size = sizeof(ApplicationDesc);
  uint32_t flags = 0;
  lan::Guid instance{}, app{};
  uint32_t max_players = 0, cur_players = 0;
  uint32_t name = 0, password = 0;
  uint32_t reserved = 0, reserved_size = 0;
  uint32_t app_data = 0, app_data_size = 0;
};
// 8 bytes of size and flags, two GUIDs of 16 and eight words of 4 make 72.
static_assert(sizeof(ApplicationDesc) == 72);

struct PlayerInfo {
  static constexpr uint32_t kHasName = 1, kHasData = 2;  // in `info_flags`
  // GetPeerInfo masks the transport's own flags with kHost, so this bit must stay the same on both
  // sides.
  static constexpr uint32_t kLocal = 2, kHost = 4;       // in `player_flags`

  uint32_t size = sizeof(PlayerInfo);
  uint32_t info_flags = 0;
  uint32_t name = 0;
  uint32_t data = 0, data_size = 0;
  uint32_t player_flags = 0;
};

// The size comes before the address, and the entries of an array lie 8 bytes apart.
struct BufferDesc {
  uint32_t size, data;
};

struct ProviderInfo {
  uint32_t flags = 0;
  guest::GUID id = SP_TCPIP;
  uint32_t name = 0;
  uint32_t reserved[2] = {};
};

// These three stand behind a size that the game fills in. They hold our fixed answers.
inline constexpr uint32_t kSizeField = 4;
struct Caps {
  uint32_t flags = 0;
  uint32_t connect_timeout_ms = 200, connect_retries = 14;
  uint32_t keep_alive_ms = 60000;
};
struct ProviderCaps {
  uint32_t flags = 0;
  uint32_t threads = 2;
  uint32_t enum_count = 5, enum_retry_ms = 1500, enum_timeout_ms = 1500;
  uint32_t largest_enum_payload = 983;
  uint32_t buffers_per_thread = 1, system_buffer_size = 8192;
};
struct ConnectionInfo {
  uint32_t round_trip_ms = 20;
  uint32_t throughput = 1'000'000, peak_throughput = 1'000'000;
};

// What the game's message handler gets, each behind a field with the size of the whole.
struct AsyncCompleteMessage {
  uint32_t handle, context, result;
};
struct ConnectCompleteMessage {
  uint32_t handle, context, result, reply, reply_size;
};
struct SendCompleteMessage {
  uint32_t handle, context, result, send_time;
};
struct PlayerMessage {
  uint32_t player, context;
};
struct DestroyPlayerMessage {
  uint32_t player, context, reason;
};
struct HostAnswerMessage {
  uint32_t sender, device, description, response, response_size, context;
  uint32_t round_trip_ms = 10;
};
// The game answers in the same structure: context is read back after the handler and becomes the
// player's.
struct IndicateConnectMessage {
  uint32_t data, data_size, reply, reply_size, reply_context, context, address, device;
};
// buffer_handle holds the same address as data, so that ReturnBuffer can free what it is given
// without a table.
struct ReceiveMessage {
  uint32_t sender, context, data, data_size, buffer_handle;
};
struct TerminateMessage {
  uint32_t result, data, data_size;
};

}  // namespace recomp::hle::dpnet
