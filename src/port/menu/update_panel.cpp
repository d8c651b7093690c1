// Follows the check for a newer release, and its download.
#include <string>

#include "port/menu/host.h"
#include "port/texts/ui_text.h"
#include "port/updates/version.h"
#include "port/worker.h"

namespace qv::menu {
namespace {

using app_ui::ButtonList;
using app_ui::Ui;

constexpr char kDownloaded[] =
    "Downloaded into Downloads (kestrune-v<version>-linux-x86_64.tar.gz).\n"
    "Quit the game and unpack it over the old one.";
// Has to match the name within kDownloaded letter for letter, also in the translations, as the
// name of the saved file is put in its place.
constexpr char kSampleName[] = "kestrune-v<version>-linux-x86_64.tar.gz";

// What the player has last seen here.
struct Told {
  // Compared by address in ShowLatestUpdate. Holding a share keeps the object alive, so a later
  // update cannot turn up at the same address and pass for this one.
  std::shared_ptr<const Update> update;
};

ButtonList OfferOf(const Ui& ui, const Update& newer) {
  ButtonList buttons = {{ui.T("What's new"), [page = newer.page] { OpenPage(page); }},
                        {ui.T("Later"), ShowSettings}};
  // A release without a file for download still gets the other two buttons. The handlers hold
  // copies, so they do not depend on the update that was laid out.
  if (!newer.file.url.empty()) {
    buttons.emplace(buttons.begin(), ui.T("Download"), [newer] { DownloadUpdate(newer); });
  }
  return buttons;
}

void LayOutUpdate(Ui& ui) {
  // Notes the update as seen and keeps it alive in one step: the reference stays good during the
  // layout even if the host moves on to another update.
  const Update& update = *(Lasting<Told>().update = TheHost().update());
  const ButtonList ok = {{"OK", ShowSettings}};
  const auto say = [&](const char* title, const std::string& text, const ButtonList& buttons) {
    ui.Title(ui.T(title));
    ui.Paragraph(text, /*centred=*/true);
    if (!buttons.empty()) ui.Buttons(buttons);
  };
  switch (update.state) {
    // Before the first check the panel already says that it is checking, because ShowLatestUpdate
    // starts a check from this state.
    case Upd::kNone:
    case Upd::kChecking:
      return say("Updates", ui.T("Checking GitHub for a new version…"),
                 {{ui.T("Cancel"), ShowSettings}});
    case Upd::kLatest:
      return say("Up to date", TrIn(ui.lang(), "You have the latest version: {1}.", {kVersion}),
                 ok);
    case Upd::kNewer:
      return say("A new version",
                 TrIn(ui.lang(), "Kestrune {1} (you have {2})", {update.tag, kVersion}),
                 OfferOf(ui, update));
    case Upd::kDownloading:
      // No buttons: `say` leaves out the row when the list is empty.
      return say("Updates", ui.T("Downloading the new version…"), {});
    case Upd::kDone:
      return say("Updates", WithRealValue(ui.T(kDownloaded), kSampleName, update.saved_as), ok);
    case Upd::kFailed:
      return say("Updates", ui.T("Could not reach GitHub. Try again later."), ok);
    case Upd::kNotSaved:
      return say(
          "Updates",
          TrIn(ui.lang(), "Kestrune cannot write to {1} ({2}). Check that folder and try again.",
               {ShownPath(ui, update.folder), update.error}),
          ok);
  }
}

}  // namespace

void ShowUpdate() {
  TheHost().Open(kUsualWidth, LayOutUpdate);
}

void ShowLatestUpdate() {
  const std::shared_ptr<const Update> latest = CurrentUpdate();
  const Upd state = latest->state;
  // A running check, a running download and a finished one are shown as they are. Other results
  // are shown once without a new check: a newer release found in the background appears at the
  // first click, and a click after it was seen checks again. A failure that was seen is retried in
  // the same way.
  const bool stands = state == Upd::kChecking || state == Upd::kDownloading || state == Upd::kDone;
  if (state == Upd::kNone || (!stands && latest == Lasting<Told>().update)) CheckForUpdates();
  ShowUpdate();
}

}  // namespace qv::menu
