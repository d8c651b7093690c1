// The languages that the game can be translated to, and where their packs lie. The list is
// published beside the packs; a copy stays in the player folder. For any thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace qv {

struct LanguageInfo {
  std::string code;
  std::string name;     // in the language itself
  std::string english;  // its name in English
  std::string note;     // "Restart the game ...", in the language
  std::string url;      // of its pack; English has none
  std::string sha256;
  uint64_t size = 0;
};

// From the saved list; without one that can be read, the built-in languages.
void LoadLanguages(const std::string& data_dir);
// Fetches the list in the background; a new one is saved and counts from then on.
void RefreshLanguages(const std::string& data_dir);

std::vector<LanguageInfo> Languages();               // English first
LanguageInfo FindLanguage(const std::string& code);  // English for an unknown code

// The language's pack beside the program; empty without one.
std::string BundledPack(const std::string& code);
// Where its download belongs. The name holds part of the digest, so each release has its own.
std::string PacksFolder(const std::string& data_dir);
std::string DownloadedPack(const std::string& data_dir, const LanguageInfo& language);
std::vector<std::string> Downloads(const std::string& data_dir);  // of every language and release

// The pack of the current release, or else the latest download of an earlier one. Empty without
// any; a download that was cut short or does not load counts as none.
std::string CurrentPack(const std::string& data_dir, const LanguageInfo& language);
std::string PackAtHand(const std::string& data_dir, const LanguageInfo& language);

// What has to be downloaded before the language can be set, and a sentence that says so: 0 and
// nothing when its pack is at hand.
uint64_t PackDownloadSize(const std::string& code);
std::string PackDownloadNote(const std::string& code, const std::string& ui_lang);

}  // namespace qv
