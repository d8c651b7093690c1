// What DirectDraw has and we have not: overlays, palettes, private data, clip lists.
#include "hle/com_fallback.h"

namespace recomp::hle {
namespace {

using enum ComFallback::Answer;

constexpr ComFallback kFallbacks[] = {
    {"IDirectDrawSurface7::AddOverlayDirtyRect", 2, kFails},
    {"IDirectDrawSurface7::BltBatch", 4, kFails},
    {"IDirectDrawSurface7::EnumAttachedSurfaces", 3, kFails},
    {"IDirectDrawSurface7::EnumOverlayZOrders", 4, kFails},
    {"IDirectDrawSurface7::GetClipper", 2, kFails, 1},
    {"IDirectDrawSurface7::GetOverlayPosition", 3, kFails},
    {"IDirectDrawSurface7::GetPalette", 2, kFails, 1},
    {"IDirectDrawSurface7::Initialize", 3, kFails},
    {"IDirectDrawSurface7::SetOverlayPosition", 3, kFails},
    {"IDirectDrawSurface7::SetPalette", 2, kFails},
    {"IDirectDrawSurface7::UpdateOverlay", 6, kFails},
    {"IDirectDrawSurface7::UpdateOverlayDisplay", 2, kFails},
    {"IDirectDrawSurface7::UpdateOverlayZOrder", 3, kFails},
    {"IDirectDrawSurface7::GetDDInterface", 2, kFails, 1},
    {"IDirectDrawSurface7::SetSurfaceDesc", 3, kFails},
    {"IDirectDrawSurface7::SetPrivateData", 5, kFails},
    {"IDirectDrawSurface7::GetPrivateData", 4, kFails},
    {"IDirectDrawSurface7::FreePrivateData", 2, kFails},
    {"IDirectDrawSurface7::ChangeUniquenessValue", 1, kSucceeds},
    {"IDirectDraw7::CreatePalette", 5, kFails, 3},
    {"IDirectDraw7::DuplicateSurface", 3, kFails, 2},
    {"IDirectDraw7::EnumSurfaces", 5, kFails},
    {"IDirectDraw7::GetGDISurface", 2, kFails, 1},
    {"IDirectDraw7::Initialize", 2, kSucceeds},
    {"IDirectDraw7::GetSurfaceFromDC", 3, kFails, 2},
    {"IDirectDraw7::StartModeTest", 4, kFails},
    {"IDirectDraw7::EvaluateMode", 3, kFails},
    {"IDirectDrawGammaControl::QueryInterface", 3, kFails, 2},
    {"IDirectDrawClipper::GetClipList", 4, kFails},
    {"IDirectDrawClipper::Initialize", 3, kSucceeds},
    {"IDirectDrawClipper::SetClipList", 3, kSucceeds},
};
const ComFallbacks<kFallbacks> r_fallbacks("ddraw.dll");

}  // namespace
}  // namespace recomp::hle
