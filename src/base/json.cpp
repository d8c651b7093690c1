/*
 * Reads JSON by recursive descent into a tree of Json values and looks members up in it. Value
 * checks the next bytes and hands on to the reader for that kind; those for objects and arrays
 * call Value again for what they contain. They share one position, and a failure records its
 * message with that position while false travels up to Json::Parse. A missing member or index
 * gives a shared null value, so lookups can be chained.
 */
#include "base/json.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <limits>

#include "base/ascii.h"
#include "base/utf8.h"

namespace qv::install {
namespace {

constexpr int kMostDepth = 64;
constexpr std::string_view kWhiteSpace = "\t\n\r ";
constexpr std::string_view kNumberBytes = "+-.0123456789Ee";

// Never destroyed: threads that nobody joins may read replies while the program ends.
const Json& kNull = *new Json;

// What strtod makes of it, whatever the host's locale takes for a decimal point.
double ToDouble(std::string_view text) {
  // from_chars takes no plus sign. "+-5" is left alone so that it does not turn into -5.
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  const char* const end = text.data() + text.size();
  double number = 0;
  if (std::from_chars(text.data(), end, number).ec != std::errc::result_out_of_range) return number;
  long double wide = 0;
  if (std::from_chars(text.data(), end, wide).ec == std::errc()) return static_cast<double>(wide);
  // Beyond even long double, the exponent's sign decides: 1e-9999 gives 0, 1e9999 infinity.
  const bool tiny = ascii::Lower(text).find("e-") != std::string::npos;
  number = tiny ? 0 : std::numeric_limits<double>::infinity();
  return text.starts_with('-') ? -number : number;
}

class Parser {
 public:
  explicit Parser(std::string_view text) : s_(text) {}

  bool Whole(Json& out) {
    if (!Value(out, 0)) return false;
    Skip(kWhiteSpace);
    return AtEnd() || Fail("trailing data");
  }
  const std::string& error() const { return error_; }

 private:
  bool AtEnd() const { return i_ == s_.size(); }
  // The search gives npos when nothing else follows; the minimum turns that into the end position
  // that AtEnd tests for.
  void Skip(std::string_view bytes) { i_ = std::min(s_.find_first_not_of(bytes, i_), s_.size()); }

  bool Take(std::string_view word) {
    if (!s_.substr(i_).starts_with(word)) return false;
    i_ += word.size();
    return true;
  }
  bool TakeToken(std::string_view word) {
    Skip(kWhiteSpace);
    return Take(word);
  }

  bool Fail(const std::string& why) {
    error_ = why + " at " + std::to_string(i_);
    return false;
  }

  bool Value(Json& out, int depth) {
    // Bounds the recursion, and so the stack: the outermost value has depth 0, and one at depth 65
    // is refused.
    if (depth > kMostDepth) return Fail("too deep");
    Skip(kWhiteSpace);
    if (AtEnd()) return Fail("unexpected end");
    if (Take("{")) return Object(out, depth);
    if (Take("[")) return Array(out, depth);
    if (Take("\"")) {
      out.type = Json::Type::String;
      return String(out.str);
    }
    // The assignment leaves `b` false for "false", null and numbers.
    if ((out.b = Take("true")) || Take("false")) {
      out.type = Json::Type::Bool;
      return true;
    }
    return Take("null") || Number(out);
  }

  bool Object(Json& out, int depth) {
    out.type = Json::Type::Object;
    if (TakeToken("}")) return true;
    do {
      if (!TakeToken("\"")) return Fail(AtEnd() ? "expected key" : "expected string");
      std::string key;
      if (!String(key)) return false;
      if (!TakeToken(":")) return Fail("expected ':'");
      // A repeated key starts again from an empty value, so the last one wins.
      if (!Value(out.obj[key] = Json(), depth + 1)) return false;
    } while (TakeToken(","));
    return Take("}") || Fail("expected ',' or '}'");
  }

  bool Array(Json& out, int depth) {
    out.type = Json::Type::Array;
    if (TakeToken("]")) return true;
    do {
      // The reference holds, because the recursion fills this element and does not add to
      // `out.arr`.
      if (!Value(out.arr.emplace_back(), depth + 1)) return false;
    } while (TakeToken(","));
    return Take("]") || Fail("expected ',' or ']'");
  }

  // Any run of a number's bytes passes for one.
  bool Number(Json& out) {
    const size_t start = i_;
    Skip(kNumberBytes);
    if (i_ == start) return Fail("unexpected character");
    out.type = Json::Type::Number;
    // The kept text lets integer() read whole numbers exactly, even beyond the 53 bits of a
    // double.
    out.str = s_.substr(start, i_ - start);
    out.num = ToDouble(out.str);
    return true;
  }

  bool String(std::string& out) {
    while (!AtEnd()) {
      const char c = s_[i_++];
      if (c == '"') return true;
      if (c != '\\') {
        out += c;
      } else if (!Escape(out)) {
        return false;
      }
    }
    return Fail("unterminated string");
  }

  bool Escape(std::string& out) {
    // The two strings pair up by position: `n` is at 5 in the first, and the line feed at 5 in the
    // second.
    constexpr std::string_view kLetters = "\"\\/bfnrt", kMeanings = "\"\\/\b\f\n\r\t";
    if (Take("u")) return CodePoint(out);
    const size_t known = AtEnd() ? kLetters.npos : kLetters.find(s_[i_++]);
    if (known == kLetters.npos) return Fail("bad escape");
    out += kMeanings[known];
    return true;
  }

  // A surrogate without its other half stands for itself.
  bool CodePoint(std::string& out) {
    constexpr uint32_t kHigh = 0xD800, kLow = 0xDC00, kSurrogates = 0x400;
    constexpr size_t kEscapeSize = 6;
    uint32_t c = 0, second = 0;
    if (!FourDigits(c)) return false;
    // Unsigned wrap-around makes one comparison check both bounds: 0x41 - 0xD800 is huge.
    if (c - kHigh < kSurrogates && s_.size() - i_ >= kEscapeSize && Take("\\u")) {
      if (!FourDigits(second)) return false;
      if (second - kLow < kSurrogates) {
        // D83D and DE00 give 0x10000 + 0x3D * 0x400 + 0x200 = 0x1F600.
        c = 0x10000 + (c - kHigh) * kSurrogates + (second - kLow);
      } else {
        // Back to before the second escape, which String then reads by itself.
        i_ -= kEscapeSize;
      }
    }
    utf8::Append(out, c);
    return true;
  }

  bool FourDigits(uint32_t& value) {
    if (s_.size() - i_ < 4) return Fail("short \\u escape");
    for (int n = 0; n < 4; ++n) {
      // One digit at a time, so that a short or signed run cannot pass for four digits.
      const auto digit = ascii::ParseNumber<uint32_t>(s_.substr(i_++, 1), 16);
      if (!digit) return Fail("bad \\u escape");
      value = value << 4 | *digit;
    }
    return true;
  }

  const std::string_view s_;
  size_t i_ = 0;
  std::string error_;
};

}  // namespace

// After a failure `out` holds what was read up to there. `error` may be null, and is written only
// on failure.
bool Json::Parse(std::string_view text, Json* out, std::string* error) {
  *out = Json();
  Parser parser(text);
  if (parser.Whole(*out)) return true;
  if (error) *error = parser.error();
  return false;
}

const Json& Json::operator[](std::string_view key) const {
  const auto member = obj.find(key);
  return type == Type::Object && member != obj.end() ? member->second : kNull;
}

const Json& Json::operator[](size_t index) const {
  return type == Type::Array && index < arr.size() ? arr[index] : kNull;
}

size_t Json::size() const {
  return type == Type::Array ? arr.size() : type == Type::Object ? obj.size() : 0;
}

// Stops at the first byte that is no digit: "1.5e3" gives 1. A number out of range gives the
// nearest limit.
int64_t Json::integer() const {
  return type == Type::Number || type == Type::String ? std::strtoll(str.c_str(), nullptr, 10) : 0;
}

}  // namespace qv::install
