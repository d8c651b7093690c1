// Direct3D 7 as a 32-bit guest sees it. Viewports, materials and lights are the drawing device's.
#pragma once

#include <array>
#include <cstdint>

#include "runtime/imports/com.h"

namespace recomp::guest {

using D3DMATRIX = std::array<float, 16>;  // row by row

// Four 32-bit words, 16 bytes with no padding.
struct D3DVERTEXBUFFERDESC {
  uint32_t dwSize = 0, dwCaps = 0, dwFVF = 0, dwNumVertices = 0;
};

// Fourteen 32-bit words make 56 bytes, and D3DDEVICEDESC7 holds two of these back to back, one for
// lines and one for triangles. A field added here would move everything behind them twice over.
struct D3DPRIMCAPS {
  uint32_t dwSize = 0, dwMiscCaps = 0, dwRasterCaps = 0, dwZCmpCaps = 0;
  uint32_t dwSrcBlendCaps = 0, dwDestBlendCaps = 0, dwAlphaCmpCaps = 0, dwShadeCaps = 0;
  uint32_t dwTextureCaps = 0, dwTextureFilterCaps = 0, dwTextureBlendCaps = 0;
  uint32_t dwTextureAddressCaps = 0, dwStippleWidth = 0, dwStippleHeight = 0;
};

struct D3DDEVICEDESC7 {
  uint32_t dwDevCaps = 0;
  D3DPRIMCAPS dpcLineCaps, dpcTriCaps;
  uint32_t dwDeviceRenderBitDepth = 0, dwDeviceZBufferBitDepth = 0;
  uint32_t dwMinTextureWidth = 0, dwMinTextureHeight = 0;
  uint32_t dwMaxTextureWidth = 0, dwMaxTextureHeight = 0;
  uint32_t dwMaxTextureRepeat = 0, dwMaxTextureAspectRatio = 0, dwMaxAnisotropy = 0;
  float dvGuardBandLeft = 0, dvGuardBandTop = 0, dvGuardBandRight = 0, dvGuardBandBottom = 0;
  float dvExtentsAdjust = 0;
  uint32_t dwStencilCaps = 0, dwFVFCaps = 0, dwTextureOpCaps = 0;
  uint16_t wMaxTextureBlendStages = 0, wMaxSimultaneousTextures = 0;
  uint32_t dwMaxActiveLights = 0;
  float dvMaxVertexW = 0;
  GUID deviceGUID;
  uint16_t wMaxUserClipPlanes = 0, wMaxVertexBlendMatrices = 0;
  uint32_t dwVertexProcessingCaps = 0;
  uint32_t dwReserved[4] = {};
};
// The guest finds fields by fixed byte offsets, so neither order nor width may change. dwDevCaps
// and the two 56-byte capability records take 116 bytes and the rest takes 120. The 16-bit fields
// come in pairs that fill a word, so nothing needs padding.
static_assert(sizeof(D3DDEVICEDESC7) == 236);

}  // namespace recomp::guest

namespace recomp::ddraw {

// This id, the T&L device's and IDirect3DDevice7's differ only in the last digit of the first
// word: 77, 78, 79.
inline constexpr guest::GUID kIID_IDirect3D7{
    0xF5049E77, 0x4861, 0x11D2, {0xA4, 0x07, 0x00, 0xA0, 0xC9, 0x06, 0x29, 0xA8}};
inline constexpr guest::GUID kIID_IDirect3DDevice7{
    0xF5049E79, 0x4861, 0x11D2, {0xA4, 0x07, 0x00, 0xA0, 0xC9, 0x06, 0x29, 0xA8}};
inline constexpr guest::GUID kIID_IDirect3DHALDevice{
    0x84E63DE0, 0x46AA, 0x11CF, {0x81, 0x6F, 0x00, 0x00, 0xC0, 0x20, 0x15, 0x6E}};
// Names a kind of device rather than an interface: CreateDevice compares its device id with this
// to set Device::tnl.
inline constexpr guest::GUID kIID_IDirect3DTnLHalDevice{
    0xF5049E78, 0x4861, 0x11D2, {0xA4, 0x07, 0x00, 0xA0, 0xC9, 0x06, 0x29, 0xA8}};

inline constexpr uint32_t kD3D_OK = 0;
// CreateDevice and SetRenderTarget answer this when the surface argument yields an empty
// Held<Surface>.
inline constexpr uint32_t kD3DERR_INVALIDCALL = 0x8876086C;

}  // namespace recomp::ddraw
