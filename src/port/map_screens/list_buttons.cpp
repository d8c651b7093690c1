/*
 * Draws a row of one to three buttons and tells which of them lies under a point. ButtonPicture
 * compares the wanted state with the one drawn last, and only on a difference lists the buttons
 * again and draws them, with the game's art or as plain plates. Drawing also gives each button its
 * area in layout pixels, so ButtonAt answers for the picture drawn last. density() reads the drawn
 * state as well, so ButtonPicture has to be called before it.
 */
#include "port/map_screens/list_buttons.h"

#include <algorithm>
#include <utility>

#include "port/ui/dialog_art.h"
#include "port/ui/palette.h"

namespace qv::random_map {
namespace {

constexpr int32_t kArtMargins = 44, kArtGap = 6;
constexpr int32_t kPlainIndent = 14, kPlainPadding = 6, kPlainGap = 8;
constexpr int32_t kCharacterWithoutFont = 8, kLineWithoutFont = 16;
constexpr uint32_t kBlack = 0xFF000000;

// The areas are measured on the released picture alone, so a pressed one of another size would not
// fit them. HasButtonArt comes first because it also checks `up` for null.
bool HasBothPictures(const Look& look) {
  const Image *const up = look.dialog.button_up, *const down = look.dialog.button_down;
  return look.HasButtonArt() && down && down->w == up->w && down->h == up->h;
}

// The largest that the screen would not have to shrink by more than a pixel.
int FontSizeFor(const Look& look, float scale) {
  int size = kLargestButtonFont;
  // Sizes without a font are passed over. At a scale of 1.5 a size may be up to one and a half
  // times the smallest, plus 1.
  while (size > kSmallestButtonFont &&
         (!look.ButtonFont(size) || static_cast<float>(size) > kSmallestButtonFont * scale + 1)) {
    size -= kButtonFontStep;
  }
  return size;
}

}  // namespace

const Canvas& ListButtons::ButtonPicture(const Look& look, Selection selection, Button pressed,
                                         float scale, bool* changed) {
  const bool art = HasBothPictures(look);
  // Plain buttons look the same when pressed, so their state leaves that out and a press causes no
  // redraw. The smallest font size makes the density 1.
  const State state = art ? State{selection, pressed, FontSizeFor(look, scale)}
                          : State{selection, kNoButton, kSmallestButtonFont};
  // The new state is stored before drawing, because List, both drawing methods and density() read
  // it. At first `drawn_` is empty and differs from every state.
  const bool redraw = std::exchange(drawn_, state) != state;
  if (changed) *changed = redraw;
  if (redraw) {
    canvas_ = {};
    List(look.locale);
    art ? DrawWithArt(look) : DrawPlain(look.font);
  }
  return canvas_;
}

void ListButtons::List(const Locale& locale) {
  buttons_ = {{kOpenButton, locale.Text("Random map")}};
  if (drawn_->selection == Selection::kNone) return;
  const bool armed = drawn_->selection == Selection::kRemoveArmed;
  buttons_.push_back({kEditButton, locale.Text("Edit random map")});
  buttons_.push_back(
      {kRemoveButton, locale.Text(armed ? "Remove? Click again" : "Remove random map"), armed});
}

void ListButtons::DrawWithArt(const Look& look) {
  const Font& font = *look.ButtonFont(drawn_->font_size);
  const float d = density();
  const auto dense = [d](int32_t x) {
    return static_cast<int32_t>(static_cast<float>(x) * d + 0.5f);
  };
  const Image &up = *look.dialog.button_up, &down = *look.dialog.button_down;

  int32_t x = 0;
  for (Placed& placed : buttons_) {
    // The font is measured in dense pixels, the layout is not, so the width is divided and rounded
    // up: 101 at density 2 gives 51, not 50.
    const auto label =
        static_cast<int32_t>(static_cast<float>(Line(font, placed.label).width) / d + 0.999f);
    placed.area = {x, 0, x + std::max(up.w, label + kArtMargins), up.h};
    x = placed.area.right + kArtGap;
  }

  const auto scaled = [d](const Image& art) { return d == 1 ? art : ScaleImage(art, d); };
  const Image released = scaled(up);
  canvas_.image = Image::Filled(dense(x - kArtGap), released.h, 0);
  for (const Placed& placed : buttons_) {
    const bool pressed = placed.button == drawn_->pressed;
    // Both edges are scaled, not the width, so that rounding errors do not add up along the row.
    const int32_t left = dense(placed.area.left), right = dense(placed.area.right);
    const int32_t sunk = pressed ? dense(1) : 0;
    DrawButtonArt(canvas_.image, left, right - left, pressed ? scaled(down) : released, 0);
    canvas_.WriteBetween({font, placed.label}, left + sunk, right + sunk,
                         (released.h - font.line()) / 2 + sunk, placed.warns ? kWarn : kInk);
  }
}

void ListButtons::DrawPlain(const Font* font) {
  const int32_t height = (font ? font->line() : kLineWithoutFont) + 2 * kPlainPadding;
  int32_t x = 0;
  for (Placed& placed : buttons_) {
    // Without a font the width is guessed from the bytes: a label of 10 takes 80, and its button
    // 108.
    const int32_t label =
        font ? Line(*font, placed.label).width
             : kCharacterWithoutFont * static_cast<int32_t>(placed.label.bytes.size());
    placed.area = {x, 0, x + label + 2 * kPlainIndent, height};
    x = placed.area.right + kPlainGap;
  }

  canvas_.image = Image::Filled(x - kPlainGap, height, 0);
  for (const Placed& placed : buttons_) {
    canvas_.Plate(placed.area, kPlate, kEdge);
    canvas_.Frame(placed.area, kBlack, 1);
    if (!font) continue;
    canvas_.Write({*font, placed.label}, placed.area.left + kPlainIndent, kPlainPadding,
                  placed.warns ? kWarn : kGold, true);
  }
}

ListButtons::Button ListButtons::ButtonAt(int x, int y) const {
  const auto found =
      std::ranges::find_if(buttons_, [&](const Placed& placed) { return placed.area.Holds(x, y); });
  return found == buttons_.end() ? kNoButton : found->button;
}

}  // namespace qv::random_map
