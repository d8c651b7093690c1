// What the guest process leaves to the library that plays its operating system. Whoever starts a
// process fills this in first.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/cpu/ctx.h"

namespace recomp {

struct KernelHooks {
  // The host's file for a name in the game's folder.
  std::string (*game_file)(const std::string& name) = nullptr;
  // Makes the process heap, the command line and the environment.
  void (*process_starts)() = nullptr;
  // Offers an access violation to the guest's handlers; true when the access may run again.
  bool (*access_violation)(Ctx& ctx, bool write, uint32_t address) = nullptr;
  void (*thread_ended)(uint32_t tid, uint32_t exit_code) = nullptr;
  void (*process_ends)() = nullptr;
};

inline constinit KernelHooks g_kernel;

}  // namespace recomp
