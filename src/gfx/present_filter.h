// The filters that scale the frame to the output, in the order in which F10 steps through them.
#pragma once

#include <array>

namespace recomp::gfx {

enum PresentFilter { kNearest, kBilinear, kSharp, kBicubic, kLanczos, kBicubicSharp, kFsr };

inline constexpr int kFilterCount = kFsr + 1;
inline constexpr std::array<const char*, kFilterCount> kFilterNames = {
    "nearest", "bilinear", "sharp", "bicubic", "lanczos", "bicubic-sharp", "fsr"};

}  // namespace recomp::gfx
