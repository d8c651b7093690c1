// wsprintfA: integers, texts and characters, as C's printf makes them.
#include <algorithm>
#include <cstdio>
#include <string>
#include <string_view>

#include "base/take.h"
#include "hle/kernel32/text.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {
namespace {

// Print adds one byte for the terminator. A longer conversion is cut by snprintf.
constexpr size_t kLongestConversion = 511;
// With its terminator, the output takes at most 1024 bytes of the guest's buffer.
constexpr size_t kLongestOutput = 1023;

// What stands between a percent sign and its conversion character.
struct Specification {
  std::string text = "%";  // with the flags, the width and the precision
  bool wide = false;
  bool long_long = false;
};

std::string_view TakeRun(std::string_view& format, std::string_view of) {
  return TakeFront(format, format.find_first_not_of(of));
}

// Stops in front of the conversion character, which the caller reads. Size prefixes are noted in
// the flags and left out of the text, because Convert adds its own. From "-8.3lld" come the text
// "%-8.3" and `long_long`, and "d" remains.
Specification TakeSpecification(std::string_view& format) {
  constexpr std::string_view kDigits = "0123456789";
  Specification specification;
  specification.text += TakeRun(format, "-#0 +");
  specification.text += TakeRun(format, kDigits);
  if (TakePrefix(format, ".")) specification.text.append(".").append(TakeRun(format, kDigits));
  for (;;) {
    // The longer prefixes must be tried first. Otherwise "lld" would count as two of "l" and set
    // `wide`, and "I64d" would lose its "I" and stop at the "6".
    if (TakePrefix(format, "ll") || TakePrefix(format, "I64")) {
      specification.long_long = true;
    } else if (TakePrefix(format, "l") || TakePrefix(format, "w")) {
      specification.wide = true;
    } else if (!TakePrefix(format, "h") && !TakePrefix(format, "I")) {
      return specification;
    }
  }
}

template <class Value>
std::string Print(const std::string& format, Value value) {
  char text[kLongestConversion + 1] = "";
  return std::snprintf(text, sizeof text, format.c_str(), value) < 0 ? "" : text;
}

// Calls `next` once for each argument word it needs, so a percent sign or an unknown conversion
// takes none. An unknown one is put out as text: "%5q" stays "%5q".
template <class NextArgument>
std::string Convert(const Specification& specification, char conversion, NextArgument next) {
  switch (conversion) {
    case '%':
      return "%";
    case 'c':
    case 'C':
      return std::string(1, static_cast<char>(next()));
    case 's':
    case 'S': {
      const gaddr address = next();
      const bool wide = specification.wide || conversion == 'S';
      const std::string text = wide ? win32::Narrow(GWStr(address)) : GStr(address);
      return Print(specification.text + 's', address ? text.c_str() : "(null)");
    }
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X': {
      const uint32_t low = next();
      if (!specification.long_long) return Print(specification.text + conversion, low);
      // A 64-bit value takes two argument words, the low one first: 1 and then 2 make 0x200000001.
      const unsigned long long high = next();
      return Print(specification.text + "ll" + conversion, high << 32 | low);
    }
  }
  return specification.text + conversion;
}

uint64_t hle_wsprintfA(Ctx& c) {
  const gaddr buffer = Arg(c, 0);
  const std::string whole_format = GStr(Arg(c, 1));
  int32_t argument = 2;
  std::string out;
  // The loop's step removes either the plain character just copied or the conversion character
  // just handled.
  for (std::string_view format = whole_format; !format.empty(); format.remove_prefix(1)) {
    if (!TakePrefix(format, "%")) {
      out += format.front();
      continue;
    }
    const Specification specification = TakeSpecification(format);
    // The format ended inside a specification. Leaving here keeps the loop's step from removing a
    // character from an empty view.
    if (format.empty()) break;
    out += Convert(specification, format.front(), [&] { return Arg32(c, argument++); });
  }
  out.resize(std::min(out.size(), kLongestOutput));
  PutStr(buffer, out);
  return out.size();
}
// The number of arguments depends on the format, so the caller has to clear the stack.
const Registrar r_wsprintfA("user32.dll", "wsprintfA", kCallerCleans, hle_wsprintfA);

}  // namespace
}  // namespace recomp::hle::user32
