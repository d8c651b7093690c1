// Keeps the list buttons and the panel in the game's new-game dialog. Input only notes what the
// player wants; the pass of the next frame does it and shows the result. It has no lock of its own.
#pragma once

#include <SDL3/SDL_events.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "port/game_art/loader.h"
#include "port/map_screens/job.h"
#include "port/map_screens/list_buttons.h"
#include "port/map_screens/panel.h"
#include "port/ui/view.h"

namespace qv {

class MapScreens {
 public:
  struct Dialog {
    recomp::gfx::Rect area;  // frame pixels
    std::string folder, selected;
  };
  struct Outcome {
    bool written = false;     // the files of the list have changed
    std::string made_folder;  // of a new map
  };
  // Without a dialog nothing shows; the panel keeps its settings and a job goes on.
  Outcome Pass(const std::optional<Dialog>& dialog, uint64_t now_ms);

  bool Input(const SDL_Event& event, FramePoint pointer);
  bool typing() const { return open_ && panel_.typing(); }

  // What the badge shows; null while it is not ours.
  const random_map::Canvas* picture() const { return badge_; }

 private:
  using Panel = random_map::Panel;
  using ListButtons = random_map::ListButtons;

  // host.cpp
  void LogState(std::optional<LoadState> state);
  Outcome TakeFinishedJob();
  void PreparePanel();
  void OpenForNewMap(const std::string& folder);
  void EditSelected(const std::string& folder);
  void ClosePanel();
  void Select(const std::string& entry, uint64_t now_ms);
  bool RemoveSelected(const std::string& folder, uint64_t now_ms);
  void Act(Panel::Action action, const std::string& folder);
  bool ReadyToMake();
  void Create(const std::string& folder);
  void Start(random_map::MapSetup setup, const std::string& path, bool replace);

  // host_badge.cpp
  void Show(const recomp::gfx::Rect& dialog);
  void Hide();
  void NoteButtons();
  bool PanelInput(const SDL_Event& event, int x, int y);
  bool ButtonsInput(const SDL_MouseButtonEvent& event, int x, int y);

  Panel panel_;
  ListButtons buttons_;
  std::optional<LoadState> said_;  // in the log, while the dialog is up

  bool open_ = false;  // the panel, in place of the buttons
  const random_map::Canvas* badge_ = nullptr;
  float density_ = 1;  // of the badge
  float shrink_ = 1;   // layout pixels to a frame pixel
  recomp::gfx::Rect place_;

  // What decides which buttons there are.
  struct Scene {
    const random_map::Canvas* badge = nullptr;
    Panel::Mode mode = Panel::Mode::kEdit;
    bool choosing = false, removing = false;

    friend bool operator==(const Scene&, const Scene&) = default;
  };
  Scene scene_;

  ListButtons::Button pressed_ = ListButtons::kNoButton;
  bool open_wanted_ = false, edit_wanted_ = false, remove_wanted_ = false;
  Panel::Action action_ = Panel::kNone;

  std::string selected_;              // empty unless it is a generated map
  std::optional<uint64_t> armed_at_;  // the first click on Remove
  std::string edit_guest_;            // the path of the map being edited
  std::shared_ptr<Job> job_;
  std::string made_folder_;  // empty when the job updates a map
};

}  // namespace qv
