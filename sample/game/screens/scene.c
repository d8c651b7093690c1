// A turning cube in Direct3D: lit, textured, and fading into fog. Any key or click ends it.
#include "crt/d3d.h"
#include "game/engine/screen.h"
#include "game/engine/text.h"
#include "game/engine/timers.h"
#include "game/screens/screens.h"

enum { kFrameTime = 16, kFog = 0x203850, kTextureSize = 64, kCorners = 36 };

// The order and types must match the vertex format that Turn passes to DrawPrimitive: position,
// normal, then one pair of texture coordinates.
typedef struct Vertex {
  float position[3], normal[3], u, v;
} Vertex;

static IDirectDrawSurface7 *front, *back, *depth, *texture;
static IDirect3D7* direct3d;
static IDirect3DDevice7* device;
static Vertex cube[kCorners];
static float sine, cosine;
static Mover turner;

// Render states are passed as DWORDs, and Direct3D expects a float's bit pattern there, not its
// rounded value: 3.5 goes in as 0x40600000.
static DWORD Bits(float value) {
  DWORD bits;
  __builtin_memcpy(&bits, &value, sizeof bits);
  return bits;
}

static void MakeCube(void) {
  static const int kSquare[6][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 0}, {1, 1}, {0, 1}};
  for (int i = 0; i < kCorners; ++i) {
    // Each face takes six corners, two triangles, and each axis two faces. Corner 20 has axis 1,
    // side 1 and u = v = 1, which gives the position (1, 1, 1) and the normal (0, 1, 0).
    const int axis = i / 12, side = i / 6 % 2 ? 1 : -1, u = kSquare[i % 6][0],
              v = kSquare[i % 6][1];
    cube[i] = (Vertex){.u = u, .v = v};
    cube[i].position[axis] = cube[i].normal[axis] = side;
    cube[i].position[(axis + 1) % 3] = 2 * u - 1;
    cube[i].position[(axis + 2) % 3] = 2 * v - 1;
  }
}

static void MakeTexture(void) {
  enum { kLight = 0xFF9A, kDark = 0xDB44 };
  texture = NewSurface((DDSURFACEDESC2){.dwFlags = DDSD_WIDTH | DDSD_HEIGHT,
                                        .dwWidth = kTextureSize,
                                        .dwHeight = kTextureSize,
                                        .ddsCaps.dwCaps = DDSCAPS_TEXTURE});
  DDSURFACEDESC2 locked = {.dwSize = sizeof locked};
  CALL(texture, Lock, NULL, &locked, DDLOCK_WAIT, NULL);
  for (int y = 0; y < kTextureSize; ++y) {
    // Rows are lPitch bytes apart, which may be more than the width of the pixels, so the step is
    // made in bytes.
    WORD* const row = (WORD*)((BYTE*)locked.lpSurface + y * locked.lPitch);
    // Bit 16 changes every 16 pixels, which makes a board of 4 x 4 squares. At (20, 3), 20 ^ 3 =
    // 23 has the bit set, so the pixel is light.
    for (int x = 0; x < kTextureSize; ++x) row[x] = (x ^ y) & 16 ? kLight : kDark;
  }
  CALL(texture, Unlock, NULL);
}

static void MakeDevice(void) {
  // The scene needs a primary surface of its own, with a back buffer to flip to, so the current
  // one is dropped first. End brings it back.
  DropPrimarySurface();
  front = NewSurface((DDSURFACEDESC2){.dwFlags = DDSD_BACKBUFFERCOUNT,
                                      .dwBackBufferCount = 1,
                                      .ddsCaps.dwCaps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_FLIP |
                                                        DDSCAPS_COMPLEX | DDSCAPS_3DDEVICE});
  CALL(front, GetAttachedSurface, &(DDSCAPS2){.dwCaps = DDSCAPS_BACKBUFFER}, &back);
  depth = NewSurface((DDSURFACEDESC2){.dwFlags = DDSD_WIDTH | DDSD_HEIGHT,
                                      .dwWidth = screen_width,
                                      .dwHeight = screen_height,
                                      .ddsCaps.dwCaps = DDSCAPS_ZBUFFER});
  // The depth buffer has to be attached before CreateDevice, because the device takes it over from
  // its render target at that moment.
  CALL(back, AddAttachedSurface, depth);
  CALL(direct_draw, QueryInterface, &IID_IDirect3D7, (void**)&direct3d);
  if (CALL(direct3d, CreateDevice, &IID_IDirect3DTnLHalDevice, back, &device) != 0)
    Fail("no Direct3D");
}

static void SetStage(void) {
  // Scales x by the screen's proportions, 0.75 at 800 x 600, so that the cube is not stretched
  // sideways.
  const float narrowing = (float)screen_height / screen_width;
  // Tilts the scene about the x axis and moves it 5 units away. As 0.8 and 0.6 have squares that
  // add up to 1, the tilt does not change sizes.
  D3DMATRIX view = {{1, 0, 0, 0, 0, 0.8f, -0.6f, 0, 0, 0.6f, 0.8f, 0, 0, 0, 5, 1}};
  // Depth comes out as (1.1 * z - 1.1) / z, which is 0 at a distance of 1 and 1 at a distance of
  // 11.
  D3DMATRIX projection = {{2 * narrowing, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1.1f, 1, 0, 0, -1.1f, 0}};
  CALL(device, SetViewport, &(D3DVIEWPORT7){0, 0, screen_width, screen_height, 0, 1});
  CALL(device, SetTransform, D3DTRANSFORMSTATE_VIEW, &view);
  CALL(device, SetTransform, D3DTRANSFORMSTATE_PROJECTION, &projection);
  CALL(device, SetMaterial, &(D3DMATERIAL7){.diffuse = {1, 1, 1, 1}, .ambient = {1, 1, 1, 1}});
  CALL(
      device, SetLight, 0,
      &(D3DLIGHT7){
          .type = D3DLIGHT_DIRECTIONAL, .diffuse = {1, 1, 1, 1}, .direction = {0.5f, -0.7f, 0.5f}});
  CALL(device, LightEnable, 0, 1);
  CALL(device, SetTexture, 0, texture);
  // Culling is off because MakeCube winds opposite faces the same way. The fog has the colour that
  // Turn clears to, so far parts fade into the background; at the cube's middle, 5 units away, (7
  // - 5) / 3.5 or about 57% of its own colour remains.
  const DWORD states[][2] = {{D3DRENDERSTATE_CULLMODE, D3DCULL_NONE},
                             {D3DRENDERSTATE_AMBIENT, 0x404040},
                             {D3DRENDERSTATE_FOGENABLE, 1},
                             {D3DRENDERSTATE_FOGCOLOR, kFog},
                             {D3DRENDERSTATE_FOGVERTEXMODE, D3DFOG_LINEAR},
                             {D3DRENDERSTATE_FOGSTART, Bits(3.5f)},
                             {D3DRENDERSTATE_FOGEND, Bits(7)}};
  for (int i = 0; i < (int)(sizeof states / sizeof *states); ++i) {
    CALL(device, SetRenderState, states[i][0], states[i][1]);
  }
}

static void METHOD Turn(Mover* mover) {
  (void)mover;
  // Turns by about 0.02 radians without calling sin or cos. The second line uses the new cosine,
  // which keeps the pair near the unit circle over many frames; using the old one would make the
  // cube grow. The first step goes from (0.8, 0.6) to (0.788, 0.61576).
  cosine -= 0.02f * sine;
  sine += 0.02f * cosine;
  D3DMATRIX world = {{cosine, 0, -sine, 0, 0, 1, 0, 0, sine, 0, cosine, 0, 0, 0, 0, 1}};
  CALL(device, Clear, 0, NULL, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kFog, 1.0f, 0);
  CALL(device, BeginScene);
  CALL(device, SetTransform, D3DTRANSFORMSTATE_WORLD, &world);
  CALL(device, DrawPrimitive, D3DPT_TRIANGLELIST, D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_TEX1, cube,
       kCorners, 0);
  CALL(device, EndScene);
  CALL(front, Flip, NULL, 0);
}

static BOOL Takes(Window* window, const Event* event) {
  if (event->kind == kPress || event->kind == kKeyDown) Close(window);
  return 1;
}

// A 2-D frame right after a 3-D one might not be shown.
static void End(Window* window) {
  enum { kPause = 60 };
  (void)window;
  // The mover stops first, since Turn uses the device and the surfaces released below.
  StopMover(&turner);
  CALL(device, Release);
  CALL(direct3d, Release);
  // GetAttachedSurface gave back a reference of its own, so it is released as well as front. Front
  // has to be gone before MakePrimarySurface.
  IDirectDrawSurface7* const surfaces[] = {texture, depth, back, front};
  for (int i = 0; i < 4; ++i) CALL(surfaces[i], Release);
  Sleep(kPause);
  MakePrimarySurface();
  Log("the scene ends");
}

// There is no paint method: Turn draws the picture.
static Class scene_class = {0, ".?AVt_scene@@", {NULL, Takes, End}, NULL};
static Class turner_class = {0, ".?AVt_turner@@", {Turn}, NULL};

void OpenScene(Button* from) {
  const Rect menu = from->window.parent->rect;
  Open(NEW_WINDOW(Window, &scene_class, "scene", Width(menu), Height(menu)), NULL, top_window);
  // The texture and the stage need the device, and Turn needs all of them, so the mover starts
  // last.
  MakeDevice();
  MakeTexture();
  MakeCube();
  SetStage();
  // The squares must add up to 1, because Turn only carries the length on; other values would
  // scale the cube.
  sine = 0.6f, cosine = 0.8f;
  StartMover(&turner, &turner_class, kFrameTime);
  Log("scene");
}
