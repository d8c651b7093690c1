/*
 * Decides which language the game starts in and brings its archives into that state. A marker in
 * the game's folder settles the matter at once. Otherwise ChooseLanguage takes the choice from
 * QV_LANG or the saved file, GetPack finds or downloads the pack, Apply has SetGameLanguage change
 * the archives, and Publish records the result for the rest of the program. An empty pack path
 * stands for English all along the way. What Publish gets is the language that the archives really
 * ended in, which need not be the chosen one.
 */
#include "port/language/choose_language.h"

#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <vector>

#include "hle/kernel32/paths.h"
#include "platform/files.h"
#include "platform/host_process.h"
#include "platform/replacement.h"
#include "port/install/message_box.h"
#include "port/language/game_archives.h"
#include "port/language/language_in_use.h"
#include "port/language/languages.h"
#include "port/language/loose_files.h"
#include "port/small_files.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace qv {
namespace {

namespace platform = recomp::platform;

constexpr char kStoreMarker[] = "/kestrune-language";  // in the game's folder
constexpr size_t kLongestStoreCode = 15;

// In the player folder.
constexpr char kSavedChoice[] = "/language";
constexpr size_t kLongestSavedCode = 31;
constexpr char kLooseFiles[] = "/translation";
constexpr char kStrayPack[] = "/uk.qvp";  // only ever taken out and deleted

bool IsFile(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::is_regular_file(path, ignored);
}

// Everything that may have been applied to the archives earlier. SetGameLanguage needs these packs
// to recognise their changes and put the English bytes back.
std::vector<std::string> PacksAtHand(const std::string& data) {
  std::vector<std::string> packs;
  for (const LanguageInfo& language : Languages()) {
    if (std::string pack = BundledPack(language.code); !pack.empty()) packs.push_back(pack);
  }
  for (const std::string& pack : Downloads(data)) packs.push_back(pack);
  if (IsFile(data + kStrayPack)) packs.push_back(data + kStrayPack);
  return packs;
}

// Empty for English, and when the pack cannot be had: `failure` then says why, unless the player
// has cancelled. Nothing when the player leaves.
std::optional<std::string> GetPack(const LanguageInfo& language, const std::string& data,
                                   const LanguageDialogs& dialogs, std::string* failure) {
  // The order matters: a current pack needs no download, an earlier one lets the game start at
  // once while the new one is fetched, and only without either does the player have to wait.
  if (std::string pack = CurrentPack(data, language); !pack.empty()) return pack;
  // No `failure` is set here, so the player gets no warning about a download.
  if (language.url.empty()) return "";
  const std::string pack = DownloadedPack(data, language);
  if (std::string earlier = PackAtHand(data, language); !earlier.empty()) {
    dialogs.download_later(language.url, language.size, language.sha256, pack);
    return earlier;
  }
  recomp::MakeDirs(PacksFolder(data));
  const std::string why = dialogs.download(language.english + " translation", language.url,
                                           language.size, language.sha256, pack);
  if (why.empty()) return pack;
  if (why == install::kClosed) return std::nullopt;
  // After a cancel `failure` stays empty, and ChooseLanguage goes on in English without a warning.
  if (why != install::kCancelled) *failure = why;
  return "";
}

// Collects what must stay, then removes the other packs. For each language that is the download of
// its present release, finished or partial, and the pack that serves now, perhaps an earlier one.
void DeleteStalePacks(const std::string& data, const std::string& in_use) {
  std::vector<std::string> wanted = {in_use};
  for (const LanguageInfo& language : Languages()) {
    wanted.push_back(DownloadedPack(data, language));
    wanted.push_back(wanted.back() + install::kPartEnding);
    wanted.push_back(PackAtHand(data, language));
  }
  std::vector<std::string> packs = Downloads(data);
  packs.push_back(data + kStrayPack);
  // Partial downloads are looked for by their ending, so those of a release that is no longer
  // listed go too.
  for (const std::string& name : platform::NamesIn(PacksFolder(data))) {
    if (name.ends_with(install::kPartEnding)) packs.push_back(PacksFolder(data) + "/" + name);
  }
  for (const std::string& pack : packs) {
    if (std::ranges::count(wanted, pack) == 0) platform::RemoveFile(pack);
  }
}

// Gives the language that the game is in then. The player hears only what they do not get.
std::string Apply(const LanguageChange& change, const std::string& data, const LanguageInfo* wanted,
                  const LanguageDialogs& dialogs) {
  const bool translation = change.code != "en";
  const uint64_t began = SDL_GetTicks();
  std::string error;
  if (SetGameLanguage(change, &error)) {
    std::printf("qv: language %s (%llu ms)\n", change.code.c_str(),
                recomp::Printable(SDL_GetTicks() - began));
    // Only after success, since until then an old pack may be needed to take its own changes out
    // of the archives. With English set, nothing is deleted.
    if (translation) DeleteStalePacks(data, change.patch);
    return change.code;
  }
  std::printf("qv: language %s not set: %s\n", change.code.c_str(), error.c_str());
  // A failed change to a translation has also tried to go back to English, so only the archives
  // can tell what is in the game now.
  const std::string lang = LanguageInArchives(change.game_dir);
  // No warning if the game is in the wanted language anyway. Say "uk" was chosen, its pack could
  // not be had, and the archives cannot be written but hold "uk": setting English fails, yet the
  // player gets what they chose.
  if (wanted && wanted->code != lang) {
    const LanguageInfo left = FindLanguage(lang);
    dialogs.warn((translation ? "The " + wanted->english + " translation cannot be applied: "
                              : "The game cannot be set to English: ") +
                 error + ". The game starts in " + (left.code == lang ? left.english : lang) + ".");
  }
  return lang;
}

void Publish(const std::string& lang, const std::string& pack, const std::string& data,
             const std::string& saved_path) {
  recomp::SetTranslationFiles(TranslationFiles(pack, data + kLooseFiles));
  platform::SetVariable("QV_LANG", lang);
  SetLanguageChoice(lang, saved_path);
  std::fflush(stdout);
}

}  // namespace

void ShowLanguageWarning(const std::string& text) {
  platform::TellTerminal("qv: %s\n", text.c_str());
  install::ShowMessage(SDL_MESSAGEBOX_WARNING, "Kestrune", text);
}

bool ChooseLanguage(const std::string& game, const std::string& data,
                    const LanguageDialogs& dialogs) {
  // Checked before all else, so that for such a game neither QV_LANG nor the saved choice is read
  // and no archive is touched.
  if (const std::string own = ReadFirstWord(game + kStoreMarker, kLongestStoreCode); !own.empty()) {
    std::printf("qv: language %s (the game's own, from GOG)\n", own.c_str());
    SetGogLanguage(own);
    Publish(own, "", data, "");
    return true;
  }
  LoadLanguages(data);
  RefreshLanguages(data);

  const std::string saved_path = data + kSavedChoice;
  const std::string for_this_run = platform::Variable("QV_LANG");
  const std::string choice =
      for_this_run.empty() ? ReadFirstWord(saved_path, kLongestSavedCode) : for_this_run;
  const LanguageInfo language = FindLanguage(choice);
  std::string failure;
  const std::optional<std::string> found = GetPack(language, data, dialogs, &failure);
  // The player has closed the window. Nothing has been applied, saved or published up to here.
  if (!found) return false;

  const LanguageChange change = {.game_dir = game,
                                 .code = found->empty() ? "en" : language.code,
                                 .patch = *found,
                                 .others = PacksAtHand(data)};
  // Without a choice nobody is disappointed, so Apply gets null and does not warn.
  const std::string lang = Apply(change, data, choice.empty() ? nullptr : &language, dialogs);
  if (found->empty() && lang == "en") {
    // The saved choice is then left alone, and the next start tries that language again.
    const bool soon_there = failure == install::kBusy;
    if (!failure.empty()) {
      const std::string again =
          soon_there ? "" : "; choose " + language.english + " in the main menu to try again";
      dialogs.warn("The " + language.english + " translation could not be downloaded (" + failure +
                   "). The game starts in English" + again + ".");
    }
    // A download that failed is not tried at every start.
    if (!soon_there && for_this_run.empty() && ReadFile(saved_path) != "en") {
      platform::ReplaceFile(saved_path, "en");
    }
  }
  // If the archives ended in another language than intended, the pack has to be the one for that
  // language, not the one that failed.
  Publish(lang, lang == change.code ? change.patch : PackAtHand(data, FindLanguage(lang)), data,
          saved_path);
  return true;
}

}  // namespace qv
