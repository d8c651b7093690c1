#include "port/map_screens/reason.h"

#include <cstddef>
#include <string>

namespace qv::random_map {
namespace {

bool CutStart(std::string_view& text, std::string_view start) {
  if (!text.starts_with(start)) return false;
  text.remove_prefix(start.size());
  return true;
}

bool CutEnd(std::string_view& text, std::string_view end) {
  if (!text.ends_with(end)) return false;
  text.remove_suffix(end.size());
  return true;
}

}  // namespace

// Sentences that name a template are translated in pieces; the shipped names are phrases too.
FontText Reason(const Locale& locale, std::string_view error) {
  const FontText space = {" "};
  if (std::string_view rest = error;
      CutStart(rest, "the template ") && CutEnd(rest, " players on this map size")) {
    constexpr std::string_view kNotFor = " is not for ";
    if (const size_t at = rest.find(kNotFor); at != rest.npos) {
      const FontText count = {std::string(rest.substr(at + kNotFor.size()))};
      return locale.Text("the template") + space + locale.Text(rest.substr(0, at)) + space +
             locale.Text("is not for") + space + count + space +
             locale.Text("players on this map size");
    }
  }
  if (std::string_view name = error; CutStart(name, "no template ")) {
    const bool gone = CutEnd(name, " (its file is gone?)");
    const FontText text = locale.Text("no template") + space + locale.Text(name);
    return gone ? text + FontText{" ("} + locale.Text("its file is gone?") + FontText{")"} : text;
  }
  return locale.Text(error);
}

}  // namespace qv::random_map
