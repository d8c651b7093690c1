// The start of a Bink file, as far as we read it ourselves. The rest is FFmpeg's.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace recomp::hle::bink {

inline constexpr size_t kMaxTracks = 64;

// The signature and the size.
inline constexpr size_t kLeadSize = 8;
// The size of the file that begins with these bytes; 0 unless it is a movie.
uint64_t MovieSize(const uint8_t* lead);

struct Header {
  uint32_t frames = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t rate_numerator = 0;
  uint32_t rate_divisor = 0;
  std::vector<uint32_t> track_ids;

  double fps() const;
  uint32_t first_track_id() const { return track_ids.empty() ? 0 : track_ids.front(); }
};

// Nothing when the file is too short to have one.
std::optional<Header> ReadHeader(std::span<const uint8_t> file);

// FFmpeg refuses a file that names no frame rate; this writes in the one at which it is played.
void FillInFrameRate(const Header& header, std::span<uint8_t> file);

}  // namespace recomp::hle::bink
