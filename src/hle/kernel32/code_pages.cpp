// The guest runs as on an English Windows: ANSI code page 1252, OEM code page 437.
#include <string>

#include "hle/answer.h"
#include "hle/kernel32/text.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"

namespace recomp::hle {
namespace {

constexpr uint32_t kCpAnsi = 1252;
constexpr uint32_t kCpOem = 437;
constexpr uint32_t kCpUtf8 = 65001;
constexpr uint32_t kMbErrInvalidChars = 0x8;
constexpr uint32_t kWcErrInvalidChars = 0x80;
constexpr uint32_t kCpInfoSize = 20;

// The arguments that both directions begin with.
struct Conversion {
  // The source length is signed because Windows lets the guest pass -1 for a text that ends at its
  // terminator.
  explicit Conversion(const Ctx& c)
      : code_page(Arg32(c, 0)),
        flags(Arg32(c, 1)),
        source(Arg(c, 2)),
        source_length(static_cast<int32_t>(Arg32(c, 3))),
        destination(Arg(c, 4)),
        capacity(static_cast<int32_t>(Arg32(c, 5))) {}

  // The converted text without a terminator; capacity 0 only asks for its length.
  template <class Text>
  uint64_t Put(const Text& text) const {
    // Counts units of the text, not bytes: "Hello" in UTF-16 gives 5, while the copy below moves
    // 10 bytes.
    const auto length = static_cast<int32_t>(text.size());
    if (capacity == 0) return static_cast<uint32_t>(length);
    // All or nothing: a text that does not fit leaves the destination untouched. A negative
    // capacity ends here as well, since it is below any length.
    if (capacity < length) return Fail(kErrorInsufficientBuffer);
    std::memcpy(GPtr(destination), text.data(), text.size() * sizeof text[0]);
    return static_cast<uint32_t>(length);
  }

  const uint32_t code_page;
  const uint32_t flags;
  const gaddr source;
  const int32_t source_length;
  const gaddr destination;
  const int32_t capacity;
};

const Registrar r_GetACP("kernel32.dll", "GetACP", 0, Answer<kCpAnsi>);
const Registrar r_GetOEMCP("kernel32.dll", "GetOEMCP", 0, Answer<kCpOem>);

uint64_t hle_IsValidCodePage(Ctx& c) {
  // 0 is CP_ACP, which stands for the system's own ANSI page.
  const uint32_t code_page = Arg32(c, 0);
  return code_page == 0 || code_page == kCpAnsi || code_page == kCpOem;
}
const Registrar r_IsValidCodePage("kernel32.dll", "IsValidCodePage", 1, hle_IsValidCodePage);

uint64_t hle_GetCPInfo(Ctx& c) {
  const gaddr info = Arg(c, 1);
  // Zeroing also leaves the table of lead bytes empty, which goes with a longest character of one
  // byte.
  std::memset(GPtr(info), 0, kCpInfoSize);
  Wr32(info, 1);  // bytes of the longest character
  Wr8(info + 4, '?');
  return 1;
}
const Registrar r_GetCPInfo("kernel32.dll", "GetCPInfo", 2, hle_GetCPInfo);

uint64_t hle_MultiByteToWideChar(Ctx& c) {
  const Conversion call(c);

  const std::string bytes = win32::ReadAnsi(call.source, call.source_length);
  // Only UTF-8 is told apart. Any other page number is converted by Widen, and the flags have no
  // effect on that way.
  if (call.code_page != kCpUtf8) return call.Put(win32::Widen(bytes));
  bool invalid = false;
  const std::u16string text = win32::Utf8ToUtf16(bytes.data(), bytes.size(), &invalid);
  // Malformed UTF-8 is an error only if the guest has asked for that with the flag; otherwise it
  // gets whatever the conversion has made of it.
  if (invalid && (call.flags & kMbErrInvalidChars)) return Fail(kErrorNoUnicodeTranslation);
  return call.Put(text);
}
const Registrar r_MultiByteToWideChar("kernel32.dll", "MultiByteToWideChar", 6,
                                      hle_MultiByteToWideChar, kAlso64);

uint64_t hle_WideCharToMultiByte(Ctx& c) {
  const Conversion call(c);
  const gaddr default_char = Arg(c, 6);
  const gaddr used_default = Arg(c, 7);

  const std::u16string wide = win32::ReadWide(call.source, call.source_length);
  if (call.code_page == kCpUtf8) {
    // UTF-8 can express every character, so a substitute has no meaning there, and Windows refuses
    // these two arguments as well.
    if (default_char || used_default) return Fail(kErrorInvalidParameter);
    bool invalid = false;
    const std::string text = win32::Utf16ToUtf8(wide.data(), wide.size(), &invalid);
    // As in the other direction, text that cannot be converted fails the call only when the flag
    // is set.
    if (invalid && (call.flags & kWcErrInvalidChars)) return Fail(kErrorNoUnicodeTranslation);
    return call.Put(text);
  }
  bool lossy = false;
  const std::string text = win32::Narrow(wide, &lossy);
  // Written before Put, so the guest learns of a loss even when it only asks for the length or its
  // buffer is too small. The bool arrives as 1 or 0.
  if (used_default) Wr32(used_default, lossy);
  return call.Put(text);
}
const Registrar r_WideCharToMultiByte("kernel32.dll", "WideCharToMultiByte", 8,
                                      hle_WideCharToMultiByte, kAlso64);

}  // namespace
}  // namespace recomp::hle
