/*
 * Checks which Windows code page a language code gets, and how UTF-8 text is converted to it.
 * Encode is compared with iconv one character at a time, and then given broken text;
 * EncodeUnlessEncoded has to tell UTF-8 from text that is in a code page already.
 */
#include "game_data/code_page.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include "base/utf8.h"

namespace qv::random_map {
namespace {

TEST(CodePage, GoesByTheWholeCode) {
  for (const char* code : {"pl", "cs", "sk", "hu", "sl", "hr", "ro"})
    EXPECT_EQ(CodePage(code), 1250);
  for (const char* code : {"uk", "ru", "be", "bg", "sr", "mk"}) EXPECT_EQ(CodePage(code), 1251);
  // Neither case nor region is ignored: "PL" and "pl-PL" get the default, not the 1250 of "pl".
  for (const char* code : {"de", "en", "", "PL", "pl-PL"}) EXPECT_EQ(CodePage(code), 1252);
}

TEST(Encode, AgreesWithIconv) {
  for (const int code_page : {1250, 1251, 1252}) {
    const iconv_t converter = iconv_open(("CP" + std::to_string(code_page)).c_str(), "UTF-8");
    for (uint32_t c = 0; c < 0x20000; ++c) {
      // iconv has room for one byte and writes nothing when it fails, so the '?' stays for
      // characters that the page lacks.
      std::string character, expected = "?";
      utf8::Append(character, c);
      char *in = character.data(), *out = expected.data();
      size_t in_left = character.size(), out_left = 1;
      iconv(converter, &in, &in_left, &out, &out_left);
      ASSERT_EQ(Encode(character, code_page).bytes, expected) << code_page << " " << c;
    }
    iconv_close(converter);
  }
}

TEST(Encode, LeavesAloneWhatIsNoUtf8) {
  // One bad sequence leaves the whole text as it is, even the valid C3 A9 before a lone E9.
  // Overlong forms, surrogates and codes above U+10FFFF are bad too.
  const std::pair<const char*, const char*> kCases[] = {{"Aé", "A\xE9"},
                                                        {"A\xE9", "A\xE9"},
                                                        {"\xC3\xA9 \xE9", "\xC3\xA9 \xE9"},
                                                        {"\xA9", "\xA9"},
                                                        {"\xE2\x82", "\xE2\x82"},
                                                        {"\xC1\x81", "\xC1\x81"},
                                                        {"\xED\xA0\x80", "\xED\xA0\x80"},
                                                        {"\xF4\x90\x80\x80", "\xF4\x90\x80\x80"},
                                                        {"\xF0\x9F\x98\x80", "?"}};
  for (const auto& [text, bytes] : kCases) {
    EXPECT_EQ(EncodeUnlessEncoded(text, 1252).bytes, bytes);
  }
}

TEST(Encode, MakesTheBestOfBrokenText) {
  // A lead byte without its continuation gives its own payload bits: 0xC3 & 0x1F is 3.
  EXPECT_EQ(Encode("\xC3", 1252).bytes, "\3");
  EXPECT_EQ(Encode("\xC3Z\xA9\x80", 1252).bytes, "\3Z\xA9?");
  // Page 437 gets no table of its own, where é would be 0x82.
  EXPECT_EQ(Encode("é", 437).bytes, "\xE9");
}

}  // namespace
}  // namespace qv::random_map
