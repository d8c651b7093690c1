/*
 * Draws the form's buttons, choice cells, value boxes and drop boxes on the canvas and records
 * where they can be clicked. Each control takes its box from its columns and top, picks a style
 * from its role or state, paints the plate before the text, and hands its area to Offer. ValueBox
 * and Field share Arrows, which paints the whole box and gives back the middle part for the value.
 */
#include "port/map_screens/controls.h"

#include "port/ui/dialog_art.h"
#include "port/ui/shapes.h"

namespace qv::random_map {
namespace {

constexpr int32_t kArrowCell = 22;
constexpr int32_t kChoiceGap = 3;
constexpr int32_t kChoiceMargins = 6, kValueMargins = 8;  // both sides of the text together
constexpr int32_t kCaretWidth = 2;
constexpr int32_t kDropIndent = 10, kDropMargin = 6, kDropArrowY = 10;
constexpr int32_t kPlainBigButtonRaise = 2;

}  // namespace

Rect Controls::Box(Columns at, int32_t y) const {
  return {at.left, y, at.right, y + font_.line() + 2 * kPadding};
}

void Controls::Offer(const Rect& area, Role role, int dir) {
  // A disabled control is still drawn, but leaves no hit and so cannot be found by a click.
  if (role.enabled) canvas_.hits.push_back({area, role.control, role.index, dir});
}

void Controls::Button(Columns at, int32_t y, const FontText& text, Role role) {
  const Style style = role.style();
  canvas_.Plate(Box(at, y), style.face, style.frame);
  canvas_.WriteBetween({font_, text}, at.left, at.right, y + kPadding, style.ink);
  Offer(Box(at, y), role);
}

void Controls::BigButton(Columns at, int32_t bottom, const FontText& text, Role role) {
  if (!look_.HasButtonArt()) {
    // The plain button's top is worked out from its bottom edge: with `bottom` at 600 and a box 24
    // high, it runs from 574 to 598.
    return Button(at, bottom - kPlainBigButtonRaise - Box(at, 0).height(), text, role);
  }
  const Image& art = *look_.dialog.button_up;
  const Font& font = *look_.ButtonFont(kSmallestButtonFont);
  // The art's own height sets the top, so the button stands on `bottom` whatever picture is used.
  const int32_t top = bottom - art.h;
  DrawButtonArt(canvas_.image, at.left, at.right - at.left, art, top);
  canvas_.WriteBetween({font, text}, at.left, at.right, top + (art.h - font.line()) / 2,
                       role.style().ink);
  Offer({at.left, top, at.right, bottom}, role);
}

void Controls::Choices(Columns at, int32_t y, const std::vector<FontText>& words, int chosen,
                       Role role) {
  const auto count = static_cast<int>(words.size());
  // Each edge comes from the full width, so rounding does not add up: three cells over 100 pixels
  // begin at 0, 33 and 66, and the last ends at 100 less the gap.
  const auto edge = [&](int cell) { return at.left + cell * (at.right - at.left) / count; };
  // `role` is a copy, and its index serves as the counter so that each hit carries the number of
  // its option. An index set by the caller is overwritten.
  for (role.index = 0; role.index < count; ++role.index) {
    const Rect cell = Box({edge(role.index), edge(role.index + 1) - kChoiceGap}, y);
    // The chosen cell stays lit in a disabled row too, so the setting can still be read.
    const Style style = role.index == chosen ? kChosen : role.style();
    canvas_.Plate(cell, style.face, style.frame);
    canvas_.WriteBetween({font_, words[role.index], cell.width() - kChoiceMargins}, cell.left,
                         cell.right, y + kPadding, style.ink);
    Offer(cell, role);
  }
}

// Gives what lies between them.
Rect Controls::Arrows(const Rect& box, Role role) {
  const Style style = role.style();
  // A box from 100 to 200 leaves 122 to 178 for the value.
  const Rect middle = {box.left + kArrowCell, box.top, box.right - kArrowCell, box.bottom};
  canvas_.Plate(box, style.face, style.frame);
  canvas_.WriteBetween({font_, {"<"}}, box.left, middle.left, box.top + kPadding, style.ink);
  canvas_.WriteBetween({font_, {">"}}, middle.right, box.right, box.top + kPadding, style.ink);
  Offer({box.left, box.top, middle.left, box.bottom}, role, -1);
  Offer({middle.right, box.top, box.right, box.bottom}, role);
  return middle;
}

Line Controls::Value(const Rect& middle, const FontText& text) const {
  return {font_, text, middle.width() - kValueMargins};
}

void Controls::ValueBox(Columns at, int32_t y, const FontText& text, Role role) {
  const Rect middle = Arrows(Box(at, y), role);
  canvas_.Frame(middle, role.style().frame);
  canvas_.WriteBetween(Value(middle, text), middle.left, middle.right, y + kPadding,
                       role.style().ink);
  // The middle takes the default direction, so a click on the value steps forward just as the
  // right arrow does.
  Offer(middle, role);
}

void Controls::Field(Columns at, int32_t y, const FontText& text, Role arrows, Control field,
                     Typing typing) {
  // Without enabled arrows there is nothing to type into either, so the field is shown as a dimmed
  // value box without hits.
  if (!arrows.enabled) return ValueBox(at, y, text, arrows);
  const Rect middle = Arrows(Box(at, y), arrows);
  const Style style =
      typing == Typing::kNo ? Style{kField, kEdge, kInk} : Style{kFieldTyping, kGold, kGold};
  canvas_.Plate(middle, style.face, style.frame);

  const Line value = Value(middle, text);
  // The text's left edge is worked out here and not left to WriteBetween, because the mark and the
  // caret are placed by it too.
  const int32_t left = middle.left + (middle.width() - value.width) / 2;
  const int32_t caret = left + value.width + kCaretWidth;
  const int32_t top = y + kPadding, bottom = top + font_.line();
  // The mark has to be painted before the text, or it would cover it. It ends where the caret
  // begins.
  if (typing == Typing::kReplaces) {
    canvas_.Fill({left - kCaretWidth, top - 1, caret, bottom + 1}, kMarked);
  }
  if (typing != Typing::kNo) canvas_.Fill({caret, top, caret + kCaretWidth, bottom}, kGold);
  canvas_.Write(value, left, top, style.ink);
  // The middle belongs to the field's own control, not to that of the arrows. It is enabled
  // without a test, as the disabled case has returned above.
  Offer(middle, {field, true});
}

void Controls::DropBox(Columns at, int32_t y, const FontText& text, Role role, bool open) {
  const Style style = open ? kChosen : role.style();
  const Rect box = Box(at, y), cell = Box({at.right - kArrowCell, at.right}, y);
  canvas_.Plate(box, style.face, style.frame);
  // The cell for the arrow is only framed, on top of the box's plate, and both together make one
  // hit.
  canvas_.Frame(cell, style.frame);
  const int32_t left = at.left + kDropIndent;
  // The text is cut short of the arrow's cell: in a box from 0 to 200 the cell begins at 178,
  // which leaves 162 pixels from 10 on.
  canvas_.Write({font_, text, cell.left - kDropMargin - left}, left, y + kPadding, style.ink);
  app_ui::Arrow(canvas_.image, cell.left + kArrowCell / 2, y + kDropArrowY, style.ink);
  Offer(box, role);
}

}  // namespace qv::random_map
