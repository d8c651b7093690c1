// What our panels are made of. A panel is a function that calls one widget after the other on a Ui.
// Each draws itself at `y`, notes where it answers the pointer, and moves `y` down. The function
// runs twice, to measure and to draw, and has to make the same rows both times.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "game_data/image.h"
#include "gfx/geometry.h"
#include "port/ui/palette.h"
#include "port/ui/writer.h"

namespace qv::app_ui {

using Picture = random_map::Image;
using recomp::gfx::Rect;

using Action = std::function<void()>;
using ButtonList = std::vector<std::pair<std::string, Action>>;

inline constexpr int kTextSize = 16, kButtonSize = 20, kTitleSize = 24;

class Ui {
 public:
  static constexpr int kBorder = 18;  // the dialog's frame
  static constexpr int kPad = 14;
  static constexpr int kMargin = kBorder + kPad;
  static constexpr int kLineGap = 2;  // between the lines of a text

  // Without a `canvas` it only measures. `open` is the id of the dropdown whose list is open; it
  // has to outlive the hits, which change it.
  Ui(int w, Picture* canvas, std::string lang, std::string* open);
  Ui(const Ui&) = delete;
  Ui& operator=(const Ui&) = delete;

  int y = 0;  // the top of the next row
  void Gap(int n) { y += n; }

  int width() const { return w_; }
  int left() const { return kMargin; }
  int right() const { return w_ - kMargin; }

  // Text.

  const std::string& lang() const { return lang_; }
  const char* T(const char* english) const;
  const Writer& W(int size = kTextSize);
  int LineHeight(int size = kTextSize) { return W(size).Height(); }
  int TextWidth(const std::string& text, int size = kTextSize) { return W(size).Width(text); }
  void Text(int x, int top, const std::string& text, uint32_t ink = random_map::kInk,
            int size = kTextSize);

  // Rows. A label that would run into its control goes on in further lines.

  void Title(const std::string& text);
  void Paragraph(const std::string& text, bool centred, uint32_t ink = random_map::kInk);
  void Value(const std::string& label, const std::string& value);
  void LabelButton(const std::string& label, const std::string& button, Action action);
  // Small buttons after a dim text, or centred without one. One may be `marked`.
  void InfoButtons(const std::string& info, const ButtonList& buttons, int marked = -1);
  // The game's own buttons, in as many rows as they need.
  void Buttons(const ButtonList& buttons);
  void Slider(const std::string& label, float value, float lo, float hi,
              std::function<void(float)> set);
  void Check(const std::string& label, bool on, Action toggle, Action help = {});
  void Dropdown(const std::string& id, const std::string& label,
                const std::vector<std::string>& names, int selected, std::function<void(int)> pick);

  // These leave `y` alone.

  void Box(const Rect& box, const std::string& text, bool arrow,
           std::function<void(bool right)> click);
  void Anywhere(Action action);  // for a click that no other widget answers
  void Close(Action action);

  // The end of a pass.

  struct Hit {
    Rect rect;
    std::function<void(int x, bool right)> fn;
    bool drag = false;   // follows the pointer while the button is held
    bool popup = false;  // a row of an open list
  };
  struct Label {
    Rect rect;
    std::string text;
    bool cut = false;  // it has lost its end to fit a box
  };
  // What stands where, in the order of drawing. Of hits that overlap, the last counts.
  struct Layout {
    std::vector<Hit> hits;
    std::vector<Label> labels;
  };
  Layout Finish();                        // draws the open list over the rest
  int bottom() const { return bottom_; }  // of the rows, and of an open list

 private:
  void Fill(const Rect& rect, uint32_t color);
  void Frame(const Rect& rect, uint32_t color);
  void Plate(const Rect& rect, bool lit);
  void Stroke(recomp::gfx::PointF from, recomp::gfx::PointF to);
  void Centred(int x, int w, int top, const std::string& text, uint32_t ink, int size = kTextSize);
  void BoxText(const Rect& box, bool arrow, const std::string& text, uint32_t ink);

  Rect Control(int x0, int x1);  // as high as a row's controls are
  int SmallButtonWidth(const std::string& label);
  void SmallButton(const Rect& plate, const std::string& label, bool marked, Action action);
  void ArrowCell(const Rect& box, bool lit);
  void List(const Rect& box, const std::vector<std::string>& names, int selected,
            const std::function<void(int)>& pick);
  void EndRow(const std::string& label, int control_x, uint32_t ink = random_map::kInk);
  void Advance(int height);

  const int w_;
  Picture* const canvas_;
  const std::string lang_;
  std::string* const open_;
  std::vector<Hit> hits_;
  std::vector<Label> labels_;
  std::vector<Action> popups_;
  int bottom_ = 0;
  std::map<int, Writer> writers_;  // by size
};

}  // namespace qv::app_ui
