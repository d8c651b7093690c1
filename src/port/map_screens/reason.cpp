/*
 * Turns an English error text into a translated one for the player. Reason recognises two sentence
 * shapes by their fixed words, translates the pieces around the variable part and joins them
 * again; a text of another shape is looked up whole.
 */
#include "port/map_screens/reason.h"

#include <cstddef>
#include <string>

#include "base/take.h"

namespace qv::random_map {
namespace {

bool TakeSuffix(std::string_view& text, std::string_view end) {
  if (!text.ends_with(end)) return false;
  text.remove_suffix(end.size());
  return true;
}

}  // namespace

// Sentences that name a template are translated in pieces; the shipped names are phrases too.
FontText Reason(const Locale& locale, std::string_view error) {
  const FontText space = {" "};
  if (std::string_view rest = error;
      recomp::TakePrefix(rest, "the template ") && TakeSuffix(rest, " players on this map size")) {
    constexpr std::string_view kNotFor = " is not for ";
    // "the template Ring is not for 6 players on this map size" has been cut to "Ring is not for
    // 6" here, so `at` is 4. The count is shown untranslated.
    if (const size_t at = rest.find(kNotFor); at != rest.npos) {
      const FontText count = {std::string(rest.substr(at + kNotFor.size()))};
      return locale.Text("the template") + space + locale.Text(rest.substr(0, at)) + space +
             locale.Text("is not for") + space + count + space +
             locale.Text("players on this map size");
    }
  }
  // Starts from `error` again, as the attempt above may have cut its own copy.
  if (std::string_view name = error; recomp::TakePrefix(name, "no template ")) {
    const bool gone = TakeSuffix(name, " (its file is gone?)");
    const FontText text = locale.Text("no template") + space + locale.Text(name);
    return gone ? text + FontText{" ("} + locale.Text("its file is gone?") + FontText{")"} : text;
  }
  return locale.Text(error);
}

}  // namespace qv::random_map
