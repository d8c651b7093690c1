// Reads translation packs (.qvp). A pack holds changes to the game's archives, and loose files.
// Numbers are little-endian; a text is a 16-bit length and its bytes.
//
//   "QVP1", u32 archives, and for each:
//     name, u64 English size, u64 bytes of data, u32 entries, the entries, the data
//   "QVPF", u32 files, and for each: path, u64 size, the bytes        (this section may be missing)
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <fstream>
#include <functional>
#include <istream>
#include <string>
#include <string_view>
#include <vector>

namespace qv::translation {

// The twelve bytes of an archive's directory that say where a resource lies.
struct Entry {
  using Bytes = std::array<char, 12>;
  uint32_t pos = 0;
  Bytes en{};  // in the English archive
  Bytes tr{};  // pointing into the appended data
};

struct Archive {
  std::string name;       // of a file in the game's "Data" folder
  uint64_t size = 0;      // of the English archive that the pack was made for
  uint64_t appended = 0;  // bytes of data that go behind its end
  uint64_t data_at = 0;   // where they lie in the pack
  std::vector<Entry> entries;
  uint64_t left_out = 0;  // further bytes of data that an undo file does not hold
};

struct File {
  std::string path;  // relative, and never leading out of its folder
  uint64_t size = 0;
  uint64_t data_at = 0;
};

// The two sections, one after the other. Both are false for any damage, data cut short included.
bool ReadIndex(std::istream& io, std::vector<Archive>* out);
bool ReadFiles(std::istream& io, std::vector<File>* out);

// A pack's first section with these archives, whose data is given in the same order.
std::string WriteIndex(const std::vector<Archive>& archives, const std::vector<std::string>& data);

struct Pack {
  std::string path;
  std::ifstream io;
  std::vector<Archive> archives;

  // Hands `size` bytes from `at` to `take`, in pieces, each with its distance from `at`. False when
  // they cannot be read or `take` says so.
  using Take = std::function<bool(uint64_t done, std::string_view piece)>;
  bool ForEachPiece(uint64_t at, uint64_t size, const Take& take);
};

// Leaves the stream behind the first section.
bool LoadPack(const std::string& path, Pack* pack);

}  // namespace qv::translation
