// The error codes that handlers leave in the thread's last-error field.
#pragma once

#include <cstdint>

namespace recomp::hle {

// Guest code compares these with constants compiled into it, so each value has to stay the number
// that Windows gives the error.
inline constexpr uint32_t kErrorSuccess = 0;
inline constexpr uint32_t kErrorFileNotFound = 2;
inline constexpr uint32_t kErrorPathNotFound = 3;
inline constexpr uint32_t kErrorAccessDenied = 5;
inline constexpr uint32_t kErrorInvalidHandle = 6;
inline constexpr uint32_t kErrorNotEnoughMemory = 8;
// This one marks the normal end of a directory search, and a guest loop tells it from a real
// failure by the number.
inline constexpr uint32_t kErrorNoMoreFiles = 18;
inline constexpr uint32_t kErrorBadLength = 24;
inline constexpr uint32_t kErrorSharingViolation = 32;
inline constexpr uint32_t kErrorFileExists = 80;
inline constexpr uint32_t kErrorInvalidParameter = 87;
inline constexpr uint32_t kErrorBufferOverflow = 111;
inline constexpr uint32_t kErrorDiskFull = 112;
// It is not interchangeable with 111 or 234, though all three can mean too little room: a caller
// that retries with a larger buffer tests for one particular code.
inline constexpr uint32_t kErrorInsufficientBuffer = 122;
inline constexpr uint32_t kErrorModNotFound = 126;
inline constexpr uint32_t kErrorProcNotFound = 127;
inline constexpr uint32_t kErrorAlreadyExists = 183;
inline constexpr uint32_t kErrorEnvVarNotFound = 203;
inline constexpr uint32_t kErrorMoreData = 234;
inline constexpr uint32_t kErrorTooManyPosts = 298;
inline constexpr uint32_t kErrorInvalidAddress = 487;
inline constexpr uint32_t kErrorNoUnicodeTranslation = 1113;
inline constexpr uint32_t kErrorDllInitFailed = 1114;
inline constexpr uint32_t kErrorTimeout = 1460;
inline constexpr uint32_t kErrorResourceNameNotFound = 1814;

}  // namespace recomp::hle
