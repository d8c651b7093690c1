// Reads a Windows executable or DLL and maps it into guest memory as the guest expects it there.
// Files may be damaged or hostile: every offset is checked against the image before it is used.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "runtime/memory/guest.h"

namespace recomp {

class GuestMemory;

struct PeSection {
  std::string name;
  gaddr va = 0;
  uint32_t vsize = 0;
  uint32_t characteristics = 0;
};

struct PeImport {
  std::string dll;   // as the file spells it
  std::string name;  // or "#" and the ordinal
  gaddr iat_va = 0;
  gaddr thunk_va = 0;
};

struct PeExport {
  std::string name;  // empty for an export by ordinal only
  uint32_t ordinal = 0;
  gaddr va = 0;
};

struct PeFunction {
  gaddr entry = 0;  // the entry of the exception directory itself
  gaddr begin = 0;
  gaddr end = 0;
  gaddr unwind = 0;
  uint8_t flags = 0;
};

struct PeTls {
  gaddr raw_start = 0;
  gaddr raw_end = 0;
  gaddr index_va = 0;
  gaddr callbacks = 0;
  uint32_t zero_fill = 0;
};

struct PeImage {
  // Gives the guest address to store for an import.
  using BindFn = std::function<gaddr(const std::string& dll, const std::string& name)>;

  // Maps the file at `base`, or at its preferred base when that is 0. False with a sentence in
  // `error`.
  bool Load(const std::string& path, GuestMemory& memory, std::string& error, gaddr base,
            const BindFn& bind);

  static bool IsX64File(const std::string& path);

  bool Holds(gaddr va) const { return va - image_base < image_size; }

  gaddr image_base = 0;
  gaddr preferred_base = 0;
  uint32_t image_size = 0;
  gaddr entry = 0;  // 0 when the image has none
  uint64_t stack_reserve = 0;
  bool dll = false;
  bool x64 = false;
  std::vector<PeSection> sections;
  std::vector<PeImport> imports;
  std::vector<PeExport> exports;
  std::vector<PeFunction> functions;  // 64-bit images only, by address
  PeTls tls;
  bool has_tls = false;
};

}  // namespace recomp
