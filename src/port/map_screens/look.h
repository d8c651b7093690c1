// What the random map screens are drawn with. Any of it may be missing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "game_data/font.h"
#include "game_data/image.h"
#include "port/game_art/game_art.h"
#include "port/game_art/hero_art.h"
#include "port/texts/locale.h"
#include "random_map/catalog.h"

namespace qv::random_map {

inline constexpr uint32_t kPlayerColour[] = {0xFFD02020, 0xFF2050E0, 0xFF20A030,
                                             0xFFE08020, 0xFF9030C0, 0xFF20B0B0};
inline constexpr std::string_view kFactionWords[kFactionCount] = {"Life",  "Order",  "Death",
                                                                  "Chaos", "Nature", "Might"};

struct Look {
  Locale locale;
  const Font* font = nullptr;
  std::vector<const Font*> button_fonts;  // from kSmallestButtonFont up
  GameDialogArt dialog;
  const Catalog* catalog = nullptr;
  const HeroArt* heroes = nullptr;

  const Font* ButtonFont(int size) const {
    const auto index = static_cast<size_t>((size - kSmallestButtonFont) / kButtonFontStep);
    return index < button_fonts.size() ? button_fonts[index] : nullptr;
  }
  // The text font stands in for a missing one.
  const Font& FontOfSize(int size) const { return ButtonFont(size) ? *ButtonFont(size) : *font; }

  bool HasButtonArt() const {
    return ButtonFont(kSmallestButtonFont) && dialog.button_up && dialog.button_up->w > 0;
  }
};

}  // namespace qv::random_map
