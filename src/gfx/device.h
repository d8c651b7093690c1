// The drawing device behind DirectDraw, Direct3D and presentation. It owns every picture that the
// game cannot address: textures, depth buffers, the back buffer that 3-D frames are drawn into, and
// the front image that 2-D frames are copied into. "The target" is the back buffer, or the texture
// that SetRenderTarget chose.
#pragma once

#include <cstdint>
#include <memory>

#include "gfx/format.h"
#include "gfx/geometry.h"

struct SDL_Window;

namespace recomp::gfx {

// Made ones count from 1, and 0 is what a failure gives. As a target, texture 0 is the back buffer
// and depth buffer 0 is none.
using TextureId = uint32_t;
using DepthId = uint32_t;

struct ColorTarget {
  TextureId tex = 0;
  int level = 0;
};

// These four are laid out as in Direct3D 7: the guest's are handed over as they are.
struct Viewport {
  uint32_t x = 0, y = 0, width = 0, height = 0;
  float min_z = 0, max_z = 0;
};
struct Color {
  float r = 0, g = 0, b = 0, a = 0;
};
struct Material {
  Color diffuse, ambient, specular, emissive;
  float power = 0;
};
struct Light {
  uint32_t type = 0;
  Color diffuse, specular, ambient;
  float position[3] = {};
  float direction[3] = {};
  float range = 0, falloff = 0;
  float attenuation0 = 0, attenuation1 = 0, attenuation2 = 0;
  float theta = 0, phi = 0;
};
static_assert(sizeof(Viewport) == 24 && sizeof(Material) == 68 && sizeof(Light) == 104);

// What Device::Clear clears.
inline constexpr uint32_t kClearColor = 1;
inline constexpr uint32_t kClearDepth = 2;
inline constexpr uint32_t kClearStencil = 4;

class Device {
 public:
  virtual ~Device() = default;

  // The size of the back buffer and of the front image, and whether showing waits for the display.
  virtual void ResetSwapChain(int w, int h, bool vsync) = 0;

  // Textures and depth buffers. `src` is the rectangle's first pixel, in the texture's format.
  virtual TextureId CreateTexture(int w, int h, int levels, Format fmt, bool rt) = 0;
  virtual void DestroyTexture(TextureId id) = 0;
  virtual void FillTexture(TextureId id, const Rect& r, uint32_t argb) = 0;
  virtual void UpdateTexture(TextureId id, int level, const Rect& r, const void* src,
                             uint32_t pitch) = 0;
  virtual TextureId CreateCubeTexture(int size, int levels, Format fmt) = 0;
  virtual void UpdateCubeTexture(TextureId id, int face, int level, const Rect& r, const void* src,
                                 uint32_t pitch) = 0;
  virtual DepthId CreateDepth(int w, int h, Format fmt) = 0;
  virtual void DestroyDepth(DepthId id) = 0;

  virtual void SetRenderTarget(TextureId color, DepthId depth) = 0;
  virtual void SetRenderTargets(const ColorTarget* color, DepthId depth) = 0;
  virtual void StretchRect(ColorTarget src, const Rect& sr, ColorTarget dst, const Rect& dr,
                           bool linear) = 0;

  // Draws `sr` of the host picture that begins at `src`, scaled to `dr` and clipped to the target.
  // With `colorkey`, pixels whose raw value is `key` are left out. BlitBlend blends ARGB by its
  // alpha.
  virtual void Blit(const void* src, uint32_t pitch, Format fmt, const Rect& sr, const Rect& dr,
                    bool colorkey, uint32_t key) = 0;
  virtual void BlitBlend(const void* src, uint32_t pitch, const Rect& sr, const Rect& dr) = 0;

  // Reads the target. `dst` is the rectangle's first pixel; what lies outside the target is not
  // written. A ticket that is finished with no `dst` is only forgotten.
  virtual void ReadBack(const Rect& r, void* dst, uint32_t pitch, Format fmt) = 0;
  virtual uint32_t StartReadBack(const Rect& r) = 0;
  virtual void FinishReadBack(uint32_t ticket, void* dst, uint32_t pitch, Format fmt) = 0;

  // 2-D frames: the same for the front image.
  virtual void BlitFront(const void* src, uint32_t pitch, Format fmt, const Rect& sr,
                         const Rect& dr) = 0;
  virtual void ReadBackFront(const Rect& r, void* dst, uint32_t pitch, Format fmt) = 0;

  // Shows the front image with our pictures over it. A device that paces its frames may hold it
  // back until a ShowPending at the right time.
  virtual void PresentFront() = 0;
  virtual void ShowPending() {}
  // Without regard to the time: the calling thread may not be back for long.
  virtual void PresentAtOnce() { PresentFront(); }
  virtual uint64_t ShownFrames() { return 0; }

  virtual void SetPresentFilter(const char* /*name*/) {}
  virtual void SetPresentSharpness(float /*stops*/) {}
  virtual void SetPresentDeband(bool /*on*/) {}
  virtual void SetMaxShowRate(int /*hz*/) {}

  // The fixed-function pipeline, numbered and valued as in Direct3D 7. Matrices are row-major.
  virtual void SetRenderState(uint32_t s, uint32_t v) = 0;
  virtual void SetTextureStageState(uint32_t stage, uint32_t type, uint32_t v) = 0;
  virtual void SetTexture(uint32_t stage, TextureId t) = 0;
  virtual void SetTransform(uint32_t type, const float* m) = 0;
  virtual void SetViewport(const Viewport& v) = 0;
  virtual void SetScissor(const Rect& r) = 0;
  virtual void SetMaterial(const Material& m) = 0;
  virtual void SetLight(uint32_t i, const Light& li) = 0;
  virtual void LightEnable(uint32_t i, bool e) = 0;
  virtual void SetClipPlane(uint32_t i, const float* p) = 0;
  // Back to Direct3D's defaults. The target stays.
  virtual void ResetStates() {}

  // Without rectangles, the whole target.
  virtual void Clear(uint32_t count, const Rect* rects, uint32_t flags, uint32_t color, float z,
                     uint32_t stencil) = 0;
  virtual void BeginScene() {}
  virtual void EndScene() {}

  // Without indices the vertices are drawn in order. The memory is needed for the call only.
  virtual void Draw(uint32_t prim, uint32_t fvf, const void* vertices, uint32_t nv, uint32_t stride,
                    const uint16_t* indices, uint32_t ni) = 0;

  // The same from room that the device hands out, valid until the next of these two calls.
  struct Mapped {
    uint8_t* vertices = nullptr;
    uint16_t* indices = nullptr;
  };
  virtual Mapped MapDraw(uint32_t nv, uint32_t stride, uint32_t ni) = 0;
  virtual void DrawMapped(uint32_t prim, uint32_t fvf) = 0;

  // Shows the back buffer, a finished 3-D frame.
  virtual void Present() = 0;
};

enum class Backend { Gpu = 1, Soft = 2 };

// Null when the machine cannot give one.
std::unique_ptr<Device> CreateDevice(Backend b, SDL_Window* window);

}  // namespace recomp::gfx
