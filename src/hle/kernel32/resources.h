// Reads the resource directory of an executable where it lies. Types, names and languages are
// compared as keys: "#" and the decimal number of an id, or the name in upper case. The directory
// may be damaged: whatever lies outside it counts as missing.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "runtime/memory/guest.h"

namespace recomp {

class ResourceDirectory {
 public:
  struct Entry {
    std::string key;
    uint32_t target = 0;

    bool IsDirectory() const { return target >> 31 != 0; }
    uint32_t Offset() const { return target & 0x7FFFFFFF; }
  };

  // `section` begins with the root directory, and may go on behind the last resource.
  explicit ResourceDirectory(std::span<const uint8_t> section) : section_(section) {}

  // Where the data entry of a resource lies; an empty key takes the first. A language that it
  // lacks, and language 0, give its first one.
  std::optional<uint32_t> FindResourceImpl(const std::string& type, const std::string& name,
                                           uint16_t language) const;

  // The subdirectory of that key, or none. Offset 0 is the root, whose entries are the types.
  std::optional<uint32_t> FindDirectory(uint32_t directory, const std::string& key) const;

  // In stored order.
  std::vector<Entry> Entries(uint32_t directory) const;

 private:
  std::optional<Entry> FindEntry(uint32_t directory, const std::string& key) const;
  uint32_t Read32(uint64_t offset) const;
  uint16_t Read16(uint64_t offset) const;
  std::string EntryKey(uint32_t name_field) const;

  std::span<const uint8_t> section_;
};

// A data entry: where the bytes lie in the image, and how many there are.
inline constexpr uint32_t kDataEntryAddress = 0;
inline constexpr uint32_t kDataEntrySize = 4;

// The resources of the main executable.
struct GuestResources {
  gaddr base;  // guest address of the directory
  ResourceDirectory directory;
};
std::optional<GuestResources> MainImageResources();

}  // namespace recomp
