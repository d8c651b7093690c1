/*
 * Reads the game's data once on a worker thread and publishes them in two steps. A request for art
 * calls StartLoading, which lets one caller start Load; Load fills the art and sets has_art, then
 * fills the catalogue and the heroes and sets kAllRead. WakeIdleGame after each step brings a new
 * frame, in which the screens can ask again. The getters for the catalogue, the heroes and the
 * error check nothing, so their callers must have seen the matching state first.
 */
#include "port/game_art/loader.h"

#include <SDL3/SDL_timer.h>

#include <atomic>
#include <cstdio>
#include <map>
#include <utility>
#include <vector>

#include "game_data/layers.h"
#include "port/folders.h"
#include "port/game/wake.h"
#include "port/game_art/game_art.h"
#include "port/game_files.h"
#include "port/worker.h"
#include "runtime/process/log.h"

namespace qv {
namespace {

using random_map::Font;
using random_map::Image;
using random_map::Layers;

constexpr int32_t kDialogW = 800, kDialogH = 600;
// A stretch of the dialog's background on which nothing is painted.
constexpr int32_t kParchmentX = 30, kParchmentY = 70, kParchmentW = 390, kParchmentH = 480;
constexpr int32_t kParchmentMargin = 10;  // the background goes on below it

struct Art {
  std::map<int, Font> fonts;  // by size
  Layers buttons;
  Image parchment, dialog, right_border, top_strip;
  GameDialogArt dialog_art;
};

// The loader's thread writes a member before it publishes it, and never afterwards.
struct Data {
  std::atomic<LoadState> state = LoadState::kNotStarted;
  // Separate from the state, so that art already published stays available after a later step has
  // set kFailed.
  std::atomic<bool> has_art = false;
  random_map::Resources res;
  Art art;
  random_map::Catalog catalog;
  random_map::HeroArt heroes;
  std::string error;
};

std::string ReadPath(const std::string& name) {
  return GuestToHost(name, recomp::PathAccess::kRead);
}

std::string FontName(int size) {
  return "font.prose." + std::to_string(size) + ".qvd";
}

// An image without width stands for one that is missing, as operator[] or ParchmentOf leaves it.
const Image* OrNull(const Image& image) {
  return image.w > 0 ? &image : nullptr;
}

// The background must be at least 30 + 390 = 420 wide and 70 + 480 + 10 = 560 high; a smaller one
// gives an empty image.
Image ParchmentOf(const Image& background) {
  if (background.w < kParchmentX + kParchmentW ||
      background.h < kParchmentY + kParchmentH + kParchmentMargin) {
    return {};
  }
  Image parchment = Image::Filled(kParchmentW, kParchmentH, 0);
  for (int32_t y = 0; y < kParchmentH; ++y) {
    for (int32_t x = 0; x < kParchmentW; ++x) {
      parchment.At(x, y) = background.At(kParchmentX + x, kParchmentY + y);
    }
  }
  return parchment;
}

void ReadButtons(const random_map::Resources& res, Art& art) {
  // Tries the nine sizes 20, 22 and so on to 36. One that does not load is left out, and only the
  // smallest is needed for the buttons.
  for (int size = kSmallestButtonFont; size <= kLargestButtonFont; size += kButtonFontStep) {
    Font font;
    if (font.Load(res, FontName(size)) && font.line() > 0) art.fonts[size] = std::move(font);
  }
  if (!art.fonts.contains(kSmallestButtonFont)) return;  // nothing to label them with
  art.buttons = ReadLayers(res, "layers.button.large.qvd");
  if (art.buttons.contains("released") && art.buttons.contains("pressed")) {
    // These pointers lead into art.buttons, so the Art has to stay in place and its layers
    // unchanged once they are set.
    art.dialog_art.button_up = &art.buttons["released"];
    art.dialog_art.button_down = &art.buttons["pressed"];
  }
}

void ReadScreens(const random_map::Resources& res, Art& art) {
  Layers adventure = ReadLayers(res, "layers.adventure.1280.qvd");
  art.right_border = std::move(adventure["right_border"]);
  art.top_strip = std::move(adventure["top"]);

  Image background = std::move(ReadLayers(res, "layers.dialog.new_game_options.qvd")["background"]);
  art.parchment = ParchmentOf(background);
  // The parchment is cut out above, before this move empties the background.
  if (background.w == kDialogW && background.h == kDialogH) art.dialog = std::move(background);
  art.dialog_art.parchment = OrNull(art.parchment);
  art.dialog_art.dialog = OrNull(art.dialog);
}

// The text is stored before the state, so whoever sees kFailed can read the error without a lock.
void Fail(const std::string& why) {
  Data& data = Lasting<Data>();
  data.error = why;
  std::fprintf(stderr, "qv: random map: %s\n", why.c_str());
  data.state = LoadState::kFailed;
}

void Load() {
  Data& data = Lasting<Data>();
  std::string error;
  if (!data.res.Open(ReadPath, &error) ||
      !data.art.fonts[kTextFontSize].Load(data.res, FontName(kTextFontSize))) {
    // An empty error means that the font was what failed, and the text becomes "no
    // font.prose.16.qvd".
    return Fail(error.empty() ? "no " + FontName(kTextFontSize) : error);
  }
  ReadButtons(data.res, data.art);
  ReadScreens(data.res, data.art);
  // From here on other threads read the art without a lock, so nothing below may change it.
  data.has_art = true;
  data.state = LoadState::kArtRead;
  WakeIdleGame();

  std::vector<uint8_t> exe;
  random_map::ReadFile(ReadPath(kGameExecutable), exe);
  const uint64_t start = SDL_GetTicks();
  if (!data.catalog.Load(data.res, exe, &error)) return Fail(error);
  // Missing skills or creatures are only logged, and the state still reaches kAllRead.
  if (!data.heroes.Load(data.res)) {
    std::fprintf(stderr, "qv: random map: no skills or creatures for the hero card\n");
  }
  std::printf("qv: random map: the game's data read (%llu ms)\n",
              recomp::Printable(SDL_GetTicks() - start));
  data.state = LoadState::kAllRead;
  WakeIdleGame();
}

// Asking is what starts the loading, so the first callers get null until has_art is set.
const Art* PublishedArt() {
  StartLoading();
  const Data& data = Lasting<Data>();
  return data.has_art ? &data.art : nullptr;
}

}  // namespace

void StartLoading() {
  std::atomic<LoadState>& state = Lasting<Data>().state;
  LoadState expected = LoadState::kNotStarted;
  // Of several threads that see kNotStarted, the exchange lets just one start the worker. The
  // plain comparison before it spares later calls the exchange.
  if (state == expected && state.compare_exchange_strong(expected, LoadState::kReading)) {
    StartWorker("game data", Load, Fail);
  }
}

const GameDialogArt* DialogArt() {
  const Art* const art = PublishedArt();
  return art ? &art->dialog_art : nullptr;
}

const Font* GameFont(int size) {
  const Art* const art = PublishedArt();
  // Uses at() because operator[] would insert missing sizes into a map that other threads are
  // reading.
  return art && art->fonts.contains(size) ? &art->fonts.at(size) : nullptr;
}

const Image* AdventureRightBorder() {
  const Art* const art = PublishedArt();
  return art ? OrNull(art->right_border) : nullptr;
}

const Image* AdventureTopStrip() {
  const Art* const art = PublishedArt();
  return art ? OrNull(art->top_strip) : nullptr;
}

LoadState GameDataState() {
  return Lasting<Data>().state;
}

const random_map::Catalog& GameCatalog() {
  return Lasting<Data>().catalog;
}

const random_map::HeroArt& GameHeroArt() {
  return Lasting<Data>().heroes;
}

const std::string& GameDataError() {
  return Lasting<Data>().error;
}

}  // namespace qv
