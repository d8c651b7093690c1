// The template files that come with the program.
#pragma once

#include <array>
#include <string_view>

namespace qv::random_map {

struct ShippedTemplate {
  std::string_view file;
  std::string_view text;
};

inline constexpr int kShippedTemplateCount = 32;
extern const std::array<ShippedTemplate, kShippedTemplateCount> kShippedTemplates;

// A file that explains the template language to players.
inline constexpr std::string_view kTemplateExampleName = "example.txt";
extern const std::string_view kTemplateExample;

}  // namespace qv::random_map
