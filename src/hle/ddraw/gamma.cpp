// IDirectDrawGammaControl. The game gets back the ramp that it set, but no picture goes through it.
#include <array>

#include "hle/ddraw/common.h"
#include "hle/ddraw/surface.h"

namespace recomp::ddraw {
namespace {

using Ramp = std::array<uint16_t, 3 * 256>;  // red, green, blue

constexpr Ramp Identity() {
  Ramp ramp{};
  // Each color's 256 entries climb evenly from 0 to 65535: entry 128 is 128 * 257 = 32896 and
  // entry 255 is 65535. Entry 256 is the first of green and starts again at 0.
  for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = static_cast<uint16_t>(i % 256 * 257);
  return ramp;
}

// One ramp serves all gamma control objects. Until the game sets its own, it reads back the
// identity.
constinit Ramp g_gamma = Identity();

uint64_t hle_Gamma_GetGammaRamp(Ctx& c) {
  // Argument 0 is the interface pointer and 1 the flags, which are not looked at.
  Wr(Arg32(c, 2), g_gamma);
  return kDD_OK;
}
const Export r_GetGammaRamp("IDirectDrawGammaControl::GetGammaRamp", 3, hle_Gamma_GetGammaRamp);

uint64_t hle_Gamma_SetGammaRamp(Ctx& c) {
  g_gamma = Rd<Ramp>(Arg32(c, 2));
  return kDD_OK;
}
const Export r_SetGammaRamp("IDirectDrawGammaControl::SetGammaRamp", 3, hle_Gamma_SetGammaRamp);

const Export r_AddRef("IDirectDrawGammaControl::AddRef", 1, hle_AddRef);
const Export r_Release("IDirectDrawGammaControl::Release", 1, hle_Release);

}  // namespace

uint32_t NewGammaControl() {
  return com::Publish(
      std::make_shared<com::Object>(),
      com::Vtable("ddraw.dll", "IDirectDrawGammaControl",
                  {"QueryInterface", "AddRef", "Release", "GetGammaRamp", "SetGammaRamp"}));
}

}  // namespace recomp::ddraw
