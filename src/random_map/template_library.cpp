/*
 * Lists the templates of a text by name and later picks the variant that suits a map. TemplatesOf
 * keeps the source text in its entries and drops the parsed layouts; MakeTemplate parses that text
 * again to get the zones and links. The checksums work on the text itself, without parsing it into
 * templates.
 */
#include "random_map/template_library.h"

#include <algorithm>
#include <cstdio>

#include "base/ascii.h"
#include "base/take.h"
#include "base/utf8.h"
#include "random_map/map_settings.h"

namespace qv::random_map {
namespace {

// Every entry of a text's list holds the whole text, so that a file of countless tiny templates
// would fill the memory. The shipped templates in one file would take a tenth of this.
constexpr size_t kMostText = size_t{64} << 20;

// Calls `visit` with each line, without its line feed.
template <typename Visit>
void ForEachLine(std::string_view text, Visit visit) {
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    visit(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

}  // namespace

// One variant must serve both the players and the size. Variants for 2 players on 76 and for 4 on
// 152 do not add up to 4 on 76.
bool TemplateInfo::Fits(int32_t players, int32_t size) const {
  return variants.empty() || std::ranges::any_of(variants, [&](const TemplateUse& variant) {
           return variant.Fits(players, size);
         });
}

// Without variants this entry fits any map. Its text is empty, which MakeTemplate refuses, so a
// caller must handle this name before going there.
std::vector<TemplateInfo> BuiltInTemplates() {
  return {{std::string(kClassicTemplate), "", {}}};
}

std::vector<TemplateInfo> TemplatesOf(std::string_view text) {
  std::vector<TemplateInfo> infos;
  std::vector<Template> templates;
  // The templates before the fault are dropped too.
  if (!ParseTemplates(text, templates)) return infos;
  for (Template& t : templates) {
    auto it = std::find_if(infos.begin(), infos.end(),
                           [&](const TemplateInfo& info) { return info.name == t.name; });
    if (it == infos.end()) {
      // With a text of 1 MiB, 64 names fit and a 65th empties the whole list.
      if ((infos.size() + 1) * text.size() > kMostText) return {};
      it = infos.insert(it, {t.name, std::string(text), {}});
    }
    it->variants.push_back(std::move(t));  // all but its layout
  }
  return infos;
}

bool MakeTemplate(const std::string& name, const std::string& text, int32_t players, int32_t size,
                  Template& out, std::string* error) {
  const auto fail = [error](std::string message) {
    if (error) *error = std::move(message);
    return false;
  };
  if (text.empty()) return fail("no template " + name + " (its file is gone?)");
  std::vector<Template> templates;
  if (!ParseTemplates(text, templates, error)) return false;

  bool known = false;
  for (Template& t : templates) {
    if (t.name != name) continue;
    known = true;
    if (!t.Fits(players, size)) continue;
    int32_t starts = 0;
    for (TemplateZone& zone : t.zones) {
      // Start zones count in file order: with 6 of them and 4 players, the fifth and sixth change.
      // `players` must be a real count here, since 0 passes Fits but would leave no start zone.
      if (zone.start && ++starts > players) {
        zone.start = false;
        zone.tier = 1;
      }
    }
    out = std::move(t);
    return true;
  }
  if (!known) return fail("no template " + name);
  return fail("the template " + name + " is not for " + std::to_string(players) +
              " players on this map size");
}

std::string TemplateSum(std::string_view text) {
  uint32_t hash = 0x811C9DC5;  // 32-bit FNV-1a.
  for (const char c : text) {
    // Skipping carriage returns gives a file the same sum with either kind of line ending. The
    // cast keeps bytes above 127 from being sign-extended into the hash.
    if (c != '\r') hash = (hash ^ static_cast<uint8_t>(c)) * 0x01000193;
  }
  char digits[9];
  std::snprintf(digits, sizeof digits, "%08x", hash);
  return digits;
}

std::string TemplateMapSum(std::string_view text) {
  std::string layout;
  recomp::TakePrefix(text, utf8::kByteOrderMark);
  ForEachLine(text, [&](std::string_view line) {
    line = ascii::Trim(line.substr(0, line.find('#')));
    if (line.empty() || ascii::Lower(line.substr(0, line.find_first_of(" \t"))) == "teams") return;
    // The line feed keeps the words of neighbouring lines from running together into the same sum.
    layout.append(line) += '\n';
  });
  return TemplateSum(layout);
}

}  // namespace qv::random_map
