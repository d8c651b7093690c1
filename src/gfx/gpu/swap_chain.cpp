// When a frame is shown, and on which thread. With vertical sync the game's thread shows it, and
// waits for the display. Otherwise a presenter thread does both in the game's stead, and shows the
// newest frame.
#include <SDL3/SDL_timer.h>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <utility>

#include "gfx/gpu/device_impl.h"
#include "runtime/process/log.h"

namespace recomp::gfx::gpu {
namespace {

constexpr double kUsualRefreshRate = 60;
// A little slower than the display, so that frames never queue up in the swap chain.
constexpr double kPacingFactor = 1.005;
// In a mailbox they don't. There a game that is a little faster than the display need not wait.
constexpr double kMailboxPacingFactor = 0.9;
// Lets a display of 119.9 Hz count as twice as fast as 60 frames a second.
constexpr double kRateTolerance = 0.05;

// The parts of one picture follow each other faster.
constexpr std::chrono::milliseconds kPause(1);

constexpr uint64_t kHiddenDelayNs = 16 * SDL_NS_PER_MS;
constexpr uint64_t kNoDrawableDelayNs = SDL_NS_PER_MS;
constexpr uint64_t kHitchSpacingNs = SDL_NS_PER_SECOND;

}  // namespace

GpuDevice::Tex GpuDevice::CreateColor(int w, int h) {
  Tex color{.w = w, .h = h, .rt = true};
  if (!Allocate(color, SDL_GPU_TEXTUREUSAGE_SAMPLER))
    FatalF("gfx: cannot create a %dx%d render target: %s", w, h, SDL_GetError());
  return color;
}

void GpuDevice::ResetSwapChain(int w, int h, bool vsync) {
  const std::lock_guard swap_chain_lock(swap_chain_mu_);
  const Lock lock(mu_);
  Flush();
  backbuffer_ = CreateColor(w, h);
  front_ = CreateColor(w, h);
  BindTarget();

  const bool mailbox = !vsync && host_.OffersMailbox(dev_.get(), window_);
  if (!vsync) StartPresenter(mailbox);
  present_mode_ = mailbox ? SDL_GPU_PRESENTMODE_MAILBOX : SDL_GPU_PRESENTMODE_VSYNC;
  host_.SetPresentMode(dev_.get(), window_, present_mode_);
  drawable_w_ = drawable_h_ = 0;

  const Recording commands = Commands();
  for (SDL_GPUTexture* picture : {backbuffer_.get(), front_.get()}) {
    SDL_EndGPURenderPass(BeginPass({commands, picture}, SDL_GPU_LOADOP_CLEAR));
  }
  Submit(commands);
  std::fprintf(stderr, "gfx: back buffer %dx%d%s\n", w, h,
               vsync     ? " (vsync)"
               : mailbox ? ""
                         : " (mailbox on vsync)");
}

void GpuDevice::SetMaxShowRate(int hz) {
  const Lock lock(mu_);
  max_show_hz_ = std::max(hz, 0);
}

// Once started, it shows every frame, whatever later resets choose.
void GpuDevice::StartPresenter(bool mailbox) {
  const double reported = host_.RefreshRate(window_);
  const double hz = reported > 0 ? reported : kUsualRefreshRate;
  const int every = max_show_hz_ && !mailbox
                        ? std::max(1, static_cast<int>(hz / max_show_hz_ + kRateTolerance))
                        : 1;
  if (every > 1) {
    WarnF("gfx: display refresh %.2f Hz, a frame every %d (%.0f a second)\n", hz, every,
          hz / every);
  } else if (!mailbox) {
    WarnF("gfx: display refresh %.2f Hz\n", hz);
  }
  refresh_ns_ = static_cast<uint64_t>(std::llround(
      every * (SDL_NS_PER_SECOND / hz) * (mailbox ? kMailboxPacingFactor : kPacingFactor)));
  next_show_ns_ = 0;
  if (!presenter_.joinable()) presenter_ = std::thread(&GpuDevice::PresentLoop, this);
}

void GpuDevice::PresentFront() {
  const Lock lock(mu_);
  PollFilterKey();
  if (presenter_.joinable()) return HandOver(false);
  const Lock objects_lock(objects_mu_);
  SyncOverlays();
  SyncCursor();
  const Recording commands = Commands();
  FlushInto(commands);
  Show(commands);
  Submit(commands);
}

void GpuDevice::Present() {
  const Lock lock(mu_);
  PollFilterKey();
  if (!front_.tex) return;
  const Recording commands = Commands();
  FlushInto(commands);
  SDL_GPUCopyPass* copy = SDL_BeginGPUCopyPass(commands);
  const SDL_GPUTextureLocation from{backbuffer_.get()}, to{front_.get()};
  SDL_CopyGPUTextureToTexture(copy, &from, &to, front_.w, front_.h, 1, false);
  SDL_EndGPUCopyPass(copy);
  Show(commands);
  Submit(commands);
}

bool GpuDevice::NoteExposure(void* device, SDL_Event* event) {
  if (event->type != SDL_EVENT_WINDOW_EXPOSED) return true;
  GpuDevice& self = *static_cast<GpuDevice*>(device);
  if (SDL_Point size; SDL_GetWindowFromEvent(event) == self.window_ &&
                      SDL_GetWindowSizeInPixels(self.window_, &size.x, &size.y)) {
    self.exposed_size_ = size;
  }
  return true;
}

// SDL rebuilds the swap chain once, when it hears of a new size. An X11 window manager may announce
// that before it sizes the window: then the swap chain gets the old size again, and not every
// driver complains. The exposure comes after the real change.
GpuHost::Drawable GpuDevice::AcquireDrawable(SDL_GPUCommandBuffer* commands) {
  const SDL_Point exposed = exposed_size_.exchange({});
  const bool fits =
      std::cmp_equal(exposed.x, drawable_w_) && std::cmp_equal(exposed.y, drawable_h_);
  if (exposed.x != 0 && !fits)
    host_.SetPresentMode(dev_.get(), window_, present_mode_);  // rebuilds
  const GpuHost::Drawable drawable = host_.WaitForDrawable(commands, window_);
  drawable_w_ = drawable.w;
  drawable_h_ = drawable.h;
  return drawable;
}

// A frame that cannot be shown now is dropped.
void GpuDevice::Show(SDL_GPUCommandBuffer* commands) {
  if (presenter_.joinable()) return HandOver(true);
  if (!host_.CanBeSeen(window_)) return;
  const GpuHost::Drawable drawable = AcquireDrawable(commands);
  if (drawable.texture) Present(commands, drawable);
}

void GpuDevice::HandOver(bool complete) {
  if (!pending_) pending_since_ns_ = host_.NowNs();
  ++parts_;
  drawing_ = !complete;
  if (!std::exchange(pending_, true) || complete) present_cv_.notify_one();
}

// The game asks for its next message, so its picture is complete.
void GpuDevice::ShowPending() {
  if (drawing_ && drawing_.exchange(false)) present_cv_.notify_one();
}

// A frame that cannot be shown now stays pending.
void GpuDevice::PresentLoop() {
  while (AwaitFrame()) {
    if (!host_.CanBeSeen(window_)) {
      SDL_DelayNS(kHiddenDelayNs);
      continue;
    }
    AwaitSlot();
    if (!ShowHandedOver()) {
      ++no_drawable_;
      SDL_DelayNS(kNoDrawableDelayNs);
    }
  }
}

bool GpuDevice::AwaitFrame() {
  std::unique_lock lock(mu_);
  present_cv_.wait(lock, [this] { return pending_ || quit_; });
  return !quit_;
}

// Slots follow a fixed grid while the game keeps up, and begin anew after a gap. In a mailbox the
// first frame after a gap takes none, so that the next one can follow it at once.
void GpuDevice::AwaitSlot() {
  std::unique_lock lock(mu_);
  const uint64_t slot = next_show_ns_;
  lock.unlock();
  host_.SleepUntilNs(slot);
  const uint64_t now = host_.NowNs();
  lock.lock();
  const bool on_grid = next_show_ns_ != 0 && next_show_ns_ + refresh_ns_ > now;
  const bool mailbox = present_mode_ == SDL_GPU_PRESENTMODE_MAILBOX;
  next_show_ns_ = on_grid ? next_show_ns_ + refresh_ns_ : now + (mailbox ? 0 : refresh_ns_);
}

// A game may draw a picture in many parts, and hand over each. Half a picture is not worth a frame,
// unless they go on for longer than the display shows one.
void GpuDevice::AwaitLastPart(std::unique_lock<std::recursive_mutex>& lock) {
  using Clock = std::chrono::steady_clock;
  const Clock::time_point latest = Clock::now() + std::chrono::nanoseconds(refresh_ns_);
  for (uint32_t parts = parts_ - 1; parts != parts_ && Clock::now() < latest;) {
    parts = parts_;
    if (present_cv_.wait_for(lock, kPause, [this] { return !drawing_ || quit_; })) return;
  }
}

// Waits for the display without the device lock, so that the game can go on drawing.
bool GpuDevice::ShowHandedOver() {
  const std::lock_guard swap_chain_lock(swap_chain_mu_);
  SDL_GPUCommandBuffer* commands = host_.AcquireCommands(dev_.get());
  if (!commands) return false;
  host_.WaitForDisplay(dev_.get(), window_);
  std::unique_lock queue_lock(queue_mu_);
  const GpuHost::Drawable drawable = AcquireDrawable(commands);
  queue_lock.unlock();

  std::unique_lock lock(mu_);
  AwaitLastPart(lock);
  const Lock objects_lock(objects_mu_);
  if (drawable.texture) {
    SyncOverlays();
    SyncCursor();
    Flush();
    Present(commands, drawable);
    NoteShown();
  }
  // A driver without a GPU draws the frame only now. The game can draw on meanwhile.
  lock.unlock();
  SDL_SubmitGPUCommandBuffer(commands);
  return drawable.texture != nullptr;
}

void GpuDevice::NoteShown() {
  const uint64_t now = host_.NowNs(), waited = now - pending_since_ns_;
  if (waited > 2 * refresh_ns_ && now - last_hitch_ns_ > kHitchSpacingNs) {
    WarnF("gfx: at %.1f s a frame waited %.0f ms to be shown (no drawable %u times)\n",
          static_cast<double>(now) / SDL_NS_PER_SECOND, static_cast<double>(waited) / SDL_NS_PER_MS,
          no_drawable_);
    last_hitch_ns_ = now;
  }
  no_drawable_ = 0;
  ++shown_;
  // A window that has been exposed since the frame got its drawable may have another size by now.
  pending_ = exposed_size_.load().x != 0;
  pending_since_ns_ = now;
}

void GpuDevice::StopPresenter() {
  if (!presenter_.joinable()) return;
  {
    const Lock lock(mu_);
    quit_ = true;
  }
  present_cv_.notify_one();
  presenter_.join();
}

}  // namespace recomp::gfx::gpu
