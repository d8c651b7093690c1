/*
 * Implements the device with pictures in main memory and drawing by the processor. Drawing calls
 * change the surfaces in textures_, where number 0 is the back buffer. Present copies that one to
 * a separate front image, and PresentFront marks the front image as due. ShowPending, on the main
 * thread, uploads it under the mutex and then shows it with the mutex released. Calls that set 3-D
 * state or draw in 3-D do nothing, though MapDraw still lends out memory to write to.
 */
#include "gfx/soft/soft_device.h"

#include <SDL3/SDL.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "gfx/soft/screen.h"
#include "gfx/soft/surface.h"

namespace recomp::gfx {
namespace {

using soft::Surface;

class SoftDevice final : public Device {
 public:
  explicit SoftDevice(SDL_Window* window) : screen_(window) {}

  bool OpenScreen() { return screen_.Open(); }

  void ResetSwapChain(int w, int h, bool vsync) override {
    const Lock lock(mu_);
    front_.Resize(w, h);
    BackBuffer().Resize(w, h);
    // Only stored here, since this may be any thread and the renderer belongs to the main one.
    // TakeFrame applies it with the next frame.
    vsync_ = vsync;
    // Both images are black now and may have another size, so a rectangle gathered earlier no
    // longer says what changed.
    dirty_ = front_.bounds();
  }

  // Textures have one level, a cube has no faces, and blocks are not unpacked: nothing here ever
  // samples them.

  TextureId CreateTexture(int w, int h, int, Format fmt, bool) override {
    const Lock lock(mu_);
    // The first freed slot is used again. If there is none, an empty one is added at the end, and
    // emplace returns an iterator that is valid after the vector has grown. Slot 0 is never freed,
    // so no texture made here gets id 0.
    auto entry = std::ranges::find_if(textures_, [](const auto& texture) { return !texture; });
    if (entry == textures_.end()) entry = textures_.emplace(entry);
    entry->emplace().fmt = fmt;
    (*entry)->Resize(w, h);
    return static_cast<TextureId>(entry - textures_.begin());
  }
  void DestroyTexture(TextureId id) override {
    const Lock lock(mu_);
    // Id 0 is the back buffer, which BackBuffer and Target use without a check.
    if (id == 0 || !Texture(id)) return;
    textures_[id].reset();
    // A freed texture must not stay the target, because Target would then dereference an empty
    // optional. Drawing goes back to the back buffer.
    if (target_ == id) target_ = 0;
  }
  void FillTexture(TextureId id, const Rect& r, uint32_t argb) override {
    const Lock lock(mu_);
    if (Surface* texture = Texture(id)) texture->Fill(r, argb);
  }
  void UpdateTexture(TextureId id, int level, const Rect& r, const void* src,
                     uint32_t pitch) override {
    const Lock lock(mu_);
    Surface* texture = Texture(id);
    if (!texture || level != 0 || IsCompressed(texture->fmt)) return;
    // `src` points at the first pixel of the update, not of the texture, so the source rectangle
    // begins at 0, 0. An update of {16, 16, 48, 48} reads {0, 0, 32, 32}.
    texture->Copy(src, pitch, texture->fmt, {0, 0, r.width(), r.height()}, r);
  }
  TextureId CreateCubeTexture(int size, int levels, Format fmt) override {
    // CreateTexture takes the lock. Taking it here as well would deadlock, as the mutex is not
    // recursive.
    return CreateTexture(size, size, levels, fmt, false);
  }
  void UpdateCubeTexture(TextureId, int, int, const Rect&, const void*, uint32_t) override {}
  DepthId CreateDepth(int, int, Format) override {
    const Lock lock(mu_);
    // Depth buffers have no storage. Counting up before returning makes the first id 1.
    return ++last_depth_;
  }
  void DestroyDepth(DepthId) override {}

  void SetRenderTarget(TextureId color, DepthId) override {
    const Lock lock(mu_);
    // An unknown id selects the back buffer, so target_ names an existing surface at all times.
    target_ = Texture(color) ? color : 0;
  }
  void SetRenderTargets(const ColorTarget* color, DepthId depth) override {
    // Only the first color target is used, and none at all means the back buffer. The lock is left
    // to SetRenderTarget.
    SetRenderTarget(color ? color->tex : 0, depth);
  }
  void StretchRect(ColorTarget src, const Rect& sr, ColorTarget dst, const Rect& dr,
                   bool) override {
    const Lock lock(mu_);
    if (!Texture(src.tex) || !Texture(dst.tex)) return;
    const Surface copy = *Texture(src.tex);  // the two may be one
    // Surface::Copy clips the destination but not the source. A source rectangle that reaches
    // outside the picture is therefore turned away whole, or pixels beyond its memory would be
    // read.
    if (Intersection(sr, copy.bounds()) != sr) return;
    Texture(dst.tex)->Copy(copy.px.data(), copy.pitch(), Format::A8R8G8B8, sr, dr);
  }

  void Blit(const void* src, uint32_t pitch, Format fmt, const Rect& sr, const Rect& dr,
            bool colorkey, uint32_t key) override {
    const Lock lock(mu_);
    // The caller must make sure that `src` covers all of `sr`, as its size is not known here.
    Target().Copy(src, pitch, fmt, sr, dr, colorkey ? std::optional(key) : std::nullopt);
  }
  void BlitBlend(const void* src, uint32_t pitch, const Rect& sr, const Rect& dr) override {
    const Lock lock(mu_);
    Target().Blend(src, pitch, sr, dr);
  }
  void Clear(uint32_t count, const Rect* rects, uint32_t flags, uint32_t color, float,
             uint32_t) override {
    const Lock lock(mu_);
    // No depth or stencil is kept, so without the color flag there is nothing to clear.
    if (!(flags & kClearColor)) return;
    if (count == 0 || !rects) return Target().Fill(Target().bounds(), color);
    for (const Rect& r : std::span(rects, count)) Target().Fill(r, color);
  }

  void ReadBack(const Rect& r, void* dst, uint32_t pitch, Format fmt) override {
    const Lock lock(mu_);
    Target().Read(r, dst, pitch, fmt);
  }
  uint32_t StartReadBack(const Rect& r) override {
    const Lock lock(mu_);
    // The pixels are copied now, so drawing between start and finish does not change what the
    // ticket delivers. Tickets count from 1.
    Surface& snapshot = read_backs_[++last_ticket_];
    // Resize paints the snapshot black, and that is what remains where `r` reaches beyond the
    // target.
    snapshot.Resize(r.width(), r.height());
    Target().Read(r, snapshot.px.data(), snapshot.pitch(), Format::A8R8G8B8);
    return last_ticket_;
  }
  void FinishReadBack(uint32_t ticket, void* dst, uint32_t pitch, Format fmt) override {
    const Lock lock(mu_);
    // Extracting removes the snapshot, so a ticket delivers once and its memory is freed at the
    // end of the call. An unknown or used ticket leaves `dst` as it was.
    if (const auto entry = read_backs_.extract(ticket)) {
      entry.mapped().Read(entry.mapped().bounds(), dst, pitch, fmt);
    }
  }

  void BlitFront(const void* src, uint32_t pitch, Format fmt, const Rect& sr,
                 const Rect& dr) override {
    const Lock lock(mu_);
    front_.Copy(src, pitch, fmt, sr, dr);
    // Changes gather here until a frame is uploaded. Surface::Copy clips in the same way, so the
    // part outside the image was not drawn.
    dirty_ = Union(dirty_, Intersection(dr, front_.bounds()));
  }
  void ReadBackFront(const Rect& r, void* dst, uint32_t pitch, Format fmt) override {
    const Lock lock(mu_);
    front_.Read(r, dst, pitch, fmt);
  }

  void Present() override {
    {
      const Lock lock(mu_);
      // A copy, not a swap: the back buffer keeps its picture, and later drawing into it does not
      // touch what is waiting to be shown.
      front_ = BackBuffer();
      dirty_ = front_.bounds();
    }
    // Outside the block above, because TakeFrame locks the same mutex.
    PresentFront();
  }
  void PresentFront() override {
    // A flag, not a queue. If several frames come before the next slot, only the latest front
    // image is shown.
    pending_ = true;
    ShowPending();
  }
  void ShowPending() override {
    // The flag stays set on another thread, and also when the slot has not come, so a later call
    // on the main thread can still show the frame.
    if (!pending_ || !SDL_IsMainThread()) return;
    const uint64_t start = SDL_GetTicksNS();
    if (!TakeFrame(start)) return;
    screen_.Show();
    ++shown_;
    const Lock lock(mu_);
    slots_.NoteShow(start, SDL_GetTicksNS());
  }
  void PresentAtOnce() override {
    {
      const Lock lock(mu_);
      // With the grid forgotten, the next Take succeeds whatever the time.
      slots_.Restart();
    }
    PresentFront();
  }
  uint64_t ShownFrames() override { return shown_; }
  void SetMaxShowRate(int hz) override {
    const Lock lock(mu_);
    max_show_hz_ = std::max(hz, 0);
  }

  // 3-D drawing leaves no trace.
  void SetRenderState(uint32_t, uint32_t) override {}
  void SetTextureStageState(uint32_t, uint32_t, uint32_t) override {}
  void SetTexture(uint32_t, TextureId) override {}
  void SetTransform(uint32_t, const float*) override {}
  void SetViewport(const Viewport&) override {}
  void SetScissor(const Rect&) override {}
  void SetMaterial(const Material&) override {}
  void SetLight(uint32_t, const Light&) override {}
  void LightEnable(uint32_t, bool) override {}
  void SetClipPlane(uint32_t, const float*) override {}
  void Draw(uint32_t, uint32_t, const void*, uint32_t, uint32_t, const uint16_t*,
            uint32_t) override {}
  Mapped MapDraw(uint32_t nv, uint32_t stride, uint32_t ni) override {
    // The buffers are members, so their memory is reused and the pointers hold until the next
    // MapDraw. Widening `nv` first keeps the product from wrapping at 32 bits where size_t is
    // wider.
    mapped_vertices_.resize(size_t{nv} * stride);
    mapped_indices_.resize(ni);
    return {mapped_vertices_.data(), mapped_indices_.data()};
  }
  void DrawMapped(uint32_t, uint32_t) override {}

 private:
  using Lock = std::lock_guard<std::mutex>;

  // Hands the front image to the screen if its time has come. Showing it may take long, and does
  // not hold up the threads that draw.
  bool TakeFrame(uint64_t now_ns) {
    const Lock lock(mu_);
    // The exchange takes the request out, so it is applied once. Open returns at once if there is
    // a renderer; for a device made on another thread, this is where it is created.
    if (const auto vsync = std::exchange(vsync_, {}); vsync && screen_.Open()) {
      screen_.SetVsync(*vsync);
      slots_.SetRate(screen_.RefreshRate(), max_show_hz_);
    }
    if (!slots_.Take(now_ns)) return false;
    // Cleared with the mutex held, so the front image cannot change before it is uploaded. A
    // PresentFront that comes later sets the flag again, and its frame is not lost.
    pending_ = false;
    if (!screen_.Upload(front_, dirty_)) return false;
    // Reset only after a successful upload. After a failed one the changes stay noted for the
    // next.
    dirty_ = {};
    return true;
  }

  Surface* Texture(TextureId id) {
    // Null for an id that is out of range or freed. The pointer is good only under the lock, as
    // CreateTexture may move the surfaces when the vector grows.
    return id < textures_.size() && textures_[id] ? &*textures_[id] : nullptr;
  }
  Surface& BackBuffer() { return *textures_[0]; }
  Surface& Target() { return *textures_[target_]; }

  std::mutex mu_;  // guards all but the screen, which is the main thread's
  std::vector<std::optional<Surface>> textures_{Surface{}};  // by id; freed ids are used again
  TextureId target_ = 0;
  DepthId last_depth_ = 0;
  std::map<uint32_t, Surface> read_backs_;  // by ticket
  uint32_t last_ticket_ = 0;
  std::vector<uint8_t> mapped_vertices_;
  std::vector<uint16_t> mapped_indices_;

  Surface front_;
  Rect dirty_;  // of the front image, since it was last shown
  std::atomic<bool> pending_ = false;
  std::optional<bool> vsync_;  // asked for since the last frame
  int max_show_hz_ = 0;
  std::atomic<uint64_t> shown_ = 0;
  soft::ShowSlots slots_;
  soft::Screen screen_;
};

}  // namespace

// On the main thread the renderer is made here, and failure gives null. On another thread the
// result is not null, and whether SDL has a renderer shows only in TakeFrame.
std::unique_ptr<Device> CreateSoftDevice(SDL_Window* window) {
  auto device = std::make_unique<SoftDevice>(window);
  // Another thread's device gets its renderer with the first frame.
  return !SDL_IsMainThread() || device->OpenScreen() ? std::move(device) : nullptr;
}

}  // namespace recomp::gfx
