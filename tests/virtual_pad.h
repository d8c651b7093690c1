// Gamepads that SDL only pretends to have. Those of the machine stay out of the test.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>

namespace recomp::test {

struct PadModel {
  uint16_t vendor, product;
};
// Each pair must also stand in the hint in PlugInPad, or SDL leaves that pad out.
inline constexpr PadModel kPlainPad = {0x1234, 0x5678}, kSwitchPad = {0x057E, 0x2009},
                          kPlayStationPad = {0x054C, 0x0CE6};

inline SDL_Joystick* PlugInPad(PadModel model = kPlainPad) {
  // Both hints come before SDL_InitSubSystem, so that they hold when it looks for devices. Without
  // this one, SDL drops pad events while no window of the program has the focus.
  SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
  SDL_SetHint(SDL_HINT_GAMECONTROLLER_IGNORE_DEVICES_EXCEPT,
              "0x1234/0x5678,0x057E/0x2009,0x054C/0x0CE6");
  SDL_InitSubSystem(SDL_INIT_GAMEPAD);
  // SDL tells by the size which layout of the struct it was given.
  const SDL_VirtualJoystickDesc description{.version = sizeof description,
                                            .type = SDL_JOYSTICK_TYPE_GAMEPAD,
                                            .vendor_id = model.vendor,
                                            .product_id = model.product,
                                            .naxes = SDL_GAMEPAD_AXIS_COUNT,
                                            .nbuttons = SDL_GAMEPAD_BUTTON_COUNT};
  SDL_Joystick* const pad = SDL_OpenJoystick(SDL_AttachVirtualJoystick(&description));
  SDL_UpdateJoysticks();
  return pad;
}

}  // namespace recomp::test
