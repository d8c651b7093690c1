// Where guest memory lies: guest address A at g_guest_base + A. Apart from guest.h, because every
// unit of a translation needs this much and no more.
#pragma once

#include <cstdint>

namespace recomp {

using gaddr = uint64_t;  // a 32-bit guest uses the low 32 bits

extern uint8_t* g_guest_base;

}  // namespace recomp
