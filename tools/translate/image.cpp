#include "translate/image.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace translate {
namespace {

template <class T>
T At(const std::vector<uint8_t>& bytes, size_t offset) {
  if (offset + sizeof(T) > bytes.size()) throw std::runtime_error("the executable is cut off");
  T value;
  std::memcpy(&value, &bytes[offset], sizeof value);
  return value;
}

// Offsets in the headers, from the signature "PE".
constexpr size_t kSectionCount = 6, kSymbolTable = 12, kSymbolCount = 16, kOptionalSize = 20;
constexpr size_t kOptional = 24;
constexpr size_t kEntry = kOptional + 16, kImageBase = kOptional + 28, kImageSize = kOptional + 56;
constexpr size_t kRelocationDirectory = kOptional + 96 + 5 * 8;
constexpr size_t kSectionHeader = 40, kSymbolRecord = 18;
constexpr uint16_t kFunctionType = 0x20;
constexpr uint16_t kRelocatedWord = 3;

std::string SymbolName(const std::vector<uint8_t>& file, size_t record, size_t strings) {
  if (At<uint32_t>(file, record) == 0) {
    return reinterpret_cast<const char*>(&file.at(strings + At<uint32_t>(file, record + 4)));
  }
  const char* const name = reinterpret_cast<const char*>(&file[record]);
  return {name, strnlen(name, 8)};
}

}  // namespace

Image::Image(const std::string& path) {
  std::ifstream in(path, std::ios::binary);
  const std::vector<uint8_t> file{std::istreambuf_iterator<char>(in), {}};
  const size_t pe = At<uint32_t>(file, 0x3C);
  if (At<uint32_t>(file, pe) != 0x4550) throw std::runtime_error(path + " is no executable");
  base_ = At<uint32_t>(file, pe + kImageBase);
  entry = base_ + At<uint32_t>(file, pe + kEntry);
  memory_.resize(At<uint32_t>(file, pe + kImageSize));

  const size_t sections = pe + kOptional + At<uint16_t>(file, pe + kOptionalSize);
  std::vector<uint32_t> section_begin;
  for (int i = 0; i < At<uint16_t>(file, pe + kSectionCount); ++i) {
    const size_t header = sections + i * kSectionHeader;
    const uint32_t va = At<uint32_t>(file, header + 12), raw = At<uint32_t>(file, header + 20);
    const uint32_t size = std::min(At<uint32_t>(file, header + 8), At<uint32_t>(file, header + 16));
    if (va + size > memory_.size() || raw + size > file.size()) {
      throw std::runtime_error("the executable is cut off");
    }
    std::copy_n(file.begin() + raw, size, memory_.begin() + va);
    section_begin.push_back(base_ + va);
    if (std::memcmp(&file[header], ".text\0\0", 8) == 0) {
      code_begin = base_ + va;
      code.assign(memory_.begin() + va, memory_.begin() + va + size);
    }
  }

  const size_t symbols = At<uint32_t>(file, pe + kSymbolTable);
  const size_t symbol_count = At<uint32_t>(file, pe + kSymbolCount);
  const size_t strings = symbols + symbol_count * kSymbolRecord;
  for (size_t i = 0; i < symbol_count; ++i) {
    const size_t record = symbols + i * kSymbolRecord;
    const int section = At<int16_t>(file, record + 12);
    if (section > 0 && At<uint16_t>(file, record + 14) == kFunctionType) {
      const uint32_t va = section_begin.at(section - 1) + At<uint32_t>(file, record + 8);
      if (InCode(va)) functions.emplace(va, SymbolName(file, record, strings));
    }
    i += At<uint8_t>(file, record + 17);
  }
  if (functions.empty())
    throw std::runtime_error(path + " has no symbols: link with /debug:symtab");

  size_t block = At<uint32_t>(file, pe + kRelocationDirectory);
  const size_t end = block + At<uint32_t>(file, pe + kRelocationDirectory + 4);
  while (block < end) {
    const uint32_t page = base_ + At<uint32_t>(memory_, block);
    const uint32_t size = At<uint32_t>(memory_, block + 4);
    for (uint32_t i = 8; i < size; i += 2) {
      const uint16_t slot = At<uint16_t>(memory_, block + i);
      if (slot >> 12 == kRelocatedWord) relocations.insert(page + (slot & 0xFFF));
    }
    block += size;
  }
  for (const uint32_t slot : relocations) referenced.insert(Word(slot));
}

uint32_t Image::Word(uint32_t va) const {
  return At<uint32_t>(memory_, va - base_);
}

}  // namespace translate
