// What our guest programs call of Direct3D 7.
#pragma once

#include "ddraw.h"

enum { D3DCLEAR_TARGET = 1, D3DCLEAR_ZBUFFER = 2 };
enum { D3DTRANSFORMSTATE_WORLD = 1, D3DTRANSFORMSTATE_VIEW, D3DTRANSFORMSTATE_PROJECTION };
// Bits that describe a vertex, whose fields must follow in this order. All three together make
// 0x112: position, normal and one pair of texture coordinates, 32 bytes.
enum { D3DFVF_XYZ = 2, D3DFVF_NORMAL = 0x10, D3DFVF_TEX1 = 0x100 };
enum { D3DPT_TRIANGLELIST = 4, D3DLIGHT_DIRECTIONAL = 3, D3DCULL_NONE = 1, D3DFOG_LINEAR = 3 };
// SetRenderState takes a DWORD for each of these. FOGSTART and FOGEND are floats, so their bits
// must be passed unchanged, not converted to an integer.
enum {
  D3DRENDERSTATE_CULLMODE = 22,
  D3DRENDERSTATE_FOGENABLE = 28,
  D3DRENDERSTATE_FOGCOLOR = 34,
  D3DRENDERSTATE_FOGSTART = 36,
  D3DRENDERSTATE_FOGEND = 37,
  D3DRENDERSTATE_AMBIENT = 139,
  D3DRENDERSTATE_FOGVERTEXMODE = 140,
};

// Direct3D multiplies row vectors from the left, so a translation stands in rows[12] to rows[14].
typedef struct D3DMATRIX {
  float rows[16];
} D3DMATRIX;

typedef struct D3DVIEWPORT7 {
  DWORD x, y, width, height;
  float min_z, max_z;
} D3DVIEWPORT7;

// Here ambient comes before specular; in D3DLIGHT7 it comes after.
typedef struct D3DMATERIAL7 {
  float diffuse[4], ambient[4], specular[4], emissive[4], power;
} D3DMATERIAL7;

// The device reads this by offset, 104 bytes in all. A directional light uses direction and
// ignores position and range.
typedef struct D3DLIGHT7 {
  DWORD type;
  float diffuse[4], specular[4], ambient[4], position[3], direction[3];
  float range, falloff, attenuation[3], theta, phi;
} D3DLIGHT7;

// clang-format off
INTERFACE(IDirect3DDevice7,
  SLOT(5, BeginScene);
  SLOT(6, EndScene);
  SLOT(10, Clear, DWORD count, RECT*, DWORD flags, DWORD color, float z, DWORD stencil);
  SLOT(11, SetTransform, DWORD type, D3DMATRIX*);
  SLOT(13, SetViewport, D3DVIEWPORT7*);
  SLOT(16, SetMaterial, D3DMATERIAL7*);
  SLOT(18, SetLight, DWORD index, D3DLIGHT7*);
  SLOT(20, SetRenderState, DWORD state, DWORD value);
  SLOT(25, DrawPrimitive, DWORD type, DWORD format, void* vertices, DWORD count, DWORD flags);
  SLOT(35, SetTexture, DWORD stage, IDirectDrawSurface7*);
  SLOT(44, LightEnable, DWORD index, BOOL on);
);

// This object comes from QueryInterface on the DirectDraw object, with IID_IDirect3D7. The target
// surface must have been created with DDSCAPS_3DDEVICE.
INTERFACE(IDirect3D7,
  SLOT(4, CreateDevice, const GUID* type, IDirectDrawSurface7* target, IDirect3DDevice7**);
);
// clang-format on

static const GUID IID_IDirect3D7 = {
    0xF5049E77, 0x4861, 0x11D2, {0xA4, 0x07, 0x00, 0xA0, 0xC9, 0x06, 0x29, 0xA8}};
// Differs from the identifier above in the first number alone, 78 for 77. It goes to CreateDevice
// as the type and asks for transformation and lighting in hardware.
static const GUID IID_IDirect3DTnLHalDevice = {
    0xF5049E78, 0x4861, 0x11D2, {0xA4, 0x07, 0x00, 0xA0, 0xC9, 0x06, 0x29, 0xA8}};
