/*
 * Writes the starting values of a new Direct3D device into plain arrays that are indexed by state
 * number. Slots that are not named here keep what they held, so both arrays have to be zeroed
 * first.
 */
#include "gfx/d3d_states.h"

#include <bit>

namespace recomp::gfx {

using namespace d3d;

void SetDefaultRenderStates(std::span<uint32_t, rs::kCount> render) {
  // kZEnable is not among them, so it stays 0 until somebody sets it.
  for (const uint32_t on : {rs::kZWriteEnable, rs::kLastPixel, rs::kClipping, rs::kLighting,
                            rs::kColorVertex, rs::kLocalViewer}) {
    render[on] = true;
  }
  render[rs::kFillMode] = kFillSolid;
  render[rs::kShadeMode] = kShadeGouraud;
  render[rs::kCullMode] = kCullCounterClockwise;
  render[rs::kSrcBlend] = kOne;
  render[rs::kDestBlend] = kZero;
  render[rs::kZFunc] = kLessEqual;
  render[rs::kAlphaFunc] = render[rs::kStencilFunc] = kAlways;
  render[rs::kStencilFail] = render[rs::kStencilZFail] = render[rs::kStencilPass] = kStencilKeep;
  render[rs::kStencilMask] = render[rs::kStencilWriteMask] = render[rs::kTextureFactor] = ~0u;
  // States that are floats travel as their bits: 1.0f is stored as 0x3F800000.
  render[rs::kFogEnd] = render[rs::kFogDensity] = render[rs::kPointSize] =
      std::bit_cast<uint32_t>(1.0f);
  render[rs::kDiffuseMaterialSource] = kFromDiffuse;
  render[rs::kSpecularMaterialSource] = kFromSpecular;
  render[rs::kBlendOp] = kBlendOpAdd;
  render[rs::kColorWriteEnable] = kWriteAll;
}

// The span has to reach past kResultArg, which is 29 entries or more; nothing checks it.
void SetDefaultStageStates(uint32_t stage, std::span<uint32_t> states) {
  // Only stage 0 starts out working, as texture times current colour. Direct3D ends the chain at
  // the first disabled stage.
  states[tss::kColorOp] = stage == 0 ? kOpModulate : kOpDisable;
  states[tss::kAlphaOp] = stage == 0 ? kOpSelectArg1 : kOpDisable;
  states[tss::kColorArg1] = states[tss::kAlphaArg1] = kArgTexture;
  states[tss::kColorArg2] = states[tss::kAlphaArg2] = kArgCurrent;
  states[tss::kTexCoordIndex] = stage;
  states[tss::kAddress] = states[tss::kAddressU] = states[tss::kAddressV] = kWrap;
  states[tss::kMagFilter] = states[tss::kMinFilter] = kFilterPoint;
  states[tss::kMipFilter] = kMipNone;
  states[tss::kMaxAnisotropy] = 1;
  states[tss::kColorArg0] = states[tss::kAlphaArg0] = states[tss::kResultArg] = kArgCurrent;
}

}  // namespace recomp::gfx
