// The directory of a resource archive (.qvr).
//
//   "QVR\5", u32 place of the directory, the resources; then u32 entries, and for each:
//     u32 place and u32 size of the resource, 8 bytes, name, a second text, alias, 4 bytes
//
// A text is a 16-bit length and its bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace qv::random_map {

struct ArchiveEntry {
  // Where it lies in the file, without the four bytes at its end: the last entry may lack them.
  uint64_t begin = 0, end = 0;

  uint32_t offset = 0;  // where the resource lies
  uint32_t packed = 0;  // how many bytes it takes there
  std::string name;
  std::string alias;  // the resource that this one stands for; it has no bytes of its own then
};

constexpr uint64_t kEntryTrailer = 4;

// Reads from the archive; gives fewer bytes where it ends.
using ReadAt = std::function<std::string(uint64_t at, size_t size)>;

// Hands over one entry after the other. Returns what is wrong with the archive; nothing when all of
// its directory could be read.
std::string_view ReadDirectory(uint64_t file_size, const ReadAt& read_at,
                               const std::function<void(ArchiveEntry)>& take);

// Where the directory begins; nothing when the file is no archive.
std::optional<uint32_t> PlaceOfDirectory(const ReadAt& read_at);

// The name in the entry that begins there, also in a directory that is no longer in use.
std::string NameInEntry(uint64_t begin, const ReadAt& read_at);

}  // namespace qv::random_map
