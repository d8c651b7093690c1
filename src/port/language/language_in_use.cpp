/*
 * Two settings of the run lie behind one mutex: the language choice and the code of the store's
 * translation. Both are copied whole under the lock, so a reader on another thread gets the old
 * value or the new one, not a mix. The name lookup uses a constant table and needs no lock.
 */
#include "port/language/language_in_use.h"

#include <mutex>
#include <utility>

#include "port/worker.h"

namespace qv {
namespace {

struct InUse {
  std::mutex mu;
  LanguageChoice choice;
  std::string gog_language;
};

constexpr std::pair<const char*, const char*> kNames[] = {
    {"en", "English"}, {"fr", "Français"}, {"de", "Deutsch"}, {"es", "Español"}, {"it", "Italiano"},
    {"pl", "Polski"},  {"ru", "Русский"},  {"cs", "Čeština"}, {"xx", "Own"}};

}  // namespace

void SetLanguageChoice(const std::string& lang, const std::string& saved) {
  const std::lock_guard lock(Lasting<InUse>().mu);
  Lasting<InUse>().choice = {lang, saved};
}

LanguageChoice LanguageInUse() {
  const std::lock_guard lock(Lasting<InUse>().mu);
  return Lasting<InUse>().choice;
}

void SetGogLanguage(const std::string& code) {
  const std::lock_guard lock(Lasting<InUse>().mu);
  Lasting<InUse>().gog_language = code;
}

std::string GogLanguage() {
  const std::lock_guard lock(Lasting<InUse>().mu);
  return Lasting<InUse>().gog_language;
}

std::string GogLanguageName(const std::string& code) {
  for (const auto& [known, name] : kNames) {
    if (code == known) return name;
  }
  // A code outside the table serves as its own name.
  return code;
}

}  // namespace qv
