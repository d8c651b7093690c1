// DirectDraw 7 as a 32-bit guest sees it: records, flags and results, under their usual names.
#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/imports/com.h"

namespace recomp::guest {

// A range of colours with both ends included; a single key colour has the same value in both
// words.
struct DDCOLORKEY {
  uint32_t dwColorSpaceLowValue = 0, dwColorSpaceHighValue = 0;
};

struct DDSCAPS2 {
  uint32_t dwCaps = 0, dwCaps2 = 0, dwCaps3 = 0, dwCaps4 = 0;
};

// For depth formats the four words from the bit count on are the Z depth, the stencil depth, the Z
// mask and the stencil mask.
struct DDPIXELFORMAT {
  // dwFlags decides how the rest is read: with kDDPF_FOURCC the code in dwFourCC counts, with
  // kDDPF_RGB the bit count and the masks do. A 5-6-5 format has 16 bits and the masks F800, 07E0
  // and 001F.
  uint32_t dwSize = 0, dwFlags = 0, dwFourCC = 0, dwRGBBitCount = 0;
  uint32_t dwRBitMask = 0, dwGBitMask = 0, dwBBitMask = 0, dwRGBAlphaBitMask = 0;
};
static_assert(sizeof(DDPIXELFORMAT) == 32);

struct DDSURFACEDESC2 {
  uint32_t dwSize = 0, dwFlags = 0, dwHeight = 0, dwWidth = 0;
  // Signed, unlike its neighbours, because DirectDraw allows a negative pitch for pictures stored
  // bottom up.
  int32_t lPitch = 0;
  uint32_t dwBackBufferCount = 0;
  uint32_t dwMipMapCount = 0;  // of a mode, its refresh rate; of a Z buffer, its depth
  uint32_t dwAlphaBitDepth = 0, dwReserved = 0;
  // A guest address, kept as a 32-bit number. A host pointer may be 8 bytes wide and would then
  // shift each field after it.
  uint32_t lpSurface = 0;
  DDCOLORKEY ddckCKDestOverlay, ddckCKDestBlt, ddckCKSrcOverlay, ddckCKSrcBlt;
  DDPIXELFORMAT ddpfPixelFormat;
  DDSCAPS2 ddsCaps;
  uint32_t dwTextureStage = 0;
};
// Nine words come before lpSurface, hence 36. The pointer itself and four 8-byte colour keys then
// lead to 40 + 32 = 72 for the pixel format, and 32 + 16 + 4 more bytes end the record at 124.
static_assert(sizeof(DDSURFACEDESC2) == 124 && offsetof(DDSURFACEDESC2, lpSurface) == 36 &&
              offsetof(DDSURFACEDESC2, ddpfPixelFormat) == 72);

// Only the tail of the record has names. The 20 leading words, 80 bytes, hold the place of the
// other effects so that the fill value lands at 80 and the two keys at 84 and 92.
struct DDBLTFX {
  uint32_t unused[20] = {};
  // In DirectDraw's own record this word is a union, so a depth fill finds its depth value here as
  // well.
  uint32_t dwFillColor = 0;
  DDCOLORKEY ddckDestColorkey, ddckSrcColorkey;
};
static_assert(sizeof(DDBLTFX) == 100 && offsetof(DDBLTFX, ddckSrcColorkey) == 92);

// The arrays stand for runs of fields without names here, and their lengths carry the layout: 4 +
// 10 + 3 + 16 words put ddsOldCaps at 33 × 4 = 132. To name a field inside a run, split the array
// around it and keep the total.
struct DDCAPS_DX7 {
  uint32_t dwSize = 0, dwCaps = 0, dwCaps2 = 0, dwCKeyCaps = 0;
  uint32_t effects_and_alpha[10] = {};
  uint32_t dwZBufferBitDepths = 0, dwVidMemTotal = 0, dwVidMemFree = 0;
  uint32_t overlays_and_raster_operations[16] = {};
  uint32_t ddsOldCaps = 0;
  uint32_t stretching_and_system_memory[57] = {};
  DDSCAPS2 ddsCaps;
};
static_assert(sizeof(DDCAPS_DX7) == 380 && offsetof(DDCAPS_DX7, ddsOldCaps) == 132);

struct DDDEVICEIDENTIFIER2 {
  char szDriver[512] = {};
  char szDescription[512] = {};
  // The 64-bit driver version, stored as two halves with the low one first.
  uint32_t liDriverVersionLow = 0, liDriverVersionHigh = 0;
  uint32_t dwVendorId = 0, dwDeviceId = 0, dwSubSysId = 0, dwRevision = 0;
  GUID guidDeviceIdentifier;
  uint32_t dwWHQLLevel = 0;
  // The fields before it end at byte 1068. The guest's record is aligned to 8 bytes for its 64-bit
  // version number and so is 1072 long; two 32-bit halves would not bring that about by
  // themselves.
  uint32_t padding = 0;
};
static_assert(sizeof(DDDEVICEIDENTIFIER2) == 1072);

}  // namespace recomp::guest

namespace recomp::ddraw {

inline constexpr guest::GUID kIID_IDirectDraw7{
    0x15E65EC0, 0x3B9C, 0x11D2, {0xB9, 0x2F, 0x00, 0x60, 0x97, 0x97, 0xEA, 0x5B}};
inline constexpr guest::GUID kIID_IDirectDrawSurface7{
    0x06675A80, 0x3B9B, 0x11D2, {0xB9, 0x2F, 0x00, 0x60, 0x97, 0x97, 0xEA, 0x5B}};
inline constexpr guest::GUID kIID_IDirectDrawGammaControl{
    0x69C11C3E, 0xB46B, 0x11D1, {0xAD, 0x7A, 0x00, 0xC0, 0x4F, 0xC2, 0x9B, 0x4E}};

// DirectDraw shares its general results with COM, so these four are aliases and compare equal to
// the com:: ones.
inline constexpr uint32_t kDD_OK = com::kS_OK;
inline constexpr uint32_t kDDERR_UNSUPPORTED = com::kE_NOTIMPL;
inline constexpr uint32_t kDDERR_INVALIDPARAMS = com::kE_INVALIDARG;
inline constexpr uint32_t kDDERR_OUTOFMEMORY = com::kE_OUTOFMEMORY;
// The codes from here on share the upper half 8876, which is the failure bit and DirectDraw's
// facility number; the lower half is the error's own number, here 0x91 = 145.
inline constexpr uint32_t kDDERR_INVALIDPIXELFORMAT = 0x88760091;
inline constexpr uint32_t kDDERR_NOCOLORKEY = 0x887600D7;
inline constexpr uint32_t kDDERR_NOTFOUND = 0x887600FF;
inline constexpr uint32_t kDDERR_OUTOFVIDEOMEMORY = 0x8876017C;
inline constexpr uint32_t kDDERR_NOTLOCKED = 0x887601E6;

// Which fields of a surface description are valid.
inline constexpr uint32_t kDDSD_CAPS = 0x1;
inline constexpr uint32_t kDDSD_HEIGHT = 0x2;
inline constexpr uint32_t kDDSD_WIDTH = 0x4;
inline constexpr uint32_t kDDSD_PITCH = 0x8;
inline constexpr uint32_t kDDSD_BACKBUFFERCOUNT = 0x20;
// This bit, kDDSD_MIPMAPCOUNT and kDDSD_REFRESHRATE all speak for the same word, dwMipMapCount, so
// a description can sensibly set only one of them.
inline constexpr uint32_t kDDSD_ZBUFFERBITDEPTH = 0x40;
inline constexpr uint32_t kDDSD_LPSURFACE = 0x800;
inline constexpr uint32_t kDDSD_PIXELFORMAT = 0x1000;
inline constexpr uint32_t kDDSD_CKSRCBLT = 0x10000;
inline constexpr uint32_t kDDSD_MIPMAPCOUNT = 0x20000;
inline constexpr uint32_t kDDSD_REFRESHRATE = 0x40000;

// Bits for DDSCAPS2::dwCaps.
inline constexpr uint32_t kDDSCAPS_BACKBUFFER = 0x4;
inline constexpr uint32_t kDDSCAPS_FRONTBUFFER = 0x20;
inline constexpr uint32_t kDDSCAPS_PRIMARYSURFACE = 0x200;
inline constexpr uint32_t kDDSCAPS_SYSTEMMEMORY = 0x800;
inline constexpr uint32_t kDDSCAPS_TEXTURE = 0x1000;
inline constexpr uint32_t kDDSCAPS_3DDEVICE = 0x2000;
inline constexpr uint32_t kDDSCAPS_VIDEOMEMORY = 0x4000;
inline constexpr uint32_t kDDSCAPS_ZBUFFER = 0x20000;
inline constexpr uint32_t kDDSCAPS_MIPMAP = 0x400000;
inline constexpr uint32_t kDDSCAPS_LOCALVIDMEM = 0x10000000;
// The kDDSCAPS2 bits belong in dwCaps2, not dwCaps. The words are not interchangeable: 0x20000 is
// a Z buffer in dwCaps but a managed texture in dwCaps2.
inline constexpr uint32_t kDDSCAPS2_TEXTUREMANAGE = 0x10;
inline constexpr uint32_t kDDSCAPS2_MIPMAPSUBLEVEL = 0x10000;
inline constexpr uint32_t kDDSCAPS2_D3DTEXTUREMANAGE = 0x20000;

// Bits for DDPIXELFORMAT::dwFlags. They combine: a colour format with alpha has kDDPF_RGB and
// kDDPF_ALPHAPIXELS, and a depth format with stencil has kDDPF_ZBUFFER and kDDPF_STENCILBUFFER.
inline constexpr uint32_t kDDPF_ALPHAPIXELS = 0x1;
inline constexpr uint32_t kDDPF_ALPHA = 0x2;
inline constexpr uint32_t kDDPF_FOURCC = 0x4;
inline constexpr uint32_t kDDPF_PALETTEINDEXED8 = 0x20;
inline constexpr uint32_t kDDPF_RGB = 0x40;
inline constexpr uint32_t kDDPF_ZBUFFER = 0x400;
inline constexpr uint32_t kDDPF_STENCILBUFFER = 0x4000;
inline constexpr uint32_t kDDPF_LUMINANCE = 0x20000;

inline constexpr uint32_t kDDLOCK_READONLY = 0x10;

inline constexpr uint32_t kDDCKEY_SRCBLT = 0x8;

inline constexpr uint32_t kDDBLT_COLORFILL = 0x400;
// Takes the key set on the source surface, whereas kDDBLT_KEYSRCOVERRIDE takes ddckSrcColorkey
// from the DDBLTFX of the call.
inline constexpr uint32_t kDDBLT_KEYSRC = 0x8000;
inline constexpr uint32_t kDDBLT_KEYSRCOVERRIDE = 0x10000;
inline constexpr uint32_t kDDBLT_DEPTHFILL = 0x2000000;
// BltFast has a flag set of its own, so this value must not be tested against the flags of Blt.
inline constexpr uint32_t kDDBLTFAST_SRCCOLORKEY = 0x1;

// With either of these two in the cooperative level, CreateDevice leaves the FPU control word as
// it is.
inline constexpr uint32_t kDDSCL_FPUSETUP = 0x800;
inline constexpr uint32_t kDDSCL_FPUPRESERVE = 0x1000;

// Sets of bit depths.
inline constexpr uint32_t kDDBD_32 = 0x100;
// The bits run against the depths: 32 is 0x100, 24 is 0x200, 16 is 0x400. A set with 16 and 32 is
// 0x500.
inline constexpr uint32_t kDDBD_24 = 0x200;
inline constexpr uint32_t kDDBD_16 = 0x400;

}  // namespace recomp::ddraw
