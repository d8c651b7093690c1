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
constexpr size_t kNewHeader = 0x3C;
constexpr uint32_t kSignature = 0x4550;
constexpr size_t kSectionCount = 6, kSymbolTable = 12, kSymbolCount = 16, kOptionalSize = 20;
constexpr size_t kOptional = 24;
constexpr size_t kEntry = kOptional + 16, kImageBase = kOptional + 28, kImageSize = kOptional + 56;
constexpr size_t kRelocationDirectory = kOptional + 96 + 5 * 8;

struct Section {
  char name[8];
  uint32_t virtual_size, rva, raw_size, raw_offset;
  uint32_t unused[4];
};
static_assert(sizeof(Section) == 40);

// Records of 18 bytes, some of which are further data of the one before.
constexpr size_t kSymbolRecord = 18;
constexpr size_t kNameOffset = 4, kValue = 8, kSection = 12, kType = 14, kFurtherRecords = 17;
constexpr uint16_t kFunctionType = 0x20;

// The relocations of one page: its address, the block's size, then 16 bits for each.
constexpr size_t kBlockSize = 4, kFirstRelocation = 8;
constexpr uint16_t kRelocatedWord = 3;

// A long name stands behind the records, which then hold zeros and its place there.
std::string SymbolName(const std::vector<uint8_t>& file, size_t record, size_t strings) {
  if (At<uint32_t>(file, record) == 0) {
    return reinterpret_cast<const char*>(
        &file.at(strings + At<uint32_t>(file, record + kNameOffset)));
  }
  const char* const name = reinterpret_cast<const char*>(&file[record]);
  return {name, strnlen(name, 8)};
}

}  // namespace

Image::Image(const std::string& path) {
  std::ifstream in(path, std::ios::binary);
  const std::vector<uint8_t> file{std::istreambuf_iterator<char>(in), {}};
  const size_t pe = At<uint32_t>(file, kNewHeader);
  if (At<uint32_t>(file, pe) != kSignature) throw std::runtime_error(path + " is no executable");
  base_ = At<uint32_t>(file, pe + kImageBase);
  entry = base_ + At<uint32_t>(file, pe + kEntry);
  memory_.resize(At<uint32_t>(file, pe + kImageSize));

  ReadSymbols(file, pe, MapSections(file, pe));
  if (functions.empty()) {
    throw std::runtime_error(path + " has no symbols: link with /debug:symtab");
  }
  ReadRelocations(At<uint32_t>(file, pe + kRelocationDirectory),
                  At<uint32_t>(file, pe + kRelocationDirectory + 4));
}

std::vector<uint32_t> Image::MapSections(const std::vector<uint8_t>& file, size_t pe) {
  const size_t table = pe + kOptional + At<uint16_t>(file, pe + kOptionalSize);
  std::vector<uint32_t> addresses;
  for (int i = 0; i < At<uint16_t>(file, pe + kSectionCount); ++i) {
    const auto section = At<Section>(file, table + i * sizeof(Section));
    const uint32_t size = std::min(section.virtual_size, section.raw_size);
    if (section.rva + size > memory_.size() || section.raw_offset + size > file.size()) {
      throw std::runtime_error("the executable is cut off");
    }
    const auto start = memory_.begin() + section.rva;
    std::copy_n(file.begin() + section.raw_offset, size, start);
    addresses.push_back(base_ + section.rva);
    if (std::memcmp(section.name, ".text\0\0", 8) == 0) {
      code_begin = addresses.back();
      code.assign(start, start + size);
    }
  }
  return addresses;
}

void Image::ReadSymbols(const std::vector<uint8_t>& file, size_t pe,
                        const std::vector<uint32_t>& sections) {
  const size_t table = At<uint32_t>(file, pe + kSymbolTable);
  const size_t count = At<uint32_t>(file, pe + kSymbolCount);
  const size_t strings = table + count * kSymbolRecord;
  for (size_t i = 0; i < count; ++i) {
    const size_t record = table + i * kSymbolRecord;
    const int section = At<int16_t>(file, record + kSection);
    if (section > 0 && At<uint16_t>(file, record + kType) == kFunctionType) {
      const uint32_t va = sections.at(section - 1) + At<uint32_t>(file, record + kValue);
      if (InCode(va)) functions.emplace(va, SymbolName(file, record, strings));
    }
    i += At<uint8_t>(file, record + kFurtherRecords);
  }
}

void Image::ReadRelocations(uint32_t table, uint32_t table_size) {
  for (size_t block = table; block < table + table_size;) {
    const uint32_t page = base_ + At<uint32_t>(memory_, block);
    const uint32_t size = At<uint32_t>(memory_, block + kBlockSize);
    for (uint32_t i = kFirstRelocation; i < size; i += 2) {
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
