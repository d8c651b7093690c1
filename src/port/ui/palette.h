// The colours of all our own screens, 0xAARRGGBB: ink on the parchment of the game's dialogs.
#pragma once

#include <cstdint>

namespace qv::random_map {

inline constexpr uint32_t kBack = 0xFFE6D3A8;  // parchment
inline constexpr uint32_t kEdge = 0xFFA07020;
inline constexpr uint32_t kPlate = 0xFFF4E8C4;
inline constexpr uint32_t kPlateDim = 0xFFDCCBA4;
inline constexpr uint32_t kInk = 0xFF3C2410;
inline constexpr uint32_t kGold = 0xFF7A2E0A;
inline constexpr uint32_t kDim = 0xFF9A8464;
inline constexpr uint32_t kLit = 0xFFD9A84A;
inline constexpr uint32_t kWarn = 0xFFA01808;
inline constexpr uint32_t kField = 0xFFFFF8E2;
inline constexpr uint32_t kFieldTyping = 0xFFFFFFF0;
inline constexpr uint32_t kMarked = 0xFFE8C878;
inline constexpr uint32_t kList = 0xFFF8EED2;

}  // namespace qv::random_map
