#include "hle/binkw32/header.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/little_endian.h"

namespace recomp::hle::bink {
namespace {

constexpr std::string_view kSignature = "BIK";
constexpr size_t kRevision = 3;
constexpr size_t kSizeOfRest = 4;
constexpr size_t kFrames = 8;
constexpr size_t kWidth = 20;
constexpr size_t kHeight = 24;
constexpr size_t kRateNumerator = 28;
constexpr size_t kRateDivisor = 32;
constexpr size_t kTrackCount = 40;
constexpr size_t kHeaderSize = 44;

// Behind the header: one more word in later revisions, the tracks' formats, the tracks' ids.
constexpr uint8_t kLastShortRevision = 'j';
constexpr size_t kWord = 4;
constexpr size_t kTrackFormatSize = 8;

constexpr uint32_t kDefaultFps = 15;

bool HasFrameRate(const Header& header) {
  return header.rate_numerator != 0 && header.rate_divisor != 0;
}

std::vector<uint32_t> TrackIds(std::span<const uint8_t> file) {
  const size_t count = std::min<size_t>(le::ReadU32(&file[kTrackCount]), kMaxTracks);
  size_t at = kHeaderSize + count * kTrackFormatSize;
  if (file[kRevision] > kLastShortRevision) at += kWord;
  std::vector<uint32_t> ids;
  for (; ids.size() < count && at + kWord <= file.size(); at += kWord) {
    ids.push_back(le::ReadU32(&file[at]));
  }
  return ids;
}

}  // namespace

uint64_t MovieSize(const uint8_t* lead) {
  if (std::memcmp(lead, kSignature.data(), kSignature.size()) != 0) return 0;
  return uint64_t{le::ReadU32(lead + kSizeOfRest)} + kLeadSize;
}

double Header::fps() const {
  return HasFrameRate(*this) ? static_cast<double>(rate_numerator) / rate_divisor : kDefaultFps;
}

std::optional<Header> ReadHeader(std::span<const uint8_t> file) {
  if (file.size() < kHeaderSize) return std::nullopt;
  return Header{.frames = le::ReadU32(&file[kFrames]),
                .width = le::ReadU32(&file[kWidth]),
                .height = le::ReadU32(&file[kHeight]),
                .rate_numerator = le::ReadU32(&file[kRateNumerator]),
                .rate_divisor = le::ReadU32(&file[kRateDivisor]),
                .track_ids = TrackIds(file)};
}

void FillInFrameRate(const Header& header, std::span<uint8_t> file) {
  if (HasFrameRate(header)) return;
  std::vector<uint8_t> rate;
  le::Append(rate, kDefaultFps, kWord);
  le::Append(rate, 1, kWord);
  std::ranges::copy(rate, &file[kRateNumerator]);
}

}  // namespace recomp::hle::bink
