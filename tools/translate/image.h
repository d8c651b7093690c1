// An executable that we built ourselves, as the translator looks at it. The linker must have kept
// the relocations and the symbols: they tell code addresses from numbers and where functions start.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace translate {

struct Image {
  explicit Image(const std::string& path);

  bool InCode(uint32_t va) const { return va - code_begin < code.size(); }
  uint32_t Word(uint32_t va) const;
  // Whether the linker wrote an address into the word at `va`.
  bool HoldsAddress(uint32_t va) const { return relocations.contains(va); }

  uint32_t entry = 0;
  uint32_t code_begin = 0;
  std::vector<uint8_t> code;                  // the section .text
  std::map<uint32_t, std::string> functions;  // by their first address
  std::set<uint32_t> relocations;             // the words that hold an address
  std::set<uint32_t> referenced;              // the addresses that they hold

 private:
  // Gives the sections' addresses. `pe` is where the signature "PE" stands in the file.
  std::vector<uint32_t> MapSections(const std::vector<uint8_t>& file, size_t pe);
  void ReadSymbols(const std::vector<uint8_t>& file, size_t pe,
                   const std::vector<uint32_t>& sections);
  void ReadRelocations(uint32_t table, uint32_t table_size);

  std::vector<uint8_t> memory_;  // the image as it is mapped
  uint32_t base_ = 0;
};

}  // namespace translate
