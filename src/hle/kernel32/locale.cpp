// One locale, English (United States), whatever the guest names; characters beyond Windows-1252
// count as punctuation and keep their case.
#include <algorithm>
#include <array>

#include "hle/answer.h"
#include "hle/buffers.h"
#include "hle/kernel32/text.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::win32 {
namespace {

// These are the CT_CTYPE1 bits of the Win32 API. CharType1 combines them and StringType writes
// them to the guest unchanged, so the values must stay as they are.
constexpr uint16_t kUpper = 0x001;
constexpr uint16_t kLower = 0x002;
constexpr uint16_t kDigit = 0x004;
constexpr uint16_t kSpace = 0x008;
constexpr uint16_t kPunct = 0x010;
constexpr uint16_t kCntrl = 0x020;
constexpr uint16_t kBlank = 0x040;
constexpr uint16_t kXdigit = 0x080;
constexpr uint16_t kAlpha = 0x100;

constexpr bool In(char16_t unit, char16_t first, char16_t last) {
  return unit >= first && unit <= last;
}

// Pairs whose distance is not 0x20: upper, lower.
constexpr std::array<std::array<char16_t, 2>, 4> kIrregularPairs = {
    {{0x0152, 0x0153}, {0x0160, 0x0161}, {0x017D, 0x017E}, {0x0178, 0x00FF}}};

// Capitals whose small letter lies 0x20 higher. 0xD7 is the multiplication sign in the middle of
// the accented letters, and 0xF7, the division sign, is its counterpart in RegularLower.
constexpr bool RegularUpper(char16_t unit) {
  return In(unit, 'A', 'Z') || (In(unit, 0xC0, 0xDE) && unit != 0xD7);
}
constexpr bool RegularLower(char16_t unit) {
  return In(unit, 'a', 'z') || (In(unit, 0xE0, 0xFE) && unit != 0xF7);
}

// The indexes choose the direction: 0 is the capital and 1 the small letter of a pair. From 0 to
// 1, 0x0178 gives 0x00FF. A character in no pair comes back as it is, which CharType1 relies on to
// tell letters from the rest.
char16_t Irregular(char16_t unit, size_t from, size_t to) {
  for (const auto& pair : kIrregularPairs) {
    if (pair[from] == unit) return pair[to];
  }
  return unit;
}

char16_t ToUpper(char16_t unit) {
  // 0xE9 becomes 0xC9 by the subtraction. 0xFF lies outside the regular range and so reaches the
  // table, which gives 0x0178.
  return RegularLower(unit) ? static_cast<char16_t>(unit - 0x20) : Irregular(unit, 1, 0);
}
char16_t ToLower(char16_t unit) {
  return RegularUpper(unit) ? static_cast<char16_t>(unit + 0x20) : Irregular(unit, 0, 1);
}

}  // namespace

// The first test that fits decides, so the order matters: the tab must come before the general
// control characters to get its blank bit, and digits and letters must be ruled out before the
// rest is called punctuation. A tab gives 0x068, '7' gives 0x084, 'A' gives 0x181 and 'g' gives
// 0x102.
uint16_t CharType1(char16_t unit) {
  if (unit == '\t') return kCntrl | kSpace | kBlank;
  if (In(unit, '\n', '\r')) return kCntrl | kSpace;
  if (unit < ' ' || In(unit, 0x7F, 0x9F)) return kCntrl;
  if (unit == ' ' || unit == 0xA0) return kSpace | kBlank;
  if (In(unit, '0', '9')) return kDigit | kXdigit;
  // Only A to F in either case are hexadecimal digits as well as letters; the bit is added to
  // whichever letter result follows.
  const uint16_t hex = In(unit, 'A', 'F') || In(unit, 'a', 'f') ? kXdigit : 0;
  // A character that changes when made small is a capital. This way the case tables alone decide
  // what is a letter, apart from the two exceptions below.
  if (ToLower(unit) != unit) return kAlpha | kUpper | hex;
  // The sharp s and the florin sign are small letters without a capital.
  if (ToUpper(unit) != unit || unit == 0xDF || unit == 0x0192) return kAlpha | kLower | hex;
  return kPunct;
}

char16_t MapCase(char16_t unit, uint32_t flags) {
  // If both flags are set, upper case wins. With neither, the character stays as it is, and other
  // mapping flags have no effect.
  if (flags & kMapUpperCase) return ToUpper(unit);
  if (flags & kMapLowerCase) return ToLower(unit);
  return unit;
}

}  // namespace recomp::win32

namespace recomp::hle {
namespace {

constexpr uint32_t kEnglishUnitedStates = 1033;
constexpr uint32_t kCtCtype1 = 1;

struct LocaleText {
  uint32_t type;
  const char* text;
};
// Looked up by the low 16 bits of the type that the guest passes. A type that is absent here makes
// LocaleInfo fail, so a new one needs only a new row.
constexpr LocaleText kLocaleTexts[] = {
    {0x0001, "0409"},  // language id
    {0x0002, "English (United States)"},
    {0x0003, "ENU"},
    {0x0004, "English"},  // the language's own name
    {0x0005, "1"},        // country code
    {0x0006, "United States"},
    {0x0007, "USA"},
    {0x0009, "0409"},  // default language id
    {0x000A, "1"},     // default country code
    {0x000B, "437"},   // OEM code page
    {0x000E, "."},     // decimal separator
    {0x000F, ","},     // thousands separator
    {0x0010, "3;0"},   // digit grouping
    {0x0014, "$"},
    {0x0015, "."},  // the same three for money
    {0x0016, ","},
    {0x0018, "3;0"},
    {0x0019, "2"},  // fractional digits of money, local and international
    {0x001A, "2"},
    {0x001B, "0"},  // money formats, positive and negative
    {0x001C, "0"},
    {0x0050, ""},  // signs
    {0x0051, "-"},
    {0x0059, "en"},
    {0x005A, "US"},
    {0x005C, "en-US"},
    {0x1001, "English"},
    {0x1002, "United States"},
    {0x1004, "1252"},  // ANSI code page
};

// Both forms end up as UTF-16 units, so that the callers classify and map characters in one way
// only.
std::u16string ReadChars(gaddr source, int32_t length, bool wide) {
  return wide ? win32::ReadWide(source, length) : win32::Widen(win32::ReadAnsi(source, length));
}

uint64_t StringType(uint32_t info_type, gaddr source, int32_t length, gaddr out, bool wide) {
  // The other two kinds of character information are refused before anything is written.
  if (info_type != kCtCtype1) return 0;
  for (const char16_t unit : ReadChars(source, length, wide)) {
    Wr16(out, win32::CharType1(unit));
    // Each result takes two bytes, for the narrow form too. There is no size to check against: the
    // guest must provide room for one 16-bit value per character read.
    out += 2;
  }
  return 1;
}

uint64_t hle_GetStringTypeW(Ctx& c) {
  const uint32_t info_type = Arg32(c, 0);
  const gaddr source = Arg(c, 1);
  const auto length = static_cast<int32_t>(Arg32(c, 2));
  const gaddr types_out = Arg(c, 3);
  return StringType(info_type, source, length, types_out, true);
}
const Registrar r_GetStringTypeW("kernel32.dll", "GetStringTypeW", 4, hle_GetStringTypeW);

// The narrow form takes a locale first, which the wide one lacks, so its other arguments stand one
// place further on. The locale is not read.
uint64_t hle_GetStringTypeA(Ctx& c) {
  const uint32_t info_type = Arg32(c, 1);
  const gaddr source = Arg(c, 2);
  const auto length = static_cast<int32_t>(Arg32(c, 3));
  const gaddr types_out = Arg(c, 4);
  return StringType(info_type, source, length, types_out, false);
}
const Registrar r_GetStringTypeA("kernel32.dll", "GetStringTypeA", 5, hle_GetStringTypeA);

uint64_t MapString(Ctx& c, bool wide) {
  const uint32_t flags = Arg32(c, 1);
  const gaddr source = Arg(c, 2);
  const auto source_length = static_cast<int32_t>(Arg32(c, 3));
  gaddr destination = Arg(c, 4);
  const auto capacity = static_cast<int32_t>(Arg32(c, 5));
  // The source is copied out before anything is written, so the guest may pass the same buffer as
  // source and destination.
  const std::u16string text = ReadChars(source, source_length, wide);
  const auto length = static_cast<int32_t>(text.size());
  // A capacity of 0 asks for the length needed. Mapping turns one character into exactly one, so
  // the source's length is the answer, counted in characters and not bytes.
  if (capacity == 0) return static_cast<uint32_t>(length);
  // A buffer that is too small is left untouched; no shortened text is written.
  if (capacity < length) return 0;
  bool lossy = false;
  for (const char16_t unit : text) {
    const char16_t mapped = win32::MapCase(unit, flags);
    // The call needs somewhere to report a loss, but the result is not used: both halves of each
    // case pair exist in Windows-1252, so changing case cannot make a character unwritable.
    wide ? Wr16(destination, mapped) : Wr8(destination, win32::UnicodeToCp1252(mapped, &lossy));
    destination += wide ? 2 : 1;
  }
  return static_cast<uint32_t>(length);
}

uint64_t hle_LCMapStringW(Ctx& c) {
  return MapString(c, true);
}
const Registrar r_LCMapStringW("kernel32.dll", "LCMapStringW", 6, hle_LCMapStringW);

uint64_t hle_LCMapStringA(Ctx& c) {
  return MapString(c, false);
}
const Registrar r_LCMapStringA("kernel32.dll", "LCMapStringA", 6, hle_LCMapStringA);

const Registrar r_GetUserDefaultLCID("kernel32.dll", "GetUserDefaultLCID", 0,
                                     Answer<kEnglishUnitedStates>);
const Registrar r_GetUserDefaultLangID("kernel32.dll", "GetUserDefaultLangID", 0,
                                       Answer<kEnglishUnitedStates>);

uint64_t hle_IsValidLocale(Ctx& c) {
  const uint32_t locale = Arg32(c, 0);
  // 1033 is 0x0409, the same locale that the table and the enumeration spell out as text.
  return locale == kEnglishUnitedStates;
}
const Registrar r_IsValidLocale("kernel32.dll", "IsValidLocale", 2, hle_IsValidLocale);

uint64_t hle_EnumSystemLocalesA(Ctx& c) {
  constexpr uint32_t kLocaleNameSize = 16;
  const gaddr callback = Arg(c, 0);
  // The callback reads the text through a guest address, so it must lie in guest memory, and the
  // block must live until the call returns. Eight digits and the terminator fit in its 16 bytes.
  const ScopedHeapBlock locale(MustAllocProcess(kLocaleNameSize, true));
  PutStr(locale.address(), "00000409");
  // The callback's answer, whether to go on, does not matter, as there is no second locale.
  CallGuest(c, callback, {locale.address()});
  return 1;
}
const Registrar r_EnumSystemLocalesA("kernel32.dll", "EnumSystemLocalesA", 2,
                                     hle_EnumSystemLocalesA);

// Always a text, also where the caller asks for a number.
uint64_t LocaleInfo(Ctx& c, bool wide) {
  const uint32_t locale = Arg32(c, 0);
  const uint32_t type = Arg32(c, 1);
  const gaddr buffer = Arg(c, 2);
  const uint32_t size = Arg32(c, 3);
  // The upper half of the type holds option bits and is masked off: 0x8000000E finds the row
  // 0x000E, the decimal separator. The locale itself serves only for the warning.
  const auto entry = std::ranges::find(kLocaleTexts, type & 0xFFFF, &LocaleText::type);
  if (entry == std::end(kLocaleTexts)) {
    WarnF("GetLocaleInfo%c(%X, %X): unknown type\n", wide ? 'W' : 'A', locale, type);
    return Fail(kErrorInvalidParameter);
  }
  return PutCounted(buffer, size, entry->text, wide);
}

uint64_t hle_GetLocaleInfoA(Ctx& c) {
  return LocaleInfo(c, false);
}
const Registrar r_GetLocaleInfoA("kernel32.dll", "GetLocaleInfoA", 4, hle_GetLocaleInfoA, kAlso64);

uint64_t hle_GetLocaleInfoW(Ctx& c) {
  return LocaleInfo(c, true);
}
const Registrar r_GetLocaleInfoW("kernel32.dll", "GetLocaleInfoW", 4, hle_GetLocaleInfoW);

}  // namespace
}  // namespace recomp::hle
