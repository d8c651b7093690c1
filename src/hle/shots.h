// Where screenshots go that are taken of what the game draws.
#pragma once

#include <string>

#include "base/format.h"
#include "runtime/process/environment.h"

namespace recomp::hle {

inline std::string ShotPath(const char* kind, int number) {
  const char* const folder = Env("SHOT_DIR");
  return FormatText("%s/%s_%05d.bmp", folder ? folder : ".", kind, number);
}

}  // namespace recomp::hle
