// What the port draws over the frame: overlays, and the cursor, badge and notice.
#include <algorithm>
#include <cmath>
#include <utility>

#include "gfx/gpu/device_impl.h"

namespace recomp::gfx::gpu {
namespace {

// The cast comes before the product so that it is computed in size_t. Callers check this before
// they index the pixels by w and h or upload them.
bool Holds(const std::vector<uint32_t>& pixels, int w, int h) {
  return w > 0 && h > 0 && pixels.size() >= static_cast<size_t>(w) * h;
}

// Copies the part of the overlay's reference that lies inside the frame. The frame must start at
// (0, 0), because frame.right serves as the row length of `reference`. Where overlays overlap, the
// later one wins.
void CopyReference(const PresentOverlay& overlay, const Rect& frame,
                   std::vector<uint32_t>& reference) {
  const Rect r =
      Intersection({overlay.x, overlay.y, overlay.x + overlay.w, overlay.y + overlay.h}, frame);
  for (int y = r.top; y < r.bottom; ++y) {
    for (int x = r.left; x < r.right; ++x) {
      reference[y * frame.right + x] =
          overlay.ref[(y - overlay.y) * overlay.w + x - overlay.x] | kOpaque;
    }
  }
}

// So that filtering does not bring in the colour of transparent pixels.
uint32_t Premultiplied(uint32_t argb) {
  // Adding 127 rounds the division by 255 to the nearest value: a channel of 200 with alpha 128
  // gives (25600 + 127) / 255 = 100. A full channel of 255 comes out equal to the alpha.
  const auto channel = [argb](int shift) {
    return ((argb >> shift & 0xFF) * (argb >> 24) + 127) / 255 << shift;
  };
  return (argb & kOpaque) | channel(16) | channel(8) | channel(0);
}

// Where a rectangle (x, y, w, h) of the frame lies in the output when all of it covers `whole`.
SDL_GPUViewport OnOutput(const Vec4& rect, const Rect& frame, const RectF& whole) {
  // With a frame of 640x480 and a `whole` 1280 wide that starts at 100, kx is 2, and x = 10 lands
  // at 120.
  const float kx = (whole.r - whole.l) / static_cast<float>(frame.right);
  const float ky = (whole.b - whole.t) / static_cast<float>(frame.bottom);
  const auto [x, y, w, h] = rect;
  return {x * kx + whole.l, y * ky + whole.t, w * kx, h * ky, 0, 1};
}

// A GPU takes no viewport that reaches far beyond its target, as a zoomed picture's may.
SDL_GPUViewport Intersection(const SDL_GPUViewport& a, const SDL_GPUViewport& b) {
  // Width and height come out zero or negative where the two do not overlap, so the caller has to
  // test them before drawing.
  const float x = std::max(a.x, b.x), y = std::max(a.y, b.y);
  return {x, y, std::min(a.x + a.w, b.x + b.w) - x, std::min(a.y + a.h, b.y + b.h) - y, 0, 1};
}

}  // namespace

TextureId GpuDevice::UploadPicture(std::span<const uint32_t> argb, int w, int h) {
  const TextureId id = CreateTexture(w, h, 1, Format::A8R8G8B8, false);
  UpdateTexture(id, 0, {0, 0, w, h}, argb.data(), RowPitch(Format::A8R8G8B8, w));
  return id;
}

// Rebuilds the overlay textures when the overlays or the size of the front buffer have changed.
// The mutex is held throughout, so that the generation recorded belongs to the pixels copied.
void GpuDevice::SyncOverlays() {
  const std::lock_guard lock(present_state::OverlayMutex());
  const Rect frame = front_.Bounds();
  if (overlay_gen_ == present_state::OverlayGen() && overlay_frame_ == frame) return;
  overlay_gen_ = present_state::OverlayGen();
  overlay_frame_ = frame;
  for (const OverlayTex& overlay : overlays_) DestroyTexture(overlay.image);
  overlays_.clear();
  // Zeroing the id makes DrawOverlays skip its work if the return below is taken or no overlay can
  // be uploaded.
  DestroyTexture(std::exchange(overlay_ref_, 0));
  if (present_state::Overlays().empty() || frame.empty()) return;

  // Starts out as zeros, so pixels that no overlay covers keep an alpha of 0, while CopyReference
  // makes the covered ones opaque.
  std::vector<uint32_t> reference(static_cast<size_t>(front_.w) * front_.h);
  for (const PresentOverlay& o : present_state::Overlays()) {
    if (!Holds(o.image, o.iw, o.ih) || !Holds(o.ref, o.w, o.h)) continue;
    CopyReference(o, frame, reference);
    if (const TextureId image = UploadPicture(o.image, o.iw, o.ih)) {
      // The rectangle stays in frame coordinates; DrawOverlays scales it to the output at each
      // draw.
      const SDL_GPUViewport r = ViewportOf({o.x, o.y, o.x + o.w, o.y + o.h});
      overlays_.push_back({image, {r.x, r.y, r.w, r.h}});
    }
  }
  if (!overlays_.empty()) overlay_ref_ = UploadPicture(reference, front_.w, front_.h);
}

void GpuDevice::DrawOverlays(const Canvas& canvas, const Rect& fit) {
  // The reference has the size of the front buffer it was built for, so it cannot be compared with
  // a front buffer of another size.
  if (!overlay_ref_ || overlay_frame_ != front_.Bounds()) return;
  SDL_GPURenderPass* render = BeginPass(canvas, SDL_GPU_LOADOP_LOAD);
  SDL_GPUSampler* sampler = Sampler(kLinearSampler);
  const SDL_GPUTextureSamplerBinding compared[] = {{front_.get(), sampler},
                                                   {Find(overlay_ref_)->get(), sampler}};
  // Fills slots 1 and 2 with the frame and the reference. With the overlay's own picture these
  // make up the three samplers that PassProgram declares for this pass.
  SDL_BindGPUFragmentSamplers(render, 1, compared, std::size(compared));
  for (const OverlayTex& overlay : overlays_) {
    const SDL_GPUViewport where = OnOutput(overlay.rect, front_.Bounds(), ZoomedRect(fit, View{}));
    DrawPass(canvas, render, Pass::Overlay, *Find(overlay.image), where, {.rect = overlay.rect});
  }
  SDL_EndGPURenderPass(render);
}

// Uploads again only the slots whose generation has changed. Position and visibility are not kept
// here: DrawPicture reads them afresh, so moving a picture needs no upload.
void GpuDevice::SyncCursor() {
  const std::lock_guard lock(present_state::PictureMutex());
  for (int slot = 0; slot < present_state::kPictureSlots; ++slot) {
    const present_state::PresentPicture& picture = present_state::Pictures()[slot];
    PictureTex& ours = pictures_[slot];
    if (ours.gen == picture.gen) continue;
    DestroyTexture(ours.image);
    // Converts picture pixels to frame pixels, rounded to the nearest: 32 pixels at a density of
    // 1.5 give trunc(21.33 + 0.5) = 21.
    const auto in_frame = [&](int size) {
      return std::trunc(static_cast<float>(size) / picture.density + 0.5f);
    };
    // Records the generation before the checks, so a picture that fails them is not tried again
    // until it changes. Until then the slot has no image and is not drawn.
    ours = {.gen = picture.gen, .w = in_frame(picture.iw), .h = in_frame(picture.ih)};
    if (!Holds(picture.image, picture.iw, picture.ih) || ours.w < 1 || ours.h < 1) continue;

    std::vector<uint32_t> pixels = picture.image;
    // The cursor keeps its plain colours because it is drawn with the nearest sampler, which
    // blends no neighbours. DrawPicture's `premultiplied` flag has to agree with this choice.
    if (slot != present_state::kCursor)
      std::ranges::transform(pixels, pixels.begin(), Premultiplied);
    ours.image = UploadPicture(pixels, picture.iw, picture.ih);
  }
}

void GpuDevice::DrawPicture(const Canvas& canvas, present_state::PictureSlot slot,
                            const RectF& zoomed) {
  const PictureTex& ours = pictures_[slot];
  Vec4 rect;
  {
    // Held only while the position is copied, not while the pass is recorded.
    const std::lock_guard lock(present_state::PictureMutex());
    const present_state::PresentPicture& picture = present_state::Pictures()[slot];
    if (!picture.shown || !ours.image) return;
    rect = {static_cast<float>(picture.x), static_cast<float>(picture.y), ours.w, ours.h};
  }
  const SDL_GPUViewport place = OnOutput(rect, front_.Bounds(), zoomed);
  // Only the viewport is cut to the canvas; the uncut place goes along as `rect`. A picture 32
  // wide at x = -10 gets a viewport at 0 that is 22 wide, and `rect` still says -10 and 32.
  const SDL_GPUViewport seen = Intersection(place, ViewportOf(canvas.bounds));
  if (seen.w <= 0 || seen.h <= 0) return;

  const bool smooth = slot != present_state::kCursor;
  SDL_GPURenderPass* render = BeginPass(canvas, SDL_GPU_LOADOP_LOAD);
  DrawPass(canvas, render, Pass::Picture, *Find(ours.image), seen,
           {.premultiplied = smooth, .rect = {place.x, place.y, place.w, place.h}},
           smooth ? kLinearSampler : kNearestSampler);
  SDL_EndGPURenderPass(render);
}

}  // namespace recomp::gfx::gpu
