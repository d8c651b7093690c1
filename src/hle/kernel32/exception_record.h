// What the exceptions of 32-bit and 64-bit guests have in common.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace recomp::hle {

// Bits of ExceptionRecord::flags.
inline constexpr uint32_t kExceptionNoncontinuable = 1;
inline constexpr uint32_t kExceptionUnwinding = 2;        // the handler's frame is being left,
inline constexpr uint32_t kExceptionExitUnwind = 4;       // as all frames are,
inline constexpr uint32_t kExceptionTargetUnwind = 0x20;  // or is where the guest goes on

// What a handler answers.
inline constexpr uint32_t kContinueExecution = 0;
inline constexpr uint32_t kContinueSearch = 1;

inline constexpr uint32_t kMaxParameters = 15;

template <class Word>
struct ExceptionRecord {
  uint32_t code = 0;
  uint32_t flags = 0;
  Word nested = 0;
  Word address = 0;
  Word count = 0;  // 32 bits in a 64-bit guest too; the other half is unused
  std::array<Word, kMaxParameters> parameters{};
};
static_assert(sizeof(ExceptionRecord<uint32_t>) == 80 && sizeof(ExceptionRecord<uint64_t>) == 152);
inline constexpr uint32_t kExceptionFlags = offsetof(ExceptionRecord<uint32_t>, flags);

}  // namespace recomp::hle
