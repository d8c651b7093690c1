// The filters that scale the frame to the output, in the order in which F10 steps through them.
#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>

namespace recomp::gfx {

enum PresentFilter { kNearest, kBilinear, kSharp, kBicubic, kLanczos, kBicubicSharp, kFsr };

inline constexpr int kFilterCount = kFsr + 1;
inline constexpr std::array<const char*, kFilterCount> kFilterNames = {
    "nearest", "bilinear", "sharp", "bicubic", "lanczos", "bicubic-sharp", "fsr"};

inline std::optional<PresentFilter> FilterNamed(std::string_view name) {
  const auto found = std::ranges::find(kFilterNames, name);
  if (found == kFilterNames.end()) return std::nullopt;
  return static_cast<PresentFilter>(found - kFilterNames.begin());
}

}  // namespace recomp::gfx
