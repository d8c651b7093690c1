/*
 * Checks the image loader from three sides: against llvm-readobj's report on the same file,
 * against small hand-made images whose contents are known, and against damaged files. A fixture
 * owns the guest memory, a temporary file and one image that the loads fill in. Built executables
 * pass through that file on their way to the loader. For the comparison, both the loader's
 * findings and the tool's report become lists of text lines in the same order. A second load into
 * the same memory needs another base or a decommit in between, since a range in use is refused.
 */
#include "runtime/images/pe_image.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <initializer_list>
#include <iterator>
#include <random>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "file_contents.h"
#include "run_command.h"
#include "runtime/memory/guest_memory.h"
#include "runtime/pe_builder.h"
#include "temp_folder.h"

namespace recomp {
namespace {

using test::FullProgram;
using test::PeBuilder;

// What each import is bound to.
gaddr ThunkFor(const std::string& dll, const std::string& name) {
  // Depends on nothing but the two names, so a test can compute again which address an import must
  // have received. The results are multiples of 16 from 0x7F000000 to 0x7F07FFF0 and so fit the
  // four-byte slots of 32-bit images.
  return 0x7F000000 + 16 * (std::hash<std::string>()(dll + name) % 0x8000);
}

struct PeImageTest : testing::Test {
  bool Load(const std::string& path, gaddr base = 0) {
    return image.Load(path, memory, error, base, ThunkFor);
  }
  // The file stays on disk afterwards, so a test can load it again by its path, with another base
  // or another binder.
  bool Load(const PeBuilder& exe, gaddr base = 0) {
    exe.Write(file);
    return Load(file, base);
  }
  // Turns an offset within the image into a host pointer. It uses the base of the latest load, so
  // after a move it points into the moved copy.
  uint8_t* At(gaddr rva) const { return memory.base() + image.image_base + rva; }

  template <class T>
  T Value(gaddr rva) const {
    // Copied out because the offset need not be aligned for T.
    T value;
    std::memcpy(&value, At(rva), sizeof value);
    return value;
  }

  // The thunks expected at 0xFFF000000 for 64-bit images need 36 bits of address space. EXPECT is
  // used because gtest's ASSERT returns from the function, which a constructor does not allow.
  PeImageTest() { EXPECT_TRUE(memory.Reserve(36)); }

  GuestMemory memory;
  test::TempFolder folder;
  // Must stay below folder: members are initialized in the order of their declaration, and this
  // one is built from the folder's path.
  const std::string file = folder / "test.exe";
  PeImage image;
  std::string error;
};

// The lines of llvm-readobj's report on a file that begin with one of the keys.
std::vector<std::string> Report(const std::string& options, const std::string& path,
                                std::initializer_list<std::string_view> keys) {
  const test::Outcome report = test::RunCommand("llvm-readobj " + options + " '" + path + "'");
  EXPECT_EQ(report.exit_code, 0) << path;
  std::vector<std::string> lines;
  std::istringstream text(report.output);
  for (std::string line; std::getline(text, line);) {
    // The report indents nested entries. For an empty or blank line the search gives npos, which
    // erases the whole line, and then no key matches.
    line.erase(0, line.find_first_not_of(' '));
    for (const std::string_view key : keys) {
      // A line is added once for each key that fits, so no key may be the beginning of another.
      if (line.starts_with(key)) lines.push_back(line);
    }
  }
  return lines;
}

// The same lines from what the loader found.
class Description {
 public:
  explicit Description(const PeImage& image) : image_(image) {}

  // The lists are compared element by element, so the order of the lines here must be the order in
  // the report.
  std::vector<std::string> Headers() {
    // The loader keeps guest addresses and the report gives offsets from the image base, hence the
    // subtraction, here as for sections and exports.
    Add("AddressOfEntryPoint: 0x%llX", image_.entry - image_.image_base);
    Add("ImageBase: 0x%llX", image_.preferred_base);
    Add("SizeOfImage: %llu", image_.image_size);
    Add("SizeOfStackReserve: %llu", image_.stack_reserve);
    // A plain return would copy the member. Moving it leaves the description empty, ready for
    // another list.
    return std::move(lines_);
  }
  std::vector<std::string> Sections() {
    for (const PeSection& section : image_.sections) {
      Add("VirtualSize: 0x%llX", section.vsize);
      Add("VirtualAddress: 0x%llX", section.va - image_.image_base);
      Add("Characteristics [ (0x%llX)", section.characteristics);
    }
    return std::move(lines_);
  }
  // Imports of one DLL follow each other, so its name is written only where it changes. From
  // a.dll, the imports One and #17 give "Name: a.dll", "Symbol: One (0)" and "Symbol:  (17)", the
  // last with two spaces because the name is empty. Named imports are expected to have the hint 0.
  std::vector<std::string> Imports() {
    std::string dll;
    for (const PeImport& import : image_.imports) {
      if (import.dll != dll) lines_.push_back("Name: " + import.dll);
      dll = import.dll;
      const bool ordinal = import.name.starts_with('#');
      lines_.push_back("Symbol: " + (ordinal ? " (" + import.name.substr(1) : import.name + " (0") +
                       ")");
    }
    return std::move(lines_);
  }
  std::vector<std::string> Exports() {
    for (const PeExport& found : image_.exports) {
      Add("Ordinal: %llu", found.ordinal);
      lines_.push_back("Name: " + found.name);
      Add("RVA: 0x%llX", found.va - image_.image_base);
    }
    return std::move(lines_);
  }
  // The directory holds full addresses rather than offsets, so nothing is subtracted. They agree
  // with the file only while the image lies at its preferred base.
  std::vector<std::string> Tls() {
    Add("StartAddressOfRawData: 0x%llX", image_.tls.raw_start);
    Add("EndAddressOfRawData: 0x%llX", image_.tls.raw_end);
    Add("AddressOfIndex: 0x%llX", image_.tls.index_va);
    Add("AddressOfCallBacks: 0x%llX", image_.tls.callbacks);
    Add("SizeOfZeroFill: 0x%llX", image_.tls.zero_fill);
    return std::move(lines_);
  }

 private:
  // The format must contain exactly one conversion for an unsigned long long; narrower fields are
  // widened by the call. A line is cut after 99 characters.
  void Add(const char* format, unsigned long long value) {
    char line[100];
    std::snprintf(line, sizeof line, format, value);
    lines_.push_back(line);
  }

  // Only a reference, so the image must outlive the description.
  const PeImage& image_;
  std::vector<std::string> lines_;
};

// Runs each test on a file from a real linker and on files from the builder in both widths, so
// that a misunderstanding shared by builder and loader would still show up with the linked one.
struct PeImageOrigins : PeImageTest, testing::WithParamInterface<std::string> {
  PeImageOrigins() {
    if (GetParam() != "Linker") FullProgram(GetParam() == "Builder64").Write(file);
  }
  const std::string path = GetParam() == "Linker" ? LINKED_EXE : file;
};

// Loads at the preferred base, where the addresses in memory are those in the file.
TEST_P(PeImageOrigins, ReadsWhatAnotherReaderReads) {
  ASSERT_TRUE(Load(path)) << error;
  EXPECT_EQ(Description(image).Headers(),
            Report("--file-header", path,
                   {"AddressOfEntryPoint", "ImageBase", "SizeOfImage", "SizeOfStackReserve"}));
  EXPECT_EQ(Description(image).Sections(),
            Report("--sections", path, {"VirtualSize", "VirtualAddress", "Characteristics"}));
  EXPECT_EQ(Description(image).Imports(), Report("--coff-imports", path, {"Name: ", "Symbol: "}));
  EXPECT_EQ(
      Description(image).Tls(),
      Report("--coff-tls-directory", path, {"StartAddress", "EndAddress", "AddressOf", "SizeOf"}));

  // The other reader lists unused ordinals, too.
  std::vector<std::string> exports;
  for (const std::string& line : Report("--coff-exports", path, {"Ordinal: ", "Name: ", "RVA: "})) {
    exports.push_back(line);
    // An unused ordinal shows up as three lines, the last one with a zero address. Once that line
    // is seen, all three are dropped again.
    if (line == "RVA: 0x0") exports.resize(exports.size() - 3);
  }
  EXPECT_EQ(Description(image).Exports(), exports);
}

// Loads the file twice side by side, applies the tool's list of relocations by hand to a copy of
// the first image, and expects the second image to be just that.
TEST_P(PeImageOrigins, MovesExactlyWhatTheRelocationsName) {
  ASSERT_TRUE(Load(path)) << error;
  // A copy, because the next load overwrites the fixture's image. The memory of the first load
  // stays committed and serves as the original.
  const PeImage home = image;
  const gaddr moved_base = home.image_base + 0x110000;
  ASSERT_TRUE(Load(path, moved_base)) << error;
  EXPECT_EQ(image.entry - home.entry, 0x110000u);
  EXPECT_EQ(image.tls.raw_start - home.tls.raw_start, 0x110000u);

  const uint8_t* original = memory.base() + home.image_base;
  std::vector<uint8_t> expected(original, original + home.image_size);
  const std::vector<std::string> relocations =
      Report("--coff-basereloc", path, {"Type: ", "Address: "});
  // Each relocation takes two lines, so this asks for at least five. An empty report would make
  // the comparison below say little.
  ASSERT_GE(relocations.size(), 10u);
  for (size_t i = 0; i < relocations.size(); i += 2) {
    // Entries of this type only pad a block and move nothing.
    if (relocations[i] == "Type: ABSOLUTE") continue;
    const std::string address = relocations[i + 1].substr(std::strlen("Address: "));
    uint8_t* target = &expected[std::stoul(address, nullptr, 16)];
    uint32_t value;
    std::memcpy(&value, target, sizeof value);
    // Four bytes are enough for 64-bit addresses, too, as long as the sum does not carry into the
    // upper half: 0x00401000 becomes 0x00511000.
    value += 0x110000;
    std::memcpy(target, &value, sizeof value);
  }
  // Comparing the whole image also finds bytes that changed without a relocation. The import slots
  // agree because ThunkFor gives the same address on both loads.
  EXPECT_TRUE(std::equal(expected.begin(), expected.end(), At(0)));
}

INSTANTIATE_TEST_SUITE_P(Files, PeImageOrigins, testing::Values("Linker", "Builder32", "Builder64"),
                         [](const auto& info) { return info.param; });

TEST_F(PeImageTest, FillsGuestMemoryAsTheHeadersSay) {
  PeBuilder exe = FullProgram(false);
  exe.sections[1].vsize = 4;  // less than the file holds
  exe.sections[0].vsize = 0;  // old linkers leave it out
  ASSERT_TRUE(Load(exe)) << error;
  EXPECT_EQ(Value<uint16_t>(0), 0x5A4D);
  // The section whose virtual size is zero must still be filled from the file.
  EXPECT_EQ(Value<uint8_t>(0x1122), 0xCC);
  // Reads eight bytes where the virtual size is four: the letters "init" in little-endian order,
  // then zeros instead of what the file holds beyond them.
  EXPECT_EQ(Value<uint64_t>(image.sections[1].va - image.image_base), 0x74696E69u) << "init";
  EXPECT_EQ(memory.QueryProt(image.image_base), Prot::R);
  EXPECT_EQ(memory.QueryProt(image.sections[1].va), Prot::RW);
  EXPECT_EQ(memory.QueryProt(image.sections[3].va), Prot::R);
  EXPECT_FALSE(memory.IsCommitted(image.image_base + image.image_size));
}

TEST_F(PeImageTest, BindsImports) {
  for (const bool x64 : {false, true}) {
    PeBuilder exe(x64);
    exe.AddImports({{"a.dll", {"One", "#17"}, false}, {"B.DLL", {"Two"}}});
    ASSERT_TRUE(Load(exe)) << error;
    ASSERT_EQ(image.imports.size(), 3u);
    for (const PeImport& import : image.imports) {
      EXPECT_EQ(import.thunk_va, ThunkFor(import.dll, import.name));
      const gaddr rva = import.iat_va - image.image_base;
      // A slot is as wide as the image's addresses, so a 32-bit slot must be read as four bytes;
      // eight would take in its neighbor.
      EXPECT_EQ(x64 ? Value<uint64_t>(rva) : Value<uint32_t>(rva), import.thunk_va);
    }
    EXPECT_EQ(image.imports[1].name, "#17");
    EXPECT_EQ(image.imports[1].iat_va - image.imports[0].iat_va, x64 ? 8u : 4u);

    // Without a binder the loader numbers the thunks itself.
    memory.Decommit(image.image_base, image.image_size, true);
    // The range has to be free again before this load, or it would be refused as in use.
    ASSERT_TRUE(image.Load(file, memory, error, 0, nullptr)) << error;
    const gaddr thunks = x64 ? 0xFFF000000 : 0x7F000000;
    // Thunks are 16 bytes apart, so the third import, with index 2, lies 32 bytes behind the
    // first.
    EXPECT_EQ(image.imports[2].thunk_va, thunks + 32);
    EXPECT_EQ(memory.QueryProt(thunks), Prot::R);
  }
}

TEST_F(PeImageTest, LeavesForwardedExportsOut) {
  PeBuilder exe;
  exe.AddSection(".text", "code", PeBuilder::kCode);
  // The export section follows at 0x2000, so 0x2030 lies within the export directory itself. By
  // the rules of the format such an address names a forwarder, not code.
  exe.AddExports("a.dll", {{"Here", 0x1000}, {"Elsewhere", 0x2030}});
  ASSERT_TRUE(Load(exe)) << error;
  ASSERT_EQ(image.exports.size(), 1u);
  EXPECT_EQ(image.exports[0].name, "Here");
}

TEST_F(PeImageTest, ListsTheFunctionsOf64BitImages) {
  // Each entry is three words: begin, end and unwind information. An odd third word, 0x2001,
  // refers to the table entry at 0x2000 instead.
  test::Bytes table;
  for (const uint32_t word : {0x1000, 0x1010, 0x1100,  // with handlers
                              0x1010, 0x1020, 0x2001,  // continues the function above
                              0, 0, 0}) {              // padding
    table.Append(word);
  }
  for (const bool x64 : {false, true}) {
    PeBuilder exe(x64);
    std::string code(0x200, '\0');
    // Lies at 0x1100, where the first entry points. The value is 0x19: version 1 in the low three
    // bits and the flags 3 above them.
    code[0x100] = 3 << 3 | 1;  // flags and version of the unwind information
    exe.AddSection(".text", code, PeBuilder::kCode);
    const uint32_t rva = exe.AddSection(".pdata", table.data(), PeBuilder::kReadOnly);
    // 41 bytes hold three entries of 12 and a rest, which must not be taken for a fourth entry.
    exe.directories[3] = {rva, table.size() + 5};
    ASSERT_TRUE(Load(exe)) << error;
    ASSERT_EQ(image.functions.size(), x64 ? 2u : 0u);
    if (!x64) continue;
    const PeFunction& first = image.functions[0];
    EXPECT_EQ(first.entry, image.image_base + rva);
    EXPECT_EQ(first.begin, image.image_base + 0x1000);
    EXPECT_EQ(first.end, image.image_base + 0x1010);
    EXPECT_EQ(first.unwind, image.image_base + 0x1100);
    EXPECT_EQ(first.flags, 3);
    // The low bit is only a mark and is taken off: 0x2001 becomes 0x2000.
    EXPECT_EQ(image.functions[1].unwind, image.image_base + 0x2000);
    EXPECT_EQ(image.functions[1].flags, 4);
  }
}

// Each case overwrites four bytes of a sound file and expects one exact message, so the damage
// must be found by the intended check and not by an earlier or later one.
TEST_F(PeImageTest, TellsWhyAFileIsRefused) {
  // Skips the four-byte signature and the 20 bytes of the file header.
  constexpr uint32_t kOptional = PeBuilder::kHeaderOffset + 24;
  // A PE32 optional header has 96 bytes before its 16 data directories of eight bytes each.
  constexpr uint32_t kSection = kOptional + 96 + 16 * 8;  // the first one's header, ".text"
  constexpr uint32_t kTables = 0x800;                     // in the file: imports, exports, TLS, ...
  struct Case {
    size_t offset;
    uint32_t value;
    const char* error;
    gaddr base = 0;
  };
  constexpr uint32_t kRelocations = kTables + 0x600;  // read only when the image moves
  // Values are written in little-endian order, so 0x00004D5A puts "ZM" where "MZ" was. In
  // 0x10401040 both halves are relocation entries with type 1 in their top four bits.
  const Case cases[] = {
      {0, 0x00004D5A, "missing MZ header"},
      {60, 0x7FFFFFFF, "not a PE32 i386 or PE32+ AMD64 image"},
      {PeBuilder::kHeaderOffset + 4, 0x60166, "not a PE32 i386 or PE32+ AMD64 image"},
      {kOptional, 0x20B, "optional header is not PE32"},
      {kOptional + 28, 0xFFFFF000, "image does not fit in the guest arena"},
      {kOptional + 56, 0xFFFFF000, "image does not fit in the guest arena"},
      {kOptional + 56, 0, "the header size is damaged"},
      {kOptional + 60, 0x80000000, "the header size is damaged"},
      {PeBuilder::kHeaderOffset + 6, 0xFFFF, "section table runs past end of file"},
      {kSection + 20, 0x10000, "section .text runs past end of file"},
      {kSection + 12, 0xFFFFFFF0, "the range of section .text is damaged"},
      {kSection + 8, 0x7FFFFFFF, "the range of section .text is damaged"},
      {kOptional + 96 + 8, 0x7FFFFFFF, "the import table is damaged"},
      {kTables + 0, 0xFFFFFFF0, "the import table is damaged"},
      {kTables + 12, 0xFFFFFFFF, "the import table is damaged"},
      {kTables + 16, 0x00008FFF, "the import table is damaged"},
      {kOptional + 96, 0x7FFFFFFF, "the export table is damaged"},
      {kTables + 0x200 + 20, 0x10001, "the export table is damaged"},
      {kTables + 0x200 + 24, 0xFFFFFFFF, "the export table is damaged"},
      {kTables + 0x200 + 32, 0xFFFFFFFF, "the export table is damaged"},
      {kTables + 0x400 + 4, 0x400FFF, "the TLS directory is damaged"},
      {kTables + 0x400 + 8, 0x300000, "the TLS directory is damaged"},
      {kOptional + 96 + 5 * 8 + 4, 0,
       "image has no relocations and cannot move from its preferred base", 0x800000},
      {kRelocations + 8, 0x10401040, "unsupported base relocation type 1", 0x800000},
      {kRelocations, 0xFFFFF000, "the relocation table is damaged", 0x800000},
  };
  // With 32 bits of address space, an image at 0xFFFFF000 runs past the end; the fixture's larger
  // memory would have room for it.
  GuestMemory small;
  ASSERT_TRUE(small.Reserve(32));
  const std::string sound = FullProgram(false).Build();
  for (const Case& c : cases) {
    std::string bytes = sound;
    std::memcpy(&bytes[c.offset], &c.value, 4);
    PeBuilder::WriteFile(file, bytes);
    EXPECT_FALSE(image.Load(file, small, error, c.base, ThunkFor)) << c.error;
    EXPECT_EQ(error, c.error) << std::hex << c.offset;
    // A refused file may have been mapped in part, so everything is released before the next case.
    small.Decommit(0, small.size(), true);
  }

  for (const std::string& path : {folder / "missing", folder / "."}) {
    EXPECT_FALSE(Load(path));
    EXPECT_EQ(error, "cannot open " + path);
  }
  ASSERT_TRUE(Load(FullProgram(false)));
  // Nothing was decommitted, so the same range is asked for twice. The end in the message is
  // exclusive.
  EXPECT_FALSE(Load(file));
  EXPECT_EQ(error, "image range 00400000-00409000 is already in use");
}

// Every page around the image is closed, so that a stray access ends the test; the sanitizers watch
// over the file's bytes. pe_image_fuzz.cpp looks for longer.
TEST_F(PeImageTest, SurvivesDamagedFiles) {
  constexpr int kRounds = 500;
  const std::string sound[] = {FullProgram(false).Build(), FullProgram(true).Build(),
                               test::Contents(LINKED_EXE)};
  constexpr uint32_t kValues[] = {0,          1,          0x7F,       0xFFFF,
                                  0x7FFFFFFF, 0x80000000, 0xFFFFFFF0, 0xFFFFFFFF};

  // A fixed seed, so that a failing round can be repeated.
  std::mt19937 random(5);
  int loaded = 0;
  for (int round = 0; round < kRounds; ++round) {
    std::string bytes = sound[round % 3];
    // May leave nothing at all, hence the check of the size in the loop below.
    if (random() % 4 == 0) bytes.resize(random() % bytes.size());
    for (int changes = random() % 4; changes > 0 && bytes.size() > 4; --changes) {
      size_t offset = random() % (bytes.size() - 4);
      while (offset > 0 && bytes[offset] == 0 && random() % 8 != 0) --offset;  // out of the padding
      // Half of the values are extremes, which provoke overflows. The others stay below 0xA000 and
      // so often look like plausible offsets into these small images.
      const uint32_t value =
          random() % 2 ? kValues[random() % std::size(kValues)] : random() % 0xA000;
      // Changes one, two or four bytes.
      std::memcpy(&bytes[offset], &value, 1 << random() % 3);
    }
    PeBuilder::WriteFile(file, bytes);
    const gaddr base = random() % 2 ? 0x10000000 : 0;
    if (Load(file, base)) {
      ++loaded;
      // A damaged file may load, but then the results must still keep to the image.
      for (const PeImport& import : image.imports) ASSERT_TRUE(image.Holds(import.iat_va));
      for (const PeSection& section : image.sections) ASSERT_LE(section.vsize, image.image_size);
    } else {
      ASSERT_NE(error, "");
    }
    memory.Decommit(image.image_base, image.image_size, true);
    // The answer does not matter here, only that damaged headers are read without a stray access.
    PeImage::IsX64File(file);
  }
  // Both bounds matter: if every file were accepted or every one refused, the rounds would have
  // tried only one of the two paths.
  EXPECT_GT(loaded, 0);
  EXPECT_LT(loaded, kRounds);
}

TEST_F(PeImageTest, KnowsAFileByItsHeaders) {
  PeBuilder exe(false);
  exe.Write(file);
  EXPECT_FALSE(PeImage::IsX64File(file));
  exe = PeBuilder(true);
  exe.Write(file);
  EXPECT_TRUE(PeImage::IsX64File(file));
  // A file that cannot be opened counts as not 64-bit instead of raising an error.
  EXPECT_FALSE(PeImage::IsX64File(folder / "missing"));
}

}  // namespace
}  // namespace recomp
