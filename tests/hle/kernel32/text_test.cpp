/*
 * Tests the text functions on two levels. The first tests call the converters and the case and
 * type tables directly and compare them with iconv, with the C library's wide case mapping or with
 * literal values. The TextFunctions tests then call the exported functions by name through a
 * GuestProcess and check the returned count, the last error and what landed in guest memory. They
 * share one guest buffer, so each result has to be read before the next call overwrites it.
 */
#include "hle/kernel32/text.h"

#include <gtest/gtest.h>
#include <iconv.h>
#include <wctype.h>

#include <array>
#include <clocale>
#include <random>
#include <string>

#include "runtime/guest_process.h"
#include "runtime/memory/guest_alloc.h"
#include "runtime/memory/heaps.h"

namespace recomp::win32 {
namespace {

// The C library's conversion; empty for what it refuses.
std::string Iconv(const char* from, const char* to, std::string text) {
  // iconv_open takes the target first, hence the swapped arguments.
  const iconv_t converter = ::iconv_open(to, from);
  // Four bytes per input byte are more than enough: a CP1252 byte becomes two bytes of UTF-16 and
  // a four-byte UTF-8 sequence becomes four. So a failure means bad input, not lack of room.
  std::string converted(4 * text.size(), '\0');
  char* in = text.data();
  char* out = converted.data();
  size_t in_left = text.size();
  size_t out_left = converted.size();
  const bool whole = ::iconv(converter, &in, &in_left, &out, &out_left) != size_t(-1);
  ::iconv_close(converter);
  // Four bytes of input reserve 16; if 12 are left over, the first 4 are the result. An empty
  // result means refusal only because the callers pass text that isn't empty.
  return whole ? converted.substr(0, converted.size() - out_left) : "";
}

// Shows the units in the host's byte order, which equals iconv's UTF-16LE on a little-endian
// machine.
std::string Bytes(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

TEST(CodePage1252, IsTheOneThatTheCLibraryKnows) {
  // Iconv would give an empty string for these five, so their expectation is built by hand: 0x81
  // must become the bytes 81 00, which is U+0081.
  const std::string free_bytes = "\x81\x8D\x8F\x90\x9D";  // stand for themselves
  for (int i = 0; i < 256; ++i) {
    const std::string byte(1, static_cast<char>(i));
    const bool is_free = free_bytes.find(byte) != free_bytes.npos;
    const std::string expected =
        is_free ? byte + std::string(1, '\0') : Iconv("CP1252", "UTF-16LE", byte);
    EXPECT_EQ(Bytes(Widen(byte)), expected) << i;
    EXPECT_EQ(Narrow(Widen(byte)), byte);
  }
  // Narrow works by unit, not by character: U+0152 has the byte 0x8C, U+4E2D gives one question
  // mark, and U+1F600 gives two because it is a surrogate pair.
  EXPECT_EQ(Narrow(u"\u0152\u4E2D\U0001F600"), "\x8C???");
}

TEST(Utf8, AgreesWithTheCLibrary) {
  std::mt19937 random(1);
  for (int round = 0; round < 20'000; ++round) {
    // Often valid, and often just not.
    std::string text;
    for (int i = 0; i < 4; ++i) {
      // These bytes lie on the edges of the ranges that UTF-8 allows. After 0xE0, for instance,
      // 0x9F is refused and 0xA0 accepted; after 0xED it is the other way round.
      constexpr std::array<uint8_t, 16> kBytes = {0x41, 0x7F, 0x80, 0x8F, 0x90, 0x9F, 0xA0, 0xBF,
                                                  0xC2, 0xDF, 0xE0, 0xE1, 0xED, 0xF0, 0xF1, 0xF4};
      // One round in eight takes bytes of any value instead, so that bytes missing from the table
      // occur too.
      text += static_cast<char>(round % 8 == 0 ? random() : kBytes[random() % kBytes.size()]);
    }
    // Starts as true, so that valid text passes only if the call itself clears the flag.
    bool invalid = true;
    const std::u16string wide = Utf8ToUtf16(text.data(), text.size(), &invalid);
    const std::string expected = Iconv("UTF-8", "UTF-16LE", text);
    ASSERT_EQ(invalid, expected.empty()) << testing::PrintToString(text);
    if (invalid) continue;
    ASSERT_EQ(Bytes(wide), expected);
    ASSERT_EQ(Utf16ToUtf8(wide.data(), wide.size(), &invalid), text);
    ASSERT_FALSE(invalid);
  }
}

TEST(Utf8, ReplacesEachBrokenSequenceOnce) {
  const auto decode = [](std::string_view text) {
    bool invalid = false;
    return Utf8ToUtf16(text.data(), text.size(), &invalid);
  };
  // The example of the Unicode Standard, chapter 3.9.
  EXPECT_EQ(decode("a\xF1\x80\x80\xE1\x80\xC2"
                   "b\x80"
                   "c\x80\xBF"
                   "d"),
            u"a\uFFFD\uFFFD\uFFFDb\uFFFDc\uFFFD\uFFFDd");
  // The parenthesis cannot continue 0xC3, so it is kept as a character of its own.
  EXPECT_EQ(decode("\xC3("), u"\uFFFD(");
  // 0x80 may not follow 0xE0, so the sequence breaks after its first byte, and each 0x80 is then
  // broken by itself: three replacements.
  EXPECT_EQ(decode("\xE0\x80\x80"), u"\uFFFD\uFFFD\uFFFD");
  // A second half without a first, and a first half at the very end: neither has a partner, so
  // both are replaced.
  const std::u16string lone = {0xDC00, 'a', 0xD800};
  bool invalid = false;
  EXPECT_EQ(Utf16ToUtf8(lone.data(), lone.size(), &invalid), "\uFFFDa\uFFFD");
  EXPECT_TRUE(invalid);
}

TEST(LetterCase, IsThatOfTheCodePagesLetters) {
  const locale_t unicode = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  ASSERT_NE(unicode, nullptr);
  for (int i = 0; i < 0x10000; ++i) {
    const auto unit = static_cast<char16_t>(i);
    bool foreign = false;
    UnicodeToCp1252(unit, &foreign);
    // What the C library says counts only when the code page has the result. U+00FF becomes
    // U+0178, which is there, but the capital of U+00B5 is U+039C, which is not, so U+00B5 must
    // stay. The flag is copied so that one mapping can't influence the next.
    const auto mapped = [&](wint_t other) {
      bool lossy = foreign;
      UnicodeToCp1252(static_cast<char16_t>(other), &lossy);
      return lossy ? unit : static_cast<char16_t>(other);  // no letter of this code page
    };
    EXPECT_EQ(MapCase(unit, kMapUpperCase), mapped(::towupper_l(unit, unicode))) << i;
    EXPECT_EQ(MapCase(unit, kMapLowerCase), mapped(::towlower_l(unit, unicode))) << i;
    // With both flags set, upper case wins.
    EXPECT_EQ(MapCase(unit, kMapLowerCase | kMapUpperCase), MapCase(unit, kMapUpperCase));
  }
  ::freelocale(unicode);
}

TEST(CharacterTypes, FollowTheRepertoire) {
  // The types are sums of bits: 'a' has 0x100 + 0x80 + 0x02, and it shares 0x80 with '9' but not
  // with 'Z'. U+0152 counts as a capital, while U+0100, a capital outside the code page, gets the
  // same 0x010 as '_'.
  const std::pair<char16_t, uint16_t> kCases[] = {
      {u'a', 0x182},   {u'Z', 0x101},   {u'9', 0x084},   {u' ', 0x048},   {u'_', 0x010},
      {u'\t', 0x068},  {u'\n', 0x028},  {0x0E, 0x020},   {0x7F, 0x020},   {0x9F, 0x020},
      {0xA0, 0x048},   {0xAA, 0x010},   {0xB5, 0x010},   {0xD7, 0x010},   {0xDE, 0x101},
      {0xDF, 0x102},   {0xF7, 0x010},   {0xFF, 0x102},   {0x0152, 0x101}, {0x0178, 0x101},
      {0x0192, 0x102}, {0x0100, 0x010}, {0x4E2D, 0x010},
  };
  for (const auto& [unit, type] : kCases) EXPECT_EQ(CharType1(unit), type) << int{unit};
}

class TextFunctions : public testing::Test {
 protected:
  GuestProcess guest;
  // Allocated from guest, which therefore has to be declared first.
  const uint32_t buffer = guest.Alloc(100);
};

TEST_F(TextFunctions, ConvertBothWays) {
  // A size of 0 asks how many units are needed. A length of -1 includes the terminator, hence 2.
  EXPECT_EQ(guest.Kernel("MultiByteToWideChar", 1252, 0, "\x80", -1, 0, 0), 2u);
  EXPECT_EQ(guest.Kernel("MultiByteToWideChar", 1252, 0, "\x80", -1, buffer, 2), 2u);
  EXPECT_EQ(GWStr(buffer), u"\u20AC");
  EXPECT_EQ(guest.Kernel("MultiByteToWideChar", 1252, 0, "abc", 3, buffer, 2), 0u);
  EXPECT_EQ(hle::GetLastError(), 122u);
  // Flag 8 turns the broken sequence into error 1113 instead of a replacement character.
  EXPECT_EQ(guest.Kernel("MultiByteToWideChar", 65001, 8, "\xC3(", -1, buffer, 9), 0u);
  EXPECT_EQ(hle::GetLastError(), 1113u);
  EXPECT_EQ(guest.Kernel("MultiByteToWideChar", 65001, 0, "\xF0\x9F\x98\x80", 4, buffer, 9), 2u);
  // The units D83D and DE00, read as one little-endian word.
  EXPECT_EQ(Rd32(buffer), 0xDE00D83Du);

  // Starts as 7, so that both 0 and 1 prove that the call has written it.
  const uint32_t used_default = guest.Words({7});
  const auto narrow = [&](std::u16string_view text) {
    return guest.Kernel("WideCharToMultiByte", 0, 0, text, -1, buffer, 9, 0, used_default);
  };
  EXPECT_EQ(narrow(u"\u0152"), 2u);
  EXPECT_EQ(GStr(buffer), "\x8C");
  EXPECT_EQ(Rd32(used_default), 0u);
  // The first question mark is a substitute and the second is real; one substitute is enough to
  // set the flag.
  narrow(u"\u4E2D?");
  EXPECT_EQ(GStr(buffer), "??");
  EXPECT_EQ(Rd32(used_default), 1u);
  EXPECT_EQ(guest.Kernel("WideCharToMultiByte", 65001, 0, u"x", -1, buffer, 9, 0, used_default),
            0u);
  EXPECT_EQ(hle::GetLastError(), 87u);

  // The second half of a pair is missing when its first half is the last unit that counts.
  constexpr std::u16string_view kPair = u"é\U0001F600";
  // Three units are U+00E9 and a whole pair, so 2 + 4 bytes. The word at offset 2 is then the
  // sequence F0 9F 98 80.
  EXPECT_EQ(guest.Kernel("WideCharToMultiByte", 65001, 0x80, kPair, 3, buffer, 6, 0, 0), 6u);
  EXPECT_EQ(Rd32(buffer + 2), 0x80989FF0u);
  // Two units cut the pair: 2 bytes for U+00E9 and 3 for the replacement. With flag 0x80 the same
  // input fails.
  EXPECT_EQ(guest.Kernel("WideCharToMultiByte", 65001, 0, kPair, 2, 0, 0, 0, 0), 5u);
  EXPECT_EQ(guest.Kernel("WideCharToMultiByte", 65001, 0x80, kPair, 2, 0, 0, 0, 0), 0u);
  EXPECT_EQ(hle::GetLastError(), 1113u);
}

TEST_F(TextFunctions, MapAndClassifyLetters) {
  // 0xDF has no capital in the code page and stays, while 0xFF moves to 0x9F, far from its small
  // letter.
  EXPECT_EQ(guest.Kernel("LCMapStringA", 0, 0x200, "s\xDF\xE9\xFF", 4, buffer, 4), 4u);
  EXPECT_EQ(GStr(buffer), "S\xDF\xC9\x9F");
  EXPECT_EQ(guest.Kernel("LCMapStringW", 0, 0x100, u"AÉ", -1, buffer, 3), 3u);
  EXPECT_EQ(GWStr(buffer), u"aé");
  EXPECT_EQ(guest.Kernel("LCMapStringW", 0, 0x100, u"AÉ", -1, buffer, 2), 0u);
  EXPECT_EQ(guest.Kernel("GetStringTypeA", 0, 1, "\x8A", -1, buffer), 1u);
  // The low half is the type of 0x8A, a capital; the high half, 0x0020, is that of the terminating
  // zero.
  EXPECT_EQ(Rd32(buffer), 0x00200101u) << "the terminator counts";
  EXPECT_EQ(guest.Kernel("GetStringTypeW", 2, u"a", -1, buffer), 0u);
}

TEST_F(TextFunctions, KnowOneLocale) {
  EXPECT_EQ(guest.Kernel("GetLocaleInfoA", 7, 0x0E, 0, 0), 2u);
  // One byte can't hold the character and its terminator.
  EXPECT_EQ(guest.Kernel("GetLocaleInfoA", 7, 0x0E, buffer, 1), 0u);
  EXPECT_EQ(hle::GetLastError(), 122u);
  EXPECT_EQ(guest.Kernel("GetLocaleInfoW", 1033, 0x20001004, buffer, 9), 5u);
  EXPECT_EQ(GWStr(buffer), u"1252");
  EXPECT_EQ(guest.Kernel("GetLocaleInfoA", 1033, 0x20, buffer, 99), 0u);
  EXPECT_EQ(hle::GetLastError(), 87u);
  std::string names;
  const gaddr callback = guest.Function(1, [&](Ctx& c) {
    names += GStr(hle::Arg(c, 0)) + ";";
    // The name takes 8 bytes of a 16-byte block, and the other 8 must be zero, the terminator
    // among them.
    EXPECT_EQ(HeapSizeProcess(hle::Arg(c, 0)), 16u);
    EXPECT_EQ(Rd64(hle::Arg(c, 0) + 8), 0u);
    return 0;
  });
  EXPECT_EQ(guest.Kernel("EnumSystemLocalesA", callback, 0), 1u);
  EXPECT_EQ(names, "00000409;");

  gaddr text = 0;
  // The return type is spelled out because a body that only throws would be deduced as void.
  const gaddr leaver = guest.Function(1, [&](Ctx& c) -> uint32_t {
    text = hle::Arg(c, 0);
    throw GuestThreadExit{};
  });
  EXPECT_THROW(guest.Kernel("EnumSystemLocalesA", leaver, 0), GuestThreadExit);
  // The exception passes through the enumeration, which must still free the block with the name.
  // The address was saved outside the callback so that it can be looked up here.
  EXPECT_EQ(HeapSizeProcess(text), GuestHeap::kNoBlock) << "a callback may never return";
}

}  // namespace
}  // namespace recomp::win32
