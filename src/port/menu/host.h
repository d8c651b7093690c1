// The one panel of the menu that can be open, and the ways to open each. They lead to one another
// by calling these from their widgets' actions. For the main thread.
#pragma once

#include <memory>
#include <string>

#include "port/ui/panel.h"
#include "port/updates/releases.h"
#include "port/updates/update.h"

namespace qv::menu {

class Host {
 public:
  void Open(int width, app_ui::Panel::Build build);
  void Close() { open_ = false; }
  bool open() const { return open_; }

  // Draws the panel anew if it has changed, or if there is news.
  const app_ui::Picture& Draw();
  app_ui::Panel& panel() { return panel_; }
  const app_ui::Panel& panel() const { return panel_; }

  // As Draw has found them: the same for both passes of a layout, whatever the workers do.
  const std::shared_ptr<const Update>& update() const { return update_; }
  const ReleaseList& releases() const { return *releases_; }

 private:
  app_ui::Panel panel_;
  bool open_ = false;
  std::shared_ptr<const Update> update_;
  std::shared_ptr<const ReleaseList> releases_;
};
Host& TheHost();

// Of every panel and tooltip.
std::string UiLang();

inline constexpr int kUsualWidth = 480;

void ShowSettings();
void ShowGamepad();
void ShowSyncHelp();
void ShowUpdate();
// The same, after starting a check unless there is something to show already.
void ShowLatestUpdate();
void ShowWhatsNew();
// The texts are translated already. Without buttons it has "OK", back to the settings.
void ShowMessage(const std::string& title, const std::string& text,
                 app_ui::ButtonList buttons = {});

// In the browser, once for a double click.
void OpenPage(const std::string& url);

// Saves the game's language for the next start, after asking if that has to download its pack.
void PickLanguage(const std::string& code);

// Puts `value` in the place of every `sample` in a phrase.
std::string WithRealValue(std::string phrase, const std::string& sample, const std::string& value);

// For a paragraph, which breaks only at spaces: with "~" for the home folder, and in lines that
// fit.
std::string ShownPath(app_ui::Ui& ui, std::string path);

}  // namespace qv::menu
