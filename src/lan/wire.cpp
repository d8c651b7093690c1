/*
 * Turns sessions, players, ids and game data into the bytes of the protocol and back. The Append
 * functions write fields one after another without padding, and Reader takes them off in the same
 * order, so a change on one side needs its match on the other. Reader's public methods check the
 * length before the private ones take anything.
 */
#include "lan/wire.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/little_endian.h"

namespace recomp::lan {
namespace {

// Three 4-byte numbers and two name fields of 64 bytes: 12 + 128. The player's data follows.
constexpr size_t kPlayerHeadSize = 140;

void AppendU32(Bytes& bytes, size_t value) {
  le::Append(bytes, static_cast<uint32_t>(value), sizeof(uint32_t));
}

// A field of that size, with zeros behind its contents.
template <class Contents>
void AppendField(Bytes& bytes, const Contents& contents, size_t size) {
  // The new bytes start as zeros and the contents overwrite the front: "Bob" in a field of 64
  // leaves 61 zeros. Longer contents are cut.
  bytes.resize(bytes.size() + size);
  std::copy_n(contents.begin(), std::min(contents.size(), size), bytes.end() - size);
}

}  // namespace

// Ends at the first zero, or one short of the field so that a zero still fits behind: 70
// characters become 63.
std::string CutName(std::string_view name) {
  return std::string(name.substr(0, std::min(name.find('\0'), kNameSize - 1)));
}

void AppendSession(Bytes& bytes, const net_session& session, uint16_t port) {
  AppendField(bytes, session.instance, sizeof(Guid));
  AppendField(bytes, session.app, sizeof(Guid));
  AppendU32(bytes, session.max_players);
  AppendU32(bytes, session.cur_players);
  AppendU32(bytes, session.flags);
  le::Append(bytes, port, sizeof port);
  AppendField(bytes, CutName(session.name), kNameSize);
  // The size tells how much of the field counts; the field itself has its full length, which keeps
  // the record at kSessionRecordSize.
  AppendU32(bytes, std::min(session.app_data.size(), kMaxAppData));
  AppendField(bytes, session.app_data, kMaxAppData);
}

void AppendPlayer(Bytes& bytes, const net_player& player) {
  AppendU32(bytes, player.id);
  AppendU32(bytes, player.flags);
  AppendField(bytes, player.short_name, kNameSize);
  AppendField(bytes, player.long_name, kNameSize);
  AppendU32(bytes, player.data.size());
  AppendField(bytes, player.data, player.data.size());
}

// Has to agree with what AppendPlayer writes, as Welcome measures by it: 20 bytes of data make
// 160.
size_t RecordSize(const net_player& player) {
  return kPlayerHeadSize + player.data.size();
}

Bytes PlayerPayload(const net_player& player) {
  Bytes payload;
  AppendPlayer(payload, player);
  return payload;
}

Bytes IdPayload(uint32_t id) {
  Bytes payload;
  AppendU32(payload, id);
  return payload;
}

Bytes DataPayload(uint32_t from, uint32_t to, ByteView data) {
  Bytes payload;
  payload.reserve(sizeof from + sizeof to + data.size());
  AppendU32(payload, from);
  AppendU32(payload, to);
  AppendField(payload, data, data.size());
  return payload;
}

// Too few bytes leave the reader where it was, but a tag that differs has been taken off.
bool Reader::Tag(ByteView tag) {
  return rest_.size() >= tag.size() && std::ranges::equal(Take(tag.size()), tag);
}

std::optional<uint32_t> Reader::Id() {
  if (rest_.size() < sizeof(uint32_t)) return std::nullopt;
  return TakeU32();
}

std::optional<net_player> Reader::Player() {
  if (rest_.size() < kPlayerHeadSize) return std::nullopt;
  net_player player;
  player.id = TakeU32();
  player.flags = TakeU32();
  player.short_name = TakeName();
  player.long_name = TakeName();
  const uint32_t size = TakeU32();
  // A stated size of 50 with 30 bytes left gives nothing, before any memory is taken for it. Bytes
  // behind a complete record stay for the next call.
  if (size > rest_.size()) return std::nullopt;
  const ByteView data = Take(size);
  player.data.assign(data.begin(), data.end());
  return player;
}

std::optional<SessionRecord> Reader::Session() {
  if (rest_.size() < kSessionRecordSize) return std::nullopt;
  SessionRecord record;
  net_session& session = record.session;
  session.instance = TakeGuid();
  session.app = TakeGuid();
  session.max_players = TakeU32();
  session.cur_players = TakeU32();
  session.flags = TakeU32();
  record.port = le::ReadU16(Take(sizeof record.port).data());
  session.name = TakeName();
  // Too large a size is cut to the field, not refused. The whole field is taken either way, so the
  // reader ends up behind the record.
  const size_t size = std::min<size_t>(TakeU32(), kMaxAppData);
  const ByteView data = Take(kMaxAppData).first(size);
  session.app_data.assign(data.begin(), data.end());
  return record;
}

// Asking for more than is left is undefined behaviour. The result is a view into the caller's
// bytes.
ByteView Reader::Take(size_t size) {
  const ByteView taken = rest_.first(size);
  rest_ = rest_.subspan(size);
  return taken;
}

uint32_t Reader::TakeU32() {
  return le::ReadU32(Take(sizeof(uint32_t)).data());
}

Guid Reader::TakeGuid() {
  Guid id;
  std::ranges::copy(Take(id.size()), id.begin());
  return id;
}

std::string Reader::TakeName() {
  return CutName(recomp::AsText(Take(kNameSize)));
}

}  // namespace recomp::lan
