/*
 * Holds the phrase tables, the player's choice of language and the lookup that joins them. The
 * tables are parsed once from the built-in files, on first use, and are only read afterwards; the
 * choice and the texts without notes do change, and each has a lock of its own. A lookup takes the
 * chosen language or else the game's, and ends with the English text when that has no phrase.
 */
#include "port/texts/ui_text.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <set>
#include <utility>

#include "base/ascii.h"
#include "base/find_in.h"
#include "base/json.h"
#include "platform/files.h"
#include "platform/replacement.h"
#include "port/small_files.h"
#include "port/worker.h"

namespace qv {
namespace {

using install::Json;

struct UiTextFile {
  const char* code;
  std::string_view json;  // {"name": the language's own name, "words": {English: phrase, ...}}
};
constexpr UiTextFile kUiTextFiles[] = {
#include "phrase_files.inc"
};

constexpr size_t kLongestChoice = 15;

struct Language {
  std::string name;
  PhraseTable words;
};

// Never changed once it is made, so it needs no lock.
struct Store {
  std::map<std::string, Language> languages;

  Store() {
    for (const UiTextFile& file : kUiTextFiles) {
      Json json;
      if (!Json::Parse(file.json, &json, nullptr) || json["words"].type != Json::Type::Object) {
        std::fprintf(stderr, "qv: qv/ui_text/%s.json is not a word list\n", file.code);
        continue;
      }
      // Made only after the checks, so a file that fails them leaves no empty language in the
      // lists.
      Language& language = languages[file.code];
      language.name = json["name"].text().empty() ? file.code : json["name"].text();
      for (const auto& [english, phrase] : json["words"].obj) language.words[english] = phrase.str;
    }
  }
};

// English texts without their notes, kept so that TrIn has something to point at.
struct Shown {
  std::mutex mu;
  std::set<std::string> texts;
};

struct Choice {
  std::mutex mu;
  std::string code;
  std::string file;  // empty until the choice has been loaded
};

// "de_DE" and "DE" both become "de". The result is looked up as it is, so the codes in
// kUiTextFiles must be in lower case and without a region.
std::string Code(const std::string& lang) {
  return ascii::Lower(lang.substr(0, lang.find_first_of("_-")));
}

const Language* LanguageOf(const std::string& lang) {
  const auto& languages = Lasting<Store>().languages;
  return recomp::FindIn(languages, Code(lang));
}

// "As the game ({1})" with the value "English" becomes "As the game (English)". The search goes on
// behind the value put in, or one that contains its own placeholder would be filled for ever.
std::string Fill(std::string text, const std::vector<std::string>& args) {
  int number = 0;
  for (const std::string& value : args) {
    const std::string placeholder = '{' + std::to_string(++number) + '}';
    for (size_t at = 0; (at = text.find(placeholder, at)) != text.npos; at += value.size()) {
      text.replace(at, placeholder.size(), value);
    }
  }
  return text;
}

}  // namespace

// A choice takes the place of the game's language: what its table lacks is shown in English. The
// key is looked up with its note, so the tables must have the note too.
const char* TrIn(const std::string& game_lang, const char* english) {
  const std::string choice = UiLanguageChoice();
  const std::string_view key = english;
  if (const PhraseTable* words = UiWords(choice.empty() ? game_lang : choice)) {
    if (const auto phrase = words->find(key); phrase != words->end()) return phrase->second.c_str();
  }
  if (WithoutNote(key) == key) return english;
  Shown& shown = Lasting<Shown>();
  const std::lock_guard lock(shown.mu);
  // A set never moves its elements and nothing is erased from this one, so the pointer stays good
  // after the lock is released.
  return shown.texts.emplace(WithoutNote(key)).first->c_str();
}

std::string TrIn(const std::string& game_lang, const char* english,
                 const std::vector<std::string>& args) {
  return Fill(TrIn(game_lang, english), args);
}

const PhraseTable* UiWords(const std::string& lang) {
  const Language* language = LanguageOf(lang);
  return language ? &language->words : nullptr;
}

std::vector<std::string> UiLanguages() {
  std::vector<std::string> codes;
  for (const auto& [code, language] : Lasting<Store>().languages) codes.push_back(code);
  return codes;
}

std::string UiLanguageName(const std::string& code) {
  if (Code(code).empty() || Code(code) == "en") return "English";
  const Language* language = LanguageOf(code);
  return language ? language->name : code;
}

void LoadUiLanguageChoice(const std::string& data_dir) {
  const std::string file = data_dir + "/ui_language";
  std::string code = ReadFirstWord(file, kLongestChoice);
  // English passes without a table. Any other code without one is dropped, and the game's language
  // is followed.
  if (code != "en" && !UiWords(code)) code.clear();
  Choice& choice = Lasting<Choice>();
  const std::lock_guard lock(choice.mu);
  choice.file = file;
  choice.code = code;
  if (!code.empty()) std::printf("qv: interface language %s\n", code.c_str());
}

std::string UiLanguageChoice() {
  Choice& choice = Lasting<Choice>();
  const std::lock_guard lock(choice.mu);
  return choice.code;
}

// Before LoadUiLanguageChoice has named the file, the choice lives in memory only. An empty choice
// removes the file, since a missing one reads as empty. The lock is held over the writing, so that
// two changes reach the disk in the order in which they were made.
void SetUiLanguageChoice(const std::string& code) {
  Choice& choice = Lasting<Choice>();
  const std::lock_guard lock(choice.mu);
  choice.code = code;
  if (choice.file.empty()) return;
  if (code.empty()) {
    recomp::platform::RemoveFile(choice.file);
  } else {
    recomp::platform::ReplaceFile(choice.file, code);
  }
}

std::vector<std::string> UiLanguageChoices() {
  std::vector<std::string> choices = UiLanguages();
  std::ranges::sort(choices, {},
                    [](const std::string& code) { return std::pair(UiLanguageName(code), code); });
  // Put in after the sorting, so that following the game and English stay on top.
  choices.insert(choices.begin(), {"", "en"});
  return choices;
}

std::string UiLanguageChoiceName(const std::string& choice, const std::string& game_lang) {
  if (!choice.empty()) return UiLanguageName(choice);
  return TrIn(game_lang, "As the game ({1})", {UiLanguageName(game_lang)});
}

}  // namespace qv
