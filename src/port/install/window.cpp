/*
 * Shows one page of text and buttons at a time in an SDL window and turns input into the number of
 * a pressed button. Show is the heart of it: it redraws a changed page, takes the events that Note
 * has copied aside, and lets Handle work through them. Note may be called on whichever thread
 * pumps SDL's events, so `events_` is guarded by a mutex; the rest of the state belongs to the
 * thread that calls Show. Run calls Show again and again while a worker does a job, and the two
 * share only a Task.
 */
#include "port/install/window.h"

#include <SDL3/SDL_init.h>
#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string_view>
#include <utility>

#include "gfx/sdl.h"
#include "hle/user32/host.h"
#include "port/texts/ui_text.h"
#include "port/worker.h"
#include "runtime/process/log.h"

namespace qv::install {
namespace {

// The pause of a Show that found no events, and so the pace at which Run looks at its job.
constexpr int kFrameMs = 30;
// How long Run still waits for the job once the window is closed.
constexpr uint64_t kTidyingMs = 1000;

}  // namespace

Window::Window(SDL_Window* parent) : parent_(parent) {
  video_ = SDL_InitSubSystem(SDL_INIT_VIDEO);
  const bool display = video_ && recomp::HasDisplay();
  if (display) {
    recomp::OutlastX11Errors();
    // The first page gives it its size.
    window_ = SDL_CreateWindow("Kestrune", 1, 1, SDL_WINDOW_HIDDEN | SDL_WINDOW_HIGH_PIXEL_DENSITY);
  }
  if (window_) {
    SDL_AddEventWatch(Note, this);
    return;
  }
  error_ = display ? "no window" : "no video";
  recomp::WarnF("installer: %s: %s\n", error_.c_str(), SDL_GetError());
}

Window::~Window() {
  // The watch goes first, since Note uses this object. The queue is cleared while the window still
  // exists, because events are matched to it. After SDL has destroyed the window along with its
  // parent, `window_` is null and both steps are left out.
  SDL_RemoveEventWatch(Note, this);
  if (window_) ClearQueue();
  if (window_) SDL_DestroyWindow(window_);
  if (video_) SDL_QuitSubSystem(SDL_INIT_VIDEO);
}

// Not from the queue, which another thread may be emptying.
bool Window::Note(void* self, SDL_Event* event) {
  auto& window = *static_cast<Window*>(self);
  // A request to quit counts whichever window it came through.
  if (event->type == SDL_EVENT_QUIT || SDL_GetWindowFromEvent(event) == window.window_) {
    const std::lock_guard lock(window.events_mu_);
    window.events_.push_back(*event);
  }
  return true;
}

// Of what is ours. The rest is for the game, which must not take our clicks for its own.
void Window::ClearQueue() {
  // The filter drops an event by giving false. Nothing is lost by it: Note had its copy when the
  // event was added.
  SDL_FilterEvents(
      [](void* window, SDL_Event* event) { return SDL_GetWindowFromEvent(event) != window; },
      window_);
}

std::vector<SDL_Event> Window::TakeEvents() {
  // Pumping calls Note for what has just come in, so it has to precede the exchange below.
  SDL_PumpEvents();
  ClearQueue();
  const std::lock_guard lock(events_mu_);
  return std::exchange(events_, {});
}

void Window::Draw() {
  // The size of the drawing before this one. It is 0 only before the first, which is how the steps
  // below know that the window has yet to be placed and shown.
  const int w = drawn_.image.w, h = drawn_.image.h;
  drawn_ = DrawPage(page_, std::max(SDL_GetWindowDisplayScale(window_), 1.0f), focus_);
  if (drawn_.image.w != w || drawn_.image.h != h) {
    const float density = std::max(SDL_GetWindowPixelDensity(window_), 1.0f);
    const auto points = [&](int pixels) {
      // SDL wants window sizes in points, while the page is drawn in pixels: 800 pixels at a
      // density of 2 make 400 points.
      return static_cast<int>(std::lround(static_cast<float>(pixels) / density));
    };
    SDL_SetWindowSize(window_, points(drawn_.image.w), points(drawn_.image.h));
    SDL_SyncWindow(window_);
  }
  if (w == 0) {
    SDL_SetWindowPosition(window_, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED);
    SDL_ShowWindow(window_);
  }
  Present();
  // Not before: under Wayland SDL would wait until the parent has drawn something.
  if (w == 0 && parent_) SDL_SetWindowParent(window_, parent_);
}

void Window::Present() {
  random_map::Image& image = drawn_.image;
  SDL_Surface* const screen = SDL_GetWindowSurface(window_);
  if (!screen) return;
  // This surface borrows the pixels of `drawn_` and copies none, so the image must stay as it is
  // until the blit is done.
  const recomp::gfx::SdlObject<SDL_Surface> picture(
      SDL_CreateSurfaceFrom(image.w, image.h, SDL_PIXELFORMAT_XRGB8888, image.argb.data(),
                            image.w * static_cast<int>(sizeof image.argb[0])));
  SDL_ClearSurface(screen, 0, 0, 0, 1);  // a window manager may insist on another size
  SDL_BlitSurface(picture.get(), nullptr, screen, nullptr);
  SDL_UpdateWindowSurface(window_);
}

std::optional<size_t> Window::ButtonAt(float x, float y) const {
  const float density = SDL_GetWindowPixelDensity(window_);
  // Mouse positions come in points, so they are scaled up to the pixels of the drawn page: x = 100
  // at a density of 2 is pixel 200.
  return drawn_.ButtonAt(static_cast<int>(x * density), static_cast<int>(y * density));
}

// By where it is: the game holds motions back while it takes none. One that rests where the window
// opens has chosen nothing.
void Window::FollowPointer() {
  // Forgetting the position makes the next one a first one again, which moves no focus.
  if (SDL_GetMouseFocus() != window_) return pointer_.reset();
  recomp::gfx::PointF at;
  SDL_GetMouseState(&at.x, &at.y);
  const auto before = std::exchange(pointer_, at);
  // Between the buttons the focus stays where it was.
  if (before && *before != at) Focus(ButtonAt(at.x, at.y).value_or(focus_));
}

void Window::Focus(size_t button) {
  if (std::exchange(focus_, button) != button) Draw();
}

std::optional<size_t> Window::HandleKey(SDL_Keycode key) {
  const size_t count = page_.buttons.size();
  if (count == 0) return std::nullopt;
  if (key == SDLK_RETURN || key == SDLK_KP_ENTER || key == SDLK_SPACE) return focus_;
  // A page that names no button for Esc gets its last one.
  if (key == SDLK_ESCAPE) return page_.escape.value_or(count - 1);
  if (key == SDLK_TAB || key == SDLK_RIGHT) Focus((focus_ + 1) % count);
  // `count` is added first because the numbers are unsigned: from button 0 of 3, (0 + 3 - 1) % 3
  // gives 2, the last.
  if (key == SDLK_LEFT) Focus((focus_ + count - 1) % count);
  return std::nullopt;
}

std::optional<size_t> Window::Handle(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_WINDOW_DESTROYED:  // with its parent
      // SDL has freed the window already, and the destructor must not do so again.
      window_ = nullptr;
      [[fallthrough]];
    case SDL_EVENT_QUIT:
    case SDL_EVENT_WINDOW_CLOSE_REQUESTED:
      closed_ = true;
      break;
    case SDL_EVENT_WINDOW_EXPOSED:
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
    case SDL_EVENT_WINDOW_DISPLAY_SCALE_CHANGED:
      Draw();
      break;
    case SDL_EVENT_KEY_DOWN:
      // A key that is held down from one page must not go on to press a button of the next.
      if (!event.key.repeat) return HandleKey(event.key.key);
      break;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP: {
      if (event.button.button != SDL_BUTTON_LEFT) break;
      const auto button = ButtonAt(event.button.x, event.button.y);
      if (event.button.down) {
        clicks_.NotePress(event,
                          {static_cast<int>(event.button.x), static_cast<int>(event.button.y)});
      }
      const auto held = std::exchange(held_, event.button.down ? button : std::nullopt);
      // A press counts on release, and only over the button where it began. If both were beside
      // the buttons, the two are equal but empty, and so is the result.
      if (!event.button.down && held == button && clicks_.Count()) return button;
      break;
    }
  }
  return std::nullopt;
}

std::optional<size_t> Window::Show(const Page& page) {
  if (page != page_) {
    // A page that differs only in its progress keeps the focus, so the bar in Run can move without
    // undoing the player's choice.
    if (page.buttons != page_.buttons) {
      focus_ = page.usual;
      clicks_.NoteNewButtons();
    }
    page_ = page;
    Draw();
  }
  const std::vector<SDL_Event> events = TakeEvents();
  FollowPointer();
  for (const SDL_Event& event : events) {
    // The events behind this one are dropped, so they cannot press anything on the page that the
    // caller shows next.
    if (const auto button = Handle(event)) return button;
  }
  if (events.empty()) SDL_Delay(kFrameMs);
  return std::nullopt;
}

std::string Window::Run(const std::string& title, std::function<std::string(Task&)> job) {
  struct Running : Task {
    std::string result;
    std::atomic<bool> ended = false;
  };
  // The worker's functions hold copies of this pointer, which keeps the task alive if Run returns
  // before the job ends.
  const auto task = std::make_shared<Running>();
  const auto end = [task](const std::string& result) {
    task->result = result;
    // Set last: whoever sees `ended` may then read `result`, which has no lock of its own.
    task->ended = true;
  };
  StartWorker(
      "installer", [=] { end(job(*task)); },
      [=](const std::string& why) { end(why.empty() ? "failed" : why); });

  Page page{.title = title, .buttons = {TrIn(PageLanguage(), "Cancel")}};
  for (uint64_t last_open = SDL_GetTicks(); !task->ended;) {
    page.progress = {task->done, task->total};
    // The job tidies up first. But a disc or a network drive may keep it from ever looking, and
    // must not hold a player who wants to leave.
    if (Show(page) || closed_) task->cancel = true;
    if (!closed_) last_open = SDL_GetTicks();
    // `last_open` stands still once the window is closed: closed at 5000 ms, Run gives up after
    // 6000. While the window is open the difference stays near 0, and a cancelled job is waited
    // for without limit.
    if (SDL_GetTicks() - last_open > kTidyingMs) return kCancelled;
  }
  return task->result;
}

}  // namespace qv::install
