// Texts and data between the game and DirectPlay. Texts are UTF-8 here and on the wire, where each
// UTF-16 unit is encoded by itself, halves of a pair too: other builds do the same.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "lan/net.h"
#include "runtime/memory/guest.h"

namespace recomp::hle::dpnet {

using lan::Bytes;
using lan::ByteView;

// For a field of that capacity: a long text ends a few bytes short of it, between two units.
std::string wide_to_utf8(gaddr text, size_t capacity);
std::u16string utf8_to_wide(std::string_view text);

// As the guest stores the text, terminator included.
Bytes WideBytes(std::string_view text);
Bytes NarrowBytes(std::string_view text);

inline ByteView GuestBytes(gaddr address, size_t size) {
  return {GPtr(address), address ? size : 0};
}

// Gives the address behind them.
uint32_t PutBytes(uint32_t address, ByteView bytes);

// The game names its buffer's size in a word, which gets the size that is needed. False when the
// buffer is missing or too small.
bool HasRoom(gaddr buffer, gaddr size_word, size_t needed);

// The same, and the bytes go into the buffer. Sizes count in `unit`. Gives an HRESULT.
uint32_t HandOut(ByteView bytes, gaddr buffer, gaddr size_word, size_t unit = 1);

// A session's description. Its name and data are written right behind it.
lan::net_session get_app_desc(gaddr description);
size_t desc_size(const lan::net_session& session);
void put_app_desc(uint32_t description, const lan::net_session& session);

// A player's data in the transport: the size of its info, the info, the data that it connected
// with.
struct PeerData {
  ByteView info, connect;
};
PeerData peer_data(ByteView blob);
Bytes local_data(const PeerData& parts);

}  // namespace recomp::hle::dpnet
