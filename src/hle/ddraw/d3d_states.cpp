// The state of IDirect3DDevice7's fixed-function pipeline.
#include <utility>

#include "gfx/d3d_states.h"
#include "hle/ddraw/common.h"
#include "hle/ddraw/direct3d.h"
#include "hle/ddraw/state.h"

namespace recomp::ddraw {
namespace {

using guest::D3DMATRIX;

// Render and stage states. Those that we have no room for reach the drawing device all the same.

uint64_t hle_Dev7_SetRenderState(Ctx& c) {
  Device& device = Dev(c);
  const uint32_t state = Arg32(c, 1);
  const uint32_t value = Arg32(c, 2);
  // The copy is what GetRenderState reads and what Activate sends again. A state beyond the array
  // is only passed on: it reads back as 0 and is not restored.
  if (state < device.rs.size()) device.rs[state] = value;
  Gfx().SetRenderState(state, value);
  return kD3D_OK;
}
const Export r_SetRenderState("IDirect3DDevice7::SetRenderState", 3, hle_Dev7_SetRenderState);

uint64_t hle_Dev7_GetRenderState(Ctx& c) {
  const Device& device = Dev(c);
  const uint32_t state = Arg32(c, 1);
  const uint32_t value_out = Arg32(c, 2);
  Wr32(value_out, state < device.rs.size() ? device.rs[state] : 0);
  return kD3D_OK;
}
const Export r_GetRenderState("IDirect3DDevice7::GetRenderState", 3, hle_Dev7_GetRenderState);

uint32_t* StageState(Device& device, uint32_t stage, uint32_t type) {
  // The stage is tested first, because the second test already indexes tss with it.
  const bool kept = stage < Device::kStages && type < device.tss[stage].size();
  return kept ? &device.tss[stage][type] : nullptr;
}

uint64_t hle_Dev7_SetTextureStageState(Ctx& c) {
  const uint32_t stage = Arg32(c, 1);
  const uint32_t type = Arg32(c, 2);
  const uint32_t value = Arg32(c, 3);
  // The null case skips only the copy; the call below is made for any stage and type.
  if (uint32_t* state = StageState(Dev(c), stage, type)) *state = value;
  Gfx().SetTextureStageState(stage, type, value);
  return kD3D_OK;
}
const Export r_SetTextureStageState("IDirect3DDevice7::SetTextureStageState", 4,
                                    hle_Dev7_SetTextureStageState);

uint64_t hle_Dev7_GetTextureStageState(Ctx& c) {
  const uint32_t stage = Arg32(c, 1);
  const uint32_t type = Arg32(c, 2);
  const uint32_t value_out = Arg32(c, 3);
  const uint32_t* state = StageState(Dev(c), stage, type);
  Wr32(value_out, state ? *state : 0);
  return kD3D_OK;
}
const Export r_GetTextureStageState("IDirect3DDevice7::GetTextureStageState", 4,
                                    hle_Dev7_GetTextureStageState);

// Whatever the states are, one pass draws them.
uint64_t hle_Dev7_ValidateDevice(Ctx& c) {
  Dev(c);
  // Argument 1 is where the number of passes goes.
  return AnswerThroughPointer<1>(c);
}
const Export r_ValidateDevice("IDirect3DDevice7::ValidateDevice", 2, hle_Dev7_ValidateDevice);

// Textures.

uint64_t hle_Dev7_SetTexture(Ctx& c) {
  Device& device = Dev(c);
  const uint32_t stage = Arg32(c, 1);
  const uint32_t surface = Arg32(c, 2);
  Held<Surface> texture(surface);
  // A surface of 0 is valid and unbinds the stage. An address that gives no Surface is an error,
  // and the old texture stays bound.
  if (stage >= Device::kStages || (surface && !texture)) return kD3DERR_INVALIDCALL;
  // Before the old texture is let go in the next line: that may have been its last holder, and the
  // stage should not still refer to a texture being destroyed. All levels of a chain share one
  // tex, so it does not matter which was given.
  Gfx().SetTexture(stage, texture ? texture->tex : 0);
  device.textures[stage] = std::move(texture);
  return kD3D_OK;
}
const Export r_SetTexture("IDirect3DDevice7::SetTexture", 3, hle_Dev7_SetTexture);

uint64_t hle_Dev7_GetTexture(Ctx& c) {
  const Device& device = Dev(c);
  const uint32_t stage = Arg32(c, 1);
  const uint32_t out = Arg32(c, 2);
  // A stage that does not exist is answered like an empty one, with address 0.
  return HandOut(stage < Device::kStages ? device.textures[stage].address() : 0, out);
}
const Export r_GetTexture("IDirect3DDevice7::GetTexture", 3, hle_Dev7_GetTexture);

uint64_t hle_Dev7_PreLoad(Ctx& c) {
  Dev(c);
  return kD3D_OK;
}
const Export r_PreLoad("IDirect3DDevice7::PreLoad", 2, hle_Dev7_PreLoad);

// Geometry.

D3DMATRIX Transform(const Device& device, uint32_t type) {
  // What a transform counts as until the game sets it, so reading or multiplying one needs no
  // earlier set.
  constexpr D3DMATRIX kIdentity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  const auto entry = device.transforms.find(type);
  return entry == device.transforms.end() ? kIdentity : entry->second;
}

uint32_t SetTransform(Device& device, uint32_t type, const D3DMATRIX& matrix) {
  // Stored as well as passed on, since Activate sends every stored transform again and
  // MultiplyTransform builds on it.
  device.transforms[type] = matrix;
  Gfx().SetTransform(type, matrix.data());
  return kD3D_OK;
}

D3DMATRIX Product(const D3DMATRIX& a, const D3DMATRIX& b) {
  D3DMATRIX product{};
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      // Matrices lie row by row, so the entry at row 3, column 0 is number 12: a[12] * b[0] +
      // a[13] * b[4] + a[14] * b[8] + a[15] * b[12]. The sum needs the zeros that product starts
      // with.
      for (int k = 0; k < 4; ++k) product[4 * row + column] += a[4 * row + k] * b[4 * k + column];
    }
  }
  return product;
}

uint64_t hle_Dev7_SetTransform(Ctx& c) {
  const uint32_t type = Arg32(c, 1);
  const auto matrix = Rd<D3DMATRIX>(Arg32(c, 2));
  return SetTransform(Dev(c), type, matrix);
}
const Export r_SetTransform("IDirect3DDevice7::SetTransform", 3, hle_Dev7_SetTransform);

uint64_t hle_Dev7_MultiplyTransform(Ctx& c) {
  Device& device = Dev(c);
  const uint32_t type = Arg32(c, 1);
  const auto matrix = Rd<D3DMATRIX>(Arg32(c, 2));
  // The new matrix stands on the left, and the order matters. Moving by 1 along x, with a current
  // scale of 2, gives entry 12 as 1 * 2 = 2, so the move is scaled as well. The other order would
  // leave it at 1.
  return SetTransform(device, type, Product(matrix, Transform(device, type)));
}
const Export r_MultiplyTransform("IDirect3DDevice7::MultiplyTransform", 3,
                                 hle_Dev7_MultiplyTransform);

uint64_t hle_Dev7_GetTransform(Ctx& c) {
  const uint32_t type = Arg32(c, 1);
  const uint32_t matrix_out = Arg32(c, 2);
  Wr(matrix_out, Transform(Dev(c), type));
  return kD3D_OK;
}
const Export r_GetTransform("IDirect3DDevice7::GetTransform", 3, hle_Dev7_GetTransform);

uint64_t hle_Dev7_SetViewport(Ctx& c) {
  // Goes through the device's own method, which Activate uses too, rather than straight to Gfx().
  Dev(c).SetViewport(Rd<gfx::Viewport>(Arg32(c, 1)));
  return kD3D_OK;
}
const Export r_SetViewport("IDirect3DDevice7::SetViewport", 2, hle_Dev7_SetViewport);

uint64_t hle_Dev7_GetViewport(Ctx& c) {
  Wr(Arg32(c, 1), Dev(c).viewport);
  return kD3D_OK;
}
const Export r_GetViewport("IDirect3DDevice7::GetViewport", 2, hle_Dev7_GetViewport);

uint64_t hle_Dev7_SetClipPlane(Ctx& c) {
  Device& device = Dev(c);
  const uint32_t index = Arg32(c, 1);
  const uint32_t plane = Arg32(c, 2);
  // Tested before the plane is read, so a bad index changes nothing.
  if (index >= device.clip_planes.size()) return kD3DERR_INVALIDCALL;
  device.clip_planes[index] = Rd<std::array<float, 4>>(plane);
  Gfx().SetClipPlane(index, device.clip_planes[index].data());
  return kD3D_OK;
}
const Export r_SetClipPlane("IDirect3DDevice7::SetClipPlane", 3, hle_Dev7_SetClipPlane);

uint64_t hle_Dev7_GetClipPlane(Ctx& c) {
  const Device& device = Dev(c);
  const uint32_t index = Arg32(c, 1);
  const uint32_t plane_out = Arg32(c, 2);
  if (index >= device.clip_planes.size()) return kD3DERR_INVALIDCALL;
  Wr(plane_out, device.clip_planes[index]);
  return kD3D_OK;
}
const Export r_GetClipPlane("IDirect3DDevice7::GetClipPlane", 3, hle_Dev7_GetClipPlane);

// Lighting.

uint64_t hle_Dev7_SetMaterial(Ctx& c) {
  Device& device = Dev(c);
  // The guest's bytes are taken as they are, so gfx::Material must match its layout. The same
  // holds for lights and viewports.
  device.material = Rd<gfx::Material>(Arg32(c, 1));
  Gfx().SetMaterial(device.material);
  return kD3D_OK;
}
const Export r_SetMaterial("IDirect3DDevice7::SetMaterial", 2, hle_Dev7_SetMaterial);

uint64_t hle_Dev7_GetMaterial(Ctx& c) {
  Wr(Arg32(c, 1), Dev(c).material);
  return kD3D_OK;
}
const Export r_GetMaterial("IDirect3DDevice7::GetMaterial", 2, hle_Dev7_GetMaterial);

uint64_t hle_Dev7_SetLight(Ctx& c) {
  const uint32_t index = Arg32(c, 1);
  const auto light = Rd<gfx::Light>(Arg32(c, 2));
  // Lights are kept by index and may have gaps. Setting one does not switch it on, which is kept
  // apart in light_on.
  Dev(c).lights[index] = light;
  Gfx().SetLight(index, light);
  return kD3D_OK;
}
const Export r_SetLight("IDirect3DDevice7::SetLight", 3, hle_Dev7_SetLight);

uint64_t hle_Dev7_GetLight(Ctx& c) {
  const Device& device = Dev(c);
  const uint32_t index = Arg32(c, 1);
  const uint32_t light_out = Arg32(c, 2);
  // A light that was never set is an error, and light_out is not written. Being switched on does
  // not count as being set.
  if (!device.lights.contains(index)) return kD3DERR_INVALIDCALL;
  Wr(light_out, device.lights.at(index));
  return kD3D_OK;
}
const Export r_GetLight("IDirect3DDevice7::GetLight", 3, hle_Dev7_GetLight);

uint64_t hle_Dev7_LightEnable(Ctx& c) {
  const uint32_t index = Arg32(c, 1);
  const bool on = Arg32(c, 2) != 0;
  // Kept even for a light that has no settings yet, so the two calls may come in either order.
  Dev(c).light_on[index] = on;
  Gfx().LightEnable(index, on);
  return kD3D_OK;
}
const Export r_LightEnable("IDirect3DDevice7::LightEnable", 3, hle_Dev7_LightEnable);

uint64_t hle_Dev7_GetLightEnable(Ctx& c) {
  const uint32_t index = Arg32(c, 1);
  const uint32_t on_out = Arg32(c, 2);
  // A light that was never switched reads as off. The lookup adds an entry for it, so Activate
  // will later send that off state too.
  Wr32(on_out, Dev(c).light_on[index]);
  return kD3D_OK;
}
const Export r_GetLightEnable("IDirect3DDevice7::GetLightEnable", 3, hle_Dev7_GetLightEnable);

}  // namespace

void Device::InitDefaults() {
  gfx::SetDefaultRenderStates(rs);
  for (uint32_t stage = 0; stage < kStages; ++stage) gfx::SetDefaultStageStates(stage, tss[stage]);
  // Must follow the defaults, which would overwrite it, and needs target to be set already. Depth
  // testing starts on only when the target has a depth surface.
  rs[gfx::rs::kZEnable] = target->zbuffer != nullptr;
}

void Device::Activate() {
  // Makes this the current device, then replays all it has stored into the one drawing device.
  St().device = this;
  gfx::Device& drawing = Gfx();
  // Clears away what the device before it left behind. The stored values must come after this, or
  // they would be lost.
  drawing.ResetStates();
  for (uint32_t state = 0; state < rs.size(); ++state) drawing.SetRenderState(state, rs[state]);
  for (uint32_t stage = 0; stage < kStages; ++stage) {
    for (uint32_t type = 0; type < tss[stage].size(); ++type) {
      drawing.SetTextureStageState(stage, type, tss[stage][type]);
    }
    // Empty stages are sent as 0.
    drawing.SetTexture(stage, textures[stage] ? textures[stage]->tex : 0);
  }
  for (const auto& [type, matrix] : transforms) drawing.SetTransform(type, matrix.data());
  drawing.SetMaterial(material);
  // Only lights that the game has set or switched have entries; the rest stay as ResetStates left
  // them.
  for (const auto& [index, light] : lights) drawing.SetLight(index, light);
  for (const auto& [index, on] : light_on) drawing.LightEnable(index, on);
  for (uint32_t index = 0; index < clip_planes.size(); ++index) {
    drawing.SetClipPlane(index, clip_planes[index].data());
  }
  // Target and viewport go through the device's own setters, the viewport last.
  SetTarget(std::move(target));
  SetViewport(viewport);
}

}  // namespace recomp::ddraw
