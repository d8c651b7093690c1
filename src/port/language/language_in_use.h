// The game's language in this run, as start-up settled it. The menu reads it. For any thread.
#pragma once

#include <string>

namespace qv {

struct LanguageChoice {
  std::string lang;   // empty when start-up chose none: the menu then stays away
  std::string saved;  // the file for the player's next pick; empty when the language is fixed

  // The language of our screens, unless the player chose another for them.
  std::string GameLang() const { return lang.empty() ? "en" : lang.substr(0, lang.find('-')); }
};
void SetLanguageChoice(const std::string& lang, const std::string& saved);
LanguageChoice LanguageInUse();

// The language of a game that the store sold translated; empty for the English one.
void SetGogLanguage(const std::string& code);
std::string GogLanguage();
std::string GogLanguageName(const std::string& code);

}  // namespace qv
