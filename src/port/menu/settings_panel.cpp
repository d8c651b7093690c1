// The panel behind the gear. It keeps nothing of its own: every control reads and changes its
// setting at once.
#include <functional>
#include <string>
#include <vector>

#include "port/language/language_in_use.h"
#include "port/language/languages.h"
#include "port/menu/host.h"
#include "port/options/filter.h"
#include "port/options/intro.h"
#include "port/options/side_panels.h"
#include "port/small_files.h"
#include "port/texts/ui_text.h"
#include "port/updates/version.h"
#include "port/worker.h"

namespace qv::menu {
namespace {

using app_ui::Ui;

// The game's language at the next start; empty until the player picks another.
struct Picked {
  std::string code;
};

// A pick made in this run wins over the language in use, which stays as it is until the restart.
// The dropdown, the check in SaveLanguage and the one in PickLanguage go by this value.
std::string NextLanguage() {
  const std::string& picked = Lasting<Picked>().code;
  return picked.empty() ? LanguageInUse().lang : picked;
}

void SaveLanguage(const std::string& code) {
  // Saving comes first: if it fails, the pick is not remembered, and the panel goes on showing the
  // language that still holds.
  if (!SaveSetting(LanguageInUse().saved, code)) {
    return ShowMessage("", TrIn(UiLang(), "Could not save the setting"));
  }
  // The language already due at the next start is written again, but calls for no word about a
  // restart.
  if (code == NextLanguage()) return;
  Lasting<Picked>().code = code;
  ShowMessage("", TrIn(UiLang(), "Restart the game to apply the new language."));
}

struct Choice {
  const char* id;
  const char* label;
  std::vector<std::string> values;
  std::string current;  // the first value shows if it is none of them
  std::function<std::string(const std::string&)> name_of;
  std::function<void(const std::string&)> pick;
};

// The dropdown deals in positions, so `names` is built in the order of `values`, and position i
// leads back to values[i].
void Offer(Ui& ui, const Choice& choice) {
  std::vector<std::string> names;
  int selected = 0;
  for (const std::string& value : choice.values) {
    if (value == choice.current) selected = static_cast<int>(names.size());
    names.push_back(choice.name_of(value));
  }
  // The handler owns copies of the values and of `pick`, since the callers pass a temporary Choice
  // that ends with this call.
  ui.Dropdown(choice.id, ui.T(choice.label), names, selected,
              [values = choice.values, pick = choice.pick](int i) { pick(values[i]); });
}

void GameLanguageRow(Ui& ui) {
  constexpr char kLabel[] = "Game language";
  // With no place to save a choice there is no dropdown: the row shows the GOG language as plain
  // text, or is left out if there is none.
  if (LanguageInUse().saved.empty()) {
    if (!GogLanguage().empty()) ui.Value(ui.T(kLabel), GogLanguageName(GogLanguage()) + " (GOG)");
    return;
  }
  std::vector<std::string> codes;
  for (const LanguageInfo& language : Languages()) codes.push_back(language.code);
  const auto name_of = [](const std::string& code) { return FindLanguage(code).name; };
  Offer(ui, {"lang", kLabel, codes, NextLanguage(), name_of, PickLanguage});
}

void InterfaceLanguageRow(Ui& ui) {
  const auto name_of = [](const std::string& code) {
    return UiLanguageChoiceName(code, LanguageInUse().GameLang());
  };
  const auto pick = [](const std::string& code) {
    SetUiLanguageChoice(code);
    ShowSettings();  // in the new language
  };
  Offer(ui, {"ui", "Kestrune interface language", UiLanguageChoices(), UiLanguageChoice(), name_of,
             pick});
}

void PictureRows(Ui& ui) {
  const auto name_of = [&](const std::string& id) { return FilterName(id, ui.lang()); };
  Offer(ui, {"filter", "Scaling", FilterIds(), CurrentFilter(), name_of, SetFilter});
  // "Pictures" is 0 and "Black" is 1, so the chosen position serves directly as the flag.
  ui.Dropdown("sides", ui.T("Side panels"), {ui.T("Pictures"), ui.T("Black")},
              BlackSidePanels() ? 1 : 0, [](int black) {
                SaveBlackSidePanels(black);
                ApplySidePanels(black);
              });
}

void LayOutSettings(Ui& ui) {
  ui.Close([] { TheHost().Close(); });
  ui.Title(std::string(ui.T("Settings")) + " Kestrune v" + kVersion);
  // One flag sets both the label of the second button and the last argument: 1 is the position of
  // that button, -1 stands for none.
  const bool newer = TheHost().releases().has_newer;
  ui.InfoButtons("",
                 {{ui.T("What's new?"), ShowWhatsNew},
                  {ui.T(newer ? "Update available" : "Check for updates"), ShowLatestUpdate}},
                 newer ? 1 : -1);
  GameLanguageRow(ui);
  InterfaceLanguageRow(ui);
  PictureRows(ui);
  // The handler reads the setting again when it runs, so it flips the value of that moment and not
  // the one laid out.
  ui.Check(ui.T("Skip the intro movies (from the next start)"), SkipIntro(),
           [] { SetSkipIntro(!SkipIntro()); });
  ui.LabelButton(ui.T("Saved games sync"), "?", ShowSyncHelp);
  ui.LabelButton(ui.T("Gamepad"), ui.T("Set up"), ShowGamepad);
}

}  // namespace

void ShowSettings() {
  // Asked for before the panel opens, because the layout reads `has_newer` from the host.
  FetchReleases();
  TheHost().Open(kUsualWidth, LayOutSettings);
}

// Saves at once if the language is already the next one or if there is no note about a pack.
// Otherwise it asks first: nothing is stored until the player chooses Download, and Cancel leads
// back to the settings.
void PickLanguage(const std::string& code) {
  // What shows need not be what was saved: that translation may have been refused.
  if (code == NextLanguage()) return SaveLanguage(code);
  const std::string lang = UiLang(), note = PackDownloadNote(code, lang);
  if (note.empty()) return SaveLanguage(code);
  ShowMessage(TrIn(lang, "Language pack"), note,
              {{TrIn(lang, "Download"), [code] { SaveLanguage(code); }},
               {TrIn(lang, "Cancel"), ShowSettings}});
}

}  // namespace qv::menu
