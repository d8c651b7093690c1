// The numbers of the Direct3D states that a drawing device is told, and of their values.
#pragma once

#include <cstdint>
#include <span>

namespace recomp::gfx {

// Render states. Those from kPointSize on are Direct3D 9's.
namespace rs {
// These index the array that SetDefaultRenderStates fills, so each has to stay below kCount.
enum : uint32_t {
  kZEnable = 7,
  kFillMode = 8,
  kShadeMode = 9,
  kZWriteEnable = 14,
  kAlphaTestEnable = 15,
  kLastPixel = 16,
  kSrcBlend = 19,
  kDestBlend = 20,
  kCullMode = 22,
  kZFunc = 23,
  kAlphaRef = 24,
  kAlphaFunc = 25,
  kAlphaBlendEnable = 27,
  kFogEnable = 28,
  kSpecularEnable = 29,
  kFogColor = 34,
  kFogTableMode = 35,
  kFogStart = 36,
  kFogEnd = 37,
  kFogDensity = 38,
  // Direct3D 7's whole-number bias. Direct3D 9's kDepthBias is another state, and holds the bits
  // of a float.
  kZBias = 47,
  kRangeFogEnable = 48,
  kStencilEnable = 52,
  kStencilFail = 53,
  kStencilZFail = 54,
  kStencilPass = 55,
  kStencilFunc = 56,
  kStencilRef = 57,
  kStencilMask = 58,
  kStencilWriteMask = 59,
  kTextureFactor = 60,
  kClipping = 136,
  kLighting = 137,
  kAmbient = 139,
  kFogVertexMode = 140,
  kColorVertex = 141,
  kLocalViewer = 142,
  kNormalizeNormals = 143,
  kDiffuseMaterialSource = 145,
  kSpecularMaterialSource = 146,
  kAmbientMaterialSource = 147,
  kEmissiveMaterialSource = 148,
  kVertexBlend = 151,
  kClipPlaneEnable = 152,
  kPointSize = 154,
  kColorWriteEnable = 168,
  kBlendOp = 171,
  kScissorTestEnable = 174,
  kSlopeScaleDepthBias = 175,
  kDepthBias = 195,
  kCount = 256,
};
}  // namespace rs

// Texture stage states.
namespace tss {
// kAddress is Direct3D 7's way to set kAddressU and kAddressV at once. Direct3D 9 moved addressing
// and filters to sampler states with other numbers.
enum : uint32_t {
  kColorOp = 1,
  kColorArg1 = 2,
  kColorArg2 = 3,
  kAlphaOp = 4,
  kAlphaArg1 = 5,
  kAlphaArg2 = 6,
  kTexCoordIndex = 11,
  kAddress = 12,
  kAddressU = 13,
  kAddressV = 14,
  kMagFilter = 16,
  kMinFilter = 17,
  kMipFilter = 18,
  kMipmapLodBias = 19,
  kMaxMipLevel = 20,
  kMaxAnisotropy = 21,
  kTextureTransformFlags = 24,
  kColorArg0 = 26,
  kAlphaArg0 = 27,
  kResultArg = 28,
  kCount = 33,
};
}  // namespace tss

namespace d3d {
// The view is 2, the projection 3, and the further world matrices 4 to 6. Stage n has its texture
// matrix at kTexture0 + n.
enum : uint32_t { kWorld = 1, kView, kProjection, kWorld1, kWorld2, kWorld3, kTexture0 = 16 };
enum : uint32_t { kPointLight = 1, kSpotLight, kDirectionalLight };
// Counts from 0, so the ambient and emissive sources, which the defaults leave alone, mean the
// material.
enum : uint32_t { kFromMaterial, kFromDiffuse, kFromSpecular };
enum : uint32_t { kFillSolid = 3 };
enum : uint32_t { kShadeFlat = 1, kShadeGouraud };
enum : uint32_t { kCullNone = 1, kCullClockwise, kCullCounterClockwise };
enum : uint32_t { kNever = 1, kLessEqual = 4, kGreater = 5, kAlways = 8 };
enum : uint32_t { kStencilKeep = 1, kStencilDecrement = 8 };
enum : uint32_t { kBlendOpAdd = 1, kBlendOpMax = 5 };
// The order makes the values: kSrcAlpha is 5, kInvSrcAlpha 6 and kBlendFactor 14. A new name in
// the middle would shift all that follow.
enum : uint32_t {
  kZero = 1,
  kOne,
  kSrcColor,
  kInvSrcColor,
  kSrcAlpha,
  kInvSrcAlpha,
  kDestAlpha,
  kInvDestAlpha,
  kDestColor,
  kInvDestColor,
  kSrcAlphaSat,
  kBothSrcAlpha,
  kBothInvSrcAlpha,
  kBlendFactor,
  kInvBlendFactor,
};
// One bit for each channel: red 1, green 2, blue 4, alpha 8.
enum : uint32_t { kWriteRgb = 0x7, kWriteAll = 0xF };

enum : uint32_t { kOpDisable = 1, kOpSelectArg1, kOpSelectArg2, kOpModulate };
// The low four bits choose the source. Modifier flags lie above them, so mask with kArgSourceMask
// before comparing.
enum : uint32_t { kArgDiffuse, kArgCurrent, kArgTexture, kArgSourceMask = 0xF };
enum : uint32_t { kWrap = 1, kMirror, kClamp, kBorder, kMirrorOnce };
// Direct3D 7 numbers the two filters apart: anisotropic is 3 when minifying but 5 when magnifying.
enum : uint32_t { kFilterPoint = 1, kFilterLinear, kMinAnisotropic = 3, kMagAnisotropic = 5 };
enum : uint32_t { kMipNone = 1, kMipPoint, kMipLinear };
// The count sits in the low byte with the flag above it: 0x103 is three coordinates, of which the
// last divides the others.
enum : uint32_t { kCoordinateCount = 0xFF, kProjected = 0x100 };  // texture transform flags
}  // namespace d3d

// Sets the defaults of a new device, which are drawn with and read back, in states that are all 0.
void SetDefaultRenderStates(std::span<uint32_t, rs::kCount> render);
void SetDefaultStageStates(uint32_t stage, std::span<uint32_t> states);

}  // namespace recomp::gfx
