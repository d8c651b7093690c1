#include "port/texts/locale.h"

namespace qv::random_map {

void Locale::Set(std::string_view code) {
  code_ = code.empty() ? "en" : code;
  code_page_ = CodePage(code_);
  words_ = UiWords(code_);
}

FontText Locale::Text(std::string_view english) const {
  if (words_) {
    const auto phrase = words_->find(english);
    if (phrase != words_->end()) return Encode(phrase->second, code_page_);
  }
  return {std::string(WithoutNote(english))};
}

}  // namespace qv::random_map
