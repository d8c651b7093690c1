// What DirectDraw has and we have not: overlays, palettes, private data, clip lists.
#include "hle/answer.h"
#include "hle/com_methods.h"

namespace recomp::hle {
namespace {

// Fills in what is the same for each entry: the DLL, the flag and kPortPriority. An entry then
// needs only a name, an argument count and a handler.
struct Fallback : Registrar {
  // nargs counts 32-bit words with the object itself as the first. COM methods clear their own
  // arguments off the stack, so a wrong count would leave the guest's stack pointer off; BltBatch
  // with 4 has 16 bytes to clear.
  Fallback(const char* method, int32_t nargs, Fn fn)
      : Registrar("ddraw.dll", method, nargs, fn, false, kPortPriority) {}
};
// The number given to NotSupported is the position of the method's out pointer, with the object as
// 0: 3 for CreatePalette, 2 for DuplicateSurface, 1 for GetClipper. Methods without an interface
// to return leave it out. The entries with Answer report success although nothing is done, so a
// game that sets a clip list or initialises an object again carries on. Names must match the
// vtable lists letter for letter, since they are the keys.
const Fallback r_fallbacks[] = {
    {"IDirectDrawSurface7::AddOverlayDirtyRect", 2, NotSupported<>},
    {"IDirectDrawSurface7::BltBatch", 4, NotSupported<>},
    {"IDirectDrawSurface7::EnumAttachedSurfaces", 3, NotSupported<>},
    {"IDirectDrawSurface7::EnumOverlayZOrders", 4, NotSupported<>},
    {"IDirectDrawSurface7::GetClipper", 2, NotSupported<1>},
    {"IDirectDrawSurface7::GetOverlayPosition", 3, NotSupported<>},
    {"IDirectDrawSurface7::GetPalette", 2, NotSupported<1>},
    {"IDirectDrawSurface7::Initialize", 3, NotSupported<>},
    {"IDirectDrawSurface7::SetOverlayPosition", 3, NotSupported<>},
    {"IDirectDrawSurface7::SetPalette", 2, NotSupported<>},
    {"IDirectDrawSurface7::UpdateOverlay", 6, NotSupported<>},
    {"IDirectDrawSurface7::UpdateOverlayDisplay", 2, NotSupported<>},
    {"IDirectDrawSurface7::UpdateOverlayZOrder", 3, NotSupported<>},
    {"IDirectDrawSurface7::GetDDInterface", 2, NotSupported<1>},
    {"IDirectDrawSurface7::SetSurfaceDesc", 3, NotSupported<>},
    {"IDirectDrawSurface7::SetPrivateData", 5, NotSupported<>},
    {"IDirectDrawSurface7::GetPrivateData", 4, NotSupported<>},
    {"IDirectDrawSurface7::FreePrivateData", 2, NotSupported<>},
    {"IDirectDrawSurface7::ChangeUniquenessValue", 1, Answer<com::kS_OK>},
    {"IDirectDraw7::CreatePalette", 5, NotSupported<3>},
    {"IDirectDraw7::DuplicateSurface", 3, NotSupported<2>},
    {"IDirectDraw7::EnumSurfaces", 5, NotSupported<>},
    {"IDirectDraw7::GetGDISurface", 2, NotSupported<1>},
    {"IDirectDraw7::Initialize", 2, Answer<com::kS_OK>},
    {"IDirectDraw7::GetSurfaceFromDC", 3, NotSupported<2>},
    {"IDirectDraw7::StartModeTest", 4, NotSupported<>},
    {"IDirectDraw7::EvaluateMode", 3, NotSupported<>},
    {"IDirectDrawGammaControl::QueryInterface", 3, NotSupported<2>},
    {"IDirectDrawClipper::GetClipList", 4, NotSupported<>},
    {"IDirectDrawClipper::Initialize", 3, Answer<com::kS_OK>},
    {"IDirectDrawClipper::SetClipList", 3, Answer<com::kS_OK>},
};

}  // namespace
}  // namespace recomp::hle
