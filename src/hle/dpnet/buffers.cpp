/*
 * Moves texts, raw bytes and session descriptions between guest memory and the host's own types.
 * Texts are turned from UTF-16 to UTF-8 on the way in and back on the way out. Answers to the game
 * go through HandOut, which settles the size with HasRoom before PutBytes copies anything. A
 * description is written as one block with its name and data behind it, and a player's two pieces
 * of data are packed into one blob and split again.
 */
#include "hle/dpnet/buffers.h"

#include <algorithm>

#include "base/little_endian.h"
#include "base/utf8.h"
#include "hle/dpnet/interface.h"
#include "runtime/process/log.h"

namespace recomp::hle::dpnet {

std::string wide_to_utf8(gaddr text, size_t capacity) {
  constexpr size_t kMargin = 4;  // the longest sequence and a terminator
  std::string narrow;
  for (const char16_t unit : GWStr(text)) {
    // For a capacity of 32 the last unit is added at 27 bytes at most, so the text ends at 30 or
    // less and its terminator still fits.
    if (narrow.size() + kMargin >= capacity) break;
    utf8::Append(narrow, unit);  // each half of a surrogate pair by itself
  }
  return narrow;
}

std::u16string utf8_to_wide(std::string_view text) {
  std::u16string wide;
  while (!text.empty()) {
    const auto lead = static_cast<uint8_t>(text[0]);
    size_t length = lead >= 0xE0 ? 3 : lead >= 0xC0 ? 2 : 1;
    // A sequence cut off by the end of the text is taken byte by byte, which keeps the reads
    // inside the view.
    if (length > text.size()) length = 1;
    int unit = length == 3 ? lead & 0x0F : length == 2 ? lead & 0x1F : lead;
    // Each further byte adds six bits: E2 82 AC starts as 2, becomes 82 and then 20AC, all in hex.
    for (const char next : text.substr(1, length - 1)) unit = unit << 6 | (next & 0x3F);
    wide += static_cast<char16_t>(unit);
    text.remove_prefix(length);
  }
  return wide;
}

Bytes WideBytes(std::string_view text) {
  Bytes bytes;
  for (const char16_t unit : utf8_to_wide(text) + u'\0') le::Append(bytes, unit, sizeof unit);
  return bytes;
}

Bytes NarrowBytes(std::string_view text) {
  // The extra byte is zero from the start and serves as the terminator.
  Bytes bytes(text.size() + 1);
  std::ranges::copy(text, bytes.begin());
  return bytes;
}

uint32_t PutBytes(uint32_t address, ByteView bytes) {
  std::ranges::copy(bytes, GPtr(address));
  return address + static_cast<uint32_t>(bytes.size());
}

bool HasRoom(gaddr buffer, gaddr size_word, size_t needed) {
  // The size given must be read before the word is overwritten. The word gets the needed size in
  // every case, so the game can ask with a null buffer first and call again with one that fits.
  const uint32_t given = Rd32(size_word);
  Wr32(size_word, static_cast<uint32_t>(needed));
  return buffer != 0 && given >= needed;
}

uint32_t HandOut(ByteView bytes, gaddr buffer, gaddr size_word, size_t unit) {
  // Ten bytes of UTF-16 count as 5 when the unit is 2. A buffer that is too small is left
  // untouched.
  if (!HasRoom(buffer, size_word, bytes.size() / unit)) return kBufferTooSmall;
  PutBytes(static_cast<uint32_t>(buffer), bytes);
  return kS_OK;
}

lan::net_session get_app_desc(gaddr description) {
  if (description == 0) return {};
  const auto desc = Rd<ApplicationDesc>(description);
  ByteView data = GuestBytes(desc.app_data, desc.app_data_size);
  if (data.size() > lan::kMaxAppData) {
    WarnF("[dpnet] application data of %zu bytes cut to %zu\n", data.size(), lan::kMaxAppData);
    data = data.first(lan::kMaxAppData);
  }
  return {.instance = desc.instance,
          .app = desc.app,
          .max_players = desc.max_players,
          .flags = desc.flags,
          .name = wide_to_utf8(desc.name, lan::kNameSize),
          .app_data = {data.begin(), data.end()}};
}

// This must add up the same parts that put_app_desc writes, since a block of this size has to hold
// them all.
size_t desc_size(const lan::net_session& session) {
  return sizeof(ApplicationDesc) + WideBytes(session.name).size() + session.app_data.size();
}

void put_app_desc(uint32_t description, const lan::net_session& session) {
  const uint32_t name = description + sizeof(ApplicationDesc);
  const uint32_t data = PutBytes(name, WideBytes(session.name));
  const uint32_t data_size = PutBytes(data, session.app_data) - data;
  // The header goes last because it needs the addresses and the size of what lies behind it. Empty
  // data gets a null pointer, while an empty name still has its terminator to point to.
  Wr(description, ApplicationDesc{.flags = session.flags,
                                  .instance = session.instance,
                                  .app = session.app,
                                  .max_players = session.max_players,
                                  .cur_players = session.cur_players,
                                  .name = name,
                                  .app_data = data_size ? data : 0,
                                  .app_data_size = data_size});
}

PeerData peer_data(ByteView blob) {
  if (blob.size() < sizeof(uint32_t)) return {};
  const ByteView rest = blob.subspan(sizeof(uint32_t));
  const uint32_t claimed = le::ReadU32(blob.data());
  // A claimed size beyond the end counts as 0, and everything then falls to `connect`. In a blob
  // of 10 bytes, 6 follow the size: a claim of 4 splits them into 4 and 2, a claim of 9 into 0 and
  // 6. Both parts are views, so the blob must outlive them.
  const size_t info_size = claimed <= rest.size() ? claimed : 0;
  return {rest.first(info_size), rest.subspan(info_size)};
}

Bytes local_data(const PeerData& parts) {
  Bytes blob;
  le::Append(blob, static_cast<uint32_t>(parts.info.size()), sizeof(uint32_t));
  blob.insert(blob.end(), parts.info.begin(), parts.info.end());
  blob.insert(blob.end(), parts.connect.begin(), parts.connect.end());
  return blob;
}

}  // namespace recomp::hle::dpnet
