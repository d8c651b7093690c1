/*
 * Shows a panel that its build function describes anew after each change. Draw runs that function
 * twice, first without a picture to learn the height, then on the finished parchment; both runs
 * must therefore lay out the same. Clicks and drags look up the hits of the second run, and acting
 * on one marks the panel for the next Draw.
 */
#include "port/ui/panel.h"

#include <algorithm>
#include <utility>

#include "port/game_art/game_art.h"
#include "port/ui/dialog_art.h"

namespace qv::app_ui {

void Panel::Set(int width, const std::string& lang, Build build) {
  w_ = width;
  lang_ = lang;
  build_ = std::move(build);
  open_.clear();
  held_ = kNothing;
  dirty_ = true;
}

const Picture& Panel::Draw() {
  if (!dirty_ || !build_) return pic_;
  Ui measure(w_, nullptr, lang_, &open_);
  measure.y = kFirstRow;
  build_(measure);
  // Counts the rows alone, while the picture below also reaches down to bottom().
  base_h_ = measure.y + kBelowLastRow;

  const GameDialogArt* const art = DialogArt();
  DrawParchment(pic_, w_, std::max(measure.y, measure.bottom()) + kBelowLastRow,
                art ? art->parchment : nullptr);
  DrawDialogFrame(pic_, art ? art->dialog : nullptr, Ui::kBorder);

  Ui ui(w_, &pic_, lang_, &open_);
  ui.y = kFirstRow;
  build_(ui);
  layout_ = ui.Finish();
  dirty_ = false;
  ++version_;
  return pic_;
}

// The last one there; with `only`, the last that has this flag.
int Panel::HitAt(int x, int y, bool Ui::Hit::*only) const {
  for (int i = static_cast<int>(layout_.hits.size()) - 1; i >= 0; --i) {
    if (layout_.hits[i].rect.Holds(x, y) && (!only || layout_.hits[i].*only)) return i;
  }
  return kNothing;
}

void Panel::Act(int hit, int x, bool right) {
  dirty_ = true;
  const auto action = layout_.hits[hit].fn;  // a copy, for it may replace the panel
  action(x, right);
}

// What a click there acts on.
int Panel::Answering(int x, int y) const {
  // While a list is open only its entries answer, so a click beside them closes it.
  const bool list_open = std::ranges::any_of(layout_.hits, &Ui::Hit::popup);
  return HitAt(x, y, list_open ? &Ui::Hit::popup : nullptr);
}

Rect Panel::WidgetAt(int x, int y) const {
  const int hit = Answering(x, y);
  return hit == kNothing ? Rect() : layout_.hits[hit].rect;
}

bool Panel::Click(int x, int y, bool right) {
  // Outside the picture, a click counts only if it closed something.
  if (!pic_.Holds(x, y)) return Back();
  if (const int hit = Answering(x, y); hit != kNothing) {
    Act(hit, x, right);
  } else {
    Back();
  }
  return true;
}

void Panel::Press(int x, int y) {
  held_ = HitAt(x, y, &Ui::Hit::drag);
  Drag(x);
}

void Panel::Drag(int x) {
  // The panel may have been built anew since the press, with fewer hits.
  if (holding() && held_ < std::ssize(layout_.hits)) Act(held_, x, false);
}

bool Panel::Back() {
  if (open_.empty()) return false;
  open_.clear();
  dirty_ = true;
  return true;
}

}  // namespace qv::app_ui
