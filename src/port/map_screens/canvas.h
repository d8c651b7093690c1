// A picture of the random map screens as it is being drawn, with a record of what stands where on
// it. Nothing here writes outside the picture.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "game_data/font.h"
#include "game_data/image.h"
#include "gfx/geometry.h"

namespace qv::random_map {

using recomp::gfx::Rect;

// For digits and for the game's own texts, which are in its code page already.
inline FontText AsItIs(std::string bytes) {
  return {std::move(bytes)};
}

// A text in a font, measured.
struct Line {
  static constexpr int32_t kWidest = 4096;

  // Loses characters from its end, all but the first, until it is no wider than `most`.
  Line(const Font& font, FontText text, int32_t most = kWidest);

  const Font* font;
  FontText text;
  int32_t width = 0;
  bool cut = false;
};

// The space at which the first line ends, or the text's size. A word that is too wide stays whole.
size_t LineEnd(const Font& font, std::string_view text, int32_t width);
// No line begins with a space.
std::vector<Line> Wrap(const Font& font, const FontText& text, int32_t width);

enum class Control {
  kTemplate,
  kTemplateEntry,
  kTemplatePage,
  kSize,
  kPlayers,
  kRandomPlayers,
  kUnderground,
  kWater,
  kMonsters,
  kObelisks,
  kTreasures,
  kSeed,
  kSeedField,
  kNewSeed,
  kWho,
  kFaction,
  kTeam,
  kHero,
  kBiography,
  kCreateId,
  kCloseId
};

struct Hit {
  Rect area;
  Control control;
  int index = 0;  // the player's row, the option or the template
  int dir = 1;    // of a step; the right button reverses it
};

struct Label {
  Rect area;
  Line line;
  uint32_t ink;
};

struct Disc {
  int32_t x, y, radius;
};

struct Canvas {
  Image image;
  std::vector<Hit> hits;  // in the order of drawing
  std::vector<Label> labels;

  void Fill(const Rect& area, uint32_t color);
  void Frame(const Rect& area, uint32_t color, int32_t inset = 0);
  void Plate(const Rect& area, uint32_t face, uint32_t frame);

  // With soft edges, from the radius `inner` out to the disc's.
  void Ring(const Disc& disc, int32_t inner, uint32_t color);
  // By the picture's own alpha, and only what lies on the disc.
  void Blit(const Image& picture, int32_t x, int32_t y, const Disc* disc = nullptr);

  // (x, y) is the top left of the line.
  void Write(const Line& line, int32_t x, int32_t y, uint32_t ink, bool shadow = false);
  void WriteBetween(const Line& line, int32_t left, int32_t right, int32_t y, uint32_t ink);
};

}  // namespace qv::random_map
