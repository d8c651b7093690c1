/*
 * Stands in front of SDL_PollEvent in the program it is preloaded into, and turns the state held
 * in a file into a virtual gamepad. At each poll the file is read, the pad is attached or detached
 * to match, and its buttons and axes are set before SDL's own function runs.
 */
#include <SDL3/SDL_events.h>
#include <SDL3/SDL_init.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <limits>

#include "state.h"

namespace recomp::test {
namespace {

constexpr int kButtons = std::numeric_limits<decltype(PadState::buttons)>::digits;
constexpr int kAxes = PadState().axes.size();

void FollowFile() {
  // Opened once and read from offset 0 each time, so a writer has to change this very file and not
  // put a new one in its place.
  static const int file = ::open(std::getenv(kPadFileVariable), O_RDONLY | O_CLOEXEC);
  static SDL_Joystick* pad = nullptr;
  PadState state;
  // A short read, as from a file that is just being rewritten, leaves the pad as it was.
  if (::pread(file, &state, sizeof state, 0) != sizeof state || !SDL_WasInit(SDL_INIT_GAMEPAD))
    return;

  if (state.plugged_in && !pad) {
    const SDL_VirtualJoystickDesc description{.version = sizeof description,
                                              .type = SDL_JOYSTICK_TYPE_GAMEPAD,
                                              .naxes = kAxes,
                                              .nbuttons = kButtons};
    pad = SDL_OpenJoystick(SDL_AttachVirtualJoystick(&description));
  } else if (!state.plugged_in && pad) {
    SDL_DetachVirtualJoystick(SDL_GetJoystickID(pad));
    SDL_CloseJoystick(pad);
    pad = nullptr;
  }
  if (!pad) return;
  for (int i = 0; i < kButtons; ++i) SDL_SetJoystickVirtualButton(pad, i, state.buttons >> i & 1);
  for (int i = 0; i < kAxes; ++i) SDL_SetJoystickVirtualAxis(pad, i, state.axes[i]);
}

}  // namespace
}  // namespace recomp::test

// Takes the place of SDL's own, so that all of this happens on the program's main thread.
bool SDL_PollEvent(SDL_Event* event) {
  // RTLD_NEXT finds the definition after this library's; calling the plain name would end up here
  // again.
  static const auto poll =
      reinterpret_cast<decltype(&SDL_PollEvent)>(::dlsym(RTLD_NEXT, "SDL_PollEvent"));
  recomp::test::FollowFile();
  return poll(event);
}
