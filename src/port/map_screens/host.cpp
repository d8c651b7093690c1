// What the player's clicks lead to: maps are made, edited and removed.
#include "port/map_screens/host.h"

#include <cstdio>
#include <ctime>
#include <random>
#include <utility>
#include <vector>

#include "hle/user32/constants.h"
#include "platform/host_process.h"
#include "port/game_art/game_art.h"
#include "port/game_files.h"
#include "port/map_screens/map_files.h"
#include "random_map/generator.h"
#include "random_map/storage.h"

namespace qv {
namespace {

using random_map::AsItIs;
using random_map::MapSetup;
using recomp::PathAccess;
using recomp::hle::user32::kDoubleClickMs;
using Mode = random_map::Panel::Mode;

// Limit for the second click on Remove, counted from the first; Select drops the question once
// more than this has passed.
constexpr uint64_t kArmedMs = 5000;
// Create counts from 0 and checks this after trying a name, so at most 101 names are tried, with
// 100 new seeds between them.
constexpr int kMostRerolls = 100;

uint32_t RandomSeed() {
  std::random_device random;
  const uint64_t high = random();
  // The shift binds tighter than the xor, and high is 64 bits wide so that its upper bits survive
  // the shift. The remainder keeps the seed from 0 to kSeedCount - 1.
  return static_cast<uint32_t>((high << 16 ^ random()) % random_map::kSeedCount);
}

const char* WordFor(LoadState state) {
  constexpr const char* kWords[] = {"not read", "reading", "font read", "read", "failed"};
  // The enum's value is the index, so the words must stay in the order of LoadState.
  return kWords[static_cast<int>(state)];
}

// Why the same settings would now give another map; empty when they would not.
std::string_view WhatChanged(const MapSetup& setup) {
  if (setup.generator_version != random_map::kGeneratorVersion) {
    return "Made by another version of the generator: updated, it will not be the same map.";
  }
  const std::string &text = setup.template_text, &sum = setup.template_sum;
  // Without a stored sum there is nothing to compare, which counts as unchanged. Otherwise the
  // text may match either of two kinds of sum; an empty text with a stored sum falls through to
  // the warning below.
  if (sum.empty() || (!text.empty() && (random_map::TemplateMapSum(text) == sum ||
                                        random_map::TemplateSum(text) == sum))) {
    return {};
  }
  return "Its template's file has changed or is gone: updated, it will not be the same map.";
}

}  // namespace

MapScreens::Outcome MapScreens::Pass(const std::optional<Dialog>& dialog, uint64_t now_ms) {
  if (dialog) StartLoading();
  // Must come before the rest: it stores the load state in said_, which PreparePanel and
  // ReadyToMake go by later in this pass.
  LogState(dialog ? std::optional(GameDataState()) : std::nullopt);
  // Taken even when no dialog is up, so a job that ends meanwhile still reports its map to the
  // caller.
  Outcome outcome = TakeFinishedJob();
  if (!dialog || !DialogArt()) {
    Hide();
    return outcome;
  }

  PreparePanel();
  const std::string& folder = dialog->folder;
  // The exchange stands first, so the wish is used up even when the other conditions refuse it.
  // This runs before Select and so edits the entry selected in the previous pass, the one the
  // buttons were shown for.
  if (std::exchange(edit_wanted_, false) && !open_ && !job_ && !selected_.empty()) {
    EditSelected(folder);
  }
  if (std::exchange(open_wanted_, false)) OpenForNewMap(folder);
  // Before the removal, because a changed selection must disarm Remove first; otherwise the second
  // click could delete a map the question was not about.
  Select(dialog->selected, now_ms);
  if (std::exchange(remove_wanted_, false) && !open_ && !selected_.empty()) {
    outcome.written |= RemoveSelected(folder, now_ms);
  }
  Act(std::exchange(action_, Panel::kNone), folder);
  Show(dialog->area);
  return outcome;
}

void MapScreens::LogState(std::optional<LoadState> state) {
  if (std::exchange(said_, state) == state) return;
  std::printf("qv: random map: %s (data: %s)\n", state ? "the scenario list" : "no scenario list",
              WordFor(state.value_or(GameDataState())));
  std::fflush(stdout);
}

MapScreens::Outcome MapScreens::TakeFinishedJob() {
  if (!job_ || !job_->done) return {};
  // Moving the pointer out leaves job_ empty, which lets the panel be closed or a map be edited
  // again, while the local copy keeps the message alive. A job that succeeded despite a late
  // cancel is reported as done, since ok is looked at first.
  const std::shared_ptr<Job> job = std::move(job_);
  if (job->ok) {
    panel_.SetMode(Mode::kDone, job->message);
    return {true, made_folder_};
  }
  panel_.SetMode(Mode::kEdit, job->cancel ? random_map::FontText{} : job->message, true);
  return {};
}

void MapScreens::PreparePanel() {
  // A missing font marks a panel that has not been set up, so this block runs once. It relies on
  // Pass having checked DialogArt() for null.
  if (!panel_.look().font) {
    random_map::Look look;
    look.font = GameFont(kTextFontSize);
    look.dialog = *DialogArt();
    for (int size = kSmallestButtonFont; look.dialog.button_up && size <= kLargestButtonFont;
         size += kButtonFontStep) {
      look.button_fonts.push_back(GameFont(size));
    }
    panel_.Init(std::move(look), RandomSeed());
  }
  random_map::Locale locale;
  locale.Set(recomp::platform::Variable("QV_LANG"), UiLanguageChoice());
  if (locale != panel_.look().locale) {
    panel_.SetLocale(std::move(locale));
    // The button pictures were drawn with the old locale; a fresh object makes them be drawn
    // again.
    buttons_ = {};
  }
  // The catalog is handed over only when everything is read, and the null check keeps it to one
  // time.
  if (said_ == LoadState::kAllRead && !panel_.look().catalog) {
    panel_.SetCatalog(&GameCatalog());
    panel_.SetHeroArt(&GameHeroArt());
  }
}

void MapScreens::OpenForNewMap(const std::string& folder) {
  open_ = true;
  panel_.SetTemplates(LoadTemplates(folder));
  // While a job runs the panel only opens again: its settings and its mode stay as they are.
  if (job_) return;
  panel_.NewMap(RandomSeed());
  // Else the next map would be the last one again.
  if (panel_.rolled()) panel_.SetSeed(RandomSeed());
  if (panel_.mode() == Mode::kDone) panel_.SetMode(Mode::kEdit);
}

void MapScreens::EditSelected(const std::string& folder) {
  open_ = true;
  // open_ is already set, so the reason for a refusal can be seen in the panel.
  if (!ReadyToMake()) return;
  const std::string path = folder + selected_;
  std::vector<uint8_t> file;
  MapSetup setup;
  if (!random_map::ReadFile(GuestToHost(path, PathAccess::kRead), file) ||
      !ReadSetup(GameCatalog(), file, setup)) {
    panel_.NewMap(RandomSeed());
    return panel_.SetMode(Mode::kEdit, panel_.Text("Could not read the map's settings."), true);
  }
  // Set only after the file has been read and parsed; Act later passes this path to Start as the
  // file to replace.
  edit_guest_ = path;
  if (setup.title.empty()) setup.title = random_map::TitleOfFile(selected_);
  setup.code_page = panel_.look().locale.code_page();
  panel_.SetTemplates(LoadTemplates(folder));
  panel_.EditMap(setup, setup.title);
  panel_.SetMode(Mode::kEdit, panel_.Text(WhatChanged(panel_.setup())));
}

void MapScreens::ClosePanel() {
  open_ = false;
  if (panel_.mode() == Mode::kDone) panel_.SetMode(Mode::kEdit);
}

void MapScreens::Select(const std::string& entry, uint64_t now_ms) {
  const std::string_view map = random_map::IsMapFileName(entry) ? entry : std::string_view();
  // Compared before selected_ is overwritten. An entry that is not a generated map counts as an
  // empty selection.
  const bool other = selected_ != map;
  selected_ = map;
  // Armed at 10000, the question still stands at 15000 and is gone at 15001.
  if (armed_at_ && (other || now_ms - *armed_at_ > kArmedMs)) armed_at_.reset();
}

// The first click only arms.
bool MapScreens::RemoveSelected(const std::string& folder, uint64_t now_ms) {
  if (!armed_at_) {
    armed_at_ = now_ms;
    return false;
  }
  // Wherever on the button it was, that click came before the question could be read.
  if (now_ms - *armed_at_ < kDoubleClickMs) return false;
  // Disarmed whatever RemoveMap returns, so another try has to ask again.
  armed_at_.reset();
  return RemoveMap(folder + selected_);
}

void MapScreens::Act(Panel::Action action, const std::string& folder) {
  switch (action) {
    case Panel::kCreate:
      if (!ReadyToMake()) return;
      if (!panel_.editing()) return Create(folder);
      // An updated map has no new folder to show; an old value left here would be reported by
      // TakeFinishedJob.
      made_folder_.clear();
      return Start(panel_.setup(), edit_guest_, true);
    case Panel::kCancel:
      // Only a request: job_ stays until the worker reports that it is done, and a later pass
      // takes the result.
      if (job_) job_->cancel = true;
      return;
    case Panel::kClose:
      if (!job_) ClosePanel();
      return;
    case Panel::kNewSeedAction:
      return panel_.SetSeed(RandomSeed());
    case Panel::kNone:
      return;
  }
}

// Else the panel tells why not.
bool MapScreens::ReadyToMake() {
  if (said_ == LoadState::kAllRead) return true;
  if (said_ == LoadState::kFailed) {
    panel_.SetMode(Mode::kEdit,
                   panel_.Text("Could not create the map:") + AsItIs(" " + GameDataError()), true);
  } else {
    panel_.SetMode(Mode::kEdit, panel_.Text("Reading the game's data..."));
  }
  return false;
}

void MapScreens::Create(const std::string& folder) {
  const std::string maps = RandomMapsFolder(folder);
  for (int rerolls = 0;; ++rerolls) {
    // Read anew in each round, because SetSeed below changes the panel's setup and the title and
    // file name follow from the seed.
    MapSetup setup = panel_.setup();
    setup.title = random_map::MapTitle(std::time(nullptr), setup.seed);
    const std::string name = random_map::MapFileName(setup.title);
    if (!MapExists(maps + name)) {
      made_folder_ = maps;
      return Start(setup, maps + name, false);
    }
    // When panel_.rolled() is false the seed is not replaced behind the player's back: the first
    // taken name ends the search with a message.
    if (!panel_.rolled() || rerolls == kMostRerolls) {
      return panel_.SetMode(
          Mode::kEdit, AsItIs(name + " ") + panel_.Text("already exists: choose another seed."),
          true);
    }
    panel_.SetSeed(RandomSeed());
  }
}

// Reached only after ReadyToMake agreed, so the catalog is complete. The setup is a copy, which
// lets the code page be set without touching the panel's own.
void MapScreens::Start(MapSetup setup, const std::string& path, bool replace) {
  setup.code_page = panel_.look().locale.code_page();
  panel_.SetMode(Mode::kWorking, panel_.Text("Creating") + AsItIs(" " + TitleOf(setup) + "..."));
  job_ = StartJob(GameCatalog(), setup, GuestToHost(path, PathAccess::kWrite), replace,
                  panel_.look().locale);
}

}  // namespace qv
