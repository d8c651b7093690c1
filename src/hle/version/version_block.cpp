/*
 * Finds the value that a backslash-separated path names in the tree of a version resource.
 * VersionLookup starts at the root and goes down one level per path component, FindChild steps
 * through the siblings on that level, and ReadNode decodes the node at a given offset. Offsets
 * count from the start of the block, and the result is an offset and a length, not a copy. Reads
 * past the end yield 0, which ends a key or a list of nodes.
 */
#include "hle/version/version_block.h"

#include <string>

#include "base/ascii.h"
#include "base/little_endian.h"
#include "hle/kernel32/text.h"

namespace recomp {
namespace {

// Three 16-bit fields come before the key: the node's length, the value's length and the type.
constexpr uint64_t kKeyOffset = 6;

// Rounds up to a multiple of 4: 14 becomes 16, and 16 stays.
constexpr uint64_t Aligned(uint64_t offset) {
  return (offset + 3) & ~uint64_t{3};
}

struct Node {
  uint64_t end = 0;
  uint64_t value = 0;
  uint64_t children = 0;
  std::string key;
  VersionValue content;
};

uint16_t Read16(std::span<const uint8_t> block, uint64_t offset) {
  if (offset + 2 > block.size()) return 0;
  return le::ReadU16(&block[offset]);
}

// None where the block holds no node.
std::optional<Node> ReadNode(std::span<const uint8_t> block, uint64_t at) {
  const uint16_t length = Read16(block, at);
  if (length == 0) return std::nullopt;
  Node node;
  node.end = at + length;
  node.content.length = Read16(block, at + 2);
  node.content.is_text = Read16(block, at + 4) == 1;
  uint64_t unit = at + kKeyOffset;
  std::u16string key;
  while (const uint16_t c = Read16(block, unit)) {
    key += static_cast<char16_t>(c);
    unit += 2;
  }
  node.key = win32::Narrow(key);
  // The 2 skips the key's terminator. In a node at 0, a key of 3 characters ends at 12, so the
  // value starts at 14 rounded up, which is 16.
  node.value = Aligned(unit + 2);
  // The length of a text counts 16-bit characters, that of other values bytes.
  node.children = Aligned(node.value + node.content.length * (node.content.is_text ? 2 : 1));
  node.content.offset = static_cast<uint32_t>(node.value);
  if (node.end > block.size() || node.value > block.size()) return std::nullopt;
  return node;
}

std::optional<Node> FindChild(std::span<const uint8_t> block, const Node& parent,
                              std::string_view key) {
  for (uint64_t at = parent.children; at < parent.end;) {
    const auto child = ReadNode(block, at);
    if (!child) break;
    if (ascii::EqualNoCase(child->key, key)) return child;
    // ReadNode refuses a length of 0, so this moves forward on each turn and the loop ends.
    at = Aligned(child->end);
  }
  return std::nullopt;
}

}  // namespace

std::optional<VersionValue> VersionLookup(std::span<const uint8_t> block, std::string_view path) {
  auto node = ReadNode(block, 0);
  while (node && !path.empty()) {
    const std::string_view component = path.substr(0, path.find('\\'));
    path.remove_prefix(std::min(path.size(), component.size() + 1));
    // Empty components are skipped, so "\" alone gives the root's value and a leading backslash
    // does no harm.
    if (!component.empty()) node = FindChild(block, *node, component);
  }
  return node ? std::optional(node->content) : std::nullopt;
}

}  // namespace recomp
