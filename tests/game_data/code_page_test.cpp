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
  for (const char* code : {"de", "en", "", "PL", "pl-PL"}) EXPECT_EQ(CodePage(code), 1252);
}

TEST(Encode, AgreesWithIconv) {
  for (const int code_page : {1250, 1251, 1252}) {
    const iconv_t converter = iconv_open(("CP" + std::to_string(code_page)).c_str(), "UTF-8");
    for (uint32_t c = 0; c < 0x20000; ++c) {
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

TEST(Encode, MakesTheBestOfBrokenText) {
  EXPECT_EQ(Encode("\xC3", 1252).bytes, "\3");
  EXPECT_EQ(Encode("\xC3Z\xA9\x80", 1252).bytes, "\3Z\xA9?");
  EXPECT_EQ(Encode("é", 437).bytes, "\xE9");
}

}  // namespace
}  // namespace qv::random_map
