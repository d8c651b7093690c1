/*
 * Feeds arbitrary bytes to the JSON parser, and aborts when a refusal names a position beyond the
 * input.
 */
#include <cstdlib>
#include <string>
#include <string_view>

#include "base/json.h"
#include "mutate.h"

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  constexpr std::string_view kText =
      R"({"a": [1, -2.5e3, true, false, null, {}, [[]]], "\ud83d\ude00\n": "\u00e9\\"})";
  return {{kText.begin(), kText.end()}};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  qv::install::Json json;
  std::string error;
  if (qv::install::Json::Parse({reinterpret_cast<const char*>(data), size}, &json, &error))
    return 0;
  // The position follows the message's last space. It may equal the size: empty input gives
  // "unexpected end at 0".
  if (std::stoul(error.substr(error.rfind(' '))) > size) std::abort();  // it read past the end
  return 0;
}
