// Makes the surface that a game's description asks for.
#include <algorithm>
#include <bit>

#include "hle/ddraw/common.h"
#include "hle/ddraw/pixel_format.h"
#include "hle/ddraw/state.h"
#include "hle/ddraw/surface.h"
#include "runtime/process/log.h"

namespace recomp::ddraw {
namespace {

using gfx::Format;
using Kind = Surface::Kind;

// Turns the guest's surface description into a Surface or an error code. The handler reads the
// description into a Request, and Make picks a maker by its capability bits. The makers take the
// Request by value and settle size, format and capabilities in it; NewSurface then copies these
// into the Surface and into the description that the surface keeps, so such changes must come
// before it. Textures and offscreen surfaces also get guest memory here, while primary and depth
// surfaces do not.
constexpr uint32_t kInVideoMemory = kDDSCAPS_VIDEOMEMORY | kDDSCAPS_LOCALVIDMEM;

// The description, with 0 and Unknown for what it does not give.
struct Request {
  // Has reads desc, so desc must stay the first member: members are initialised in the order of
  // their declaration.
  explicit Request(const guest::DDSURFACEDESC2& description)
      : desc(description),
        caps(desc.ddsCaps.dwCaps),
        caps2(desc.ddsCaps.dwCaps2),
        width(Has(kDDSD_WIDTH) ? static_cast<int>(desc.dwWidth) : 0),
        height(Has(kDDSD_HEIGHT) ? static_cast<int>(desc.dwHeight) : 0),
        fmt(Has(kDDSD_PIXELFORMAT) ? FormatFromPixelFormat(desc.ddpfPixelFormat)
                                   : Format::Unknown) {}

  bool Has(uint32_t field) const { return desc.dwFlags & field; }
  // Also turns away sizes too large for an int: a width of 0xFFFFFFFF has become -1.
  bool HasSize() const { return width > 0 && height > 0; }
  bool FitsDevice() const { return std::max(width, height) <= kMaxDeviceSide; }

  guest::DDSURFACEDESC2 desc;
  uint32_t caps, caps2;
  int width, height;
  Format fmt;
};

// What was made of it; a failure leaves nothing behind.
struct Made {
  // Both constructors are implicit on purpose of use: a maker can return either a surface or an
  // error code directly.
  Made(Held<Surface> made) : surface(std::move(made)) {}
  Made(uint32_t error) : result(error) {}

  Held<Surface> surface;
  uint32_t result = kDD_OK;
};

uint32_t SurfaceVtable() {
  // clang-format off
  return com::Vtable("ddraw.dll", "IDirectDrawSurface7", {
      "QueryInterface", "AddRef", "Release", "AddAttachedSurface", "AddOverlayDirtyRect", "Blt",
      "BltBatch", "BltFast", "DeleteAttachedSurface", "EnumAttachedSurfaces", "EnumOverlayZOrders",
      "Flip", "GetAttachedSurface", "GetBltStatus", "GetCaps", "GetClipper", "GetColorKey", "GetDC",
      "GetFlipStatus", "GetOverlayPosition", "GetPalette", "GetPixelFormat", "GetSurfaceDesc",
      "Initialize", "IsLost", "Lock", "ReleaseDC", "Restore", "SetClipper", "SetColorKey",
      "SetOverlayPosition", "SetPalette", "Unlock", "UpdateOverlay", "UpdateOverlayDisplay",
      "UpdateOverlayZOrder", "GetDDInterface", "PageLock", "PageUnlock", "SetSurfaceDesc",
      "SetPrivateData", "GetPrivateData", "FreePrivateData", "GetUniquenessValue",
      "ChangeUniquenessValue", "SetPriority", "GetPriority", "SetLOD", "GetLOD"});
  // clang-format on
}

Held<Surface> NewSurface(Kind kind, const Request& request) {
  auto surface = std::make_shared<Surface>();
  surface->kind = kind;
  surface->width = request.width;
  surface->height = request.height;
  surface->fmt = request.fmt;
  surface->desc = {
      .dwSize = sizeof(guest::DDSURFACEDESC2),
      .dwFlags = kDDSD_CAPS | kDDSD_HEIGHT | kDDSD_WIDTH | kDDSD_PITCH | kDDSD_PIXELFORMAT,
      .dwHeight = static_cast<uint32_t>(request.height),
      .dwWidth = static_cast<uint32_t>(request.width),
      .lPitch = static_cast<int32_t>(gfx::RowPitch(request.fmt, request.width)),
      .ddpfPixelFormat = PixelFormatFromFormat(request.fmt),
      .ddsCaps = {request.caps, request.caps2}};
  // Comes after the fields are filled in, so that the object is complete by the time it has a
  // guest address.
  com::Publish(surface, SurfaceVtable());
  return Held<Surface>::Adopt(std::move(surface));
}

// One whose pixels lie on the guest's heap. Empty when there is no room for them.
Held<Surface> NewSurfaceInMemory(Kind kind, const Request& request) {
  Held<Surface> surface = NewSurface(kind, request);
  if (!surface->AllocMem()) return {};
  // NewSurface worked the pitch out from format and width. The one that AllocMem settled on
  // replaces it, since the guest steps through the rows by this number.
  surface->desc.lPitch = static_cast<int32_t>(surface->pitch);
  if (request.Has(kDDSD_CKSRCBLT)) {
    surface->has_ck_src = true;
    surface->ck_src = request.desc.ddckCKSrcBlt;
  }
  return surface;
}

Made MakePrimary(Request request) {
  State& st = St();
  Gfx();
  // Size and format are those of the screen, whatever the description says.
  request.width = st.frame().width();
  request.height = st.frame().height();
  request.fmt = ScreenFormat(st.mode_bpp);
  request.caps |= kDDSCAPS_FRONTBUFFER | kInVideoMemory;
  Held<Surface> primary = NewSurface(Kind::Primary, request);
  // With no back buffer the primary serves as both. These are plain pointers and do not keep the
  // surface alive.
  st.primary = st.backbuffer = primary.get();

  const uint32_t count = request.Has(kDDSD_BACKBUFFERCOUNT) ? request.desc.dwBackBufferCount : 0;
  if (count == 0) return primary;
  if (count != 1) WarnF("ddraw: %u back buffers requested; presenting through one\n", count);
  primary->desc.dwFlags |= kDDSD_BACKBUFFERCOUNT;
  // The surface reports the number that was asked for, though only one back buffer is made: a
  // request for 2 reads back as 2.
  primary->desc.dwBackBufferCount = count;
  // The back buffer starts from the primary's capabilities, so the bits that mark a front surface
  // have to go first. The video memory bits stay.
  request.caps &= ~(kDDSCAPS_PRIMARYSURFACE | kDDSCAPS_FRONTBUFFER);
  request.caps |= kDDSCAPS_BACKBUFFER;
  // The primary's attached list owns the back buffer, which st.backbuffer only points to.
  st.backbuffer = primary->attached.emplace_back(NewSurface(Kind::BackBuffer, request)).get();
  BorrowedTarget().Clear(nullptr, gfx::kClearColor, 0xFF000000, 1);
  return primary;
}

Made MakeZBuffer(Request request) {
  if (!request.HasSize()) return kDDERR_INVALIDPARAMS;
  if (!request.FitsDevice()) return kDDERR_OUTOFVIDEOMEMORY;
  if (request.fmt == Format::Unknown) {
    // Without a usable pixel format the bit depth decides. It is read from the field that
    // otherwise holds the mipmap count: 24 or 32 gives D24X8, while 16 or no depth at all gives
    // D16.
    const bool deep = request.Has(kDDSD_ZBUFFERBITDEPTH) && request.desc.dwMipMapCount != 16;
    request.fmt = deep ? Format::D24X8 : Format::D16;
  }
  request.caps |= kInVideoMemory;
  Held<Surface> surface = NewSurface(Kind::ZBuffer, request);
  surface->depth = Gfx().CreateDepth(request.width, request.height, request.fmt);
  if (!surface->depth) return kDDERR_OUTOFVIDEOMEMORY;
  return surface;
}

// No more than it takes to get down to one pixel.
int LevelCount(const Request& request) {
  if (!(request.caps & kDDSCAPS_MIPMAP)) return 1;
  // The bit width of the longer side is the length of a full chain: 256x64 gives 9 levels, from
  // 256 down to 1.
  const uint32_t all =
      std::bit_width(static_cast<uint32_t>(std::max(request.width, request.height)));
  const uint32_t asked = request.Has(kDDSD_MIPMAPCOUNT) ? request.desc.dwMipMapCount : all;
  // For 256x64 a request for 20 levels becomes 9, and one for 0 becomes 1. Make has already
  // refused empty sizes, so the upper bound is at least 1.
  return static_cast<int>(std::clamp(asked, 1u, all));
}

Made MakeTexture(Request request) {
  if (!request.FitsDevice()) return kDDERR_OUTOFVIDEOMEMORY;
  const int levels = LevelCount(request);
  const gfx::TextureId tex = Gfx().CreateTexture(request.width, request.height, levels, request.fmt,
                                                 request.caps & kDDSCAPS_3DDEVICE);
  if (!tex) return kDDERR_OUTOFVIDEOMEMORY;
  // Holds no pointer, only the deleter. Every level keeps a copy, so the device's texture goes
  // with the last of them, or at once when a level fails below. The drawing device may be gone by
  // then, hence the check.
  const std::shared_ptr<void> owner(nullptr, [tex](void*) {
    if (St().gfx) St().gfx->DestroyTexture(tex);
  });

  const bool managed = request.caps2 & (kDDSCAPS2_TEXTUREMANAGE | kDDSCAPS2_D3DTEXTUREMANAGE);
  // A managed texture is reported as outside video memory, even if the game asked for both; any
  // other is reported as inside it.
  request.caps = managed ? request.caps & ~kInVideoMemory : request.caps | kInVideoMemory;
  Held<Surface> chain;  // from its smallest level up
  // Smallest first, because each level is moved into the attached list of the next larger one.
  // Holding level 0 thus holds the whole chain.
  for (int level = levels - 1; level >= 0; --level) {
    Request of_level = request;
    // The shorter side reaches 1 first and stays there: level 7 of 256x64 is 2x1, not 2x0.
    of_level.width = std::max(request.width >> level, 1);
    of_level.height = std::max(request.height >> level, 1);
    if (level > 0) of_level.caps2 |= kDDSCAPS2_MIPMAPSUBLEVEL;
    Held<Surface> surface = NewSurfaceInMemory(Kind::Texture, of_level);
    if (!surface) return kDDERR_OUTOFMEMORY;
    surface->tex = tex;
    surface->tex_owner = owner;
    surface->level = level;
    surface->Push(surface->bounds());  // the device's memory still holds what was there before
    if (chain) surface->attached.push_back(std::move(chain));
    chain = std::move(surface);
  }
  if (levels > 1) {
    // By now chain is level 0, the only level whose description gives the count.
    chain->desc.dwFlags |= kDDSD_MIPMAPCOUNT;
    chain->desc.dwMipMapCount = static_cast<uint32_t>(levels);
  }
  return chain;
}

Made MakeOffscreen(Request request) {
  // What was not asked to be in video memory says that it is in system memory. The pixels lie on
  // the guest's heap either way.
  if (!(request.caps & kDDSCAPS_VIDEOMEMORY)) request.caps |= kDDSCAPS_SYSTEMMEMORY;
  Held<Surface> surface = NewSurfaceInMemory(Kind::Offscreen, request);
  if (!surface) return kDDERR_OUTOFMEMORY;
  return surface;
}

Made Make(Request request) {
  // Primary and depth surfaces come first because they settle their own format, and the checks
  // below would refuse some that are valid.
  if (request.caps & kDDSCAPS_PRIMARYSURFACE) return MakePrimary(request);
  if (request.caps & kDDSCAPS_ZBUFFER) return MakeZBuffer(request);
  // A format left out means that of the screen. One that was given but not recognised stays
  // Unknown and is refused.
  if (!request.Has(kDDSD_PIXELFORMAT)) request.fmt = ScreenFormat(St().mode_bpp);
  if (request.fmt == Format::Unknown) {
    const guest::DDPIXELFORMAT& pf = request.desc.ddpfPixelFormat;
    WarnF("ddraw: unsupported pixel format flags %08X bits %u\n", pf.dwFlags, pf.dwRGBBitCount);
    return kDDERR_INVALIDPIXELFORMAT;
  }
  if (!request.HasSize()) return kDDERR_INVALIDPARAMS;
  return request.caps & kDDSCAPS_TEXTURE ? MakeTexture(request) : MakeOffscreen(request);
}

uint64_t hle_DD7_CreateSurface(Ctx& c) {
  const Request request(Rd<guest::DDSURFACEDESC2>(Arg32(c, 1)));
  const uint32_t out = Arg32(c, 2);
  if (g_trace) {
    TraceF("  CreateSurface caps %08X/%08X %dx%d fmt %u flags %08X\n", request.caps, request.caps2,
           request.width, request.height, static_cast<uint32_t>(request.fmt), request.desc.dwFlags);
  }
  const Made made = Make(request);
  // Runs after a failure too, with the empty surface; the error itself goes back as the return
  // value.
  HandOut(made.surface.address(), out);
  return made.result;
}
const Export r_CreateSurface("IDirectDraw7::CreateSurface", 4, hle_DD7_CreateSurface);

}  // namespace
}  // namespace recomp::ddraw
