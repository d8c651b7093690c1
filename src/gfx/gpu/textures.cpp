// Textures and depth buffers, and the way of pixels into them.
#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "base/find_in.h"
#include "gfx/gpu/device_impl.h"
#include "runtime/process/log.h"

namespace recomp::gfx::gpu {
namespace {

constexpr int kCubeFaces = 6;
constexpr int kLargestSide = 16384;  // SDL passes on whatever it is asked for

// What a region of a compressed texture comes to in whole blocks. Only the last may be cut off.
Rect InBlocks(const Rect& r, const Rect& bounds) {
  constexpr int kBlock = 4;
  const auto down = [](int x) { return x / kBlock * kBlock; };
  // The corner moves back to the start of its block, and the size is rounded up by itself. From 4
  // to 10 in a level 10 wide, the width of 6 becomes 8, which reaches 12 and is cut to 10.
  const int left = down(r.left), top = down(r.top);
  return Intersection(
      {left, top, left + down(r.width() + kBlock - 1), top + down(r.height() + kBlock - 1)},
      bounds);
}

// The format in which uploads are staged.
Format StagedFormat(Format fmt) {
  // What GpuFormat has no match for is decoded to 32-bit ARGB on the way. Everything else is
  // staged in its own layout.
  return GpuFormat(fmt) == kArgbFormat ? Format::A8R8G8B8 : fmt;
}

// In whole words, as FillTexture writes them.
size_t StagedSize(Format fmt, const Rect& r) {
  constexpr size_t kWord = sizeof(uint32_t);
  // Rounds up to a multiple of four: 18 bytes become 20, or five words.
  const size_t size = size_t{RowPitch(StagedFormat(fmt), r.width())} * RowCount(fmt, r.height());
  return (size + kWord - 1) / kWord * kWord;
}

int Levels(int wanted, int w, int h) {
  // The bit width of the longer side is the number of halvings down to 1, counting the full size:
  // 640 gives 10 levels. The cast needs a side that is not negative, which the callers check
  // first.
  const auto full_chain = static_cast<int>(std::bit_width(static_cast<unsigned>(std::max(w, h))));
  return wanted < 1 ? full_chain : std::min(wanted, full_chain);
}

}  // namespace

SDL_GPUTextureFormat GpuFormat(Format fmt) {
  using enum Format;
  switch (fmt) {
    case DXT1:
      return SDL_GPU_TEXTUREFORMAT_BC1_RGBA_UNORM;
    // DXT2 and DXT3 have the same block layout and differ only in whether the colour is
    // premultiplied, which the GPU format does not record. The same goes for DXT4 and DXT5.
    case DXT2:
    case DXT3:
      return SDL_GPU_TEXTUREFORMAT_BC2_RGBA_UNORM;
    case DXT4:
    case DXT5:
      return SDL_GPU_TEXTUREFORMAT_BC3_RGBA_UNORM;
    case R16F:
      return SDL_GPU_TEXTUREFORMAT_R16_FLOAT;
    case G16R16F:
      return SDL_GPU_TEXTUREFORMAT_R16G16_FLOAT;
    case A16B16G16R16F:
      return SDL_GPU_TEXTUREFORMAT_R16G16B16A16_FLOAT;
    case R32F:
      return SDL_GPU_TEXTUREFORMAT_R32_FLOAT;
    case G32R32F:
      return SDL_GPU_TEXTUREFORMAT_R32G32_FLOAT;
    case A32B32G32R32F:
      return SDL_GPU_TEXTUREFORMAT_R32G32B32A32_FLOAT;
    default:
      return kArgbFormat;
  }
}

// Compressed formats all count as having alpha, DXT1 too, as its blocks can hold transparent
// texels.
bool HasAlpha(Format fmt) {
  using enum Format;
  constexpr Format kWithAlpha[] = {A8R8G8B8, A1R5G5B5,      A4R4G4B4,     A8,
                                   A8L8,     A16B16G16R16F, A32B32G32R32F};
  return IsCompressed(fmt) || std::ranges::count(kWithAlpha, fmt) > 0;
}

Rect GpuDevice::Tex::Bounds(int level) const {
  // Sides halve with each level but stop at 1: 8x2 at level 2 is 2x1. Without a texture the bounds
  // are empty, so whatever is clipped to them vanishes.
  return tex ? Rect{0, 0, std::max(1, w >> level), std::max(1, h >> level)} : Rect{};
}

// Makes what `texture` describes, or leaves the reason in SDL's error.
bool GpuDevice::Allocate(Tex& texture, SDL_GPUTextureUsageFlags usage) {
  const SDL_GPUTextureCreateInfo info{
      .type = texture.cube ? SDL_GPU_TEXTURETYPE_CUBE : SDL_GPU_TEXTURETYPE_2D,
      .format = texture.gpu_format,
      .usage = usage | (texture.rt ? SDL_GPU_TEXTUREUSAGE_COLOR_TARGET : 0),
      .width = static_cast<uint32_t>(texture.w),
      .height = static_cast<uint32_t>(texture.h),
      .layer_count_or_depth = texture.cube ? kCubeFaces : 1u,
      .num_levels = static_cast<uint32_t>(texture.levels)};
  // The sizes are checked as signed numbers, because in `info` a negative one has already wrapped
  // to a huge one. CreateDepth relies on this check, having none of its own. SDL_SetError returns
  // false, which is what the caller gets.
  if (std::min(texture.w, texture.h) < 1 || std::max(texture.w, texture.h) > kLargestSide) {
    return SDL_SetError("no texture has that size");
  }
  if ((texture.rt && IsCompressed(texture.fmt)) ||
      !SDL_GPUTextureSupportsFormat(dev_.get(), info.format, info.type, info.usage)) {
    return SDL_SetError("the format cannot be used for that");
  }
  // The create functions here already hold mu_, so the order is mu_, objects_mu_, queue_mu_.
  // Taking them in another order elsewhere could deadlock.
  const Lock objects_lock(objects_mu_);
  const std::lock_guard queue_lock(queue_mu_);
  texture.tex = Own(SDL_CreateGPUTexture(dev_.get(), &info));
  return texture.tex != nullptr;
}

// Depth buffers draw from the same counter, so a texture and a depth buffer do not share an id.
// The create functions return 0 for failure.
TextureId GpuDevice::Add(Tex texture) {
  textures_.emplace(next_id_, std::move(texture));
  return next_id_++;
}

const GpuDevice::Tex* GpuDevice::Find(TextureId id) const {
  return FindIn(textures_, id);
}

TextureId GpuDevice::CreateTexture(int w, int h, int levels, Format fmt, bool rt) {
  const Lock lock(mu_);
  if (w < 1 || h < 1) return 0;
  Tex texture{nullptr, w, h, Levels(levels, w, h), GpuFormat(fmt), fmt, rt};
  if (!Allocate(texture, SDL_GPU_TEXTUREUSAGE_SAMPLER)) {
    WarnF("gfx: CreateTexture %dx%d x%d fmt %u failed: %s\n", w, h, texture.levels,
          static_cast<unsigned>(fmt), SDL_GetError());
    return 0;
  }
  if (fmt == Format::P8) WarnF("gfx: P8 texture (no palette support): drawn as magenta\n");
  return Add(std::move(texture));
}

TextureId GpuDevice::CreateCubeTexture(int size, int levels, Format fmt) {
  const Lock lock(mu_);
  if (size < 1) return 0;
  Tex texture{nullptr, size, size, Levels(levels, size, size), GpuFormat(fmt), fmt};
  // This has to be set before Allocate, which takes the type and the six layers from it.
  texture.cube = true;
  if (!Allocate(texture, SDL_GPU_TEXTUREUSAGE_SAMPLER)) {
    WarnF("gfx: CreateCubeTexture %d x%d fmt %u failed: %s\n", size, texture.levels,
          static_cast<unsigned>(fmt), SDL_GetError());
    return 0;
  }
  return Add(std::move(texture));
}

void GpuDevice::DestroyTexture(TextureId id) {
  const Lock lock(mu_), objects_lock(objects_mu_);
  const Tex* texture = Find(id);
  if (!texture) return;
  // Queued work still points at the texture, so it must go out before the texture does. Pending
  // does not cover uploads, hence the second question.
  if (Pending(texture->get()) || batch_.UploadsTo(texture->get())) Flush();
  for (ColorTarget& target : current_colors_) {
    if (target.tex == id) target = {};
  }
  // The slots have to be cleared by now, or BindTarget would find the texture again. If the front
  // is bound instead, the cleared slots take effect at the next Rebind.
  if (pass_.Has(texture->get())) BindTarget();
  std::ranges::replace(stage_tex_, id, 0u);
  fs_dirty_ = true;
  // Erasing comes last, as `texture` points into the map.
  textures_.erase(id);
}

// Whether the batch clears, draws into or samples the texture.
bool GpuDevice::Pending(const SDL_GPUTexture* texture) const {
  // Being bound is not enough: without queued draws the pass has nothing to do with the texture
  // yet.
  return (batch_.Draws() && pass_.Has(texture)) || batch_.Samples(texture);
}

// Gives the room for the pixels. Uploads keep their order among themselves.
uint32_t* GpuDevice::QueueUpload(const Region& to, size_t size) {
  constexpr size_t kMostStaged = 32 << 20;  // nothing else flushes while the window is hidden
  // Draws queued earlier must still see the old pixels, so they are sent before the new ones are
  // staged.
  if (Pending(to.tex)) Flush();
  // A game may draw many frames while a slow display takes one.
  if (uint32_t* const room = batch_.OutdatedUpload(to)) return room;
  // The size is taken before this upload is added, so the total can pass the limit by one upload.
  if (batch_.upload_bytes.bytes().size() > kMostStaged) Flush();
  return batch_.ReserveUpload(to, size, false);
}

void GpuDevice::Update(TextureId id, int layer, int level, const Rect& r, const void* src,
                       uint32_t pitch) {
  const Lock lock(mu_);
  const Tex* texture = Find(id);
  if (!texture || level < 0 || level >= texture->levels) return;
  // A plain texture has layer 0 only. Bad levels and layers are ignored without a word.
  if (layer < 0 || layer >= (texture->cube ? kCubeFaces : 1)) return;
  Rect c = Intersection(r, texture->Bounds(level));
  if (c.empty()) return;

  const Format fmt = texture->fmt;
  // `src` starts at the corner of `r`, not of the clipped part. If `r` begins at x = -2, reading
  // has to start two pixels in. This is worked out before InBlocks changes `c`.
  const uint8_t* row = static_cast<const uint8_t*>(src) + OffsetIn(r, c, pitch, fmt);
  if (IsCompressed(fmt)) c = InBlocks(c, texture->Bounds(level));
  uint32_t* out = QueueUpload({texture->get(), c, level, layer}, StagedSize(fmt, c));
  const uint32_t row_size = RowPitch(StagedFormat(fmt), c.width());
  // A row of a compressed format is a row of blocks, so a height of 16 takes four rounds. The
  // source advances by the caller's pitch, while staged rows lie close together.
  for (uint32_t y = 0; y < RowCount(fmt, c.height()); ++y, row += pitch) {
    if (StagedFormat(fmt) == fmt) {
      std::memcpy(reinterpret_cast<uint8_t*>(out) + size_t{y} * row_size, row, row_size);
    } else {
      DecodeRow(row, fmt, out + size_t{y} * c.width(), c.width());
    }
  }
}

void GpuDevice::UpdateTexture(TextureId id, int level, const Rect& r, const void* src,
                              uint32_t pitch) {
  Update(id, 0, level, r, src, pitch);
}

void GpuDevice::UpdateCubeTexture(TextureId id, int face, int level, const Rect& r, const void* src,
                                  uint32_t pitch) {
  Update(id, face, level, r, src, pitch);
}

void GpuDevice::FillTexture(TextureId id, const Rect& r, uint32_t argb) {
  const Lock lock(mu_);
  const Tex* texture = Find(id);
  if (!texture) return;
  Rect c = Intersection(r, texture->Bounds());
  if (c.empty()) return;
  if (IsCompressed(texture->fmt)) c = InBlocks(c, texture->Bounds());
  const size_t size = StagedSize(texture->fmt, c);
  // The word is repeated as it is, without conversion: one pixel each where ARGB is staged, mere
  // bits in other formats. A 64x64 ARGB area takes 16384 bytes, or 4096 words.
  std::fill_n(QueueUpload({texture->get(), c}, size), size / sizeof argb, argb);
}

DepthId GpuDevice::CreateDepth(int w, int h, Format fmt) {
  const Lock lock(mu_);
  // Formats not named below get depth with stencil.
  Tex depth{.w = w, .h = h, .gpu_format = depth24s8_, .fmt = fmt};
  if (fmt == Format::D16) depth.gpu_format = SDL_GPU_TEXTUREFORMAT_D16_UNORM;
  if (fmt == Format::D24X8) depth.gpu_format = depth24_;
  if (fmt == Format::D32) depth.gpu_format = SDL_GPU_TEXTUREFORMAT_D32_FLOAT;
  if (!Allocate(depth, SDL_GPU_TEXTUREUSAGE_DEPTH_STENCIL_TARGET)) {
    WarnF("gfx: CreateDepth %dx%d fmt %u failed: %s\n", w, h, static_cast<unsigned>(fmt),
          SDL_GetError());
    return 0;
  }
  // Its memory still holds what was there before.
  const SDL_GPUDepthStencilTargetInfo zeros{.texture = depth.get(),
                                            .load_op = SDL_GPU_LOADOP_CLEAR,
                                            .store_op = SDL_GPU_STOREOP_STORE,
                                            .stencil_load_op = SDL_GPU_LOADOP_CLEAR,
                                            .stencil_store_op = SDL_GPU_STOREOP_STORE};
  const Recording commands = Commands();
  // The pass draws nothing; beginning it is what clears. The clear values are left out above and
  // are therefore zero. The batch can wait, as nothing in it can know this buffer yet.
  SDL_EndGPURenderPass(SDL_BeginGPURenderPass(commands, nullptr, 0, &zeros));
  Submit(commands);
  depths_.emplace(next_id_, std::move(depth));
  return next_id_++;
}

void GpuDevice::DestroyDepth(DepthId id) {
  const Lock lock(mu_), objects_lock(objects_mu_);
  if (!depths_.contains(id)) return;
  if (id == current_depth_) {
    current_depth_ = 0;
    // Bind sees the depth change and flushes the draws that used it, before it is erased. A buffer
    // that is not current needs no flush, since that happened when it was replaced.
    BindTarget();
  }
  depths_.erase(id);
}

}  // namespace recomp::gfx::gpu
