/*
 * Compares the JSON parser with Python's on generated texts, then pins down what only this parser
 * decides: its messages and positions, its leniency with numbers and strings, and lookups that
 * find nothing. Valid texts go through Parsed, which fails the test with the parser's own message;
 * Outline turns the result into a line that can be compared with the script's.
 */
#include "base/json.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "base/format.h"
#include "run_command.h"

namespace qv::install {
namespace {

Json Parsed(const std::string& text) {
  Json json;
  std::string error;
  EXPECT_TRUE(Json::Parse(text, &json, &error)) << text << ": " << error;
  return json;
}

std::string Hex(std::string_view bytes) {
  std::string hex;
  // As uint8_t a byte from 0x80 up is not sign extended, so 0xFF gives "ff" and each byte has two
  // digits.
  for (const uint8_t byte : bytes) hex += recomp::FormatText("%02x", byte);
  return hex;
}

// As random_json.py writes it.
std::string Outline(const Json& json) {
  std::string inside;
  for (const Json& element : json.arr) inside += Outline(element) + ",";
  for (const auto& [key, value] : json.obj) inside += "s" + Hex(key) + ":" + Outline(value) + ",";
  // The type's number picks the entry, so the order here has to be that of the enum. A double goes
  // in as its raw bytes, which compares it without rounding and tells 0 from -0.
  const std::string by_type[] = {
      "None",
      json.b ? "True" : "False",
      "n" + Hex({reinterpret_cast<const char*>(&json.num), sizeof json.num}),
      "s" + Hex(json.str),
      "[" + inside + "]",
      "{" + inside + "}"};
  return by_type[static_cast<int>(json.type)];
}

TEST(Json, ReadsWhatPythonReads) {
  const auto python = recomp::test::RunCommand(RANDOM_JSON);
  ASSERT_EQ(python.exit_code, 0);
  std::istringstream lines(python.output);
  // The script writes two lines for a case, the JSON text and then its outline, so a text cannot
  // contain a raw line break.
  for (std::string text, outline; std::getline(lines, text) && std::getline(lines, outline);) {
    ASSERT_EQ(Outline(Parsed(text)), outline) << text;
  }
}

TEST(Json, SaysWhatIsWrongAndWhere) {
  const std::pair<std::string, std::string> cases[] = {
      {"", "unexpected end at 0"},
      {" \n", "unexpected end at 2"},
      {"[", "unexpected end at 1"},
      {"[1,]", "unexpected character at 3"},
      {"\f1", "unexpected character at 0"},
      {"tru", "unexpected character at 0"},
      {"{", "expected key at 1"},
      {R"({"a":1,})", "expected string at 7"},
      {R"({"a" 1})", "expected ':' at 5"},
      {R"({"a":1 )", "expected ',' or '}' at 7"},
      {"[truex]", "expected ',' or ']' at 5"},
      {"\"ab", "unterminated string at 3"},
      {"\"\\", "bad escape at 2"},
      {R"("\x")", "bad escape at 3"},
      {R"("\u12")", "short \\u escape at 3"},
      {R"("\u1-34")", "bad \\u escape at 5"},
      {R"("\ud800\u12g4")", "bad \\u escape at 12"},
      {"1 2", "trailing data at 2"},
      {std::string(65, '[') + " 1", "too deep at 66"},
      {std::string(1'000'000, '['), "too deep at 65"},
  };
  for (const auto& [text, expected] : cases) {
    Json json;
    std::string error;
    EXPECT_FALSE(Json::Parse(text, &json, &error));
    EXPECT_EQ(error, expected) << text.substr(0, 80);
    EXPECT_FALSE(Json::Parse(text, &json, nullptr));
  }
  // 65 levels are still taken. One more is refused where it begins: at 65 for another bracket, at
  // 66 for the 1 after a space.
  Parsed(std::string(65, '[') + std::string(65, ']'));
}

TEST(Json, NumbersKeepTheirTextAndNeedNotBeWellFormed) {
  struct Case {
    std::string text;
    double num;
    int64_t integer;
  };
  // The double of the first case is rounded, since 2^53 + 1 has none of its own, but integer() is
  // exact. It goes by the leading digits of the text, so 1.5e3 gives 1, and it stops at INT64_MAX
  // instead of overflowing.
  const Case cases[] = {
      {"9007199254740993", 9007199254740992.0, 9007199254740993},
      {"99999999999999999999", 1e20, INT64_MAX},
      {"1.5e3", 1500, 1},
      {"+5", 5, 5},
      {"+-5", 0, 0},
      {".5", 0.5, 0},
      {"1.2.3", 1.2, 1},
      {"1e", 1, 1},
      {"-", 0, 0},
      {"1e999", INFINITY, 1},
      {"-1e99999", -INFINITY, -1},
      {"1e-99999", 0, 1},
  };
  for (const Case& c : cases) {
    const Json json = Parsed(" " + c.text + " ");
    EXPECT_EQ(json.text(), c.text);
    EXPECT_EQ(json.num, c.num) << c.text;
    EXPECT_EQ(json.integer(), c.integer) << c.text;
  }
}

TEST(Json, StringsTakeRawBytesAndLoneSurrogates) {
  EXPECT_EQ(Parsed("\"a\n\xFF\"").text(), "a\n\xFF");
  EXPECT_EQ(Parsed(R"("\ud800")").text(), "\xED\xA0\x80");
  EXPECT_EQ(Parsed(R"("\uD800\u0041")").text(),
            "\xED\xA0\x80"
            "A");
}

TEST(Json, LookupsNeverFail) {
  // Of two equal keys the later value wins, and they count as one in size().
  const Json json = Parsed(R"({"list": [1, " 42", true], "twice": "a", "twice": "b"})");
  EXPECT_EQ(json.size(), 2u);
  EXPECT_EQ(json["list"].size(), 3u);
  EXPECT_EQ(json["list"][1].integer(), 42);
  EXPECT_EQ(json["list"][2].integer(), 0);
  EXPECT_EQ(json["twice"].text(), "b");
  // A lookup that finds nothing, or is made on the wrong type, gives a Null that can itself be
  // looked into, so chains need no checks.
  for (const Json* none : {&json[0], &json["list"]["a"], &json["list"][3], &json["a"]["b"][0]}) {
    EXPECT_EQ(none->type, Json::Type::Null);
  }
}

}  // namespace
}  // namespace qv::install
