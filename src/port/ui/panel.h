// Keeps one panel of widgets from frame to frame: draws it anew only after a change, and brings the
// pointer to the widget under it. Positions are pixels of the panel's picture.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "port/ui/widgets.h"

namespace qv::app_ui {

class Panel {
 public:
  using Build = std::function<void(Ui&)>;
  static constexpr int kFirstRow = 28, kBelowLastRow = 22;

  Panel() = default;
  Panel(const Panel&) = delete;  // its hits point into it
  Panel& operator=(const Panel&) = delete;

  // A widget's action may call this too. The old picture and its hits stay until the next Draw.
  void Set(int width, const std::string& lang, Build build);
  void Invalidate() { dirty_ = true; }

  const Picture& Draw();
  uint64_t version() const { return version_; }  // counts the drawings
  int base_height() const { return base_h_; }    // without what an open list adds below
  const Ui::Layout& layout() const { return layout_; }

  // The one that a click there would reach; empty for none.
  Rect WidgetAt(int x, int y) const;

  // While a list is open, any click closes it and only its rows act. False for a click outside the
  // picture that did not even do that.
  bool Click(int x, int y, bool right);

  // A slider follows the pointer from the press to the release.
  void Press(int x, int y);
  void Drag(int x);
  void Release() { held_ = kNothing; }
  bool holding() const { return held_ != kNothing; }

  // Closes an open list; false without one.
  bool Back();

 private:
  static constexpr int kNothing = -1;

  int HitAt(int x, int y, bool Ui::Hit::*only) const;
  int Answering(int x, int y) const;
  void Act(int hit, int x, bool right);

  int w_ = 0;
  std::string lang_;
  Build build_;
  std::string open_;  // the id of the dropdown whose list is open
  Picture pic_;
  Ui::Layout layout_;
  int held_ = kNothing;
  bool dirty_ = false;
  uint64_t version_ = 0;
  int base_h_ = 0;
};

}  // namespace qv::app_ui
