// How the software device shows its frames: through SDL's 2-D renderer, with the badge and the
// cursor on top, and no more often than the display can show them.
#pragma once

#include <SDL3/SDL.h>

#include <array>
#include <cstdint>

#include "gfx/present_state.h"
#include "gfx/sdl.h"
#include "gfx/soft/surface.h"

namespace recomp::gfx::soft {

// The times at which a frame may be shown. They keep a fixed grid while frames keep coming.
class ShowSlots {
 public:
  // A `max_hz` of 0 is no bound.
  void SetRate(double display_hz, int max_hz);
  // False while the next slot has not come.
  bool Take(uint64_t now_ns);
  // Showing may take longer than the display's period. The game, whose thread does it, still gets
  // the time to draw the rest of a picture.
  void NoteShow(uint64_t start_ns, uint64_t end_ns);
  void Restart() { next_ns_ = 0; }

 private:
  uint64_t period_ns_ = 16'666'667;
  uint64_t next_ns_ = 0;
};

// For SDL's main thread.
class Screen {
 public:
  explicit Screen(SDL_Window* window) : window_(window) {}

  // Has to come first. False when SDL has no renderer for the window.
  bool Open();
  void SetVsync(bool on);
  double RefreshRate() const;

  // Takes over what differs from the frame before. False when it cannot be shown.
  bool Upload(const Surface& frame, Rect changed);
  void Show();

 private:
  struct Uploaded {
    SdlObject<SDL_Texture> texture;
    uint64_t gen = 0;
    int w = 0, h = 0;  // frame pixels
  };

  Uploaded Upload(const present_state::PresentPicture& picture, SDL_ScaleMode scaling);
  void DrawPicture(present_state::PictureSlot slot, SDL_ScaleMode scaling, const RectF& zoomed);

  SDL_Window* const window_;
  SdlObject<SDL_Renderer> renderer_;
  SdlObject<SDL_Texture> frame_;
  std::array<Uploaded, present_state::kPictureSlots> pictures_;
};

}  // namespace recomp::gfx::soft
