// Every panel in every language and layout, with the sample title's art and with none. With
// QV_SHOT_DIR set, the pictures are written there to be looked at.
#include <set>

#include "menu_fixture.h"
#include "port/language/languages.h"
#include "port/shots.h"
#include "port/updates/repository.h"

namespace qv::menu {
namespace {

using app_ui::Ui;
using gfx::Rect;

// Equal edges count as inside, since the intersection is then still the whole inner rectangle.
bool Within(const Rect& inner, const Rect& outer) {
  return Intersection(inner, outer) == inner;
}
bool Meet(const Rect& a, const Rect& b) {
  return !Intersection(a, b).empty();
}

// The game's language, which may have another code page than the interface; and whether it has art.
using Game = std::pair<std::string, bool>;

// Runs with a game language that is fixed for the test, while the interface goes through its own
// languages. Faults are gathered in a set and reported at the end.
class LooksTest : public MenuFixture, public testing::WithParamInterface<Game> {
 protected:
  // The game without art is saved as "none", which keeps its pictures apart from those of the
  // English game with art.
  void Save(const app_ui::Picture& picture, const std::string& name) const {
    qv::test::SaveShot(picture, (GetParam().second ? GetParam().first : "none") + "-" + name);
  }

  void CheckLabels(const Ui::Layout& layout, const Rect& inside, size_t first) {
    for (size_t i = first; i < layout.labels.size(); ++i) {
      const Ui::Label& label = layout.labels[i];
      // The interface language is part of the key but the frame size is not, so a text that is cut
      // at all three sizes is one fault.
      const auto fault = [&](const char* what) { faults.insert(UiLang() + what + label.text); };
      if (label.cut) fault(" is cut: ");
      if (!label.rect.empty() && !Within(label.rect, inside)) fault(" is on the frame: ");
      for (size_t other = first; other < i; ++other) {
        if (Meet(label.rect, layout.labels[other].rect)) fault(" is on another text: ");
      }
      for (const Ui::Hit& hit : layout.hits) {
        // With a list open (`first` above 0) only the list's own hits matter, and with none open
        // only the others. Areas for dragging are left out, as a text may lie partly on them.
        if (hit.popup != (first > 0) || hit.drag) continue;
        if (Meet(label.rect, hit.rect) && !Within(label.rect, hit.rect)) {
          fault(" is half on a control: ");
        }
      }
    }
  }

  // From the label `first` on, as an open list covers those before it.
  void Check(const std::string& name, size_t first = 0) {
    // Draw comes first: the layout read below has to be the one of this picture.
    const app_ui::Picture& picture = TheHost().Draw();
    const gfx::Presentation frame = gfx::LastPresentation();
    // The name does not tell the size, so saving at the larger frames too would overwrite the same
    // file.
    if (frame.src_w == 800) Save(picture, name + "-" + UiLang());
    if (picture.w > frame.src_w || picture.h > frame.src_h) {
      faults.insert(UiLang() + " is too large: " + name);
    }
    const int border = Ui::kBorder;
    CheckLabels(TheHost().panel().layout(),
                {border, border, picture.w - border, picture.h - border}, first);
  }

  void CheckSettings() {
    ShowSettings();
    for (const std::string& filter : FilterIds()) {
      SetFilter(filter);
      // The filter is changed without a click on the panel, so the panel has to be told to draw
      // anew.
      TheHost().panel().Invalidate();
      Check("settings");
    }
    app_ui::Panel& panel = TheHost().panel();
    // A copy, because opening a list changes the panel's layout. The boxes and the label count
    // below must be those of the closed panel.
    const Ui::Layout closed = panel.layout();
    // The dropdowns are found by their place among the hits, 3 to 6. A control added before them
    // in the settings moves these numbers.
    constexpr int kFirstDropdown = 3, kDropdowns = 4;
    for (int i = 0; i < kDropdowns; ++i) {
      const Rect box = closed.hits[kFirstDropdown + i].rect;
      panel.Click(box.left, box.top, false);
      Check("list" + std::to_string(i), closed.labels.size());
      EXPECT_TRUE(panel.Back());
      // Lays the panel out without the list, so the next click meets the closed panel.
      TheHost().Draw();
    }
  }

  // Every action stands in some box.
  void CheckGamepad() {
    for (const int style : {1, 2, 0}) {
      ApplyPadPreset(style);
      // Set after the preset, which could otherwise replace these two bindings. Here the number of
      // the button and of the action are the same.
      for (const int action : {0, 14}) SetPadBinding(action, action);
      ShowGamepad();
      Check("gamepad");
    }
  }

  // In each language and layout.
  template <class Look>
  void Everywhere(Look look) {
    for (const auto& [w, h] : {std::pair(800, 600), {1024, 768}, {1280, 1024}}) {
      gfx::NotePresentation({w, h});
      for (const std::string& choice : UiLanguageChoices()) {
        SetUiLanguageChoice(choice);
        look();
      }
    }
  }

  // The state of the update stays while its panel speaks every language.
  void CheckUpdate(Upd state, const std::string& name) {
    ASSERT_TRUE(WaitUntil([=] { return CurrentUpdate()->state == state; }));
    Everywhere([&] {
      ShowUpdate();
      Check(name);
    });
  }

  // The notes panel of a list that is on its way, and then turns out so.
  void CheckWithoutNotes(Wn state, const std::string& name) {
    using List = updates::Published<ReleaseList>;
    Everywhere([&] {
      List::Set({.state = kWnLoading});
      ShowWhatsNew();
      List::Set({.state = state});
      Check(name);
    });
    // Back to the initial state, so nothing made up is left for the next step.
    List::Set({});
  }

  std::set<std::string> faults;
};

TEST_P(LooksTest, NoTextIsCutOrInTheWay) {
  InstallGame(GetParam().first, GetParam().second);
  LoadLanguages(home.path());
  LoadUiLanguageChoice("/nowhere");  // nothing to write at each change
  LoadPadConfig("");

  // The stalled answer holds the check in its first state for as long as the pictures take.
  server.Serve(kLatest, "{}", {.stall_at = 1});
  CheckForUpdates();
  CheckUpdate(Upd::kChecking, "checking");
  Publish();
  CheckForUpdates();
  CheckUpdate(Upd::kNewer, "newer");
  // A copy, as the current update changes with each download below while the same release is tried
  // again.
  const Update newer = *CurrentUpdate();
  // A plain file where the folder should be makes saving fail. It is removed before the next
  // attempt, which has to succeed.
  recomp::test::PutContents(home / "Downloads", "no folder");
  DownloadUpdate(newer);
  CheckUpdate(Upd::kNotSaved, "unsaved");
  std::filesystem::remove(home / "Downloads");
  DownloadUpdate(newer);
  CheckUpdate(Upd::kDone, "done");
  DownloadUpdate({.file = {server.Serve("/slow", "abc", {.stall_at = 1})}});
  CheckUpdate(Upd::kDownloading, "downloading");
  DownloadUpdate({});
  CheckUpdate(Upd::kFailed, "failed");
  // A release older than the running version, so the check ends with nothing to offer.
  server.Serve(kLatest, R"({"tag_name": "v0.1"})");
  CheckForUpdates();
  CheckUpdate(Upd::kLatest, "latest");

  CheckWithoutNotes(kWnLoading, "notes-loading");
  CheckWithoutNotes(kWnFailed, "notes-failed");
  CheckWithoutNotes(kWnReady, "notes-empty");
  // The real list comes after the made-up states and is awaited here, so "notes" is drawn with its
  // pages filled.
  ListReleases(30);
  FetchReleases();
  ASSERT_TRUE(WaitUntil([] { return CurrentReleases()->state == kWnReady; }));
  Everywhere([this] {
    CheckSettings();
    CheckGamepad();
    ShowWhatsNew();
    Check("notes");
    ShowSyncHelp();
    Check("sync");
    PickLanguage("uk");
    Check("pack");
    // The message is translated when it is shown, so it has to be shown again in each language.
    for (const char* message :
         {"Could not save the setting", "Restart the game to apply the new language."}) {
      ShowMessage("", TrIn(UiLang(), message));
      Check("message");
    }
  });
  for (const std::string& fault : faults) ADD_FAILURE() << fault;
}

INSTANTIATE_TEST_SUITE_P(Games, LooksTest,
                         testing::Values(Game{"en", true}, Game{"pl", true}, Game{"uk", true},
                                         Game{"en", false}),
                         [](const auto& game) {
                           // "en" occurs twice among the games, and test names must differ.
                           return game.param.second ? game.param.first : "no_art";
                         });

}  // namespace
}  // namespace qv::menu
