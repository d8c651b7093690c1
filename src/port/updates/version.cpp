/*
 * Compares two versions part by part, eating both from the front.
 */
#include "port/updates/version.h"

#include "base/ascii.h"

namespace qv {
namespace {

// A part that does not begin with a digit counts as 0, even "-3".
int TakeNumber(std::string_view& version) {
  const bool digits = !version.empty() && ascii::IsDigit(version.front());
  const int number = digits ? ascii::LeadingInt(version) : 0;
  const size_t dot = version.find('.');
  version.remove_prefix(dot == version.npos ? version.size() : dot + 1);
  return number;
}

}  // namespace

bool Newer(std::string_view a, std::string_view b) {
  if (a.starts_with('v')) a.remove_prefix(1);
  if (b.starts_with('v')) b.remove_prefix(1);
  // Runs until both are empty, so "1.2" equals "1.2.0", while "1.10" beats "1.9".
  while (!a.empty() || !b.empty()) {
    if (const int x = TakeNumber(a), y = TakeNumber(b); x != y) return x > y;
  }
  return false;
}

}  // namespace qv
