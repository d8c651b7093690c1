// A long job's progress, shared by its worker and the window that shows it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace qv::install {

struct Task {
  std::atomic<uint64_t> done = 0, total = 0;  // bytes
  std::atomic<bool> cancel = false;
};

// A job gives an empty text for success, this one when it obeyed `cancel`, or else what went wrong.
inline constexpr char kCancelled[] = "cancelled";

}  // namespace qv::install
