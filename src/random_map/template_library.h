// Templates by name, as the settings list and choose them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "random_map/template.h"

namespace qv::random_map {

// One template name as the settings list it.
struct TemplateInfo {
  std::string name;
  std::string text;                   // The whole file that holds the template.
  std::vector<TemplateUse> variants;  // None: the template serves every map.

  // Whether some variant serves this many players on this size; 0 matches any.
  bool Fits(int32_t players, int32_t size) const;
};

// The entry of the generator's own layout.
std::vector<TemplateInfo> BuiltInTemplates();

// The templates of a text by name; none when it has a fault.
std::vector<TemplateInfo> TemplatesOf(std::string_view text);

// Chooses the first variant that serves the map; start zones that no player needs become treasure
// zones. `out` stays as it was on failure.
bool MakeTemplate(const std::string& name, const std::string& text, int32_t players, int32_t size,
                  Template& out, std::string* error = nullptr);

// Checksums of a template text as eight hexadecimal digits: of the whole text, and of what decides
// a map's layout alone (no comments, no teams).
std::string TemplateSum(std::string_view text);
std::string TemplateMapSum(std::string_view text);

}  // namespace qv::random_map
