// The three places where a game can have a movie: its memory, an open file, a path.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "runtime/cpu/ctx.h"

namespace recomp::hle::bink {

struct MovieFile {
  std::string name;  // for the log
  std::vector<uint8_t> bytes;
};

// By BinkOpen's arguments; nothing, with a warning, when no movie is there. It may run guest code.
std::optional<MovieFile> ReadMovieFile(Ctx& c, uint32_t source, uint32_t flags);

}  // namespace recomp::hle::bink
