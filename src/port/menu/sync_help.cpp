// Tells how saved games follow the player to other devices.
#include <string>
#include <string_view>

#include "port/folders.h"
#include "port/menu/host.h"
#include "port/save_sync/config.h"
#include "port/save_sync/folder_pass.h"
#include "port/texts/ui_text.h"
#include "runtime/process/environment.h"

namespace qv::menu {
namespace {

using app_ui::Ui;

constexpr int kWidth = 560;

// The code below searches this text for ~/KESTRUNE, sync.conf and rclone=<remote>, and takes blank
// lines as the ends of paragraphs. A change of the wording has to keep them.
constexpr char kHelp[] =
    "Saved games sync\n\n"
    "Your saves are kept in step with the folder ~/KESTRUNE (made at the first start): file by "
    "file, the newer copy wins, nothing is deleted. Carry that folder to your other devices with a "
    "sync tool:\n\n"
    "• Syncthing: share ~/KESTRUNE with your other devices. On them, point Kestrune's sync at the "
    "shared folder.\n\n"
    "• A cloud (Google Drive, Dropbox, OneDrive…) through rclone: set the remote up once with "
    "`rclone config`, then put the line  rclone=<remote>:KESTRUNE  into "
    "~/.local/share/Kestrune/sync.conf. The game brings newer saves down and sends its own up.\n\n"
    "In sync.conf, folder=<path> syncs another folder instead; a line  off  stops the sync.\n\n"
    "Click to close.\n";
// {1} becomes the folder of the game's own saves. The ~/KESTRUNE in it is replaced later, with the
// rest of the help.
constexpr char kDeleted[] =
    "When you quit, your last save is sent at once. A saved game that you delete comes back from "
    "the other copies. To get rid of it, quit the game on all your devices, and on each one delete "
    "the file in ~/KESTRUNE and in {1}.";
// Every translation has these as they are.
constexpr char kSampleFolder[] = "~/KESTRUNE", kRcloneLine[] = "rclone=<remote>";
constexpr char kSettingsFile[] = "sync.conf";

// This build cannot run rclone. The paragraph takes the place of the one about it.
std::string InPlaceOfRclone(const std::string& paragraph, std::string help) {
  constexpr std::string_view kBreak = "\n\n";
  // Goes from the marker back to the blank line before it and on to the one after it. "a\n\nb
  // rclone=<remote> c\n\nd" with the paragraph P becomes "a\n\nP\n\nd". The marker has to be
  // there, with a blank line on both sides.
  const size_t line = help.find(kRcloneLine), start = help.rfind(kBreak, line) + kBreak.size();
  return help.replace(start, help.find(kBreak, line) - start, paragraph);
}

}  // namespace

void ShowSyncHelp() {
  const std::string chosen = ReadSyncConfig(PlayerFolder()).folder;
  const std::string folder = chosen.empty() ? DefaultSyncFolder() : chosen;
  const std::string settings = PlayerFolder() + "/" + kSettingsFile;
  const std::string games = GamesFolder(recomp::DataDir());
  // The paths are settled once and copied in, while the text is put together at layout, in the
  // language of the ui.
  TheHost().Open(kWidth, [=](Ui& ui) {
    std::string help =
        InPlaceOfRclone(TrIn(ui.lang(), kDeleted, {ShownPath(ui, games)}), ui.T(kHelp));
    help = WithRealValue(help, kSettingsFile, ShownPath(ui, settings));
    help = WithRealValue(help, kSampleFolder, ShownPath(ui, folder));
    ui.Anywhere(ShowSettings);
    ui.Paragraph(help, /*centred=*/false);
  });
}

}  // namespace qv::menu
