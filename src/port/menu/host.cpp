/*
 * Holds the menu's single panel: opening another replaces its width, language and build function.
 * Draw first compares the latest update and release list with those it knows, and invalidates the
 * panel if either differs, so that a layout reads both from the host.
 */
#include "port/menu/host.h"

#include <utility>

#include "platform/desktop.h"
#include "platform/host_process.h"
#include "port/language/language_in_use.h"
#include "port/texts/ui_text.h"
#include "port/ui/clicks.h"
#include "port/worker.h"

namespace qv::menu {

void Host::Open(int width, app_ui::Panel::Build build) {
  panel_.Set(width, UiLang(), std::move(build));
  open_ = true;
}

const app_ui::Picture& Host::Draw() {
  const auto take = [this](auto& known, auto latest) {
    // Compares pointers, so a new object is news even with equal contents.
    if (std::exchange(known, latest) != latest) panel_.Invalidate();
  };
  take(update_, CurrentUpdate());
  take(releases_, CurrentReleases());
  return panel_.Draw();
}

Host& TheHost() {
  return Lasting<Host>();
}

std::string UiLang() {
  const std::string choice = UiLanguageChoice();
  return choice.empty() ? LanguageInUse().GameLang() : choice;
}

void ShowMessage(const std::string& title, const std::string& text, app_ui::ButtonList buttons) {
  if (buttons.empty()) buttons = {{"OK", ShowSettings}};
  // The panel keeps this function after the call, hence the copies.
  TheHost().Open(kUsualWidth, [=](app_ui::Ui& ui) {
    if (!title.empty()) ui.Title(title);
    ui.Paragraph(text, /*centred=*/true);
    ui.Gap(4);
    ui.Buttons(buttons);
  });
}

void OpenPage(const std::string& url) {
  native::OpenUrl(url);
  Lasting<Clicks>().NoteNewButtons();
}

std::string WithRealValue(std::string phrase, const std::string& sample, const std::string& value) {
  // Goes on behind the inserted value, so a value that contains the sample is not replaced again.
  // An empty sample would match forever.
  for (size_t at = 0; (at = phrase.find(sample, at)) != phrase.npos; at += value.size()) {
    phrase.replace(at, sample.size(), value);
  }
  return phrase;
}

std::string ShownPath(app_ui::Ui& ui, std::string path) {
  const std::string home = recomp::platform::Variable("HOME");
  // The slash keeps "/home/me2" whole when the home is "/home/me".
  if (!home.empty() && path.starts_with(home + "/")) path.replace(0, home.size(), "~");

  // A character of the sentence may follow the path.
  const auto line = [&](size_t start) {
    return ui.W().Fitting(std::string_view(path).substr(start), ui.right() - ui.left(), ",");
  };
  for (size_t end = line(0); end < path.size(); end += line(end)) path.insert(end++, 1, '\n');
  return path;
}

}  // namespace qv::menu
