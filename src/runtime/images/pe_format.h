// Where the fields of a Windows executable stand. Addresses in the file (RVAs) count from the
// image's base.
#pragma once

#include <cstdint>

namespace recomp::pe {

inline constexpr uint16_t kMzSignature = 0x5A4D;
inline constexpr uint64_t kNewHeaderOffset = 60;

// From the signature "PE\0\0".
inline constexpr uint32_t kPeSignature = 0x4550;
inline constexpr uint64_t kMachine = 4;
inline constexpr uint64_t kSectionCount = 6;
inline constexpr uint64_t kOptionalHeaderSize = 20;
inline constexpr uint64_t kCharacteristics = 22;
inline constexpr uint64_t kOptionalHeader = 24;

inline constexpr uint16_t kMachineI386 = 0x14C;
inline constexpr uint16_t kMachineAmd64 = 0x8664;
inline constexpr uint16_t kMagicPe32 = 0x10B;
inline constexpr uint16_t kMagicPe32Plus = 0x20B;
inline constexpr uint16_t kDll = 0x2000;

// From the optional header.
inline constexpr uint64_t kEntryPoint = 16;
inline constexpr uint64_t kImageBase32 = 28;
inline constexpr uint64_t kImageBase64 = 24;
inline constexpr uint64_t kSizeOfImage = 56;
inline constexpr uint64_t kSizeOfHeaders = 60;
inline constexpr uint64_t kStackReserve = 72;
inline constexpr uint64_t kDirectories32 = 96;
inline constexpr uint64_t kDirectories64 = 112;

enum DirectoryIndex { kExports = 0, kImports = 1, kExceptions = 3, kRelocations = 5, kTls = 9 };

struct SectionHeader {
  char name[8];
  uint32_t virtual_size;
  uint32_t rva;
  uint32_t raw_size;
  uint32_t raw_offset;
  uint32_t unused[3];
  uint32_t characteristics;
};
static_assert(sizeof(SectionHeader) == 40);
inline constexpr uint32_t kSectionWritable = 0x80000000;

struct ImportDescriptor {
  uint32_t lookup_table;  // 0 where the linker wrote the address table only
  uint32_t unused[2];
  uint32_t dll_name;
  uint32_t address_table;
};
static_assert(sizeof(ImportDescriptor) == 20);

struct ExportDirectory {
  uint32_t unused[4];
  uint32_t first_ordinal;
  uint32_t function_count;
  uint32_t name_count;
  uint32_t functions;
  uint32_t names;
  uint32_t name_indices;  // into the functions, in the order of the names
};
static_assert(sizeof(ExportDirectory) == 40);

// Then the relocations of one page, 16 bits each.
struct RelocationBlock {
  uint32_t page;
  uint32_t size;  // with this header
};
inline constexpr uint16_t kRelocationPadding = 0;
inline constexpr uint16_t kRelocation32 = 3;
inline constexpr uint16_t kRelocation64 = 10;

// Of a 64-bit image's exception directory.
struct FunctionEntry {
  uint32_t begin;
  uint32_t end;
  uint32_t unwind;
};

}  // namespace recomp::pe
