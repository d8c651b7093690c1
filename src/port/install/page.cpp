/*
 * Lays out a page from top to bottom and paints it into an image. DrawPage runs the same Painter
 * code twice: the first pass finds the height, the second paints at that height, so measuring and
 * painting cannot drift apart. Painting also records where each button lies, and ButtonAt later
 * finds the button under a point from that. Sizes are constants at scale 1 that go through Px.
 */
#include "port/install/page.h"

#include <SDL3/SDL_locale.h>

#include <algorithm>
#include <cmath>
#include <string_view>

#include "gfx/sdl.h"
#include "platform/host_process.h"
#include "port/texts/ui_text.h"
#include "port/ui/palette.h"
#include "port/ui/writer.h"

namespace qv::install {
namespace {

using app_ui::Writer;
using namespace random_map;  // the palette

// In pixels at scale 1.
constexpr int kWidth = 600, kLeastHeight = 200, kMargin = 28, kGap = 14;
constexpr int kTitleSize = 28, kTextSize = 20;
constexpr int kBarHeight = 20, kButtonHeight = 36, kButtonPadding = 22, kLine = 2;

class Painter {
 public:
  // Without a height it only measures.
  Painter(float scale, int height) : scale_(scale) {
    drawn_.image = Image::Filled(Px(kWidth), height, kBack);
  }

  // Gives the height that the page needs.
  int Paint(const Page& page, size_t focus) {
    // Each step moves y_ down by what it used. The buttons do not: they hang from the lower edge,
    // and the sum below keeps room for them.
    Paragraph(title_, page.title, kGold);
    Paragraph(text_, page.text, kInk);
    Paragraph(text_, page.warning, kWarn);
    if (page.progress) Bar(*page.progress);
    Buttons(page.buttons, focus);
    return std::max(y_ + Px(kGap) + Px(kButtonHeight) + left_, Px(kLeastHeight));
  }
  DrawnPage& drawn() { return drawn_; }

 private:
  int Px(int size) const {
    // Rounds to the nearest pixel: the gap of 14 at scale 1.25 is 17.5 and becomes 18.
    return static_cast<int>(std::lround(static_cast<float>(size) * scale_));
  }

  void Paragraph(const Writer& writer, const std::string& text, uint32_t ink) {
    if (text.empty()) return;
    for (std::string_view line : writer.Wrap(text, width_)) {
      // The body runs at least once, so that an empty line still takes its height.
      do {  // a path has no spaces to break at
        const size_t fitting = writer.Fitting(line, width_);
        writer.Draw(drawn_.image, left_, y_, line.substr(0, fitting), ink);
        line.remove_prefix(fitting);
        y_ += writer.Height();
      } while (!line.empty());
    }
    y_ += Px(kGap);
  }

  void Plate(int x, int y, int w, int h, uint32_t color) {
    // The whole plate is filled with the edge's colour first; the smaller fill leaves a frame of
    // line_ pixels.
    drawn_.image.Fill(x, y, w, h, kEdge);
    drawn_.image.Fill(x + line_, y + line_, w - 2 * line_, h - 2 * line_, color);
  }

  void Bar(const Page::Progress& progress) {
    // A total of 0 means an empty bar instead of a division by zero, and more than the total fills
    // it just to the end. At scale 1 the inside is 544 - 4 = 540 pixels wide, so 50 of 200 bytes
    // light 135.
    const double share = progress.total == 0
                             ? 0
                             : std::min(1.0, static_cast<double>(progress.done) /
                                                 static_cast<double>(progress.total));
    const int height = Px(kBarHeight);
    Plate(left_, y_, width_, height, kField);
    drawn_.image.Fill(left_ + line_, y_ + line_, static_cast<int>(share * (width_ - 2 * line_)),
                      height - 2 * line_, kLit);
    y_ += height + Px(kGap) / 2;
    Paragraph(text_,
              TrIn(PageLanguage(), "{1} of {2} MB",
                   {Megabytes(progress.done), Megabytes(progress.total)}),
              kInk);
  }

  // In the lower right corner.
  void Buttons(const std::vector<std::string>& labels, size_t focus) {
    const int padding = Px(kButtonPadding), h = Px(kButtonHeight);
    const int y = drawn_.image.h - left_ - h;
    int right = left_ + width_;
    drawn_.buttons.resize(labels.size());
    // From the last label to the first, as the last one sits at the right margin. The indices stay
    // those of the page, so ButtonAt's answer fits Page::buttons.
    for (size_t i = labels.size(); i-- > 0;) {
      const int w = text_.Width(labels[i]) + 2 * padding, x = right - w;
      Plate(x, y, w, h, i == focus ? kMarked : kPlate);
      text_.Draw(drawn_.image, x + padding, y + (h - text_.Height()) / 2, labels[i], kInk);
      drawn_.buttons[i] = {x, y, w, h};
      right = x - Px(kGap);
    }
  }

  const float scale_;
  // The order matters: Px reads scale_, and width_ and y_ read left_. The side margin also serves
  // as the upper and lower one.
  const int left_ = Px(kMargin), width_ = Px(kWidth) - 2 * left_, line_ = Px(kLine);
  const Writer title_{Px(kTitleSize), "", true, nullptr}, text_{Px(kTextSize), "", false, nullptr};
  int y_ = left_;
  DrawnPage drawn_;
};

}  // namespace

std::optional<size_t> DrawnPage::ButtonAt(int x, int y) const {
  for (size_t i = 0; i < buttons.size(); ++i) {
    const Button& b = buttons[i];
    // The right and lower edges are outside: x = 10 with w = 5 covers 10 to 14.
    if (x >= b.x && y >= b.y && x < b.x + b.w && y < b.y + b.h) return i;
  }
  return std::nullopt;
}

DrawnPage DrawPage(const Page& page, float scale, size_t focus) {
  // A fresh Painter for the second pass, since y_ must start at the top again.
  Painter painter(scale, Painter(scale, 0).Paint(page, focus));
  painter.Paint(page, focus);
  return std::move(painter.drawn());
}

std::string Megabytes(uint64_t bytes) {
  constexpr uint64_t kMegabyte = 1'000'000;
  // 1,000,001 bytes give 2, and 0 gives 0. Adding the remainder's 1 after the division cannot
  // overflow, as rounding up before it could.
  return std::to_string(bytes / kMegabyte + (bytes % kMegabyte != 0));
}

std::string PageLanguage() {
  if (std::string game = recomp::platform::Variable("QV_LANG"); !game.empty()) return game;
  const recomp::gfx::SdlArray<SDL_Locale*> locales(SDL_GetPreferredLocales(nullptr));
  // SDL ends the list with a null pointer, so an empty one has it in front.
  return locales && locales[0] ? locales[0]->language : "en";
}

}  // namespace qv::install
