// A language for screens that write with the game's fonts. It does not follow the player's choice
// of interface language, whose letters those fonts may lack.
#pragma once

#include <string>
#include <string_view>

#include "game_data/code_page.h"
#include "port/texts/ui_text.h"

namespace qv::random_map {

class Locale {
 public:
  void Set(std::string_view code);  // empty for English

  const std::string& code() const { return code_; }
  int code_page() const { return code_page_; }

  // The phrase in the language's code page. Without one, the English text as it is.
  FontText Text(std::string_view english) const;

 private:
  std::string code_ = "en";
  int code_page_ = kWestern;
  const PhraseTable* words_ = nullptr;
};

}  // namespace qv::random_map
