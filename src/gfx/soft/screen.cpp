/*
 * Turns a finished frame into what the window shows, and paces how often that happens. Open makes
 * the renderer that the rest of Screen works with. Upload then brings the frame's texture up to
 * date and Show draws from it, so one successful Upload has to precede the first Show. The badge
 * and the cursor are fetched from present_state during Show and uploaded again only when their
 * generation number differs. ShowSlots calls no SDL: it is arithmetic on the nanosecond times its
 * caller passes in.
 */
#include "gfx/soft/screen.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <vector>

namespace recomp::gfx::soft {
namespace {

constexpr double kUsualRefreshRate = 60;

SDL_Rect ToSdl(const Rect& r) {
  return {r.left, r.top, r.width(), r.height()};
}

}  // namespace

void ShowSlots::SetRate(double display_hz, int max_hz) {
  // The lower rate wins: a 60 Hz display with a bound of 30 gives 33,333,333 ns, while a bound of
  // 144 leaves 16,666,666.
  period_ns_ =
      static_cast<uint64_t>(1e9 / (max_hz > 0 && max_hz < display_hz ? max_hz : display_hz));
}

bool ShowSlots::Take(uint64_t now_ns) {
  if (now_ns < next_ns_) return false;
  // A frame less than one period late stays on the grid, so small delays do not add up. With a
  // period of 16 ms and a slot at 100, a frame at 105 moves the next slot to 116, not 121, while
  // one at 120 begins a new grid and moves it to 136.
  const bool on_grid = next_ns_ != 0 && next_ns_ + period_ns_ > now_ns;
  next_ns_ = (on_grid ? next_ns_ : now_ns) + period_ns_;
  return true;
}

void ShowSlots::NoteShow(uint64_t start_ns, uint64_t end_ns) {
  // A quarter of the time spent showing is kept free after it. Showing from 100 to 140 ms puts the
  // next slot at 150 or later; from 100 to 104 it asks for 105, and a slot at 116 stays.
  next_ns_ = std::max(next_ns_, end_ns + (end_ns - start_ns) / 4);
}

bool Screen::Open() {
  if (renderer_) return true;
  renderer_.reset(SDL_CreateRenderer(window_, nullptr));
  if (renderer_) {
    SDL_Log("gfx: soft device on SDL_Renderer '%s'", SDL_GetRendererName(renderer_.get()));
  } else {
    SDL_Log("gfx: soft: no renderer: %s", SDL_GetError());
  }
  return renderer_ != nullptr;
}

void Screen::SetVsync(bool on) {
  SDL_SetRenderVSync(renderer_.get(), on ? 1 : 0);
}

double Screen::RefreshRate() const {
  const SDL_DisplayMode* mode = SDL_GetCurrentDisplayMode(SDL_GetDisplayForWindow(window_));
  // ShowSlots::SetRate divides by this, so it has to be above zero even when SDL knows no mode or
  // no rate.
  return mode && mode->refresh_rate > 0 ? mode->refresh_rate : kUsualRefreshRate;
}

void Screen::Show() {
  SDL_Renderer* const renderer = renderer_.get();
  int out_w = 0, out_h = 0;
  SDL_GetRenderOutputSize(renderer, &out_w, &out_h);
  const Rect fit = FitRect(frame_->w, frame_->h, out_w, out_h);
  // All pictures are placed by the zoomed rectangle. Whatever of it reaches past `fit` is painted
  // over by the bars, which therefore come last.
  const RectF zoomed = ZoomedRect(fit);

  SDL_SetRenderDrawColor(renderer, 0, 0, 0, SDL_ALPHA_OPAQUE);
  SDL_RenderClear(renderer);
  const SDL_FRect place{zoomed.l, zoomed.t, zoomed.r - zoomed.l, zoomed.b - zoomed.t};
  SDL_RenderTexture(renderer, frame_.get(), nullptr, &place);
  DrawPicture(present_state::kBadge, SDL_SCALEMODE_LINEAR, zoomed);
  DrawPicture(present_state::kCursor, SDL_SCALEMODE_NEAREST, zoomed);
  // SDL's own renderer moves the pixels of what a clip rectangle cuts off.
  const Rect bars[] = {{0, 0, out_w, fit.top},
                       {0, fit.bottom, out_w, out_h},
                       {0, 0, fit.left, out_h},
                       {fit.right, 0, out_w, out_h}};
  for (const Rect& bar : bars) {
    SDL_FRect area;
    const SDL_Rect whole = ToSdl(bar);
    SDL_RectToFRect(&whole, &area);
    // A frame as wide as the output has fit.left at 0 and fit.right at out_w, so both side bars
    // are empty.
    if (!bar.empty()) SDL_RenderFillRect(renderer, &area);
  }
  SDL_RenderPresent(renderer);
  NotePresentation({frame_->w, frame_->h, out_w, out_h, fit});
}

bool Screen::Upload(const Surface& frame, Rect changed) {
  if (frame.px.empty()) return false;
  if (!frame_ || frame_->w != frame.w || frame_->h != frame.h) {
    frame_.reset(SDL_CreateTexture(renderer_.get(), SDL_PIXELFORMAT_XRGB8888,
                                   SDL_TEXTUREACCESS_STREAMING, frame.w, frame.h));
    if (!frame_) return false;
    SDL_SetTextureScaleMode(frame_.get(), SDL_SCALEMODE_LINEAR);
    // A new texture has no content yet, so the caller's smaller rectangle would leave the rest of
    // it undefined.
    changed = frame.bounds();
  }
  if (!changed.empty()) {
    const SDL_Rect area = ToSdl(changed);
    // The pointer is that of the area's first pixel, but the pitch stays that of the full frame.
    // The area must lie inside the frame, as nothing clips it here.
    SDL_UpdateTexture(frame_.get(), &area, frame.At(area.x, area.y),
                      static_cast<int>(frame.pitch()));
  }
  return true;
}

Screen::Uploaded Screen::Upload(const present_state::PresentPicture& picture,
                                SDL_ScaleMode scaling) {
  const auto in_frame = [&](int size) { return static_cast<int>(size / picture.density + 0.5f); };
  // The generation is noted even if there is no image or no texture comes of it, so DrawPicture
  // does not try again until the picture changes.
  Uploaded uploaded{nullptr, picture.gen, in_frame(picture.iw), in_frame(picture.ih)};
  if (picture.image.empty()) return uploaded;
  uploaded.texture.reset(SDL_CreateTexture(renderer_.get(), SDL_PIXELFORMAT_ARGB8888,
                                           SDL_TEXTUREACCESS_STATIC, picture.iw, picture.ih));
  if (!uploaded.texture) return uploaded;

  // A pixel is there or not, as on the GPU.
  std::vector<uint32_t> pixels = picture.image;
  // 0x80112233 becomes 0xFF112233, and 0x7F112233 becomes 0.
  for (uint32_t& pixel : pixels) pixel = pixel >> 24 > 127 ? pixel | 0xFF000000 : 0;
  SDL_UpdateTexture(uploaded.texture.get(), nullptr, pixels.data(), 4 * picture.iw);
  SDL_SetTextureBlendMode(uploaded.texture.get(), SDL_BLENDMODE_BLEND);
  SDL_SetTextureScaleMode(uploaded.texture.get(), scaling);
  return uploaded;
}

void Screen::DrawPicture(present_state::PictureSlot slot, SDL_ScaleMode scaling,
                         const RectF& zoomed) {
  Uploaded& uploaded = pictures_[slot];
  // Pictures are placed and sized in frame pixels. If a frame 640 wide is zoomed to 1280, kx is 2
  // and a picture at x = 10 starts 20 output pixels from the zoomed left edge.
  const float kx = (zoomed.r - zoomed.l) / frame_->w;
  const float ky = (zoomed.b - zoomed.t) / frame_->h;
  SDL_FRect place;
  {
    // The lock has to cover the upload too, which reads the shared image. The drawing after it
    // needs only the texture and `place`, which are the screen's own.
    const std::lock_guard lock(present_state::PictureMutex());
    const present_state::PresentPicture& picture = present_state::Pictures()[slot];
    if (picture.gen != uploaded.gen) uploaded = Upload(picture, scaling);
    if (!picture.shown || !uploaded.texture) return;
    // SDL's own renderer cuts fractions off, which beyond the left edge would be the other way.
    place = {std::floor(zoomed.l + picture.x * kx), std::floor(zoomed.t + picture.y * ky),
             uploaded.w * kx, uploaded.h * ky};
  }
  SDL_RenderTexture(renderer_.get(), uploaded.texture.get(), nullptr, &place);
}

}  // namespace recomp::gfx::soft
