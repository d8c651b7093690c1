// A version resource: a tree of named nodes, each with a value that is text or bytes.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace recomp {

struct VersionValue {
  uint32_t offset = 0;  // in the block
  uint32_t length = 0;  // of a text in 16-bit units
  bool is_text = false;
};

// The value of the node at a path such as "\StringFileInfo\040904b0\FileVersion"; an empty path
// names the root. Letter case does not count.
std::optional<VersionValue> VersionLookup(std::span<const uint8_t> block, std::string_view path);

}  // namespace recomp
