// LAN sessions: found by UDP broadcast, played over TCP in a star. Each joiner has one connection,
// to the host, which hands out the player ids and passes on what joiners send to each other.
//
// There is no lock here, and no thread but for the look-up of a host's name. All work happens
// inside these calls, and so do the events. Only net_join, net_create_player and what ends a
// session wait, each time for 3 seconds at most.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/sockets.h"

namespace recomp::lan {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;
using Guid = std::array<uint8_t, 16>;

inline constexpr size_t kNameSize = 64;  // with its terminator; longer names are cut
inline constexpr size_t kMaxAppData = 1024;
inline constexpr uint32_t kAllPlayers = 0;

struct net_session {
  Guid instance{};  // made by the host
  Guid app{};
  uint32_t max_players = 0;  // 0 for no limit
  uint32_t cur_players = 0;
  uint32_t flags = 0;  // the caller's own
  std::string name;
  Bytes app_data;
};

struct net_player {
  static constexpr int kNoConnection = -1;

  uint32_t id = 0;
  uint32_t flags = 0;  // the caller's own; those of a joiner's player stay on its machine
  std::string short_name;
  std::string long_name;
  Bytes data;
  bool local = false;        // created on this machine
  uint32_t context = 0;      // the caller's own, never sent
  int conn = kNoConnection;  // on the host, the connection that owns the player
};

// What other machines do. Any of these may be null, and may call the transport again.
struct net_events {
  void (*player_new)(const net_player&, bool existing) = nullptr;  // existing: was there before us
  void (*player_gone)(const net_player&) = nullptr;
  void (*player_data)(const net_player&) = nullptr;
  void (*receive)(uint32_t from, uint32_t to, ByteView data) = nullptr;
  void (*session_lost)() = nullptr;  // the players stay in the table until net_close
  void (*session_changed)(const net_session&) = nullptr;
  // Not an event: whether there is room for more of them. Without it a poll reads nothing.
  bool (*has_room)() = nullptr;
  // Nor is this: it runs each wait. Other threads may use the transport meanwhile, but while one
  // enters a session, none opens or closes another.
  void (*wait)(const std::function<void()>& wait) = nullptr;
};
void net_set_events(const net_events& events);

struct net_settings {
  uint16_t discovery_port = 47624;  // the same in every build; only tests choose another
  // Any address beyond the default route. Nothing is ever sent to it.
  platform::SocketAddress route_probe{.ip = {198, 51, 100, 1}, .port = 53};
  // After how long without a sign of life a machine is taken to be gone. TCP doubles the pauses
  // between its attempts: after a cut of a minute the next one may come only at 102 seconds.
  uint32_t silence_s = 130;
  // The longest of those pauses, where the system lets us choose. What a machine cannot even send,
  // because its own link is down, it tries 15 times only: these too have to last for a minute.
  uint32_t longest_pause_s = 8;
  // How long the host lets a joiner that sends much wait for those that read slowly.
  uint32_t slow_reader_ms = 10'000;
};
inline constinit net_settings g_settings;

// Finding sessions. Queries go to `extra_host`, or to everybody when it is empty; without one,
// where the last ones went. Answers stay in a cache until `forget`; a session is listed as long as
// it answers, and can be joined also while its host is too busy for that.
void net_enum_start(std::optional<std::string_view> extra_host, bool forget);
void net_enum_poll();
void net_enum_stop();
bool net_enum_resolves();  // the host's name is still being looked up, and no query has gone out
std::vector<net_session> net_sessions();
std::optional<platform::SocketAddress> net_session_host(const Guid& instance);

// While this lives, the search is another one, with a cache of its own. The one before goes on
// after it.
class net_enum_aside {
 public:
  net_enum_aside();
  ~net_enum_aside();

 private:
  std::unique_ptr<struct Search> outer_;
};

// The session. To host or join one ends the last one, and the search.
bool net_host(const net_session& description);
bool net_join(const Guid& instance);
void net_poll();
// Waits until the others have all that they were sent. Raises no event.
void net_close();
bool net_is_open();
bool net_is_host();
const net_session& net_current();
void net_set_session(const net_session& description);  // a joiner changes only its own copy

// Its players. What this machine does to them raises no event here.
uint32_t net_create_player(std::string_view short_name, std::string_view long_name, ByteView data,
                           uint32_t flags, uint32_t context);  // the id, or 0
bool net_destroy_player(uint32_t id);
// What is not given stays as it is.
bool net_set_player(uint32_t id, std::optional<std::string_view> short_name,
                    std::optional<std::string_view> long_name, std::optional<ByteView> data,
                    bool local_only = false);
void net_send(uint32_t from, uint32_t to, ByteView data);

inline constexpr size_t kMaxPlayers = 64;
net_player* net_player_by_id(uint32_t id);
// The same, to keep: it stays as it was once the player is gone.
std::shared_ptr<net_player> net_player_record(uint32_t id);
net_player* net_player_at(size_t slot);
std::vector<net_player*> net_players();  // in the order of their slots
uint32_t net_player_count();

// Where the host sees a joiner's player, and where others reach this machine: on its default route,
// or else in the first network that it is on. Both give 127.0.0.1 when they know no better.
std::string net_player_ip(uint32_t id);
platform::SocketAddress net_local_ipv4();
std::string net_local_ip();

uint64_t net_ms();
void net_sleep(uint32_t milliseconds);

}  // namespace recomp::lan
