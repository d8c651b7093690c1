// Feeds template texts to the parser and checks what the generator relies on.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "mutate.h"
#include "random_map/template_library.h"
#include "random_map/templates_shipped.h"

using namespace qv::random_map;

namespace {

// Aborts instead of using assert, so the checks also hold in a build with NDEBUG.
void Require(bool holds) {
  if (!holds) std::abort();
}

void Check(const Template& t) {
  const auto zones = static_cast<int32_t>(t.zones.size());
  const auto starts =
      std::count_if(t.zones.begin(), t.zones.end(), [](const TemplateZone& z) { return z.start; });
  Require(!t.name.empty() && zones <= 40 && starts <= 6);
  Require(2 <= t.min_players && t.min_players <= t.max_players && t.max_players <= starts);
  Require(76 <= t.min_size && t.min_size <= t.max_size && t.max_size <= 304);
  Require(t.teams.empty() || t.teams.size() == 6);
  for (const TemplateZone& z : t.zones) {
    Require(z.tier >= 0 && z.tier <= 2 && z.size >= 0.25 && z.size <= 4);
    Require(std::abs(z.x) <= 0.4 && std::abs(z.y) <= 0.4 && z.r >= 0 && z.r <= 0.4);
    // From 2^53 on a double holds only whole numbers, so a turn that large could no longer name an
    // angle. A NaN fails these comparisons too.
    Require(std::abs(z.turn) < 0x1p53 && !(z.placed && z.polar));
  }
  for (const TemplateLink& link : t.links) {
    Require(link.a != link.b && std::min(link.a, link.b) >= 0 && std::max(link.a, link.b) < zones);
    Require(link.guard >= -1 && link.guard <= 4);
  }
}

}  // namespace

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  std::vector<std::vector<uint8_t>> seeds = {{kTemplateExample.begin(), kTemplateExample.end()}};
  for (const ShippedTemplate& shipped : kShippedTemplates) {
    if (shipped.text.size() < 4000) seeds.emplace_back(shipped.text.begin(), shipped.text.end());
  }
  return seeds;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string text(data, data + size);
  std::vector<Template> templates;
  std::string error;
  const bool sound = ParseTemplates(text, templates, &error);
  // Success must bring at least one template and failure must bring a message.
  Require(sound ? !templates.empty() : !error.empty());
  // A failed parse still hands over the templates before the fault, and those have to be sound as
  // well.
  for (const Template& t : templates) {
    Check(t);
    Template chosen;
    if (!sound) continue;
    Require(MakeTemplate(t.name, text, t.min_players, t.min_size, chosen));
    Check(t);
  }
  // A text with a fault lists nothing at all. This needs small inputs, for TemplatesOf also
  // returns nothing for a huge text that parses.
  Require(TemplatesOf(text).empty() != sound);
  // The sum is not looked at: the call only has to come back, for faulty texts too.
  TemplateMapSum(text);
  return 0;
}
