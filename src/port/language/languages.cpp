/*
 * Keeps the list of translations and finds their packs on disk. LoadLanguages fills the shared
 * Current from the saved list or the built-in one, and a worker started by RefreshLanguages may
 * later replace its translations; both happen under its mutex. Callers get copies, so a refresh
 * does not change a list they are reading. LoadLanguages has to run before PackDownloadSize and
 * PackDownloadNote, which take the player folder from Current.
 */
#include "port/language/languages.h"

#include <SDL3/SDL_filesystem.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <mutex>
#include <optional>
#include <utility>

#include "base/ascii.h"
#include "base/format.h"
#include "base/json.h"
#include "platform/files.h"
#include "platform/replacement.h"
#include "port/build_settings.h"
#include "port/install/http.h"
#include "port/language/pack.h"
#include "port/small_files.h"
#include "port/texts/ui_text.h"
#include "port/worker.h"

namespace qv {
namespace {

using install::Json;
using List = std::vector<LanguageInfo>;

constexpr char kListFile[] = "/languages.json";
constexpr size_t kLongestCode = 12;
constexpr size_t kDigestLength = 64;
// Changing this changes the name that DownloadedPack looks for: packs already on disk would then
// count only as those of an earlier release.
constexpr size_t kDigestInName = 12;
constexpr int kHttpOk = 200;

struct Current {
  std::mutex mu;
  List translations;
  std::string data_dir;
};

LanguageInfo English() {
  return {"en", "English", "English", "Restart the game to apply the new language.", "", "", 0};
}

LanguageInfo Published(LanguageInfo language, const std::string& tag, uint64_t size) {
  const BuildSettings& build = Build();
  language.url =
      build.translations_url + "/releases/download/" + tag + "/" + language.code + ".qvp";
  language.size = size;
  // The build's own record of a pack gives the digest and overrides the size passed in. Without
  // one the digest stays as the caller left it.
  if (const auto pack = build.packs.find(language.code); pack != build.packs.end()) {
    language.sha256 = pack->second.sha256;
    language.size = pack->second.size;
  }
  return language;
}

List Baked() {
  return {Published({"ru", "Русский", "Russian", "Перезапустите игру, чтобы применить новый язык.",
                     "", ""},
                    "0.3.0", 184'227'843),
          Published({"uk", "Українська", "Ukrainian",
                     "Перезапустіть гру, щоб застосувати нову мову.", "", ""},
                    "0.2.6", 39'772'568)};
}

// The code and the digest become parts of file names.
bool Acceptable(const LanguageInfo& l) {
  const auto only = [](const std::string& text, const char* allowed) {
    return text.find_first_not_of(allowed) == text.npos;
  };
  // "en" is refused because Languages puts English in front itself. Capitals pass in the code, but
  // the digest has to be 64 lowercase hex digits.
  return !l.code.empty() && l.code.size() <= kLongestCode && l.code != "en" &&
         only(ascii::Lower(l.code), "abcdefghijklmnopqrstuvwxyz-") && !l.name.empty() &&
         (l.url.starts_with("https://") || l.url.starts_with("http://")) &&
         l.sha256.size() == kDigestLength && only(l.sha256, "0123456789abcdef") && l.size != 0;
}

// The acceptable records of a list; nothing for a text that is no list.
std::optional<List> ParseRelease(const std::string& text) {
  Json root;
  // Nothing is returned only for a text that is no list. A list whose records are all refused
  // still gives a release, an empty one, and LoadLanguages then does not fall back on the built-in
  // languages.
  if (!Json::Parse(text, &root, nullptr) || root["languages"].type != Json::Type::Array) return {};
  List release;
  for (const Json& record : root["languages"].arr) {
    LanguageInfo language = {.code = record["code"].text(),
                             .name = record["name"].text(),
                             .english = record["english"].text(),
                             .note = record["note"].text(),
                             .url = record["url"].text(),
                             .sha256 = record["sha256"].text(),
                             .size = static_cast<uint64_t>(record["size"].integer())};
    if (language.english.empty()) language.english = language.name;
    if (Acceptable(language)) release.push_back(std::move(language));
  }
  return release;
}

// The first record of each code.
List Merge(const List& release) {
  List merged;
  for (const LanguageInfo& language : release) {
    // For the codes ru, uk, ru the second ru is dropped and the order stays ru, uk.
    if (std::ranges::count(merged, language.code, &LanguageInfo::code) == 0) {
      merged.push_back(language);
    }
  }
  return merged;
}

void SetTranslations(List translations) {
  Current& current = Lasting<Current>();
  const std::lock_guard lock(current.mu);
  current.translations = std::move(translations);
}

void FetchList(const std::string& url, const std::string& file) {
  int status = 0;
  std::string body, error;
  const bool fetched = install::HttpGet(url, "", &status, &body, &error) && status == kHttpOk;
  const std::optional<List> release = fetched ? ParseRelease(body) : std::nullopt;
  if (!release) {
    // An empty error means that only the status can tell what happened: an answer of 404 is
    // printed as "(404)", and a body that is no list as "(200)".
    if (error.empty()) error = std::to_string(status);
    std::printf("qv: languages: no release list (%s)\n", error.c_str());
    return;
  }
  // A body equal to the saved file changes nothing. The list in memory is replaced only after the
  // file has been dealt with.
  if (body == ReadFile(file) || recomp::platform::ReplaceFile(file, body)) return;
  SetTranslations(Merge(*release));
  std::printf("qv: languages: a new release: %zu translations\n", release->size());
}

// Reads the index alone, not the data. Since the index reader checks that each archive's data ends
// within the file, a pack cut short there fails too.
bool Loads(const std::string& path) {
  translation::Pack pack;
  return translation::LoadPack(path, &pack);
}

bool Exists(const std::string& path) {
  // With an error code the check does not throw; a path that cannot be examined counts as absent.
  std::error_code ignored;
  return std::filesystem::exists(path, ignored);
}

std::string DataDir() {
  Current& current = Lasting<Current>();
  const std::lock_guard lock(current.mu);
  return current.data_dir;
}

}  // namespace

void LoadLanguages(const std::string& data_dir) {
  // Read and parsed before the lock is taken, so that other threads do not wait for the disk.
  const std::optional<List> saved = ParseRelease(ReadFile(data_dir + kListFile));
  Current& current = Lasting<Current>();
  const std::lock_guard lock(current.mu);
  current.translations = saved ? Merge(*saved) : Baked();
  current.data_dir = data_dir;
}

void RefreshLanguages(const std::string& data_dir) {
  const std::string url = Build().translations_url + "/releases/latest/download" + kListFile;
  // Both strings are captured by value, since the worker may still run after this call has
  // returned.
  StartWorker("languages", [url, data_dir] {
    FetchList(url, data_dir + kListFile);
    // Output that goes to a file or a pipe is buffered, and the messages would otherwise show up
    // late.
    std::fflush(stdout);
  });
}

std::vector<LanguageInfo> Languages() {
  List all = {English()};
  Current& current = Lasting<Current>();
  const std::lock_guard lock(current.mu);
  all.insert(all.end(), current.translations.begin(), current.translations.end());
  return all;
}

LanguageInfo FindLanguage(const std::string& code) {
  const List all = Languages();
  const auto found = std::ranges::find(all, code, &LanguageInfo::code);
  // A code that a newer list has dropped also ends up here as English.
  return found == all.end() ? English() : *found;
}

std::string BundledPack(const std::string& code) {
  const char* base = SDL_GetBasePath();
  // SDL's base path already ends with a separator, so the name follows directly. Without a base
  // path the current folder is searched.
  const std::string path = (base ? base : "./") + code + ".qvp";
  return code != "en" && Exists(path) ? path : "";
}

std::string PacksFolder(const std::string& data_dir) {
  return data_dir + "/packs";
}

std::string DownloadedPack(const std::string& data_dir, const LanguageInfo& language) {
  // For the code ru and a digest that begins with 0123456789abcdef the name is
  // ru-0123456789ab.qvp.
  return PacksFolder(data_dir) + "/" + language.code + "-" +
         language.sha256.substr(0, kDigestInName) + ".qvp";
}

std::vector<std::string> Downloads(const std::string& data_dir) {
  std::vector<std::string> packs;
  for (const std::string& name : recomp::platform::NamesIn(PacksFolder(data_dir))) {
    if (name.ends_with(".qvp") && name != ".qvp") {
      packs.push_back(PacksFolder(data_dir) + "/" + name);
    }
  }
  return packs;
}

std::string CurrentPack(const std::string& data_dir, const LanguageInfo& language) {
  // A pack beside the program wins over any download, and neither its size nor its index is
  // checked here.
  if (std::string pack = BundledPack(language.code); !pack.empty()) return pack;
  std::string pack = DownloadedPack(data_dir, language);
  std::error_code missing;
  // For a missing file file_size returns the largest number instead of throwing, which does not
  // match the listed size. The size is compared first because it is cheaper than loading the
  // index.
  const bool whole = std::filesystem::file_size(pack, missing) == language.size;
  return whole && Loads(pack) ? pack : "";
}

std::string PackAtHand(const std::string& data_dir, const LanguageInfo& language) {
  if (std::string pack = CurrentPack(data_dir, language); !pack.empty()) return pack;
  const std::string current = DownloadedPack(data_dir, language);
  const std::string begin = PacksFolder(data_dir) + "/" + language.code + "-";
  std::pair latest(std::filesystem::file_time_type::min(), std::string());
  for (const std::string& pack : Downloads(data_dir)) {
    // A code may itself hold a hyphen. When looking for "pt-", the rest of pt-br-0123456789ab.qvp
    // is br-0123456789ab.qvp, and its hyphen shows that the pack belongs to another code.
    const bool fits = pack.starts_with(begin) && pack.find('-', begin.size()) == pack.npos;
    std::error_code ignored;
    // CurrentPack has just turned the current download down, perhaps for its size alone, so it
    // must not come back in here.
    if (fits && pack != current && Loads(pack)) {
      // Pairs compare by time first and by path when the times are equal. If the time cannot be
      // read it is the minimum, and the pack still beats the empty string at the start.
      latest = std::max(latest, {std::filesystem::last_write_time(pack, ignored), pack});
    }
  }
  return latest.second;
}

uint64_t PackDownloadSize(const std::string& code) {
  const LanguageInfo language = FindLanguage(code);
  if (language.url.empty() || !PackAtHand(DataDir(), language).empty()) return 0;
  // At least 1, because 0 tells the caller that nothing has to be downloaded.
  return std::max<uint64_t>(language.size, 1);
}

std::string PackDownloadNote(const std::string& code, const std::string& ui_lang) {
  const uint64_t size = PackDownloadSize(code);
  if (size == 0) return {};
  // Counted in units of 1,048,576 bytes: a size of 184,227,843 is shown as 175.7.
  const double mebibytes = static_cast<double>(size) / (1 << 20);
  return TrIn(ui_lang,
              "{1} needs its language pack ({2} MB): it is downloaded when the game starts again.",
              {FindLanguage(code).name, recomp::FormatText("%.1f", mebibytes)});
}

}  // namespace qv
