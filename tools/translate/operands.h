// The operands of guest instructions as C++ expressions on the translated function's locals.
#pragma once

#include <string>

#include "translate/code.h"

namespace translate {

std::string Hex(uint32_t value);

// u8, u16, u32 or u64, by the operand's size.
std::string TypeOf(const cs_x86_op& op);
// The effective address; it wraps at 32 bits by itself.
std::string AddressOf(const cs_x86_op& op);
std::string Read(const cs_x86_op& op);
// A statement that writes the value of the expression.
std::string Write(const cs_x86_op& op, const std::string& value);

// The 32-bit register that a register is a part of, from 0 for eax to 7 for edi; -1 for others.
int RegisterIndex(unsigned reg);
inline constexpr const char* kRegisters[] = {"eax", "ecx", "edx", "ebx",
                                             "esp", "ebp", "esi", "edi"};

}  // namespace translate
