// A JSON value whose lookups never fail: what is missing, or of another kind, reads as null. So a
// caller chains them, `reply["assets"][0]["size"].integer()`, and judges only the result.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace qv::install {

struct Json {
  enum class Type : int32_t { Null, Bool, Number, String, Array, Object };

  Type type = Type::Null;
  bool b = false;
  double num = 0;
  std::string str;  // a string in UTF-8, or a number as it was written: large ones stay exact
  std::vector<Json> arr;
  std::map<std::string, Json, std::less<>> obj;  // of a key that comes twice, the last value

  // On failure `error`, unless null, gets the reason and the byte's offset: "too deep at 65".
  static bool Parse(std::string_view text, Json* out, std::string* error);

  const Json& operator[](std::string_view key) const;
  const Json& operator[](size_t index) const;
  size_t size() const;  // of an array or an object

  const std::string& text() const { return str; }
  // The whole number that a number or a string begins with, at most the type's limits.
  int64_t integer() const;
};

}  // namespace qv::install
