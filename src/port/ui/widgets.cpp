/*
 * Lays widgets out from top to bottom, draws them if there is a canvas, and records which
 * rectangle answers the pointer with which function. A control with a label to its left is placed
 * first at the current `y`; EndRow then wraps the label into the space before it and moves `y` on.
 * An open list takes no row: its hits are recorded at once, but its drawing waits in `popups_`.
 * Finish runs that drawing and moves the hits and labels out, so it has to come last. A pass
 * without a canvas computes the same rows and hits, but no labels.
 */
#include "port/ui/widgets.h"

#include <algorithm>
#include <cmath>

#include "port/game_art/game_art.h"
#include "port/texts/ui_text.h"
#include "port/ui/dialog_art.h"
#include "port/ui/shapes.h"

namespace qv::app_ui {
namespace {

using namespace random_map;  // the palette
using recomp::gfx::PointF;

constexpr int kTextInset = 5;  // above and below the text of a control
constexpr int kRowGap = 6;
constexpr int kBoxTextInset = 8;  // before the text of a box
constexpr int kArrowCellWidth = 22;
constexpr int kSmallButtonGap = 8, kButtonGap = 10;
constexpr float kStrokeWidth = 2.2f;

Ui::Hit LeftClick(const Rect& rect, Action action) {
  return {rect, [action = std::move(action)](int, bool right) {
            // A right click does nothing here, yet the hit still covers those recorded before it.
            if (!right && action) action();
          }};
}

// Null when the game's button picture is not there or is empty; Buttons then draws plates instead.
const Picture* ButtonArt() {
  const GameDialogArt* const art = DialogArt();
  return art && art->button_up && !art->button_up->empty() ? art->button_up : nullptr;
}

}  // namespace

Ui::Ui(int w, Picture* canvas, std::string lang, std::string* open)
    : w_(w), canvas_(canvas), lang_(std::move(lang)), open_(open) {}

Ui::Layout Ui::Finish() {
  // The lists add their labels as they draw, so this has to run before `labels_` is moved out.
  for (const Action& draw : popups_) draw();
  return {std::move(hits_), std::move(labels_)};
}

// Text.

const char* Ui::T(const char* english) const {
  return TrIn(lang_, english);
}

const Writer& Ui::W(int size) {
  // Each size gets its writer on first use and keeps it, and the reference survives the adding of
  // other sizes. Size 16 is plain, 20 and 24 are bold.
  return writers_.try_emplace(size, size, lang_, size >= kButtonSize, GameFont(size)).first->second;
}

void Ui::Text(int x, int top, const std::string& text, uint32_t ink, int size) {
  if (!canvas_) return;
  W(size).Draw(*canvas_, x, top, text, ink);
  labels_.push_back({{x, top, x + TextWidth(text, size), top + LineHeight(size)}, text});
}

void Ui::Centred(int x, int w, int top, const std::string& text, uint32_t ink, int size) {
  Text(x + (w - TextWidth(text, size)) / 2, top, text, ink, size);
}

// A text that is too wide loses whole characters from its end, all but the first.
void Ui::BoxText(const Rect& box, bool arrow, const std::string& text, uint32_t ink) {
  if (!canvas_) return;
  // A box 200 wide with an arrow leaves 200 - 22 - 8 - 5 = 165, and the text has to stay below
  // that, so a longer one is cut to at most 164.
  const int room = box.width() - (arrow ? kArrowCellWidth : 0) - kBoxTextInset - kTextInset;
  const std::string shown =
      TextWidth(text) < room ? text : text.substr(0, W().Fitting(text, room - 1));
  Text(box.left + kBoxTextInset, box.top + (box.height() - LineHeight()) / 2, shown, ink);
  // This is the label that Text has just added. Without a canvas Text adds none, so the early
  // return above is needed for back() to be valid.
  labels_.back().cut = shown != text;
}

// Shapes.

void Ui::Fill(const Rect& rect, uint32_t color) {
  if (canvas_) canvas_->Fill(rect.left, rect.top, rect.width(), rect.height(), color);
}

void Ui::Frame(const Rect& rect, uint32_t color) {
  if (canvas_) DrawOutline(*canvas_, rect, color);
}

void Ui::Plate(const Rect& rect, bool lit) {
  Fill(rect, lit ? kLit : kPlate);
  Frame(rect, lit ? kGold : kEdge);
}

void Ui::Stroke(PointF from, PointF to) {
  if (canvas_) Line(*canvas_, from, to, kStrokeWidth, kInk);
}

void Ui::ArrowCell(const Rect& box, bool lit) {
  if (!canvas_) return;
  Frame({box.right - kArrowCellWidth, box.top, box.right, box.bottom}, lit ? kGold : kEdge);
  Arrow(*canvas_, box.right - kArrowCellWidth / 2, (box.top + box.bottom) / 2, lit ? kGold : kInk);
}

// Rows.

void Ui::Advance(int height) {
  y += height;
  // An open list may already reach further down than the rows after it, hence the maximum. Gap
  // changes `y` alone, so space left after the last row does not count.
  bottom_ = std::max(bottom_, y);
}

Rect Ui::Control(int x0, int x1) {
  return {x0, y, x1, y + LineHeight() + 2 * kTextInset};
}

// Writes the label before a control that begins at `control_x`, and leaves the row.
void Ui::EndRow(const std::string& label, int control_x, uint32_t ink) {
  constexpr int kClearance = 4;
  for (const std::string& line : W().Wrap(label, control_x - kClearance - left())) {
    Text(left(), y + kTextInset, line, ink);
    Advance(LineHeight());
  }
  Advance(2 * kTextInset + kRowGap);
}

void Ui::Title(const std::string& text) {
  Centred(0, w_, y, text, kGold, kTitleSize);
  Advance(LineHeight(kTitleSize) + 8);
}

void Ui::Paragraph(const std::string& text, bool centred, uint32_t ink) {
  for (const std::string& line : W().Wrap(text, right() - left())) {
    centred ? Centred(0, w_, y, line, ink) : Text(left(), y, line, ink);
    Advance(LineHeight() + kLineGap);
  }
  Advance(4);
}

void Ui::Value(const std::string& label, const std::string& value) {
  const int x = right() - TextWidth(value);
  Text(x, y + kTextInset, value);
  EndRow(label, x);
}

int Ui::SmallButtonWidth(const std::string& label) {
  constexpr int kNarrowest = 90, kAroundLabel = 28;
  return std::max(kNarrowest, TextWidth(label) + kAroundLabel);
}

void Ui::SmallButton(const Rect& plate, const std::string& label, bool marked, Action action) {
  Plate(plate, marked);
  Centred(plate.left, plate.width(), plate.top + (plate.height() - LineHeight()) / 2, label,
          marked ? kWarn : kInk);
  hits_.push_back(LeftClick(plate, std::move(action)));
}

void Ui::LabelButton(const std::string& label, const std::string& button, Action action) {
  const Rect plate = Control(right() - SmallButtonWidth(button), right());
  SmallButton(plate, button, false, std::move(action));
  EndRow(label, plate.left);
}

void Ui::InfoButtons(const std::string& info, const ButtonList& buttons, int marked) {
  // Starts one gap below zero because there is one gap fewer than buttons: two buttons of 90 give
  // -8 + 98 + 98 = 188.
  int total = -kSmallButtonGap;
  for (const auto& [label, action] : buttons) total += SmallButtonWidth(label) + kSmallButtonGap;
  const int first = info.empty() ? (w_ - total) / 2 : right() - total;
  int x = first, i = 0;
  for (const auto& [label, action] : buttons) {
    const Rect plate = Control(x, x + SmallButtonWidth(label));
    SmallButton(plate, label, i++ == marked, action);
    x = plate.right + kSmallButtonGap;
  }
  EndRow(info, first, kDim);
}

void Ui::Buttons(const ButtonList& buttons) {
  constexpr int kPlainWidth = 110, kAroundLabel = 44, kAboveAndBelowLabel = 14;
  const Picture* const art = ButtonArt();
  const int line = LineHeight(kButtonSize), h = art ? art->h : line + kAboveAndBelowLabel;
  const auto width_of = [&](size_t i) {
    return std::max(art ? art->w : kPlainWidth,
                    TextWidth(buttons[i].first, kButtonSize) + kAroundLabel);
  };
  // Each turn takes as many buttons as fit one row and centres them. Four plates of 110 in a panel
  // 500 wide would need 470 of the 464 available, so three go first, from x = 75, and the fourth
  // gets its own row. The first button of a row is taken even if it is too wide, which keeps the
  // loop moving.
  for (size_t i = 0; i < buttons.size();) {
    if (i > 0) Advance(h + kRowGap);
    size_t end = i + 1;
    int row = width_of(i);
    while (end < buttons.size() && row + kButtonGap + width_of(end) <= w_ - 2 * kBorder) {
      row += kButtonGap + width_of(end++);
    }
    for (int x = (w_ - row) / 2; i < end; ++i) {
      const Rect face = {x, y, x + width_of(i), y + h};
      if (!art) Plate(face, false);
      if (art && canvas_) DrawButtonArt(*canvas_, x, face.width(), *art, std::max(y, 1));
      Centred(x, face.width(), y + (h - line) / 2, buttons[i].first, kInk, kButtonSize);
      hits_.push_back(LeftClick(face, buttons[i].second));
      x = face.right + kButtonGap;
    }
  }
  // Closes the last row; the earlier ones were closed at the top of the loop. An empty list takes
  // up this height too.
  Advance(h + 8);
}

void Ui::Slider(const std::string& label, float value, float lo, float hi,
                std::function<void(float)> set) {
  constexpr int kWidestLabel = 260, kPercentWidth = 46, kOverhang = 10, kKnobHalf = 6;
  // The area that answers the pointer reaches 10 pixels past the track on both sides, so the knob,
  // 6 to each side of its centre, stays inside it at either end.
  const Rect area =
      Control(left() + std::min((right() - left()) / 2, kWidestLabel), right() - kPercentWidth);
  const int cy = y + area.height() / 2;
  const Rect track = {area.left + kOverhang, cy - 2, area.right - kOverhang, cy + 2};
  const auto length = static_cast<float>(track.width());
  // `lo` and `hi` have to differ, since their distance divides. A value outside them puts the knob
  // at the nearer end.
  const int knob =
      track.left + static_cast<int>(length * std::clamp((value - lo) / (hi - lo), 0.f, 1.f));
  Fill(track, kPlateDim);
  Frame(track, kEdge);
  Fill({track.left + 1, track.top + 1, knob, track.bottom - 1}, kLit);
  Plate({knob - kKnobHalf, area.top + 2, knob + kKnobHalf, area.bottom - 2}, false);
  // Shows the value itself, not its share of the range: 1.5 reads 150% whatever `hi` is.
  const std::string percent = std::to_string(std::lround(100 * value)) + "%";
  Text(right() - TextWidth(percent), y + kTextInset, percent);

  // The reverse of the knob's placing: 50 pixels into a track of 200, with a range of 0.5 to 2,
  // sets 0.875. Dragging past an end gives exactly that end's share. It holds copies because the
  // hits outlive this Ui.
  const auto move = [=](int x, bool right) {
    const float part = std::clamp(static_cast<float>(x - track.left) / length, 0.f, 1.f);
    if (!right) set(lo + part * (hi - lo));
  };
  hits_.push_back({.rect = area, .fn = move, .drag = true});
  EndRow(label, track.left - kKnobHalf);
}

void Ui::Check(const std::string& label, bool on, Action toggle, Action help) {
  constexpr int kSide = 15, kLabelX = kMargin + kSide + 10, kInset = 3, kHelpGap = 8;
  const int line = LineHeight(), help_side = line + 2 * kInset;
  // Centres the box on the label's first line: that line with its insets is line + 6 high, and
  // (line + 6 - 15) / 2 is this.
  const int top = y + (line - 9) / 2;
  const Rect box = {left(), top, left() + kSide, top + kSide};
  Fill(box, kField);
  Frame(box, kEdge);
  if (on) {
    const auto at = [top](float x, float down) {
      return PointF{kMargin + x, static_cast<float>(top) + down};
    };
    Stroke(at(3.5f, 7.5f), at(6.5f, 11));
    Stroke(at(6.5f, 11), at(12, 3.5f));
  }

  const std::vector<std::string> lines =
      W().Wrap(label, right() - 1 - kLabelX - (help ? kHelpGap + help_side : 0));
  int line_top = y + kInset - (line + kLineGap);
  for (const std::string& text : lines) Text(kLabelX, line_top += line + kLineGap, text);
  const Rect row = {left(), y, right(), line_top + line + kInset};
  hits_.push_back(LeftClick(row, std::move(toggle)));
  // The help button lies within the row, so its hit has to come after the row's to win there. It
  // stands behind the end of the last line, for which the wrapping kept room.
  if (help) {
    const int x = kLabelX + TextWidth(lines.back()) + kHelpGap;
    SmallButton({x, row.bottom - help_side, x + help_side, row.bottom}, "?", false,
                std::move(help));
  }
  Advance(row.height() + 4);
}

void Ui::Dropdown(const std::string& id, const std::string& label,
                  const std::vector<std::string>& names, int selected,
                  std::function<void(int)> pick) {
  constexpr int kNarrowest = 160, kAroundName = 44;
  int w = kNarrowest;
  for (const std::string& name : names) w = std::max(w, TextWidth(name) + kAroundName);
  // At most three fifths of the row, even if that is below the narrowest width, so that the label
  // keeps some room. BoxText cuts names that are too long.
  w = std::min(w, (right() - left()) * 3 / 5);
  const Rect box = Control(right() - w, right());
  const bool open = open_ && *open_ == id;

  Plate(box, open);
  ArrowCell(box, open);
  // An index outside the names, such as -1, leaves the box empty.
  if (selected >= 0 && selected < std::ssize(names)) {
    BoxText(box, /*arrow=*/true, names[selected], open ? kGold : kInk);
  }
  // Closes this list if it is the open one, else opens it in place of any other, as there is a
  // single open id. The function holds the pointer and a copy of the id, not this Ui, which it
  // outlives.
  hits_.push_back({box, [open = open_, id](int, bool) {
                     if (open) *open = *open == id ? "" : id;
                   }});
  if (open) List(box, names, selected, pick);
  EndRow(label, box.left);
}

void Ui::List(const Rect& box, const std::vector<std::string>& names, int selected,
              const std::function<void(int)>& pick) {
  constexpr int kInset = 3, kNameInset = 10;
  const int row_h = LineHeight() + 2 * kInset, count = static_cast<int>(names.size());
  const auto row_top = [=](int i) { return box.bottom + kInset + row_h * i; };
  const Rect list = {box.left, box.bottom, box.right, row_top(count) + kInset};
  // `y` stays as it is: the list lies over the rows that follow, and only the panel's bottom may
  // move down to hold it.
  bottom_ = std::max(bottom_, list.bottom);
  for (int i = 0; i < count; ++i) {
    const auto choose = [open = open_, pick, i](int, bool) {
      // The list is already closed when `pick` runs.
      open->clear();
      pick(i);
    };
    hits_.push_back(
        {.rect = {box.left, row_top(i), box.right, row_top(i + 1)}, .fn = choose, .popup = true});
  }
  // Drawn in Finish, so that later widgets do not paint over it. It may hold `this`, since it runs
  // while the Ui is there; the hits above hold copies.
  popups_.push_back([=, this] {
    Fill(list, kList);
    Frame(list, kEdge);
    for (int i = 0; i < count; ++i) {
      if (i == selected) {
        Plate({list.left + kInset, row_top(i), list.right - kInset, row_top(i + 1) - 1}, true);
      }
      Text(list.left + kNameInset, row_top(i) + kInset, names[i], i == selected ? kGold : kInk);
    }
  });
}

// Free-standing widgets.

void Ui::Box(const Rect& box, const std::string& text, bool arrow,
             std::function<void(bool right)> click) {
  Plate(box, false);
  if (arrow) ArrowCell(box, false);
  BoxText(box, arrow, text, kInk);
  // Passes right clicks on, unlike the buttons. `click` is called without a test, so it must not
  // be empty.
  hits_.push_back({box, [click = std::move(click)](int, bool right) { click(right); }});
}

void Ui::Anywhere(Action action) {
  constexpr int kAnyHeight = 1 << 20;
  // Goes in front of the hits recorded so far, and later ones are added behind it. As the last of
  // overlapping hits counts, other widgets win wherever the panel calls this. The height is simply
  // large, because the panel's own is not known yet.
  hits_.insert(hits_.begin(), LeftClick({0, 0, w_, kAnyHeight}, std::move(action)));
}

void Ui::Close(Action action) {
  constexpr int kReach = 30, kInset = 4;
  constexpr float kArm = 4.5f;
  const Rect reach = {w_ - kBorder - kReach, kBorder, w_ - kBorder, kBorder + kReach};
  Plate({reach.left + kInset, reach.top + kInset, reach.right - kInset, reach.bottom - kInset},
        false);
  const auto cx = static_cast<float>(reach.left + kReach / 2);
  const auto cy = static_cast<float>(reach.top + kReach / 2);
  Stroke({cx - kArm, cy - kArm}, {cx + kArm, cy + kArm});
  Stroke({cx + kArm, cy - kArm}, {cx - kArm, cy + kArm});
  // The whole square of 30 answers, 4 pixels more on each side than the plate shows.
  hits_.push_back(LeftClick(reach, std::move(action)));
}

}  // namespace qv::app_ui
