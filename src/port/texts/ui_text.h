// Our own screens in the player's language. Their texts are written in English in the code, and
// each is the key of a phrase in the files of phrases/. A key may end in "|" and a note for
// translators, which never shows. All texts are UTF-8. For any thread.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace qv {

// The phrase in the interface language that the player chose, else in the game's language, else in
// English. It is `english` itself or lasts as long as the process.
const char* TrIn(const std::string& game_lang, const char* english);
// The same with "{1}", "{2}" and so on filled in.
std::string TrIn(const std::string& game_lang, const char* english,
                 const std::vector<std::string>& args);

// The tables. Of a code only the language counts: "de_DE", "de-AT" and "DE" are all German.

using PhraseTable = std::map<std::string, std::string, std::less<>>;
const PhraseTable* UiWords(const std::string& lang);  // null for English and without a table
std::vector<std::string> UiLanguages();
std::string UiLanguageName(const std::string& code);  // in that language

constexpr std::string_view WithoutNote(std::string_view english) {
  return english.substr(0, english.find('|'));
}

// The player's choice: a language's code, or empty to follow the game. Once it has been loaded from
// the player folder, every change is saved there.

void LoadUiLanguageChoice(const std::string& data_dir);
std::string UiLanguageChoice();
void SetUiLanguageChoice(const std::string& code);

// As the settings panel lists and names them.
std::vector<std::string> UiLanguageChoices();
std::string UiLanguageChoiceName(const std::string& choice, const std::string& game_lang);

}  // namespace qv
