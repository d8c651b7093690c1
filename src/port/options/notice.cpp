/*
 * Draws a line of text into a picture and lays it over the presented frame for some seconds. Each
 * call takes a number and starts a worker, which waits for the font, draws, shows, sleeps and
 * hides. Showing and hiding both pass through IfNewest, so a worker that has been overtaken
 * changes nothing.
 */
#include "port/options/notice.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <thread>
#include <utility>

#include "gfx/present_state.h"
#include "platform/host_process.h"
#include "port/game/wake.h"
#include "port/game_art/game_art.h"
#include "port/worker.h"

namespace qv {
namespace {

namespace gfx = recomp::gfx;
using random_map::Font;
using random_map::Image;

constexpr uint32_t kNoticeBack = 0xFF1A1209, kNoticeEdge = 0xFFB08D3C, kNoticeInk = 0xFFF0DCA0;
constexpr int kPadX = 14, kPadY = 6, kTop = 12;  // frame pixels
constexpr int kUsualFrameWidth = 1024;
constexpr int kFontTries = 60;
// 60 tries with 50 ms between them make a wait of about 3 seconds.
constexpr std::chrono::milliseconds kFontPause(50);

struct Notices {
  std::mutex mu;
  // The number of the newest notice, guarded by `mu`.
  uint32_t started = 0;
};

// So that the notice is drawn at the output's own resolution.
int FontSizeFor(const gfx::Presentation& frame) {
  float scale = 1;
  if (frame.src_w > 0 && frame.rect.width() > 0) {
    scale = static_cast<float>(frame.rect.width()) / static_cast<float>(frame.src_w);
  }
  // Takes the largest size that is at most one above the scaled text size. With no frame yet, the
  // scale stays 1.
  for (int size = kLargestButtonFont; size >= kSmallestButtonFont; size -= kButtonFontStep) {
    if (static_cast<float>(size) <= kTextFontSize * scale + 1) return size;
  }
  return kTextFontSize;
}

const Font* AwaitFont(int size) {
  for (int tries = 0; tries < kFontTries; ++tries) {
    if (const Font* const font = GameFont(size)) return font;
    std::this_thread::sleep_for(kFontPause);
  }
  return nullptr;
}

Image DrawNotice(const Font& font, const random_map::FontText& text, float density) {
  // Rounds to the nearest pixel: at density 1.5 the paddings 14 and 6 become 21 and 9, and the
  // edge becomes 2.
  const auto dense = [density](float length) { return static_cast<int>(length * density + 0.5f); };
  const int pad_x = dense(kPadX), pad_y = dense(kPadY), edge = dense(1);
  // The whole picture starts in the edge colour; filling the inside leaves the border.
  Image picture = Image::Filled(font.Width(text) + 2 * pad_x, font.line() + 2 * pad_y, kNoticeEdge);
  picture.Fill(edge, edge, picture.w - 2 * edge, picture.h - 2 * edge, kNoticeBack);
  font.Draw(picture, pad_x, pad_y, text, kNoticeInk, /*shadow=*/true);
  return picture;
}

// Changes what is presented, unless a newer notice has started.
template <class Change>
bool IfNewest(uint32_t number, Change change) {
  {
    // The test and the change share one lock, or a newer notice could start in between and be
    // overwritten. The wake-up comes after the lock is released.
    const std::lock_guard lock(Lasting<Notices>().mu);
    if (Lasting<Notices>().started != number) return false;
    change();
  }
  WakeIdleGame();
  return true;
}

bool Show(uint32_t number, const NoticeText& text) {
  const gfx::Presentation frame = gfx::LastPresentation();
  int size = FontSizeFor(frame);
  const Font* font = AwaitFont(size);
  // The fallback changes `size` along with the font, so the density below becomes 1 and fits what
  // is drawn.
  if (!font) font = GameFont(size = kTextFontSize);
  if (!font) return false;

  random_map::Locale locale;
  locale.Set(recomp::platform::Variable("QV_LANG"), UiLanguageChoice());
  const float density = static_cast<float>(size) / kTextFontSize;
  const Image picture = DrawNotice(*font, text(locale), density);
  // The picture is measured in dense pixels, the frame in its own. In a frame of 1024, a picture
  // 600 wide at density 2 takes 300, which leaves 724 and puts it at x 362. A text wider than the
  // frame starts at 0.
  const int spare = (frame.src_w > 0 ? frame.src_w : kUsualFrameWidth) -
                    static_cast<int>(static_cast<float>(picture.w) / density);
  return IfNewest(number, [&] {
    gfx::SetPresentNoticeDense(picture.argb.data(), picture.w, picture.h, density);
    gfx::SetPresentNoticePos(std::max(spare, 0) / 2, kTop, true);
  });
}

uint32_t NextNumber() {
  const std::lock_guard lock(Lasting<Notices>().mu);
  return ++Lasting<Notices>().started;
}

}  // namespace

void ShowNotice(const std::string& english, int seconds) {
  ShowNotice([english](const random_map::Locale& locale) { return locale.Text(english); }, seconds);
}

void ShowNotice(NoticeText text, int seconds) {
  // The number is taken on the calling thread, so the order of the calls decides which notice is
  // newest, not the order in which the workers run.
  StartWorker("notice", [number = NextNumber(), text = std::move(text), seconds] {
    if (!Show(number, text)) return;
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    IfNewest(number, [] { gfx::SetPresentNoticePos(0, 0, false); });
  });
}

}  // namespace qv
