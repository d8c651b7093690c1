// The device's own drawing: clears and 2-D images, as rectangles through the fixed-function
// shaders.
#include <algorithm>
#include <optional>

#include "base/little_endian.h"
#include "gfx/gpu/device_impl.h"
#include "gfx/stretch.h"
#include "runtime/process/log.h"

namespace recomp::gfx::gpu {
namespace {

constexpr uint32_t kColoredFvf = kFvfXyzRhw | kFvfDiffuse;
struct ColoredVertex {
  float x, y, z, rhw;
  uint32_t diffuse;
};
constexpr uint32_t kTexturedFvf = kFvfXyzRhw | kFvfTex1;
struct TexturedVertex {
  float x, y, z, rhw;
  float u, v;
};

// The images of a batch stand side by side on shelves, which fill the pages of a pool. A shelf is
// one upload: the GPU comes to a halt between two.
constexpr size_t kPoolPages = 16;
constexpr int kPageSide = 512;

// Draws `r` as two triangles. `vertex` gives a corner all but its position.
template <class MakeVertex>
void RecordRect(Batch& batch, Cmd cmd, const Rect& r, MakeVertex vertex) {
  const auto corner = [&](int x, int y) {
    auto made = vertex(x, y);
    made.x = static_cast<float>(x) - 0.5f;  // whole numbers are the centres of pixels
    made.y = static_cast<float>(y) - 0.5f;
    made.rhw = 1;
    return made;
  };
  const std::array corners = {corner(r.left, r.top),     corner(r.right, r.top),
                              corner(r.left, r.bottom),  corner(r.right, r.top),
                              corner(r.right, r.bottom), corner(r.left, r.bottom)};
  cmd.count = corners.size();
  cmd.first = batch.AppendVertices(corners.data(), cmd.count, sizeof corners[0]);
  batch.Record(cmd);
}

size_t ArgbSize(const Rect& r) {
  return sizeof(uint32_t) * r.width() * r.height();
}

PipelineKey ClearKey(PipelineKey key, uint32_t flags) {
  if (!(flags & kClearColor)) key.write_mask = 0;
  key.depth_test = key.depth_write = (flags & kClearDepth) != 0;
  if (flags & kClearStencil) {
    key.stencil = true;
    key.s_fail = key.s_zfail = key.s_pass = SDL_GPU_STENCILOP_REPLACE;
    key.s_read = key.s_write = 0xFF;
  }
  return key;
}

}  // namespace

struct GpuDevice::Image {
  const void* src;
  uint32_t pitch;
  Format fmt;
  Rect sr;
  std::optional<uint32_t> key;
  bool blend = false;

  // As ARGB, with the keyed pixels transparent, inside a frame of `border` repeated pixels.
  void Convert(uint32_t* out, int out_width, int border) const {
    const int w = sr.width();
    const uint32_t size = RowPitch(fmt, 1);
    for (int y = -border; y < sr.height() + border; ++y, out += out_width) {
      const int64_t row_index = sr.top + std::clamp(y, 0, sr.height() - 1);
      const uint8_t* row =
          static_cast<const uint8_t*>(src) + row_index * pitch + int64_t{sr.left} * size;
      const std::span pixels(out + border, static_cast<size_t>(w));
      DecodeRow(row, fmt, pixels.data(), pixels.size());
      if (!blend && HasAlpha(fmt)) MakeOpaque(pixels);
      for (int x = 0; key && x < w; ++x, row += size) {
        if ((size == 2 ? le::ReadU16(row) : RawPixel(row, fmt)) == *key) pixels[x] = 0;
      }
      std::fill_n(out, border, pixels.front());
      std::fill_n(out + border + w, border, pixels.back());
    }
  }
};

// A draw that shows its vertices' colour, or the texture that the caller puts into stage 0.
Cmd GpuDevice::InternalCmd(uint32_t fvf, bool alpha_test) {
  VsUniforms vs{};
  PatchLayout(vs, DecodeFvf(fvf, FvfStride(fvf)));

  const bool textured = fvf == kTexturedFvf;
  FsUniforms fs{};
  fs.color[0] = fs.alpha[0] = {d3d::kOpSelectArg1, textured ? d3d::kArgTexture : d3d::kArgDiffuse};
  fs.stage[0] = {.textured = textured, .divisor = -1};
  fs.color[1].op = d3d::kOpDisable;
  if (alpha_test) fs.alpha_func = d3d::kGreater;

  Cmd cmd = TargetCmd(vs, fs);
  cmd.stages.fill({dummy_.get(), Sampler(kNearestSampler)});
  return cmd;
}

void GpuDevice::Clear(uint32_t count, const Rect* rects, uint32_t flags, uint32_t color, float z,
                      uint32_t stencil) {
  const Lock lock(mu_);
  Rebind();
  flags &=
      kClearColor | (pass_.depth ? kClearDepth : 0) | (pass_.formats.stencil() ? kClearStencil : 0);
  if (!flags) return;
  z = ValidDepth(z);

  const Rect area = DrawableArea(true);
  for (const Rect& asked : count&& rects ? std::span(rects, count) : std::span(&area, 1)) {
    const Rect r = Intersection(asked, area);
    if (r.empty()) continue;
    if (r == pass_.bounds() && batch_.cmds.empty()) {  // the render pass can begin with it
      const Color c = Argb(color);
      if (flags & kClearColor) batch_.clear_color = {c.r, c.g, c.b, pass_.formats.alpha ? c.a : 1};
      if (flags & kClearDepth) batch_.clear_depth = z;
      if (flags & kClearStencil) batch_.clear_stencil = static_cast<uint8_t>(stencil);
      return;
    }
    if (flags & kClearColor && pass_.formats.count > 1) {
      FatalF("gfx: partial Clear of %d render targets is not supported",
             static_cast<int>(pass_.formats.count));
    }
    Cmd cmd = InternalCmd(kColoredFvf, false);
    cmd.key = ClearKey(cmd.key, flags);
    cmd.stencil_ref = static_cast<uint8_t>(stencil);
    RecordRect(batch_, cmd, r, [&](int, int) { return ColoredVertex{.z = z, .diffuse = color}; });
  }
}

// Begins a shelf that takes an image of this size, below the last one or on the next page. It may
// flush.
void GpuDevice::OpenShelf(int w, int h) {
  if (!shelf_.rect.empty() &&
      (w > shelf_.rect.right || shelf_.rect.bottom + h > blit_pool_[shelf_.page].h)) {
    shelf_ = {.page = shelf_.page + 1};
    if (shelf_.page == kPoolPages) Flush();
  }

  // Only a page that the batch does not use yet can be too small.
  if (shelf_.page == blit_pool_.size()) blit_pool_.emplace_back();
  Tex& page = blit_pool_[shelf_.page];
  if (w > page.w || h > page.h) {
    page.w = std::max({kPageSide, page.w, w});
    page.h = std::max({kPageSide, page.h, h});
    if (!Allocate(page, SDL_GPU_TEXTUREUSAGE_SAMPLER)) {
      FatalF("gfx: blit texture %dx%d: %s", page.w, page.h, SDL_GetError());
    }
  }
  const Rect rect{0, shelf_.rect.bottom, page.w, shelf_.rect.bottom + h};
  batch_.ReserveUpload({page.get(), rect}, ArgbSize(rect), rect.top == 0);
  shelf_ = {shelf_.page, rect, batch_.uploads.back().offset};
}

// Gives where on the shelf's page the image lies, without its border.
Rect GpuDevice::Shelve(const Image& image, int border) {
  const int w = image.sr.width() + 2 * border, h = image.sr.height() + 2 * border;
  if (shelf_.used + w > shelf_.rect.right || h > shelf_.rect.height()) OpenShelf(w, h);
  auto* pixels = reinterpret_cast<uint32_t*>(batch_.upload_bytes.at(shelf_.offset));
  image.Convert(pixels + shelf_.used, shelf_.rect.width(), border);
  const int left = shelf_.used + border, top = shelf_.rect.top + border;
  shelf_.used += w;
  return {left, top, left + image.sr.width(), top + image.sr.height()};
}

void GpuDevice::DrawImage(Image image, Rect dr) {
  const Rect visible = Intersection(dr, pass_.bounds());
  if (image.sr.empty() || visible.empty()) return;

  const bool scaled = Stretch{image.sr, dr}.scales();
  if (!scaled) {
    const auto left = static_cast<int32_t>(int64_t{image.sr.left} + visible.left - dr.left);
    const auto top = static_cast<int32_t>(int64_t{image.sr.top} + visible.top - dr.top);
    image.sr = {left, top, left + visible.width(), top + visible.height()};
    dr = visible;
  }
  // A plain copy, as each 2-D frame is, needs no draw unless it has to come after one.
  if (!scaled && !image.key && !image.blend && !batch_.Draws() &&
      pass_.formats.color[0] == kArgbFormat) {
    const Region to{pass_.colors[0].tex, dr, pass_.colors[0].level};
    return image.Convert(QueueUpload(to, ArgbSize(dr)), dr.width(), 0);
  }

  // Filtering reaches past the image's edge, where its neighbours on the page lie.
  const Rect place = Shelve(image, scaled ? 1 : 0);
  const Tex& page = blit_pool_[shelf_.page];

  Cmd cmd = InternalCmd(kTexturedFvf, image.key.has_value());
  cmd.stages[0] = {page.get(), Sampler(scaled ? kLinearSampler : kNearestSampler)};
  if (image.blend) {
    cmd.key.blend = true;
    cmd.key.src = SDL_GPU_BLENDFACTOR_SRC_ALPHA;
    cmd.key.dst = SDL_GPU_BLENDFACTOR_ONE_MINUS_SRC_ALPHA;
  }
  const double kx = image.sr.width() / (static_cast<double>(dr.right) - dr.left);
  const double ky = image.sr.height() / (static_cast<double>(dr.bottom) - dr.top);
  RecordRect(batch_, cmd, visible, [&](double x, double y) {
    return TexturedVertex{.u = static_cast<float>((place.left + (x - dr.left) * kx) / page.w),
                          .v = static_cast<float>((place.top + (y - dr.top) * ky) / page.h)};
  });
}

void GpuDevice::Blit(const void* src, uint32_t pitch, Format fmt, const Rect& sr, const Rect& dr,
                     bool colorkey, uint32_t key) {
  const Lock lock(mu_);
  Rebind();
  DrawImage({src, pitch, fmt, sr, colorkey ? std::optional(key) : std::nullopt}, dr);
}

void GpuDevice::BlitBlend(const void* src, uint32_t pitch, const Rect& sr, const Rect& dr) {
  const Lock lock(mu_);
  Rebind();
  DrawImage({.src = src, .pitch = pitch, .fmt = Format::A8R8G8B8, .sr = sr, .blend = true}, dr);
}

void GpuDevice::BlitFront(const void* src, uint32_t pitch, Format fmt, const Rect& sr,
                          const Rect& dr) {
  const Lock lock(mu_);
  BindFront();
  DrawImage({src, pitch, fmt, sr}, dr);
}

}  // namespace recomp::gfx::gpu
