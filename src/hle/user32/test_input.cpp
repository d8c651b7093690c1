// The switches with which a run that nobody watches is driven and disturbed.
//
//   QV_TEST_INPUT=FILE          plays a script (input_script.h)
//   QV_TEST_STALL=AT,FOR        blocks the main thread once; in seconds
//   QV_TEST_FOCUS=LOST,GAINED   takes the focus away and gives it back
//   QV_TEST_ZOOM=FACTOR[,X,Y]   begins zoomed in, with this fraction of the frame in the corner
#include <chrono>
#include <cstdio>
#include <deque>
#include <fstream>
#include <optional>
#include <thread>
#include <utility>

#include "gfx/present_state.h"
#include "hle/user32/events.h"
#include "hle/user32/input_script.h"
#include "hle/user32/made_up_events.h"
#include "hle/user32/window.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::hle::user32 {
namespace {

std::optional<std::pair<double, double>> TwoNumbers(const char* variable) {
  const char* const text = Env(variable);
  double first = 0, second = 0;
  if (!text || std::sscanf(text, "%lf,%lf", &first, &second) != 2) return std::nullopt;
  return std::pair(first, second);
}

std::deque<TestEvent> LoadScript() {
  const char* const path = Env("TEST_INPUT");
  if (!path) return {};
  std::ifstream file(path);
  if (!file) {
    WarnF("TEST_INPUT: cannot open %s\n", path);
    return {};
  }
  const std::vector<TestEvent> events = ReadInputScript(file);
  WarnF("TEST_INPUT: %zu events from %s\n", events.size(), path);
  return {events.begin(), events.end()};
}

}  // namespace

void ApplyTestZoom() {
  const char* const text = Env("TEST_ZOOM");
  float factor = 1, x = 0, y = 0;
  if (text && std::sscanf(text, "%f,%f,%f", &factor, &x, &y) >= 1 && factor >= 1) {
    gfx::SetView({x, y, 1 / factor, 1 / factor});
  }
}

void InjectTestStall(double seconds) {
  static auto stall = TwoNumbers("TEST_STALL");
  if (!stall || seconds < stall->first) return;
  const std::chrono::duration<double> duration(stall->second);
  stall.reset();
  WarnF("TEST_STALL: blocking the main thread for %.1f s\n", duration.count());
  if (duration.count() > 0) std::this_thread::sleep_for(duration);
}

void InjectTestFocus(double seconds) {
  static auto times = TwoNumbers("TEST_FOCUS");
  static bool lost = false;
  if (!times || seconds < (lost ? times->second : times->first)) return;
  const uint32_t hwnd = NewestHostedWindow();
  if (!hwnd) return;
  WarnF("TEST_FOCUS: focus %s at %.1f s\n", lost ? "gained" : "lost", seconds);
  if (lost) times.reset();
  lost ? ActivateApp(hwnd, true) : LoseFocus(hwnd);
  lost = !lost;
}

// Events wait for a window. The game sees each motion by itself.
void InjectTestInput(double seconds) {
  static std::deque<TestEvent> events = LoadScript();
  for (bool moved = false; !events.empty() && events.front().t <= seconds;) {
    const SDL_Event event = events.front().e;
    const SDL_WindowID window = FieldOf(NewestHostedWindow(), &Window::sdl_id);
    if (!window || (event.type == SDL_EVENT_MOUSE_MOTION && std::exchange(moved, true))) return;
    events.pop_front();
    HandleSdlEvent(InWindow(event, window));
  }
}

}  // namespace recomp::hle::user32
