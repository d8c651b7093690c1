#include "port/texts/locale.h"

namespace qv::random_map {
namespace {

bool HasLettersOf(int code_page, std::string_view lang) {
  // All code pages begin with ASCII, and the Central European one has the German letters too.
  return lang == "en" || CodePage(lang) == code_page ||
         (lang == "de" && code_page == kCentralEuropean);
}

}  // namespace

void Locale::Set(std::string_view game_lang, std::string_view choice) {
  code_ = game_lang.empty() ? "en" : game_lang;
  code_page_ = CodePage(code_);
  words_ =
      UiWords(choice.empty() || !HasLettersOf(code_page_, choice) ? code_ : std::string(choice));
}

FontText Locale::Text(std::string_view english) const {
  if (words_) {
    const auto phrase = words_->find(english);
    if (phrase != words_->end()) return Encode(phrase->second, code_page_);
  }
  return EncodeUnlessEncoded(WithoutNote(english), code_page_);
}

}  // namespace qv::random_map
