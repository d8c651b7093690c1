// The bytes on the wire. Other builds speak them, so none of this may change. All numbers are
// little-endian, the port too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "lan/net.h"

namespace recomp::lan {

// Discovery: the query is its tag alone, the answer its tag and a session record.
inline constexpr uint8_t kQueryTag[] = {'C', 'D', 'P', 'Q'};
inline constexpr uint8_t kAnswerTag[] = {'C', 'D', 'P', 'R'};
inline constexpr size_t kSessionRecordSize = 1138;

// A frame is a 32-bit length, then that many bytes: its type and its payload.
inline constexpr size_t kFrameHeadSize = 5;
inline constexpr size_t kMaxPayload = 0x1FFFFFB;

enum FrameType : uint8_t {
  F_WELCOME = 1,      // to a new joiner: the records of all players
  F_CREATE_REQ = 2,   // to the host: a player record, whose id does not count
  F_PLAYER_ID = 3,    // its answer: the id
  F_PLAYER_NEW = 4,   // to joiners: a player record
  F_PLAYER_GONE = 5,  // to joiners: an id
  F_DATA = 6,         // either way: the sender's id, the target's id, the game's bytes
  F_DESTROY_REQ = 7,  // to the host: an id
  F_PLAYER_SET = 8,   // either way: a player record
  F_SESSION = 9,      // to joiners: a session record, whose port does not count
};

// What a name field holds of a name.
std::string CutName(std::string_view name);

struct SessionRecord {
  net_session session;
  uint16_t port = 0;  // where the host listens
};

void AppendSession(Bytes& bytes, const net_session& session, uint16_t port);
void AppendPlayer(Bytes& bytes, const net_player& player);
size_t RecordSize(const net_player& player);
Bytes PlayerPayload(const net_player& player);
Bytes IdPayload(uint32_t id);
Bytes DataPayload(uint32_t from, uint32_t to, ByteView data);

// Takes things off the front of a stranger's bytes; nothing where too few are left.
class Reader {
 public:
  explicit Reader(ByteView bytes) : rest_(bytes) {}

  bool Tag(ByteView tag);
  std::optional<uint32_t> Id();
  std::optional<net_player> Player();
  std::optional<SessionRecord> Session();
  ByteView rest() const { return rest_; }

 private:
  // These rely on their caller's check.
  ByteView Take(size_t size);
  uint32_t TakeU32();
  Guid TakeGuid();
  std::string TakeName();

  ByteView rest_;
};

}  // namespace recomp::lan
