// Draws as a game does: first a 2-D picture, then a cube that turns. After each frame the test gets
// to look at the screen.
#include "crt/d3d.h"

IMPORT void WINAPI Look(int frame);

enum { kWidth = 320, kHeight = 240 };

// A call that fails ends the program with the number of its line.
#define MUST(...) Check(CALL(__VA_ARGS__), __LINE__)
// Success is exactly 0 here, so a positive status ends the program too. The line number becomes
// the exit code, which leads straight to the failing call.
static void Check(long result, int line) {
  if (result != 0) ExitProcess(line);
}

static IDirectDraw7* direct_draw;
static IDirectDrawSurface7 *primary, *back;

static IDirectDrawSurface7* MakeSurface(DWORD caps, DWORD width, DWORD height) {
  // The unnamed values follow the order of the struct, where height comes before width. No pixel
  // format is requested, so plain surfaces take the 16-bit one of the display mode, which the WORD
  // pixels in Paint rely on.
  DDSURFACEDESC2 wanted = {sizeof wanted, DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT, height, width,
                           .ddsCaps.dwCaps = caps};
  IDirectDrawSurface7* surface;
  MUST(direct_draw, CreateSurface, &wanted, &surface, NULL);
  return surface;
}

static void Paint(IDirectDrawSurface7* surface, WORD (*color)(int x, int y)) {
  DDSURFACEDESC2 locked = {.dwSize = sizeof locked};
  MUST(surface, Lock, NULL, &locked, DDLOCK_WAIT, NULL);
  for (DWORD y = 0; y < locked.dwHeight; ++y) {
    // The pitch counts bytes and may exceed two per pixel, so the row is found in bytes before the
    // cast.
    WORD* row = (WORD*)((BYTE*)locked.lpSurface + y * locked.lPitch);
    for (DWORD x = 0; x < locked.dwWidth; ++x) row[x] = color(x, y);
  }
  MUST(surface, Unlock, NULL);
}

static WORD Sky(int x, int y) {
  // Red sits in the top five bits and blue in the low five. At x 319 red reaches 31, its maximum,
  // and at y 239 blue is 29, so neither spills into green.
  return x / 10 << 11 | y / 8;
}
static WORD Disc(int x, int y) {
  // Green within about 14 pixels of the centre, and elsewhere the magenta that Draw2d makes
  // transparent.
  return (x - 16) * (x - 16) + (y - 16) * (y - 16) < 200 ? 0x07E0 : 0xF81F;
}
static WORD Checks(int x, int y) {
  return (x ^ y) & 1 ? 0xF800 : 0xFFFF;
}

static void Draw2d(void) {
  // The low and high ends are equal, so just this one colour is left out.
  static const DWORD key[] = {0xF81F, 0xF81F};
  // Right and bottom are exclusive: 64 by 64 pixels, which makes Blt double the 32 by 32 sprite.
  RECT doubled = {200, 100, 264, 164};
  IDirectDrawSurface7* sprite = MakeSurface(DDSCAPS_OFFSCREENPLAIN, 32, 32);
  Paint(sprite, Disc);
  MUST(sprite, SetColorKey, DDCKEY_SRCBLT, key);
  Paint(primary, Sky);
  MUST(primary, BltFast, 40, 40, sprite, NULL, DDBLTFAST_SRCCOLORKEY);
  MUST(primary, Blt, &doubled, sprite, NULL, DDBLT_KEYSRC, NULL);
}

// Render states are passed as DWORDs, but fog depths are read as floats. 2.0f must arrive as
// 0x40000000; a plain conversion would pass the integer 2.
static DWORD Bits(float value) {
  const union {
    float value;
    DWORD bits;
  } both = {value};
  return both.bits;
}

// The eye is at the origin, with white light from behind it, in blue fog from depth 2 to 10.
static IDirect3DDevice7* MakeScene(void) {
  // Scales of 1.5 and 2 make up for the 4:3 screen. Depth 1 maps to 0 and depth 11 to 1, which
  // encloses the cube and the fog.
  static D3DMATRIX projection = {{1.5f, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1.1f, 1, 0, 0, -1.1f, 0}};
  static D3DMATERIAL7 material = {.diffuse = {1, 1, 1, 1}};
  static D3DLIGHT7 light = {D3DLIGHT_DIRECTIONAL, {1, 1, 1, 1}, .direction = {0, 0, 1}};

  IDirect3D7* direct3d;
  IDirect3DDevice7* device;
  // The depth buffer is attached before the device is created, because depth testing starts
  // enabled only if one is there by then.
  MUST(back, AddAttachedSurface, MakeSurface(DDSCAPS_ZBUFFER, kWidth, kHeight));
  MUST(direct_draw, QueryInterface, &IID_IDirect3D7, (void**)&direct3d);
  MUST(direct3d, CreateDevice, &IID_IDirect3DTnLHalDevice, back, &device);
  IDirectDrawSurface7* texture = MakeSurface(DDSCAPS_TEXTURE, 3, 3);
  Paint(texture, Checks);
  MUST(device, SetTexture, 0, texture);
  MUST(device, SetTransform, D3DTRANSFORMSTATE_PROJECTION, &projection);
  MUST(device, SetMaterial, &material);
  MUST(device, SetLight, 0, &light);
  MUST(device, LightEnable, 0, 1);
  MUST(device, SetRenderState, D3DRENDERSTATE_FOGENABLE, 1);
  MUST(device, SetRenderState, D3DRENDERSTATE_FOGCOLOR, 0x0000FF);
  MUST(device, SetRenderState, D3DRENDERSTATE_FOGVERTEXMODE, D3DFOG_LINEAR);
  MUST(device, SetRenderState, D3DRENDERSTATE_FOGSTART, Bits(2));
  MUST(device, SetRenderState, D3DRENDERSTATE_FOGEND, Bits(10));
  return device;
}

// The four upright sides of a cube at depth 5, turned about the vertical.
static void DrawCube(IDirect3DDevice7* device, float cosine, float sine) {
  enum { kTriangleFan = 6, kFormat = D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_TEX1 };
  // Each vertex holds position, normal and texture coordinates, as kFormat says. The corners run
  // clockwise seen from the eye, so default culling keeps this side and drops it when it is turned
  // away.
  static float side[4][8] = {{-1, 1, -1, 0, 0, -1, 0, 0},
                             {1, 1, -1, 0, 0, -1, 1, 0},
                             {1, -1, -1, 0, 0, -1, 1, 1},
                             {-1, -1, -1, 0, 0, -1, 0, 1}};
  MUST(device, Clear, 0, NULL, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0x202020, 1, 0);
  MUST(device, BeginScene);
  for (int i = 0; i < 4; ++i) {
    D3DMATRIX world = {{cosine, 0, -sine, 0, 0, 1, 0, 0, sine, 0, cosine, 0, 0, 0, 5, 1}};
    MUST(device, SetTransform, D3DTRANSFORMSTATE_WORLD, &world);
    MUST(device, DrawPrimitive, kTriangleFan, kFormat, side, 4, 0);
    // Adds a quarter turn for the next side: (1, 0) becomes (0, 1), then (-1, 0). The old cosine
    // is saved since the next line overwrites it.
    const float next_sine = cosine;
    cosine = -sine;
    sine = next_sine;
  }
  MUST(device, EndScene);
  MUST(primary, Flip, NULL, 0);
}

static void OpenScreen(void) {
  const WNDCLASSA type = {.lpfnWndProc = DefWindowProcA, .lpszClassName = "drawing"};
  RegisterClassA(&type);
  const HWND window = CreateWindowExA(0, "drawing", "", WS_POPUP | WS_VISIBLE, 0, 0, kWidth,
                                      kHeight, NULL, NULL, NULL, NULL);
  DDSURFACEDESC2 screen = {sizeof screen, DDSD_CAPS | DDSD_BACKBUFFERCOUNT, .dwBackBufferCount = 1,
                           .ddsCaps.dwCaps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE};
  DDSCAPS2 back_buffer = {.dwCaps = DDSCAPS_BACKBUFFER};
  Check(DirectDrawCreateEx(NULL, &direct_draw, &IID_IDirectDraw7, NULL), __LINE__);
  // Exclusive mode comes first, as changing the display mode and flipping depend on it. The mode
  // is set before any surface is made because surfaces inherit its format.
  MUST(direct_draw, SetCooperativeLevel, window, DDSCL_FULLSCREEN | DDSCL_EXCLUSIVE);
  MUST(direct_draw, SetDisplayMode, kWidth, kHeight, 16, 0, 0);
  MUST(direct_draw, CreateSurface, &screen, &primary, NULL);
  MUST(primary, GetAttachedSurface, &back_buffer, &back);
}

int start(void) {
  OpenScreen();
  Draw2d();
  Look(0);

  // In steps of 20 degrees.
  IDirect3DDevice7* device = MakeScene();
  float cosine = 1, sine = 0;
  for (int frame = 1; frame <= 4; ++frame) {
    DrawCube(device, cosine, sine);
    Look(frame);
    // The sum of angles formula, with the cosine and sine of 20 degrees. The new cosine waits in a
    // local because the sine still needs the old one.
    const float turned = cosine * 0.9396926f - sine * 0.3420201f;
    sine = sine * 0.9396926f + cosine * 0.3420201f;
    cosine = turned;
  }
  return 0;
}
