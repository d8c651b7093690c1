// The graphics card that Direct3D describes to the game: its devices and its formats.
#include <cstddef>
#include <initializer_list>

#include "hle/ddraw/common.h"
#include "hle/ddraw/direct3d.h"
#include "hle/ddraw/pixel_format.h"
#include "runtime/threads/thread.h"

namespace recomp::ddraw {
namespace {

using enum gfx::Format;

// Describes two devices, one with hardware transform and lighting and one without, and the depth
// and texture formats they take. DeviceDesc builds the description for both EnumDevices and
// GetCaps, so a device reports the same abilities after creation as when it was offered. The
// enumerations copy one entry at a time into a CallbackRecord in guest memory and call the guest
// with its address, until the list ends or the callback returns 0.
constexpr guest::D3DPRIMCAPS kPrimitiveCaps{.dwSize = sizeof(guest::D3DPRIMCAPS),
                                            .dwMiscCaps = 0x72,
                                            .dwRasterCaps = 0x336191,
                                            .dwZCmpCaps = 0xFF,
                                            .dwSrcBlendCaps = 0x1FFF,
                                            .dwDestBlendCaps = 0x1FFF,
                                            .dwAlphaCmpCaps = 0xFF,
                                            .dwShadeCaps = 0x84208,
                                            .dwTextureCaps = 0xC8D,
                                            .dwTextureFilterCaps = 0x703073F,
                                            .dwTextureBlendCaps = 0xFF,
                                            .dwTextureAddressCaps = 0x1F};

uint64_t hle_D3D7_EnumDevices(Ctx& c) {
  // The three parts lie in one record so that a single guest block holds them all. The guest gets
  // a separate address for each.
  struct Offer {
    char description[96];
    char name[32];
    guest::D3DDEVICEDESC7 desc;
  };
  const Offer offers[] = {
      {"Microsoft Direct3D Hardware acceleration through Direct3D HAL", "Direct3D HAL",
       DeviceDesc(false)},
      {"Microsoft Direct3D Hardware Transform and Lighting acceleration capable device",
       "Direct3D T&L HAL", DeviceDesc(true)},
  };
  const uint32_t callback = Arg32(c, 1);
  const uint32_t context = Arg32(c, 2);
  const CallbackRecord<Offer> record;
  for (const Offer& offer : offers) {
    // Both offers use the same block, so the second overwrites the first. Writing it anew also
    // undoes whatever the callback changed in it.
    const gaddr at = record.Put(offer);
    // Offsets in the host's struct serve as guest offsets, since Put copies it byte for byte: the
    // name is 96 bytes in, the description 128.
    const gaddr name = at + offsetof(Offer, name);
    const gaddr desc = at + offsetof(Offer, desc);
    // 0 is the callback's way to say that it has seen enough. The enumeration still counts as a
    // success.
    if (CallGuest(c, callback, {at, name, desc, context}) == 0) break;
  }
  return kD3D_OK;
}
const Export r_EnumDevices("IDirect3D7::EnumDevices", 3, hle_D3D7_EnumDevices);

uint64_t hle_Dev7_GetCaps(Ctx& c) {
  // The flag kept in the device picks the description, so this matches the kind of device it is.
  Wr(Arg32(c, 1), DeviceDesc(Dev(c).tnl));
  return kD3D_OK;
}
const Export r_GetCaps("IDirect3DDevice7::GetCaps", 2, hle_Dev7_GetCaps);

uint32_t EnumFormats(Ctx& c, uint32_t callback, uint32_t context,
                     std::initializer_list<gfx::Format> formats) {
  const CallbackRecord<guest::DDPIXELFORMAT> record;
  for (const gfx::Format format : formats) {
    // Each format is turned into the guest's pixel format record just before its call. The
    // callback gets that record's address and the game's context, untouched.
    if (CallGuest(c, callback, {record.Put(PixelFormatFromFormat(format)), context}) == 0) break;
  }
  return kD3D_OK;
}

uint64_t hle_D3D7_EnumZBufferFormats(Ctx& c) {
  const uint32_t callback = Arg32(c, 2);
  const uint32_t context = Arg32(c, 3);
  // Argument 1, which names the device, is not looked at: both devices have the same depth
  // formats.
  return EnumFormats(c, callback, context, {D16, D24X8, D24S8});
}
const Export r_EnumZBufferFormats("IDirect3D7::EnumZBufferFormats", 4, hle_D3D7_EnumZBufferFormats);

uint64_t hle_Dev7_EnumTextureFormats(Ctx& c) {
  const uint32_t callback = Arg32(c, 1);
  const uint32_t context = Arg32(c, 2);
  return EnumFormats(
      c, callback, context,
      {A8R8G8B8, X8R8G8B8, R5G6B5, X1R5G5B5, A1R5G5B5, A4R4G4B4, DXT1, DXT2, DXT3, DXT4, DXT5});
}
const Export r_EnumTextureFormats("IDirect3DDevice7::EnumTextureFormats", 3,
                                  hle_Dev7_EnumTextureFormats);

}  // namespace

guest::D3DDEVICEDESC7 DeviceDesc(bool tnl) {
  constexpr uint32_t kHardwareTransformAndLighting = 0x10000;
  // The flag changes three fields: this one, the GUID and the vertex processing abilities. They
  // must change together, or the description would contradict itself. Here 0xABE51 becomes 0xBBE51
  // with it.
  return {.dwDevCaps = 0xABE51 | (tnl ? kHardwareTransformAndLighting : 0),
          .dpcLineCaps = kPrimitiveCaps,
          .dpcTriCaps = kPrimitiveCaps,
          .dwDeviceRenderBitDepth = kDDBD_16 | kDDBD_32,
          .dwDeviceZBufferBitDepth = kDDBD_16 | kDDBD_24 | kDDBD_32,
          .dwMinTextureWidth = 1,
          .dwMinTextureHeight = 1,
          .dwMaxTextureWidth = 2048,
          .dwMaxTextureHeight = 2048,
          .dwMaxTextureRepeat = 8192,
          .dwMaxTextureAspectRatio = 2048,
          .dwMaxAnisotropy = 16,
          .dvGuardBandLeft = -8192,
          .dvGuardBandTop = -8192,
          .dvGuardBandRight = 8192,
          .dvGuardBandBottom = 8192,
          .dwStencilCaps = 0xFF,
          .dwFVFCaps = 0x80008,
          .dwTextureOpCaps = 0x3FFFFFF,
          .wMaxTextureBlendStages = Device::kStages,
          .wMaxSimultaneousTextures = 4,
          .dwMaxActiveLights = 8,
          .dvMaxVertexW = 1e10f,
          .deviceGUID = tnl ? kIID_IDirect3DTnLHalDevice : kIID_IDirect3DHALDevice,
          .wMaxUserClipPlanes = 6,
          .wMaxVertexBlendMatrices = 4,
          .dwVertexProcessingCaps = tnl ? 0x3Bu : 0};
}

}  // namespace recomp::ddraw
