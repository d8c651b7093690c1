// The objects of Direct3D 7. They keep what the game may read back, and pass every change and every
// draw on to the drawing device; nothing here rasterises.
#pragma once

#include <array>
#include <cstdint>
#include <map>

#include "gfx/device.h"
#include "hle/ddraw/d3d_types.h"
#include "hle/ddraw/held.h"
#include "hle/ddraw/surface.h"
#include "runtime/cpu/ctx.h"

namespace recomp::ddraw {

struct Direct3D : com::Object {
  Held<com::Object> ddraw;
};

// A new IDirect3D7 for a DirectDraw object.
uint32_t D3D7For(uint32_t ddraw);

struct Device : com::Object {
  static constexpr uint32_t kStages = 8;

  ~Device() override;

  Held<Direct3D> d3d;
  Held<Surface> target;
  bool tnl = false;  // made as the device that transforms and lights; ours does either way

  std::array<uint32_t, 256> rs = {};
  std::array<std::array<uint32_t, 32>, kStages> tss = {};
  std::array<Held<Surface>, kStages> textures;
  std::map<uint32_t, guest::D3DMATRIX> transforms;
  gfx::Viewport viewport;
  gfx::Material material;
  std::map<uint32_t, gfx::Light> lights;
  std::map<uint32_t, bool> light_on;
  std::array<std::array<float, 4>, 32> clip_planes = {};

  void InitDefaults();  // once it has its target
  // Gives the drawing device, which has room for the states of one device, all that is kept here.
  void Activate();
  void SetTarget(Held<Surface> surface);
  void SetViewport(const gfx::Viewport& v);
};

// The device that a method is called on. Anything else ends the program.
Device& Dev(Ctx& c);

// What the card can do.
guest::D3DDEVICEDESC7 DeviceDesc(bool tnl);

// The game writes into its memory, and a draw reads it there.
struct VertexBuffer : com::Object {
  ~VertexBuffer() override;

  guest::D3DVERTEXBUFFERDESC desc;
  uint32_t mem = 0;
  uint32_t stride = 0;
};

}  // namespace recomp::ddraw
