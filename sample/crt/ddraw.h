// What our guest programs call of DirectDraw 7.
#pragma once

#include "com.h"
#include "user32.h"

// DDSCL_EXCLUSIVE has to go together with DDSCL_FULLSCREEN; a program in a window passes
// DDSCL_NORMAL.
enum { DDSCL_FULLSCREEN = 1, DDSCL_NORMAL = 8, DDSCL_EXCLUSIVE = 0x10 };
// These go into dwFlags and tell which fields of the description count. A width without DDSD_WIDTH
// is ignored.
enum { DDSD_CAPS = 1, DDSD_HEIGHT = 2, DDSD_WIDTH = 4, DDSD_BACKBUFFERCOUNT = 0x20 };
// A primary surface with back buffers needs PRIMARYSURFACE, FLIP and COMPLEX together, 0x218, and
// GetAttachedSurface then finds the one with BACKBUFFER.
enum {
  DDSCAPS_BACKBUFFER = 4,
  DDSCAPS_COMPLEX = 8,
  DDSCAPS_FLIP = 0x10,
  DDSCAPS_OFFSCREENPLAIN = 0x40,
  DDSCAPS_PRIMARYSURFACE = 0x200,
  DDSCAPS_TEXTURE = 0x1000,
  DDSCAPS_3DDEVICE = 0x2000,
  DDSCAPS_ZBUFFER = 0x20000,
};
enum { DDLOCK_WAIT = 1, DDBLT_WAIT = 0x1000000 };
// Blt and BltFast have different flags for the same wish, to leave out the source's key color,
// which SetColorKey sets beforehand with DDCKEY_SRCBLT.
enum { DDCKEY_SRCBLT = 8, DDBLT_KEYSRC = 0x8000, DDBLTFAST_SRCCOLORKEY = 1 };

typedef struct DDSCAPS2 {
  DWORD dwCaps;
  DWORD more[3];
} DDSCAPS2;

// The caller must set dwSize before each call that takes this structure, or DirectDraw refuses it.
typedef struct DDSURFACEDESC2 {
  DWORD dwSize, dwFlags, dwHeight, dwWidth;
  // Bytes from one row to the next, which may exceed the width times the pixel size, so rows must
  // be stepped by this.
  long lPitch;
  DWORD dwBackBufferCount, dwMipMapCount, dwAlphaBitDepth, dwReserved;
  // Lock fills this in, and it holds until Unlock.
  void* lpSurface;
  DWORD color_keys[8];
  DWORD ddpfPixelFormat[8];
  DDSCAPS2 ddsCaps;
  DWORD dwTextureStage;
} DDSURFACEDESC2;
// The size that DirectDraw 7 expects in dwSize. It comes out right where pointers and longs have 4
// bytes.
_Static_assert(sizeof(DDSURFACEDESC2) == 124, "");

// clang-format off
INTERFACE(IDirectDrawSurface7,
  SLOT(3, AddAttachedSurface, struct IDirectDrawSurface7*);
  SLOT(5, Blt, RECT* to, struct IDirectDrawSurface7* source, RECT* from, DWORD flags, void* effects);
  SLOT(7, BltFast, DWORD x, DWORD y, struct IDirectDrawSurface7* source, RECT* from, DWORD flags);
  SLOT(11, Flip, void* instead, DWORD flags);
  SLOT(12, GetAttachedSurface, DDSCAPS2*, struct IDirectDrawSurface7**);
  SLOT(25, Lock, RECT*, DDSURFACEDESC2*, DWORD flags, HANDLE event);
  SLOT(29, SetColorKey, DWORD flags, const DWORD* range);
  SLOT(32, Unlock, RECT*);
);

INTERFACE(IDirectDraw7,
  SLOT(6, CreateSurface, DDSURFACEDESC2*, IDirectDrawSurface7**, void* outer);
  SLOT(20, SetCooperativeLevel, HWND, DWORD flags);
  SLOT(21, SetDisplayMode, DWORD width, DWORD height, DWORD bits, DWORD rate, DWORD flags);
);
// clang-format on

static const GUID IID_IDirectDraw7 = {
    0x15E65EC0, 0x3B9C, 0x11D2, {0xB9, 0x2F, 0x00, 0x60, 0x97, 0x97, 0xEA, 0x5B}};

IMPORT long WINAPI DirectDrawCreateEx(GUID* display, IDirectDraw7** object, const GUID* id,
                                      void* outer);
