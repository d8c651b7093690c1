// Version information of the game's own executable; no other file has any.
#include "base/ascii.h"
#include "hle/buffers.h"
#include "hle/kernel32/resources.h"
#include "hle/kernel32/text.h"
#include "hle/version/version_block.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

// Win32's way of writing a numeric resource type as text; 16 is RT_VERSION.
constexpr const char* kVersionType = "#16";

// Texts are handed out in 8-bit form, converted into the guest's own buffer behind its copy of the
// resource. Two words there say where the next one goes and how large the buffer is.
constexpr uint32_t kScratchNext = 0;
constexpr uint32_t kScratchBufferSize = 4;
constexpr uint32_t kScratchHeader = 8;

// Where the resource lies in the loaded image, as a guest address. Nothing is copied yet.
struct VersionResource {
  gaddr bytes;
  uint32_t size;
};

// Compares just the last part of the path, without regard to case. Where there is no separator,
// `npos + 1` wraps to 0 and the whole path is taken.
bool IsOwnExe(std::string_view path) {
  return ascii::EqualNoCase(path.substr(path.find_last_of("/\\") + 1), Game().exe_name);
}

std::optional<VersionResource> FindVersionResource(const std::string& file) {
  if (!IsOwnExe(file)) return std::nullopt;
  const auto resources = MainImageResources();
  const auto data =
      resources ? resources->directory.FindResourceImpl(kVersionType, "", 0) : std::nullopt;
  if (!data) return std::nullopt;
  const gaddr entry = resources->base + *data;
  // The entry itself is found from the base of the resources, but the address stored in it counts
  // from the base of the image.
  return VersionResource{g_proc->img.image_base + Rd32(entry + kDataEntryAddress),
                         Rd32(entry + kDataEntrySize)};
}

// Room for the copy, the two words and the texts.
uint64_t hle_GetFileVersionInfoSizeA(Ctx& c) {
  const std::string file = GStr(Arg(c, 0));
  const gaddr handle_out = Arg(c, 1);
  if (handle_out) Wr32(handle_out, 0);
  const auto version = FindVersionResource(file);
  // For a resource of 800 bytes this asks for 2400: 800 for the copy, 8 for the two words and 1592
  // for texts.
  return version ? 3 * uint64_t{version->size} : Fail(kErrorFileNotFound);
}
const Registrar r_GetFileVersionInfoSizeA("version.dll", "GetFileVersionInfoSizeA", 2,
                                          hle_GetFileVersionInfoSizeA);

uint64_t hle_GetFileVersionInfoA(Ctx& c) {
  const std::string file = GStr(Arg(c, 0));
  const uint32_t length = Arg32(c, 2);
  const gaddr buffer = Arg(c, 3);
  const auto version = FindVersionResource(file);
  if (!version) return Fail(kErrorFileNotFound);
  std::memcpy(GPtr(buffer), GPtr(version->bytes), std::min(length, version->size));
  // The words are written just when they fit whole behind the copy. The sum is made in 64 bits so
  // that it cannot wrap.
  if (length >= uint64_t{version->size} + kScratchHeader) {
    const gaddr scratch = buffer + version->size;
    // Counted from the start of the buffer, not from the words: with a resource of 800 bytes, the
    // first text goes to 808.
    Wr32(scratch + kScratchNext, version->size + kScratchHeader);
    Wr32(scratch + kScratchBufferSize, length);
  }
  return 1;
}
const Registrar r_GetFileVersionInfoA("version.dll", "GetFileVersionInfoA", 4,
                                      hle_GetFileVersionInfoA);

// Where the text now lies, or 0 when the buffer has no room for it.
gaddr PutScratchText(gaddr block, uint32_t block_size, const std::string& text) {
  // Finds the words where GetFileVersionInfoA put them, so `block_size` must equal the size of the
  // resource.
  const gaddr scratch = block + block_size;
  const uint32_t next = Rd32(scratch + kScratchNext);
  const uint32_t buffer_size = Rd32(scratch + kScratchBufferSize);
  // A position in front of the text area means that the words don't hold what was written there.
  // The added 1 is for the terminator.
  if (next < block_size + kScratchHeader || next + text.size() + 1 > buffer_size) return 0;
  PutStr(block + next, text);
  // With `next` at 808, a text of 5 characters takes 808 to 813 and the next one starts at 814.
  // Room is not given back, so asking twice for the same text uses it twice.
  Wr32(scratch + kScratchNext, next + static_cast<uint32_t>(text.size()) + 1);
  return block + next;
}

uint64_t hle_VerQueryValueA(Ctx& c) {
  const gaddr block = Arg(c, 0);
  const std::string path = GStr(Arg(c, 1));
  const gaddr value_out = Arg(c, 2);
  const gaddr length_out = Arg(c, 3);
  // The root node begins with its own length in 16 bits, which serves here as the size of the
  // whole resource.
  const uint32_t block_size = Rd16(block);
  const auto value = VersionLookup({GPtr(block), block_size}, path);
  if (!value) return 0;
  gaddr address = block + value->offset;
  uint32_t length = value->length;
  // The resource holds UTF-16, so a text is converted and its address moves to the scratch area.
  // The length given back counts the terminator: "1.0" gives 4. Binary values are pointed to
  // inside the guest's copy.
  if (value->is_text) {
    const std::string text = win32::Narrow(GWStr(address).substr(0, value->length));
    address = PutScratchText(block, block_size, text);
    length = static_cast<uint32_t>(text.size()) + 1;
    if (address == 0) return 0;
  }
  Wr32(value_out, static_cast<uint32_t>(address));
  Wr32(length_out, length);
  return 1;
}
const Registrar r_VerQueryValueA("version.dll", "VerQueryValueA", 4, hle_VerQueryValueA);

// The language is in the low 16 bits. A size of 0 asks for the length alone, which is 23 for the
// English name, and leaves the buffer untouched.
uint64_t hle_VerLanguageNameA(Ctx& c) {
  constexpr uint32_t kEnglishUnitedStates = 1033;
  const uint32_t language = Arg32(c, 0) & 0xFFFF;
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  const std::string name =
      language == kEnglishUnitedStates ? "English (United States)" : "Language Neutral";
  return size == 0 ? name.size() : PutCutText(buffer, size, name);
}
const Registrar r_VerLanguageNameA("kernel32.dll", "VerLanguageNameA", 3, hle_VerLanguageNameA);

}  // namespace
}  // namespace recomp::hle
