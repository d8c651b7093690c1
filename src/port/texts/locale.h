// A language for screens that write with the game's fonts.
#pragma once

#include <string>
#include <string_view>

#include "game_data/code_page.h"
#include "port/texts/ui_text.h"

namespace qv::random_map {

class Locale {
 public:
  // The game's language, empty for English, decides on the fonts. The texts are in the language
  // that the player chose for them, if any, unless those fonts lack its letters.
  void Set(std::string_view game_lang, std::string_view choice = {});

  const std::string& code() const { return code_; }
  int code_page() const { return code_page_; }

  // The phrase in the code page of the fonts. Without one, the text itself: English, or a name that
  // a player has given.
  FontText Text(std::string_view english) const;

  friend bool operator==(const Locale&, const Locale&) = default;

 private:
  std::string code_ = "en";
  int code_page_ = kWestern;
  const PhraseTable* words_ = nullptr;
};

}  // namespace qv::random_map
