/*
 * Turns a text script into a list of timed SDL events. A line is cut at its comment, split into a
 * time, a command and up to two arguments, and becomes one event or several: a click or a key
 * gives a press and a later release, a goto a train of relative motions. Such later events may
 * fall behind those of the next lines, so the list is sorted once at the end. The sort is stable,
 * which keeps events of equal time in the order of the script.
 */
#include "hle/user32/input_script.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "hle/user32/made_up_events.h"
#include "runtime/process/log.h"

namespace recomp::hle::user32 {
namespace {

using gfx::PointF;

constexpr size_t kLongestLine = 255;  // what follows counts as another line
constexpr double kUsualHold = 0.08;
constexpr double kLargestNumber = 1e6;

// A game that moves its own cursor by distances is first pushed into the corner.
constexpr int kCornerPushes = 3;
constexpr float kCornerPush = -4000;
constexpr float kLongestStep = 200;
constexpr double kStepInterval = 0.1;

void AddGoto(std::vector<TestEvent>& events, double t, PointF rest) {
  int steps = 0;
  const auto move = [&](PointF by) {
    events.push_back({t + kStepInterval * steps++, MotionEvent(kTestRelative, {}, by)});
  };
  while (steps < kCornerPushes) move({kCornerPush, kCornerPush});
  // For a rest of (500, 100) the steps are (200, 100), (200, 0) and (100, 0). The three pushes
  // take t to t + 0.2, so these begin at t + 0.3.
  while (rest.x > 0 || rest.y > 0) {
    const PointF by{std::min(rest.x, kLongestStep), std::min(rest.y, kLongestStep)};
    move(by);
    rest = {rest.x - by.x, rest.y - by.y};
  }
}

// False for NaN too, since no comparison with it holds. The limit also bounds AddGoto: a million
// pixels make 5000 steps.
bool Sound(double number) {
  return std::abs(number) <= kLargestNumber;
}

// False for a command that there is not, or not with these arguments.
bool AddCommand(std::vector<TestEvent>& events, double t, std::string_view command, const char* a,
                const char* b) {
  const double first = std::atof(a), second = std::atof(b);
  // A NaN among the times would leave the final sort without a valid order. A missing second
  // argument reads as 0 and passes.
  if (std::isnan(t) || !Sound(second)) return false;
  const double release = t + (*b ? second : kUsualHold);
  if (command == "click") {
    const uint8_t button = std::string_view(a) == "right" ? SDL_BUTTON_RIGHT : SDL_BUTTON_LEFT;
    events.push_back({t, ButtonEvent(button, true)});
    events.push_back({release, ButtonEvent(button, false)});
    return true;
  }
  if (command == "key" && *a) {
    if (const SDL_Scancode key = SDL_GetScancodeFromName(a)) {
      events.push_back({t, KeyEvent(key, true)});
      events.push_back({release, KeyEvent(key, false)});
    } else {
      WarnF("TEST_INPUT: unknown key %s\n", a);
    }
    return true;
  }
  if (!*b || !Sound(first)) return false;
  const PointF point{static_cast<float>(first), static_cast<float>(second)};
  if (command == "move") {
    events.push_back({t, MotionEvent(kTestRelative, {}, point)});
  } else if (command == "pointer") {
    events.push_back({t, MotionEvent(kTestPointer, point, {})});
  } else if (command == "goto") {
    AddGoto(events, t, point);
  } else {
    return false;
  }
  return true;
}

void AddLine(std::vector<TestEvent>& events, std::string line) {
  // Without a '#' find gives the largest size_t, so the line keeps its length.
  line.resize(std::min(line.size(), line.find('#')));
  double t = 0;
  char command[32] = "", a[64] = "", b[64] = "";
  // Blank lines and bare comments give fewer than two fields and are passed over without a
  // warning.
  if (std::sscanf(line.c_str(), "%lf %31s %63s %63s", &t, command, a, b) < 2) return;
  if (AddCommand(events, t, command, a, b)) return;
  WarnF("TEST_INPUT: bad line: %s\n", line.c_str());
}

}  // namespace

std::vector<TestEvent> ReadInputScript(std::istream& script) {
  std::vector<TestEvent> events;
  for (std::string line; std::getline(script, line);) {
    for (size_t at = 0; at < line.size(); at += kLongestLine) {
      AddLine(events, line.substr(at, kLongestLine));
    }
  }
  std::ranges::stable_sort(events, {}, &TestEvent::t);
  return events;
}

}  // namespace recomp::hle::user32
