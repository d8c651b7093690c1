// What the runtime knows of the game that it runs. Start-up fills it once.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace recomp {

// Types of registry values.
inline constexpr uint32_t kRegSz = 1;     // a text
inline constexpr uint32_t kRegDword = 4;  // a number

struct GameConfig {
  struct RegistryString {
    std::string key;  // begins with "HKLM\" or "HKCU\"
    std::string name;
    std::string value;
    uint32_t type = 0;  // a number's value is its decimal text
  };
  struct LiftedDll {
    std::string name;
    uint32_t base = 0;
  };
  enum class Fullscreen : uint32_t { Window = 0, Desktop = 1, Exclusive = 2 };
  // Where a window's content lies and at what scale, for the guest's cursor queries.
  using GameCursorFn = bool (*)(uint32_t window, int32_t& x, int32_t& y, float& scale_x,
                                float& scale_y);

  std::string id;         // upper-cased, the prefix of the runtime's environment variables
  std::string guest_dir;  // the install folder as the guest sees it
  std::string exe_name;
  std::vector<RegistryString> registry;
  GameCursorFn game_cursor = nullptr;
  Fullscreen fullscreen = Fullscreen::Desktop;
  bool own_cursor = false;  // the game draws its own pointer
  uint32_t video_memory_mb = 64;
  uint32_t max_frame_rate = 0;  // 0 means no limit
  std::vector<LiftedDll> lifted_dlls;
};

}  // namespace recomp
