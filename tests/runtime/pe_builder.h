// Writes small Windows executables, sound or damaged, for the loader to read.
//
//   PeBuilder exe;
//   exe.entry = exe.AddSection(".text", code, PeBuilder::kCode);
//   exe.AddImports({{"KERNEL32.dll", {"GetTickCount", "#17"}}});
//   exe.Write(path);
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace recomp::test {

// Bytes that grow where something is put behind their end.
class Bytes {
 public:
  // The type decides how many bytes are written, so callers name it where the value's own type has
  // another width. A gap before `offset` is filled with zeros. Bytes keep the order of the host,
  // which has to be little-endian as the format is.
  template <class T>
  void Put(size_t offset, T value) {
    if (data_.size() < offset + sizeof value) data_.resize(offset + sizeof value);
    std::memcpy(data_.data() + offset, &value, sizeof value);
  }
  template <class T>
  size_t Append(T value) {
    const size_t offset = size();
    Put(offset, value);
    return offset;
  }
  // With its terminator, at an even offset.
  size_t AppendText(std::string_view text) {
    Align(2);
    const size_t offset = size();
    data_.append(text).push_back('\0');
    return offset;
  }
  // Gives the offset of the first zero, so that a caller can fill the place in later with Put.
  size_t AppendZeros(size_t count) {
    data_.resize(size() + count);
    return size() - count;
  }
  // Rounds the end up with zeros: 5 bytes become 8 for a unit of 4, and 8 stay 8.
  void Align(size_t unit) { data_.resize((size() + unit - 1) / unit * unit); }

  size_t size() const { return data_.size(); }
  const std::string& data() const { return data_; }

 private:
  std::string data_;
};

class PeBuilder {
 public:
  static constexpr uint32_t kCode = 0x60000020;
  static constexpr uint32_t kReadOnly = 0x40000040;
  static constexpr uint32_t kWritable = 0xC0000040;
  static constexpr uint16_t kDll = 0x2000;
  static constexpr uint32_t kPage = 0x1000;
  static constexpr uint32_t kFileAlign = 0x200;
  static constexpr uint32_t kHeaderOffset = 0x80;

  // `vsize` is the size in memory and may exceed `data`; the loader has to supply the rest as
  // zeros.
  struct Section {
    std::string name;
    uint32_t rva = 0;
    uint32_t vsize = 0;
    uint32_t characteristics = 0;
    std::string data;
  };
  struct Import {
    std::string dll;
    std::vector<std::string> names;  // "#17" imports by ordinal
    bool lookup_table = true;        // some linkers write the address table only
  };
  // The place in the list gives the ordinal, which is why an unused one needs an entry too.
  struct Export {
    std::string name;  // empty: by ordinal only
    uint32_t rva = 0;  // 0: an unused ordinal
  };

  explicit PeBuilder(bool is_x64 = false)
      : x64(is_x64), image_base(is_x64 ? 0x140000000 : 0x400000) {}

  // Set this and `image_base` before adding tables: pointer sizes and the addresses in the TLS
  // directory are fixed when a table is added, not in Build.
  bool x64;
  uint64_t image_base;
  uint32_t entry = 0;
  uint64_t stack_reserve = 0x100000;
  uint16_t characteristics = 0x0102;  // executable, 32-bit words
  std::vector<Section> sections;
  // Indexed by the format's directory numbers; here 0 is exports, 1 imports, 5 relocations and 9
  // TLS. A pair of zeros means there is none.
  std::array<std::pair<uint32_t, uint32_t>, 16> directories{};  // address and size

  // On the next free page; gives its address from the image's base. A larger `vsize` adds zeros.
  uint32_t AddSection(std::string name, std::string data, uint32_t flags, uint32_t vsize = 0) {
    const uint32_t rva = NextRva();
    // Must come before `data` is moved away in the next statement.
    vsize = std::max(vsize, static_cast<uint32_t>(data.size()));
    sections.push_back({std::move(name), rva, vsize, flags, std::move(data)});
    return rva;
  }

  // The import table, in a section of its own.
  void AddImports(const std::vector<Import>& imports) {
    // The table holds addresses of its own parts, so its place must be known before it is built.
    // AddTable gets the same address only if no section is added in between.
    const uint32_t rva = NextRva();
    Bytes table;
    // One descriptor of 20 bytes for each library, and one of zeros that ends the list.
    table.AppendZeros(20 * (imports.size() + 1));
    for (size_t i = 0; i < imports.size(); ++i) {
      const Import& import = imports[i];
      std::vector<uint64_t> wanted;
      for (const std::string& name : import.names) {
        if (name.starts_with('#')) {
          // The top bit of a pointer marks an ordinal: "#17" becomes 0x80000011 in a 32-bit image.
          wanted.push_back(std::stoul(name.substr(1)) | uint64_t{1} << (x64 ? 63 : 31));
          continue;
        }
        // Puts the hint at an even offset. The name behind it then needs no padding, which would
        // separate the two.
        table.Align(2);
        wanted.push_back(rva + table.Append<uint16_t>(0));  // the hint
        table.AppendText(name);
      }
      wanted.push_back(0);
      const uint32_t dll = rva + table.AppendText(import.dll);
      // Both tables start out alike; the loader overwrites the second with real addresses. A
      // lookup address of 0 forces it to read the names from the second before doing so.
      const uint32_t lookup = import.lookup_table ? rva + AppendPointers(table, wanted) : 0;
      const uint32_t addresses = rva + AppendPointers(table, wanted);
      table.Put<uint32_t>(20 * i, lookup);
      table.Put<uint32_t>(20 * i + 12, dll);
      table.Put<uint32_t>(20 * i + 16, addresses);
    }
    // Writable, because the loader stores the functions' addresses in it.
    AddTable(1, ".idata", table, kWritable);
  }

  void AddExports(const std::string& dll, const std::vector<Export>& exports,
                  uint32_t first_ordinal = 1) {
    const uint32_t rva = NextRva();
    // Each name takes its index along when sorted, since functions keep the order they were given
    // in.
    std::vector<std::pair<std::string, uint16_t>> names;
    for (size_t i = 0; i < exports.size(); ++i) {
      if (!exports[i].name.empty()) names.emplace_back(exports[i].name, i);
    }
    std::ranges::sort(names);  // readers search them by halves

    Bytes table;
    table.AppendZeros(40);
    const uint32_t functions = rva + table.size();
    for (const Export& entry_point : exports) table.Append(entry_point.rva);
    // Only reserved here: the texts follow the indices, so their addresses are not known yet.
    const size_t name_table = table.AppendZeros(4 * names.size());
    const uint32_t indices = rva + table.size();
    // Entry k belongs to name k. Exports b, two unnamed ones and a sort to a, b and give the
    // indices 3, 0.
    for (const auto& [name, index] : names) table.Append(index);
    for (size_t i = 0; i < names.size(); ++i) {
      table.Put<uint32_t>(name_table + 4 * i, rva + table.AppendText(names[i].first));
    }
    table.Put<uint32_t>(12, rva + table.AppendText(dll));
    table.Put<uint32_t>(16, first_ordinal);
    // Counts unnamed and unused entries too, so it may be larger than the number of names below.
    table.Put<uint32_t>(20, exports.size());
    table.Put<uint32_t>(24, names.size());
    table.Put<uint32_t>(28, functions);
    table.Put<uint32_t>(32, rva + name_table);
    table.Put<uint32_t>(36, indices);
    AddTable(0, ".edata", table, kReadOnly);
  }

  // One block for each page that `targets`, in ascending order, lie on. An odd block is padded.
  void AddRelocations(const std::vector<uint32_t>& targets) {
    // The format's types for adding the load offset to a 64-bit or a 32-bit address.
    AddRelocations(targets, x64 ? 10 : 3);
  }
  void AddRelocations(const std::vector<uint32_t>& targets, uint16_t type) {
    Bytes table;
    for (size_t i = 0; i < targets.size();) {
      // The first target lies on this page by construction, so the inner loop takes at least one
      // and the outer loop ends. A target below the page wraps round to a huge difference and
      // starts another block.
      const uint32_t page = targets[i] / kPage * kPage;
      const size_t block = table.Append(page);
      table.Append<uint32_t>(0);
      for (; i < targets.size() && targets[i] - page < kPage; ++i) {
        // The type fills the upper 4 bits and the offset in the page the lower 12: type 3 at
        // 0x2048 gives 0x3048 in the block of page 0x2000.
        table.Append(static_cast<uint16_t>(type << 12 | (targets[i] - page)));
      }
      table.Align(4);
      // The size covers the 8 bytes of the block's header and the padding, so it is known only
      // now. Three entries make 14 bytes, padded to 16; the zero entry has the type that loaders
      // skip.
      table.Put<uint32_t>(block + 4, table.size() - block);
    }
    AddTable(5, ".reloc", table, kReadOnly);
  }

  // Addresses from the image's base; `callbacks` 0 means none.
  void AddTls(uint32_t start, uint32_t end, uint32_t index, uint32_t callbacks = 0,
              uint32_t zero_fill = 0) {
    Bytes table;
    // Unlike the other tables, this one holds full addresses, so an image that may be moved needs
    // relocations for them. Absent callbacks stay 0 instead of becoming the image's base.
    AppendPointers(table, {image_base + start, image_base + end, image_base + index,
                           callbacks != 0 ? image_base + callbacks : 0});
    table.Append(zero_fill);
    table.Append<uint32_t>(0);
    AddTable(9, ".tls", table, kReadOnly);
  }

  std::string Build() const {
    // The optional header follows the 4-byte signature and the 20-byte file header. Its fixed part
    // is 112 or 96 bytes, and 16 directories of 8 bytes bring it to 240 or 224.
    const uint32_t optional = kHeaderOffset + 24;
    const uint32_t directory = optional + (x64 ? 112 : 96);
    const uint32_t section_table = directory + 8 * directories.size();

    Bytes file;
    file.Put<uint16_t>(0, 0x5A4D);
    file.Put<uint32_t>(60, kHeaderOffset);
    file.Put<uint32_t>(kHeaderOffset, 0x4550);
    file.Put<uint16_t>(kHeaderOffset + 4, x64 ? 0x8664 : 0x14C);
    file.Put<uint16_t>(kHeaderOffset + 6, sections.size());
    file.Put<uint16_t>(kHeaderOffset + 20, section_table - optional);
    file.Put<uint16_t>(kHeaderOffset + 22, characteristics);
    file.Put<uint16_t>(optional, x64 ? 0x20B : 0x10B);
    file.Put<uint32_t>(optional + 16, entry);
    // The wider base takes the place of a field that 32-bit images have at offset 24, so it starts
    // 4 bytes earlier.
    if (x64) {
      file.Put<uint64_t>(optional + 24, image_base);
      file.Put<uint64_t>(optional + 72, stack_reserve);
    } else {
      file.Put<uint32_t>(optional + 28, image_base);
      file.Put<uint32_t>(optional + 72, stack_reserve);
    }
    file.Put<uint32_t>(optional + 32, kPage);
    file.Put<uint32_t>(optional + 36, kFileAlign);
    file.Put<uint16_t>(optional + 48, 4);  // subsystem version
    // The size of the image in memory: the end of the last section, rounded up to a page.
    file.Put<uint32_t>(optional + 56, NextRva());
    file.Put<uint16_t>(optional + 68, 2);  // a program with windows
    file.Put<uint32_t>(directory - 4, directories.size());
    for (size_t i = 0; i < directories.size(); ++i) {
      file.Put<uint32_t>(directory + 8 * i, directories[i].first);
      file.Put<uint32_t>(directory + 8 * i + 4, directories[i].second);
    }

    // The directories end exactly where the section table starts, so this adds just the section
    // headers. Their fields are put in below, once the place of each section's data is known.
    file.AppendZeros(section_table + 40 * sections.size() - file.size());
    file.Align(kFileAlign);
    file.Put<uint32_t>(optional + 60, file.size());
    for (size_t i = 0; i < sections.size(); ++i) {
      const Section& section = sections[i];
      const size_t header = section_table + 40 * i;
      const size_t start = file.size();
      // The field has 8 bytes: a longer name is cut, a shorter one is followed by the zeros
      // already there, and one of 8 has no terminator.
      for (size_t j = 0; j < std::min<size_t>(8, section.name.size()); ++j) {
        file.Put(header + j, section.name[j]);
      }
      for (const char byte : section.data) file.Append(byte);
      file.Align(kFileAlign);
      file.Put<uint32_t>(header + 8, section.vsize);
      file.Put<uint32_t>(header + 12, section.rva);
      // The size in the file is rounded up, while `vsize` is not: 0x123 bytes of code take 0x200
      // in the file.
      file.Put<uint32_t>(header + 16, file.size() - start);
      file.Put<uint32_t>(header + 20, start);
      file.Put<uint32_t>(header + 36, section.characteristics);
    }
    return file.data();
  }

  void Write(const std::string& path) const { WriteFile(path, Build()); }

  // Separate from Write so that a test can damage the bytes of Build first. Binary mode keeps line
  // ends in them from being translated.
  static void WriteFile(const std::string& path, std::string_view bytes) {
    std::ofstream(path, std::ios::binary).write(bytes.data(), bytes.size());
  }

 private:
  uint32_t NextRva() const {
    // The first page is left to the headers.
    if (sections.empty()) return kPage;
    const Section& last = sections.back();
    // An empty section counts as one byte, so that the next one does not get the same address. A
    // section at 0x2000 with 0x2345 bytes is followed by one at 0x5000.
    return (last.rva + std::max(last.vsize, 1u) + kPage - 1) / kPage * kPage;
  }

  // In a 32-bit image the upper half of each value is cut off; the ordinal mark in bit 31
  // survives.
  size_t AppendPointers(Bytes& table, const std::vector<uint64_t>& values) const {
    table.Align(8);
    const size_t offset = table.size();
    for (const uint64_t value : values) {
      if (x64) {
        table.Append(value);
      } else {
        table.Append(static_cast<uint32_t>(value));
      }
    }
    return offset;
  }

  void AddTable(size_t directory, const char* name, const Bytes& table, uint32_t flags) {
    const uint32_t size = table.size();
    directories[directory] = {AddSection(name, table.data(), flags), size};
  }
};

// One of everything.
inline PeBuilder FullProgram(bool x64) {
  PeBuilder exe(x64);
  exe.entry = exe.AddSection(".text", std::string(0x123, '\xCC'), PeBuilder::kCode);
  // Reaches into a third page, far beyond the few bytes that the file holds for it.
  const uint32_t data = exe.AddSection(".data", "initialised", PeBuilder::kWritable, 0x2345);
  exe.AddImports({{"KERNEL32.dll", {"GetTickCount", "#17"}}, {"user32.dll", {"MessageBoxA"}}});
  // Gives b the ordinal 5 and a the ordinal 8; 6 has no name and 7 is unused.
  exe.AddExports("full.exe", {{"b", exe.entry}, {"", exe.entry + 1}, {"", 0}, {"a", data}}, 5);
  // The template is the first 8 bytes of .data. The callback list at data + 32 lies in the zeros
  // behind the text, so it exists but is empty.
  exe.AddTls(data, data + 8, data + 16, data + 32, 12);
  const uint32_t tls = exe.directories[9].first;
  const uint32_t pointer = x64 ? 8 : 4;
  // Three pages and so three blocks, the second with a single entry that needs padding. The last
  // four are the pointers of the TLS directory, which must be added first for its address to be
  // known.
  exe.AddRelocations({data + 0x40, data + 0x48, data + 0x1000, tls, tls + pointer,
                      tls + 2 * pointer, tls + 3 * pointer});
  return exe;
}

}  // namespace recomp::test
