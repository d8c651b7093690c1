// Buffers that the guest hands to a library.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/cpu/ctx.h"
#include "runtime/memory/guest.h"

namespace recomp::hle {

// A text into a sized buffer. When it does not fit nothing is written and the size that the
// caller needs is returned, else the text's length.
uint32_t CopyOut(gaddr buffer, uint32_t size, std::string_view text);

// A text into a counted buffer: the length with terminator, or 0 and ERROR_INSUFFICIENT_BUFFER.
// Capacity 0 asks for that length.
uint32_t PutCounted(gaddr buffer, uint32_t capacity, std::string_view text, bool wide);

// As much of a text as the buffer holds, with a terminator. Gives how many characters that is.
uint32_t PutCutText(gaddr buffer, uint32_t size, std::string_view text);

// Offers each uncommitted page to the guest's exception handlers, as a read would; false when a
// page stays uncommitted.
bool EnsureReadable(Ctx& ctx, gaddr address, uint64_t size);

}  // namespace recomp::hle
