#include "hooks/menu_overlays.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <string>
#include <vector>

#include "hle/binkw32/intro_skip.h"
#include "hooks/map_list.h"
#include "hooks/screen.h"
#include "hooks/windows.h"
#include "port/input/app_input.h"
#include "port/map_screens/map_screens.h"
#include "port/menu/menu.h"
#include "runtime/process/log.h"

// The lists and texts of a pass are static so that they keep their room.
namespace recomp::gen {
namespace {

constexpr int kIconRowMargin = 14;

void AddClassName(std::string& summary, uint32_t window) {
  summary.append(ClassOf(window)).append(" ");
}

bool IsNewMapDialog(uint32_t window) {
  return ClassOf(window) == kNewMapDialogClass;
}

void ListShown(uint32_t parent, std::vector<uint32_t>& shown) {
  shown.clear();
  ForChildren(parent, [&](uint32_t child) {
    if (IsVisible(child) && !IsPointer(child) && ClassOf(child) != kHelpBalloonClass) {
      shown.push_back(child);
    }
  });
}

// 0 also while another window covers it.
uint32_t NewMapDialog(uint32_t top) {
  static std::vector<uint32_t> shown;
  static std::string summary, logged;
  summary.clear();
  ListShown(top, shown);
  if (!shown.empty() && std::ranges::none_of(shown, IsNewMapDialog)) {
    summary.append(ClassOf(shown.back())).append(" > ");
    ListShown(shown.back(), shown);
  }
  const auto dialog = std::ranges::find_if(shown, IsNewMapDialog);
  if (dialog == shown.end()) return 0;

  const bool on_top = dialog == shown.begin() || dialog + 1 == shown.end();
  for (const uint32_t window : shown) AddClassName(summary, window);
  if (summary != logged) {
    std::fprintf(stderr, "qv: new map dialog %s: %s\n", on_top ? "on top" : "covered",
                 summary.c_str());
    logged = summary;
  }
  return on_top ? *dialog : 0;
}

bool OnlyMainMenu(uint32_t top) {
  static std::string summary, logged;
  summary.clear();
  bool menu = false, other = false;
  ForChildren(top, [&](uint32_t window) {
    if (!IsVisible(window)) return;
    AddClassName(summary, window);
    if (VtableOf(window) == kMainMenuVtable) {
      menu = true;
    } else if (!IsPointer(window)) {
      other = true;
    }
  });
  if (summary != logged) {
    WarnF("qv: screens: %s\n", summary.c_str());
    logged = summary;
  }
  return menu && !other;
}

void ShowIconRow(bool shown) {
  const Rect area = Wide() ? Layout() : Rect{.right = RdInt(kScreenW)};
  qv::ShowLanguageButton(shown, area.right - kIconRowMargin, area.top + kIconRowMargin);
}

void ShowRandomMaps(Ctx& c, uint32_t dialog) {
  static std::string folder, selected;
  folder.clear();
  selected.clear();
  Rect r;
  if (dialog) {
    r = RectOf(dialog);
    MapFolder(dialog, folder);
    selected = SelectedMap(dialog);
  }
  static std::once_flag hooked;
  std::call_once(hooked, qv::InstallAppInput);
  std::string open;
  const bool written =
      qv::RandomMapPass(dialog != 0, r.left, r.top, r.right, r.bottom, folder, selected, &open);
  if (!dialog) return;

  if (written) {
    if (!open.empty() && open != folder) SetMapFolder(c, dialog, open);
    ReadMapFolderAgain(c, dialog);
    MapFolder(dialog, folder);
  }
  if (qv::IsRandomMapsFolder(folder)) {
    NewestFirst(c, dialog);
  } else {
    ForgetMapOrder();
  }
  // A new map is the one to play; one that was updated stays where it was in the list.
  if (written && open.empty()) SelectMap(c, dialog, selected);
}

}  // namespace

void UpdateMenuOverlays(Ctx& c) {
  const uint32_t top = TopWindow();
  const uint32_t dialog = top ? NewMapDialog(top) : 0;
  const bool menu_alone = top && OnlyMainMenu(top) && !dialog;
  if (menu_alone && qv::SkipIntroMoviesNow()) qv::SkipIntroMovies(false);  // the intro is over
  if (top) ForgetOrderOfClosedDialog(top);

  // The two take turns as the presentation's badge: whichever goes must do so first.
  if (!menu_alone) ShowIconRow(false);
  ShowRandomMaps(c, dialog);
  if (menu_alone) ShowIconRow(true);
}

}  // namespace recomp::gen
