// Playing on a touch screen.
//
//   one finger     a tap clicks, a drag holds the left button, a long press the right one
//   two fingers    scroll with the arrow keys, or pinch to zoom the picture; their tap holds the
//                  right button until the next touch
//   three fingers  show or hide the on-screen keyboard
#include <SDL3/SDL_keyboard.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "gfx/present_state.h"
#include "hle/ddraw/present.h"
#include "hle/user32/events.h"
#include "hle/user32/geometry.h"
#include "hle/user32/made_up_events.h"
#include "hle/user32/pointer.h"
#include "hle/user32/window.h"

namespace recomp::hle::user32 {
namespace {

using gfx::PointF;

constexpr uint64_t kHoldNs = 300'000'000;
constexpr uint64_t kTwoTapNs = 400'000'000;
constexpr uint64_t kDoubleNs = 500'000'000;
constexpr float kSlopPt = 16;    // a finger that moves no further stands still
constexpr float kScrollPt = 24;  // from here on an arrow key is held
constexpr float kDoublePt = 40;
constexpr float kPinch = 0.08f;  // the change of the fingers' distance that begins a zoom
constexpr float kLeastZoom = 1.06f;
constexpr float kMaxZoom = 3;

float Distance(PointF a, PointF b) {
  return std::hypot(a.x - b.x, a.y - b.y);
}

Size SizeOf(SDL_WindowID window) {
  Size size;
  SDL_GetWindowSize(SDL_GetWindowFromID(window), &size.w, &size.h);
  return size;
}

class Gestures {
 public:
  void Handle(const SDL_TouchFingerEvent& event, uint64_t now_ns) {
    puppet_.window = event.windowID;
    const Size size = SizeOf(event.windowID);
    const PointF at = gfx::Rescaled({event.x, event.y}, 1, 1, size.w, size.h);
    const auto finger = std::ranges::find(fingers_, event.fingerID, &Finger::id);
    const bool known = finger != fingers_.end();
    if (event.type == SDL_EVENT_FINGER_DOWN) {
      if (!known) fingers_.push_back({event.fingerID, at});
      fingers_.size() == 1 ? FirstFingerDown({at, now_ns}) : FurtherFingerDown();
    } else if (known && event.type == SDL_EVENT_FINGER_MOTION) {
      finger->at = at;
      FingerMoved(at);
    } else if (known) {
      fingers_.erase(finger);
      FingerUp({at, now_ns}, event.type == SDL_EVENT_FINGER_CANCELED);
    }
  }

  void CheckLongPress(uint64_t now_ns) {
    if (mode_ != Mode::Pending || now_ns < first_.time_ns + kHoldNs) return;
    mode_ = Mode::Right;
    puppet_.Button(SDL_BUTTON_RIGHT, true);
  }

 private:
  enum class Mode { Idle, Pending, Drag, Right, Multi };

  struct Finger {
    SDL_FingerID id;
    PointF at;
  };

  struct Touch {
    PointF at;
    uint64_t time_ns = 0;
  };

  // How things stood when the fingers that are down now had come together.
  struct Grip {
    PointF centre;
    float spread = 0;
    gfx::View view;
    PointF anchor;  // what lay under the centre, in fractions of the frame
  };

  void FirstFingerDown(Touch touch) {
    if (std::exchange(right_held_, false)) {
      mode_ = Mode::Idle;
      return puppet_.Button(SDL_BUTTON_RIGHT, false);
    }
    mode_ = Mode::Pending;
    first_ = touch;
    max_fingers_ = 1;
    double_ = tap_ && touch.time_ns - tap_->time_ns <= kDoubleNs &&
              Distance(touch.at, tap_->at) <= kDoublePt;
    puppet_.Motion(double_ ? tap_->at : touch.at);
  }

  void FurtherFingerDown() {
    max_fingers_ = std::max(max_fingers_, fingers_.size());
    ReleaseButton();
    if (mode_ != Mode::Multi) multi_moved_ = mode_ != Mode::Pending;
    mode_ = Mode::Multi;
    StartTwoFingers();
  }

  void FingerMoved(PointF to) {
    if (mode_ == Mode::Pending && Distance(to, first_.at) > kSlopPt) {
      puppet_.Motion(first_.at);
      puppet_.Button(SDL_BUTTON_LEFT, true);
      mode_ = Mode::Drag;
    }
    if (mode_ == Mode::Drag || mode_ == Mode::Right) puppet_.Motion(to);
    if (mode_ == Mode::Multi && fingers_.size() == 2) TwoFingersMoved();
  }

  void FingerUp(Touch touch, bool canceled) {
    if (mode_ == Mode::Multi) {
      if (fingers_.size() == 2) StartTwoFingers();
      if (!fingers_.empty()) return;
      puppet_.HoldArrows(0, 0);
      if (!canceled) EndMulti(touch.time_ns);
    } else if (mode_ == Mode::Pending) {
      if (!canceled) Tap(touch.time_ns);
    } else if (mode_ != Mode::Idle) {
      if (mode_ == Mode::Drag) puppet_.Motion(touch.at);
      ReleaseButton();
      tap_.reset();
    }
    mode_ = Mode::Idle;
    if (right_held_) return;
    g_pointer_inside = false;
    StopScrolling(HwndForSdl(puppet_.window));
  }

  void ReleaseButton() {
    if (mode_ == Mode::Drag) puppet_.Button(SDL_BUTTON_LEFT, false);
    if (mode_ == Mode::Right) puppet_.Button(SDL_BUTTON_RIGHT, false);
  }

  void Tap(uint64_t now_ns) {
    for (const bool down : {true, false}) puppet_.Button(SDL_BUTTON_LEFT, down, double_ ? 2 : 1);
    tap_ = double_ ? std::nullopt : std::optional(Touch{first_.at, now_ns});
  }

  void EndMulti(uint64_t now_ns) {
    if (max_fingers_ >= 3) {
      SDL_Window* const window = SDL_GetWindowFromID(puppet_.window);
      SDL_TextInputActive(window) ? SDL_StopTextInput(window) : SDL_StartTextInput(window);
    } else if (!multi_moved_ && now_ns - first_.time_ns <= kTwoTapNs) {
      puppet_.Motion(first_.at);
      puppet_.Button(SDL_BUTTON_RIGHT, true);
      right_held_ = true;
    }
  }

  PointF Centre() const {
    PointF sum;
    for (const Finger& finger : fingers_) sum = {sum.x + finger.at.x, sum.y + finger.at.y};
    const auto count = static_cast<float>(fingers_.size());
    return {sum.x / count, sum.y / count};
  }

  float Spread() const { return Distance(fingers_[0].at, fingers_[1].at); }

  // Between window points and fractions of the rectangle in which the picture is shown.
  std::optional<gfx::FrameMap> FrameRect() const {
    const Size size = SizeOf(puppet_.window);
    const gfx::Presentation frame = gfx::LastPresentation();
    if (size.w < 1 || frame.src_w < 1 || frame.src_h < 1) return std::nullopt;
    const Rect fit = gfx::FitRect(frame.src_w, frame.src_h, size.w, size.h);
    if (fit.empty()) return std::nullopt;
    return gfx::MapOfFrame(1, 1, gfx::ZoomedRect(fit, {}));
  }

  void StartTwoFingers() {
    grip_ = {Centre(), Spread(), gfx::GetView()};
    viewing_ = grip_.view.Zoomed();
    if (const auto map = FrameRect()) {
      const PointF shown = map->ToFrame(grip_.centre);
      grip_.anchor = {shown.x * grip_.view.w + grip_.view.x, shown.y * grip_.view.h + grip_.view.y};
    }
  }

  void TwoFingersMoved() {
    const PointF centre = Centre();
    const bool pinched = grip_.spread > 0 && std::abs(Spread() / grip_.spread - 1) > kPinch;
    if (pinched || Distance(centre, grip_.centre) > kSlopPt) multi_moved_ = true;
    if (pinched && !std::exchange(viewing_, true)) puppet_.HoldArrows(0, 0);
    if (viewing_) return UpdateView(centre);
    // The map follows the fingers.
    puppet_.HoldArrows(Beyond(grip_.centre.x - centre.x, kScrollPt),
                       Beyond(grip_.centre.y - centre.y, kScrollPt));
  }

  // Keeps the anchor under the fingers. Where the view would have to leave the frame for that, the
  // game scrolls.
  void UpdateView(PointF centre) {
    const auto map = FrameRect();
    if (!map || grip_.spread <= 0) return;
    const float zoom = std::min(kMaxZoom, 1 / grip_.view.w * Spread() / grip_.spread);
    const float side = zoom < kLeastZoom ? 1 : 1 / zoom;
    const PointF shown = map->ToFrame(centre);
    const PointF wanted{grip_.anchor.x - shown.x * side, grip_.anchor.y - shown.y * side};
    const gfx::View view{std::clamp(wanted.x, 0.f, 1 - side), std::clamp(wanted.y, 0.f, 1 - side),
                         side, side};
    puppet_.HoldArrows(Beyond((wanted.x - view.x) / side / map->kx, kScrollPt),
                       Beyond((wanted.y - view.y) / side / map->ky, kScrollPt));
    if (view == gfx::GetView()) return;
    gfx::SetView(view);
    PresentAgain();
  }

  Puppet puppet_;
  Mode mode_ = Mode::Idle;
  std::vector<Finger> fingers_;  // in the order of their arrival

  Touch first_;               // where and when this gesture began
  std::optional<Touch> tap_;  // the last one, if the next may make it a double click
  bool double_ = false;

  size_t max_fingers_ = 0;
  Grip grip_;
  bool multi_moved_ = false;  // it can no longer be a tap of two fingers
  bool viewing_ = false;      // the fingers move the view, not the map
  bool right_held_ = false;
};

Gestures g_gestures;

}  // namespace

void HandleFinger(const SDL_TouchFingerEvent& event, uint64_t now_ns) {
  g_gestures.Handle(event, now_ns);
}

void CheckLongPress(uint64_t now_ns) {
  g_gestures.CheckLongPress(now_ns);
}

}  // namespace recomp::hle::user32
