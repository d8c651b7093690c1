// IDirect3D7, and the life of its devices.
#include "hle/ddraw/direct3d.h"

#include <cstdio>
#include <utility>

#include "hle/ddraw/common.h"
#include "hle/ddraw/state.h"
#include "runtime/process/log.h"
#include "runtime/x87/state.h"

namespace recomp::ddraw {
namespace {

// The guest calls methods by slot, so the names must stay in the interface's own order.
// CreateDevice is slot 4, at byte 16 of a table of 32-bit pointers. The spelling must match the
// names in the Export entries below.
uint32_t Direct3DVtable() {
  return com::Vtable("ddraw.dll", "IDirect3D7",
                     {"QueryInterface", "AddRef", "Release", "EnumDevices", "CreateDevice",
                      "CreateVertexBuffer", "EnumZBufferFormats", "EvictManagedTextures"});
}

// The order is binding here too: SetRenderTarget, for one, is slot 8, at byte 32. Only the methods
// about the device's life, parent and target have their handlers in this file.
uint32_t DeviceVtable() {
  // clang-format off
  return com::Vtable("ddraw.dll", "IDirect3DDevice7", {
      "QueryInterface", "AddRef", "Release", "GetCaps", "EnumTextureFormats", "BeginScene",
      "EndScene", "GetDirect3D", "SetRenderTarget", "GetRenderTarget", "Clear", "SetTransform",
      "GetTransform", "SetViewport", "MultiplyTransform", "GetViewport", "SetMaterial",
      "GetMaterial", "SetLight", "GetLight", "SetRenderState", "GetRenderState", "BeginStateBlock",
      "EndStateBlock", "PreLoad", "DrawPrimitive", "DrawIndexedPrimitive", "SetClipStatus",
      "GetClipStatus", "DrawPrimitiveStrided", "DrawIndexedPrimitiveStrided", "DrawPrimitiveVB",
      "DrawIndexedPrimitiveVB", "ComputeSphereVisibility", "GetTexture", "SetTexture",
      "GetTextureStageState", "SetTextureStageState", "ValidateDevice", "ApplyStateBlock",
      "CaptureStateBlock", "DeleteStateBlock", "CreateStateBlock", "Load", "LightEnable",
      "GetLightEnable", "SetClipPlane", "GetClipPlane", "GetInfo"});
  // clang-format on
}

// For objects that have but one interface.
template <const guest::GUID& kId>
uint64_t hle_QueryInterface(Ctx& c) {
  // A match hands out the object itself, since there is no second interface to make. The id is a
  // template argument, so IDirect3D7 and IDirect3DDevice7 each get their own instance of this
  // handler.
  const uint32_t self = Arg32(c, 0);
  const uint32_t id = Arg32(c, 1);
  const uint32_t out = Arg32(c, 2);
  return com::GuidEq(id, kId) ? HandOut(self, out) : Refuse(out, com::kE_NOINTERFACE);
}

const Export r_QueryInterface("IDirect3D7::QueryInterface", 3, hle_QueryInterface<kIID_IDirect3D7>);
const Export r_AddRef("IDirect3D7::AddRef", 1, hle_AddRef);
const Export r_Release("IDirect3D7::Release", 1, hle_Release);
const Export r_EvictManagedTextures("IDirect3D7::EvictManagedTextures", 1, Answer<kDD_OK>);

// Direct3D does this to the calling thread, and the game's arithmetic has come to depend on it.
void SetSinglePrecision(x87::State& fpu) {
  // Bits 8 and 9 of the control word choose the precision; both clear means a 24-bit significand.
  constexpr uint16_t kPrecision = 0x0300;
  // The low six bits each mask one floating-point exception, so that it yields a default result
  // instead of a trap.
  constexpr uint16_t kExceptionMasks = 0x003F;
  const uint16_t before = x87::ControlWord(fpu);
  // Rounding mode and the other bits stay as they were. A control word of 027F becomes 007F: the
  // precision bits go and the masks, already set, remain.
  const auto after = static_cast<uint16_t>((before & ~kPrecision) | kExceptionMasks);
  x87::SetControlWord(fpu, after);
  std::fprintf(stderr, "d3d7: CreateDevice set the FPU to single precision (cw %04X -> %04X)\n",
               before, after);
}

// Builds the device around its target, makes it the active one and only then writes its address to
// the guest. With no valid target it returns before anything is made or written.
uint64_t hle_D3D7_CreateDevice(Ctx& c) {
  const uint32_t self = Arg32(c, 0);
  const uint32_t device_id = Arg32(c, 1);
  Held<Surface> target(Arg32(c, 2));
  const uint32_t out = Arg32(c, 3);
  if (!target) return kD3DERR_INVALIDCALL;
  // Read now because target is moved into the device below and is empty afterwards.
  const uint32_t width = target->width, height = target->height;

  const auto device = std::make_shared<Device>();
  device->d3d = Held<Direct3D>(self);
  device->tnl = com::GuidEq(device_id, kIID_IDirect3DTnLHalDevice);
  device->target = std::move(target);
  // The first viewport covers the whole target, with depths from 0 to 1.
  device->viewport = {0, 0, width, height, 0, 1};
  // Needs the target set above, and must come before Activate, which passes on whatever the device
  // holds at that moment.
  device->InitDefaults();
  device->Activate();
  Wr32(out, com::Publish(device, DeviceVtable()));

  // The flags are those of the latest SetCooperativeLevel, so a game that wants its FPU setting
  // kept has to ask before it creates the device.
  if (!(St().coop_flags & (kDDSCL_FPUSETUP | kDDSCL_FPUPRESERVE))) SetSinglePrecision(c.fpu);
  std::fprintf(stderr, "d3d7: CreateDevice(%s) on %ux%u target, coop flags %X\n",
               device->tnl ? "T&L HAL" : "HAL", width, height, St().coop_flags);
  return kD3D_OK;
}
const Export r_CreateDevice("IDirect3D7::CreateDevice", 4, hle_D3D7_CreateDevice);

const Export r_DeviceQueryInterface("IDirect3DDevice7::QueryInterface", 3,
                                    hle_QueryInterface<kIID_IDirect3DDevice7>);
const Export r_DeviceAddRef("IDirect3DDevice7::AddRef", 1, hle_AddRef);
const Export r_DeviceRelease("IDirect3DDevice7::Release", 1, hle_Release);

uint64_t hle_Dev7_GetDirect3D(Ctx& c) {
  return HandOut(Dev(c).d3d.address(), Arg32(c, 1));
}
const Export r_GetDirect3D("IDirect3DDevice7::GetDirect3D", 2, hle_Dev7_GetDirect3D);

uint64_t hle_Dev7_GetRenderTarget(Ctx& c) {
  return HandOut(Dev(c).target.address(), Arg32(c, 1));
}
const Export r_GetRenderTarget("IDirect3DDevice7::GetRenderTarget", 2, hle_Dev7_GetRenderTarget);

uint64_t hle_Dev7_SetRenderTarget(Ctx& c) {
  // Dev comes first, so this device is the active one by the time SetTarget changes the shared
  // state.
  Device& device = Dev(c);
  Held<Surface> surface(Arg32(c, 1));
  if (!surface) return kD3DERR_INVALIDCALL;
  device.SetTarget(std::move(surface));
  return kD3D_OK;
}
const Export r_SetRenderTarget("IDirect3DDevice7::SetRenderTarget", 3, hle_Dev7_SetRenderTarget);

}  // namespace

// Each call makes a separate object. It keeps the DirectDraw object in a Held, and the return
// value is the guest address of the new interface.
uint32_t D3D7For(uint32_t ddraw) {
  const auto d3d = std::make_shared<Direct3D>();
  d3d->ddraw = Held<com::Object>(ddraw);
  return com::Publish(d3d, Direct3DVtable());
}

// Clears the shared pointer only if it is this device's, since another may have become active
// meanwhile. Without this, Dev would compare against a dead object.
Device::~Device() {
  if (St().device == this) St().device = nullptr;
}

// The surface must not be empty. The shared state gets a plain pointer, and the Held in target
// keeps the surface behind it. That member is replaced last, so the old target is let go only
// after the state and the binding have moved to the new one.
void Device::SetTarget(Held<Surface> surface) {
  surface->drawn_into = true;
  St().render_target = surface.get();
  BindTarget();
  target = std::move(surface);
}

// Keeps three copies in step: the device's own for reading back and for Activate, the shared
// state's, and the drawing device's.
void Device::SetViewport(const gfx::Viewport& v) {
  viewport = St().viewport = v;
  Gfx().SetViewport(v);
}

// Calling it has an effect even from a getter: if another device was active, this one's whole
// state is sent out first. Handlers should therefore call it before they touch St() or Gfx() on
// the device's behalf.
Device& Dev(Ctx& c) {
  const uint32_t address = Arg32(c, 0);
  Device* device = com::As<Device>(address);
  if (!device) FatalF("IDirect3DDevice7 call on unknown object %08X", address);
  if (St().device != device) device->Activate();
  return *device;
}

}  // namespace recomp::ddraw
