#include "runtime/images/pe_image.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <limits>
#include <optional>
#include <system_error>
#include <utility>

#include "base/format.h"
#include "runtime/images/pe_format.h"
#include "runtime/images/unwind.h"
#include "runtime/memory/guest_memory.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

using namespace pe;

// What a sound image never exceeds. Without these bounds a small damaged file, whose tables all
// point at the same names, could ask for more memory than the host has.
constexpr size_t kLongestName = 4096;
constexpr uint32_t kMostExports = 0x10000;  // ordinals have 16 bits
constexpr uint64_t kThunkSize = 16;
constexpr size_t kMostImports = kThunkRegionSize / kThunkSize;

// Leaves the reader with the sentence that Load hands back.
struct Refusal {
  std::string reason;
};

// The bytes of the file. Header fields that would lie behind its end read as 0.
class File {
 public:
  // Enough for the headers of any real file.
  static constexpr size_t kHeaders = 4096;

  // At most `limit` bytes of the file; nothing when it cannot be opened.
  static std::optional<File> Read(const std::string& path, size_t limit) {
    std::error_code error;
    const uint64_t size = std::filesystem::file_size(path, error);
    std::ifstream stream(path, std::ios::binary);
    if (error || !stream) return std::nullopt;
    File file;
    file.bytes_.resize(std::min<uint64_t>(size, limit));
    stream.read(file.bytes_.data(), static_cast<std::streamsize>(file.size()));
    file.bytes_.resize(static_cast<size_t>(stream.gcount()));
    return file;
  }

  static File ReadHeaders(const std::string& path) { return Read(path, kHeaders).value_or(File()); }

  uint64_t size() const { return bytes_.size(); }
  bool Holds(uint64_t offset, uint64_t size) const {
    return offset <= bytes_.size() && size <= bytes_.size() - offset;
  }
  const char* At(uint64_t offset) const { return bytes_.data() + offset; }

  template <class T>
  T Get(uint64_t offset) const {
    T value{};
    if (Holds(offset, sizeof value)) std::memcpy(&value, At(offset), sizeof value);
    return value;
  }

  // Where the signature of the new header should stand.
  uint64_t NewHeader() const { return size() >= 64 ? Get<uint32_t>(kNewHeaderOffset) : 0; }
  bool HasMz() const { return Get<uint16_t>(0) == kMzSignature; }

 private:
  std::vector<char> bytes_;
};

// The mapped image, by offsets from its base. Every access is checked, and one that leaves the
// image is refused in the name of the table that led there.
class Mapped {
 public:
  Mapped(GuestMemory& memory, const PeImage& image, const char* topic)
      : bytes_(memory.base() + image.image_base), size_(image.image_size), topic_(topic) {}

  [[noreturn]] void Refuse() const { throw Refusal{std::string(topic_) + " is damaged"}; }

  uint8_t* At(uint64_t rva, uint64_t size) const {
    if (rva > size_ || size > size_ - rva) Refuse();
    return bytes_ + rva;
  }

  template <class T>
  T Get(uint64_t rva) const {
    T value;
    std::memcpy(&value, At(rva, sizeof value), sizeof value);
    return value;
  }

  template <class T>
  void Put(uint64_t rva, T value) const {
    std::memcpy(At(rva, sizeof value), &value, sizeof value);
  }

  uint64_t GetPointer(uint64_t rva, bool x64) const {
    return x64 ? Get<uint64_t>(rva) : Get<uint32_t>(rva);
  }

  std::string Name(uint64_t rva) const {
    const char* text = reinterpret_cast<const char*>(At(rva, 1));
    const size_t room = std::min<size_t>(size_ - rva, kLongestName + 1);
    const size_t length = strnlen(text, room);
    if (length == room) Refuse();
    return std::string(text, length);
  }

 private:
  uint8_t* bytes_;
  uint64_t size_;
  const char* topic_;
};

class Loader {
 public:
  Loader(PeImage& image, GuestMemory& memory, const File& file)
      : image_(image), memory_(memory), file_(file) {}

  void Load(gaddr base, const PeImage::BindFn& bind) {
    ReadHeaders(base);
    CommitImage();
    CopyHeaders();
    CopySections();
    if (image_.image_base != image_.preferred_base) Relocate();
    if (bind) {
      BindImports(bind);
    } else {
      CommitThunks();
      BindImports([&](const std::string&, const std::string&) {
        return Layout().thunk_base + kThunkSize * image_.imports.size();
      });
    }
    ListExports();
    ReadTls();
    if (image_.x64) ListFunctions();
    ProtectPages();
  }

 private:
  struct Directory {
    uint32_t rva = 0;
    uint32_t size = 0;
  };

  const GuestLayout& Layout() const { return image_.x64 ? kLayout64 : kLayout32; }
  Directory FindDirectory(DirectoryIndex index) const {
    const uint64_t entry = optional_ + (image_.x64 ? kDirectories64 : kDirectories32) + 8u * index;
    return {file_.Get<uint32_t>(entry), file_.Get<uint32_t>(entry + 4)};
  }

  void ReadHeaders(gaddr base);
  void CommitImage();
  void CopyHeaders();
  void CopySections();
  void Relocate();
  void CommitThunks();
  void BindImports(const PeImage::BindFn& bind);
  void ListExports();
  void ReadTls();
  void ListFunctions();
  void ProtectPages();

  PeImage& image_;
  GuestMemory& memory_;
  const File& file_;
  uint64_t optional_ = 0;  // where the optional header stands in the file
  uint64_t section_table_ = 0;
  uint16_t section_count_ = 0;
  uint32_t header_size_ = 0;
};

void Loader::ReadHeaders(gaddr base) {
  if (!file_.HasMz()) throw Refusal{"missing MZ header"};
  const uint64_t header = file_.NewHeader();
  const uint16_t machine = file_.Get<uint16_t>(header + kMachine);
  if (file_.Get<uint32_t>(header) != kPeSignature ||
      (machine != kMachineI386 && machine != kMachineAmd64)) {
    throw Refusal{"not a PE32 i386 or PE32+ AMD64 image"};
  }
  image_.x64 = machine == kMachineAmd64;
  optional_ = header + kOptionalHeader;
  const uint16_t magic = file_.Get<uint16_t>(optional_);
  if (image_.x64 && magic != kMagicPe32Plus) throw Refusal{"optional header is not PE32+"};
  if (!image_.x64 && magic != kMagicPe32) throw Refusal{"optional header is not PE32"};

  section_count_ = file_.Get<uint16_t>(header + kSectionCount);
  section_table_ = optional_ + file_.Get<uint16_t>(header + kOptionalHeaderSize);
  header_size_ = file_.Get<uint32_t>(optional_ + kSizeOfHeaders);

  image_.dll = (file_.Get<uint16_t>(header + kCharacteristics) & kDll) != 0;
  image_.preferred_base = image_.x64 ? file_.Get<uint64_t>(optional_ + kImageBase64)
                                     : file_.Get<uint32_t>(optional_ + kImageBase32);
  image_.image_base = base != 0 ? base : image_.preferred_base;
  image_.image_size = file_.Get<uint32_t>(optional_ + kSizeOfImage);
  image_.stack_reserve = image_.x64 ? file_.Get<uint64_t>(optional_ + kStackReserve)
                                    : file_.Get<uint32_t>(optional_ + kStackReserve);
  const uint32_t entry = file_.Get<uint32_t>(optional_ + kEntryPoint);
  image_.entry = entry != 0 ? image_.image_base + entry : 0;
}

void Loader::CommitImage() {
  const gaddr start = image_.image_base;
  const uint64_t size = image_.image_size;
  if (start > memory_.size() || size > memory_.size() - start) {
    throw Refusal{"image does not fit in the guest arena"};
  }
  for (gaddr page = RoundDown(start, kGuestPage); page < start + size; page += kGuestPage) {
    if (!memory_.IsCommitted(page)) continue;
    throw Refusal{FormatText("image range %08llX-%08llX is already in use", Printable(start),
                             Printable(start + size))};
  }
  if (!memory_.Commit(start, size, Prot::RW)) throw Refusal{"cannot commit image range"};
}

void Loader::CopyHeaders() {
  uint8_t* headers = Mapped(memory_, image_, "the header size").At(0, header_size_);
  std::memcpy(headers, file_.At(0), std::min<uint64_t>(file_.size(), header_size_));
}

void Loader::CopySections() {
  if (!file_.Holds(section_table_, section_count_ * sizeof(SectionHeader))) {
    throw Refusal{"section table runs past end of file"};
  }
  for (unsigned i = 0; i < section_count_; ++i) {
    const auto header = file_.Get<SectionHeader>(section_table_ + i * sizeof(SectionHeader));
    const uint32_t vsize = header.virtual_size;

    PeSection section;
    section.name.assign(header.name, strnlen(header.name, sizeof header.name));
    section.va = image_.image_base + header.rva;
    section.vsize = vsize;
    section.characteristics = header.characteristics;

    const uint32_t length = vsize != 0 ? std::min(vsize, header.raw_size) : header.raw_size;
    if (!file_.Holds(header.raw_offset, length)) {
      throw Refusal{"section " + section.name + " runs past end of file"};
    }
    const std::string topic = "the range of section " + section.name;
    uint8_t* target =
        Mapped(memory_, image_, topic.c_str()).At(header.rva, std::max(vsize, length));
    std::memcpy(target, file_.At(header.raw_offset), length);
    image_.sections.push_back(std::move(section));
  }
}

void Loader::Relocate() {
  const Directory directory = FindDirectory(kRelocations);
  if (directory.size == 0) {
    throw Refusal{"image has no relocations and cannot move from its preferred base"};
  }
  const Mapped mapped(memory_, image_, "the relocation table");
  const uint64_t distance = image_.image_base - image_.preferred_base;
  const uint64_t end = uint64_t{directory.rva} + directory.size;
  for (uint64_t block = directory.rva; block < end;) {
    const auto [page, size] = mapped.Get<RelocationBlock>(block);
    if (size < sizeof(RelocationBlock)) break;
    for (uint64_t entry = block + sizeof(RelocationBlock); entry + 2 <= block + size; entry += 2) {
      const uint16_t value = mapped.Get<uint16_t>(entry);
      const uint64_t target = uint64_t{page} + (value & 0xFFF);
      const uint16_t type = value >> 12;
      if (type == kRelocationPadding) continue;
      if (type == kRelocation32) {
        mapped.Put(target, mapped.Get<uint32_t>(target) + static_cast<uint32_t>(distance));
      } else if (type == kRelocation64) {
        mapped.Put(target, mapped.Get<uint64_t>(target) + distance);
      } else {
        throw Refusal{"unsupported base relocation type " + std::to_string(type)};
      }
    }
    block += size;
  }
}

void Loader::CommitThunks() {
  if (!memory_.Commit(Layout().thunk_base, kThunkRegionSize, Prot::R)) {
    throw Refusal{"cannot commit thunk region"};
  }
}

void Loader::BindImports(const PeImage::BindFn& bind) {
  const Directory directory = FindDirectory(kImports);
  if (directory.size == 0) return;

  const Mapped mapped(memory_, image_, "the import table");
  const uint64_t pointer = image_.x64 ? 8 : 4;
  for (uint64_t next = directory.rva;; next += sizeof(ImportDescriptor)) {
    const auto descriptor = mapped.Get<ImportDescriptor>(next);
    if (descriptor.dll_name == 0) break;
    const std::string dll = mapped.Name(descriptor.dll_name);
    uint64_t slot = descriptor.address_table;
    uint64_t lookup = descriptor.lookup_table != 0 ? descriptor.lookup_table : slot;

    while (const uint64_t wanted = mapped.GetPointer(lookup, image_.x64)) {
      const bool by_ordinal = wanted >> (8 * pointer - 1) != 0;
      const std::string name = by_ordinal ? "#" + std::to_string(wanted & 0xFFFF)
                                          : mapped.Name((wanted & 0xFFFFFFFF) + 2);
      if (image_.imports.size() == kMostImports) throw Refusal{"thunk region exhausted"};
      const gaddr thunk = bind(dll, name);
      if (image_.x64) {
        mapped.Put<uint64_t>(slot, thunk);
      } else {
        mapped.Put(slot, static_cast<uint32_t>(thunk));
      }
      image_.imports.push_back({dll, name, image_.image_base + slot, thunk});
      lookup += pointer;
      slot += pointer;
    }
  }
}

void Loader::ListExports() {
  const Directory directory = FindDirectory(kExports);
  if (directory.size == 0) return;

  const Mapped mapped(memory_, image_, "the export table");
  const auto exports = mapped.Get<ExportDirectory>(directory.rva);
  if (exports.function_count > kMostExports || exports.name_count > kMostExports) mapped.Refuse();

  std::vector<std::string> names(exports.function_count);
  for (uint64_t i = 0; i < exports.name_count; ++i) {
    const uint16_t index = mapped.Get<uint16_t>(exports.name_indices + 2 * i);
    if (index >= exports.function_count) continue;
    names[index] = mapped.Name(mapped.Get<uint32_t>(exports.names + 4 * i));
  }
  for (uint32_t i = 0; i < exports.function_count; ++i) {
    const uint32_t rva = mapped.Get<uint32_t>(exports.functions + 4 * uint64_t{i});
    // An address inside the directory is the text of a forwarder.
    if (rva == 0 || rva - directory.rva < directory.size) continue;
    image_.exports.push_back(
        {std::move(names[i]), exports.first_ordinal + i, image_.image_base + rva});
  }
}

void Loader::ReadTls() {
  const Directory directory = FindDirectory(kTls);
  if (directory.size == 0) return;

  const Mapped mapped(memory_, image_, "the TLS directory");
  const uint64_t pointer = image_.x64 ? 8 : 4;
  const auto field = [&](unsigned index) {
    return mapped.GetPointer(directory.rva + pointer * index, image_.x64);
  };
  PeTls& tls = image_.tls;
  tls = {field(0), field(1), field(2), field(3), mapped.Get<uint32_t>(directory.rva + 4 * pointer)};

  // Thread starts copy from these addresses without a further look.
  if (tls.raw_start != tls.raw_end) {
    if (tls.raw_end < tls.raw_start) mapped.Refuse();
    mapped.At(tls.raw_start - image_.image_base, tls.raw_end - tls.raw_start);
  }
  mapped.At(tls.index_va - image_.image_base, 4);
  if (tls.callbacks != 0) mapped.At(tls.callbacks - image_.image_base, pointer);
  image_.has_tls = true;
}

void Loader::ListFunctions() {
  const Directory directory = FindDirectory(kExceptions);
  const Mapped mapped(memory_, image_, "the exception directory");
  const uint64_t end = uint64_t{directory.rva} + directory.size;
  for (uint64_t next = directory.rva; next + sizeof(FunctionEntry) <= end;
       next += sizeof(FunctionEntry)) {
    const auto entry = mapped.Get<FunctionEntry>(next);
    if (entry.begin == 0) continue;
    // With bit 0 set, the address is that of another entry instead of unwind information.
    const bool chained = (entry.unwind & 1) != 0;
    image_.functions.push_back(
        {.entry = image_.image_base + next,
         .begin = image_.image_base + entry.begin,
         .end = image_.image_base + entry.end,
         .unwind = image_.image_base + (entry.unwind & ~1u),
         .flags = chained ? unwind::kChained
                          : static_cast<uint8_t>(mapped.Get<uint8_t>(entry.unwind) >> 3)});
  }
}

void Loader::ProtectPages() {
  memory_.Protect(image_.image_base, header_size_, Prot::R);
  for (const PeSection& section : image_.sections) {
    const bool writable = (section.characteristics & kSectionWritable) != 0;
    memory_.Protect(section.va, section.vsize, writable ? Prot::RW : Prot::R);
  }
}

}  // namespace

bool PeImage::Load(const std::string& path, GuestMemory& memory, std::string& error, gaddr base,
                   const BindFn& bind) {
  *this = {};
  const std::optional<File> file = File::Read(path, std::numeric_limits<size_t>::max());
  if (!file) {
    error = "cannot open " + path;
    return false;
  }
  try {
    Loader(*this, memory, *file).Load(base, bind);
    return true;
  } catch (const Refusal& refusal) {
    error = refusal.reason;
    return false;
  }
}

bool PeImage::IsX64File(const std::string& path) {
  const File file = File::ReadHeaders(path);
  const uint64_t header = file.NewHeader();
  return file.HasMz() && file.Get<uint32_t>(header) == kPeSignature &&
         file.Get<uint16_t>(header + kMachine) == kMachineAmd64;
}

}  // namespace recomp
