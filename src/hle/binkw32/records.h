// What a game reads of a movie in its own memory.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "hle/binkw32/header.h"

namespace recomp::hle::bink {

struct FrameRect {
  uint32_t left, top, width, height;
};

// Its address is the movie's handle.
struct MovieRecord {
  // The game finds these fields by their offsets, so order and sizes are fixed and the unused
  // members must keep their room.
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t frames = 0;
  uint32_t frame_num = 0;
  uint32_t last_frame_num = 0;
  uint32_t rate_numerator = 0;
  uint32_t rate_divisor = 0;
  uint32_t unused1 = 0;
  uint32_t open_flags = 0;
  uint32_t unused2 = 0;
  uint32_t file_size = 0;
  std::array<uint32_t, 2> unused3{};
  // Eleven words and the two of unused3 come before, so the rectangles start at byte 52 and, at 16
  // bytes each, end at 180.
  std::array<FrameRect, 8> rects{};
  uint32_t rect_count = 0;
  std::array<uint32_t, 6> unused4{};
  uint32_t track_count = 0;
  std::array<uint32_t, 95> unused5{};
  // At byte 592; the 43 unused words behind it put track_ids at 768, and the ids fill the
  // remaining 256 bytes.
  uint32_t track_ids_address = 0;
  std::array<uint32_t, 43> unused6{};
  std::array<uint32_t, kMaxTracks> track_ids{};
};
inline constexpr size_t kBinkStructSize = 1024;
static_assert(sizeof(MovieRecord) == kBinkStructSize);

// The four leading fields have no default and must be given by whoever makes the record.
struct RealtimeRecord {
  uint32_t frame_num;
  uint32_t rate_numerator;
  uint32_t rate_divisor;
  uint32_t frames;
  std::array<uint32_t, 10> unused{};
};
static_assert(sizeof(RealtimeRecord) == 56);

struct SummaryRecord {
  uint32_t width;
  uint32_t height;
  uint32_t unused1 = 0;
  uint32_t file_rate_numerator;
  uint32_t file_rate_divisor;
  uint32_t rate_numerator;
  uint32_t rate_divisor;
  uint32_t unused2 = 0;
  uint32_t frames;
  std::array<uint32_t, 13> unused3{};
};
// Nine words and the 13 of unused3 make 22, thus 88 bytes.
static_assert(sizeof(SummaryRecord) == 88);

}  // namespace recomp::hle::bink
