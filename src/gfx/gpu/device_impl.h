// GpuDevice from the inside, for the files of this folder only. Each section names the file that
// holds it. Operations are recorded into a batch, and reach the GPU when that is flushed.
#pragma once

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_gpu.h>

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "gfx/gpu/batch.h"
#include "gfx/gpu/fixed_function.h"
#include "gfx/gpu/gpu_device.h"
#include "gfx/gpu/owned.h"
#include "gfx/gpu/shaders.h"
#include "gfx/present_filter.h"
#include "gfx/present_state.h"

namespace recomp::gfx::gpu {

// All colour of up to eight bits a channel is kept in this; as a number, a pixel is ARGB.
inline constexpr SDL_GPUTextureFormat kArgbFormat = SDL_GPU_TEXTUREFORMAT_B8G8R8A8_UNORM;
inline constexpr uint32_t kOpaque = 0xFF000000;
inline constexpr SDL_FColor kBlack = {0, 0, 0, 1};

class GpuDevice final : public Device {
 public:
  GpuDevice(SDL_Window* window, GpuHost& host) : window_(window), host_(host) {}
  ~GpuDevice() override;
  bool Init();

  // textures.cpp
  TextureId CreateTexture(int w, int h, int levels, Format fmt, bool rt) override;
  TextureId CreateCubeTexture(int size, int levels, Format fmt) override;
  void DestroyTexture(TextureId id) override;
  void FillTexture(TextureId id, const Rect& r, uint32_t argb) override;
  void UpdateTexture(TextureId id, int level, const Rect& r, const void* src,
                     uint32_t pitch) override;
  void UpdateCubeTexture(TextureId id, int face, int level, const Rect& r, const void* src,
                         uint32_t pitch) override;
  DepthId CreateDepth(int w, int h, Format fmt) override;
  void DestroyDepth(DepthId id) override;

  // targets.cpp
  void SetRenderTarget(TextureId color, DepthId depth) override;
  void SetRenderTargets(const ColorTarget* color, DepthId depth) override;
  void StretchRect(ColorTarget src, const Rect& sr, ColorTarget dst, const Rect& dr,
                   bool linear) override;

  // read_back.cpp
  void ReadBack(const Rect& r, void* dst, uint32_t pitch, Format fmt) override;
  void ReadBackFront(const Rect& r, void* dst, uint32_t pitch, Format fmt) override;
  uint32_t StartReadBack(const Rect& r) override;
  void FinishReadBack(uint32_t ticket, void* dst, uint32_t pitch, Format fmt) override;

  // draws.cpp
  void SetRenderState(uint32_t s, uint32_t v) override;
  void SetTextureStageState(uint32_t stage, uint32_t type, uint32_t v) override;
  void SetTexture(uint32_t stage, TextureId t) override;
  void SetTransform(uint32_t type, const float* m) override;
  void SetViewport(const Viewport& v) override;
  void SetScissor(const Rect& r) override;
  void SetMaterial(const Material& m) override;
  void SetLight(uint32_t i, const Light& li) override;
  void LightEnable(uint32_t i, bool e) override;
  void SetClipPlane(uint32_t i, const float* p) override;
  void ResetStates() override;
  void Draw(uint32_t prim, uint32_t fvf, const void* vertices, uint32_t nv, uint32_t stride,
            const uint16_t* indices, uint32_t ni) override;
  Mapped MapDraw(uint32_t nv, uint32_t stride, uint32_t ni) override;
  void DrawMapped(uint32_t prim, uint32_t fvf) override;

  // blits.cpp
  void Clear(uint32_t count, const Rect* rects, uint32_t flags, uint32_t color, float z,
             uint32_t stencil) override;
  void Blit(const void* src, uint32_t pitch, Format fmt, const Rect& sr, const Rect& dr,
            bool colorkey, uint32_t key) override;
  void BlitBlend(const void* src, uint32_t pitch, const Rect& sr, const Rect& dr) override;
  void BlitFront(const void* src, uint32_t pitch, Format fmt, const Rect& sr,
                 const Rect& dr) override;

  // swap_chain.cpp
  void ResetSwapChain(int w, int h, bool vsync) override;
  void SetMaxShowRate(int hz) override;
  void PresentFront() override;
  void Present() override;
  void ShowPending() override;
  uint64_t ShownFrames() override { return shown_; }

  // filters.cpp
  void SetPresentFilter(const char* name) override;
  void SetPresentSharpness(float stops) override;
  void SetPresentDeband(bool on) override;

 private:
  using Lock = std::lock_guard<std::recursive_mutex>;

  // ---- setup.cpp
  SDL_Window* const window_;
  GpuHost& host_;
  std::recursive_mutex mu_;  // held by every operation for its whole length
  // Taken next, by whoever makes, frees or reads SDL's textures and buffers or records commands for
  // them. The presenter keeps it while it submits a frame, and lets mu_ go: the game can draw on.
  // After a frame SDL may move textures to compact its memory, and what another thread had recorded
  // for them meanwhile would go to the old ones.
  std::recursive_mutex objects_mu_;
  // Taken last. While it acquires a texture SDL may rebuild the swap chain of a resized window, and
  // uses the queue for that without a lock: no other thread may submit meanwhile. SDL itself
  // submits whenever it makes a texture, which it may also do to cycle one.
  // Nor may another wait for a fence: that takes two of SDL's locks in the opposite order.
  mutable std::mutex queue_mu_;
  Owned<SDL_GPUDevice> dev_;  // before all that is made from it
  Owned<SDL_Window> claim_;
  template <class T>
  Owned<T> Own(T* object) const {
    return Owned<T>(object, {dev_.get(), &queue_mu_});
  }

  // ---- textures.cpp
  struct Tex {
    Owned<SDL_GPUTexture> tex;
    int w = 0, h = 0, levels = 1;
    SDL_GPUTextureFormat gpu_format = kArgbFormat;
    Format fmt = Format::X8R8G8B8;  // as the caller sees it
    bool rt = false, cube = false;

    SDL_GPUTexture* get() const { return tex.get(); }
    Rect Bounds(int level = 0) const;
  };
  std::map<TextureId, Tex> textures_;
  std::map<DepthId, Tex> depths_;
  uint32_t next_id_ = 1;  // for both
  Tex dummy_;             // white, for stages without a texture
  SDL_GPUTextureFormat depth24_ = SDL_GPU_TEXTUREFORMAT_D32_FLOAT;
  SDL_GPUTextureFormat depth24s8_ = SDL_GPU_TEXTUREFORMAT_D32_FLOAT_S8_UINT;

  bool Allocate(Tex& texture, SDL_GPUTextureUsageFlags usage);
  TextureId Add(Tex texture);
  const Tex* Find(TextureId id) const;
  void Update(TextureId id, int layer, int level, const Rect& r, const void* src, uint32_t pitch);
  uint32_t* QueueUpload(const Region& to, size_t size);
  bool Pending(const SDL_GPUTexture* texture) const;

  // ---- targets.cpp
  struct Targets {
    std::array<Region, kColorTargets> colors;  // whole levels
    SDL_GPUTexture* depth = nullptr;
    TargetFormats formats;

    const Rect& bounds() const { return colors[0].rect; }
    bool Has(const SDL_GPUTexture* texture) const;
    void Add(const Tex& color, int level);
  };
  Tex backbuffer_, front_;
  std::array<ColorTarget, kColorTargets> current_colors_;  // what the caller chose
  DepthId current_depth_ = 0;
  Targets pass_;         // what the batch draws into
  bool rebind_ = false;  // that is the front image for now

  const Tex* RenderTarget(ColorTarget target) const;
  void Bind(const Targets& targets);
  void BindTarget();
  void BindFront();
  void Rebind();

  // ---- read_back.cpp
  template <class T>
  struct Sized {
    Owned<T> buffer;
    uint32_t capacity = 0;
  };
  struct Readable {
    Region region;
    bool alpha = false;  // its pixels have one; all others are read as opaque
  };
  struct Read {
    Rect r, c;  // asked for, and inside the texture
    bool alpha = false;
    Sized<SDL_GPUTransferBuffer> download;
    Owned<SDL_GPUFence> fence;  // none when there is nothing to read
  };
  Read shared_read_;
  std::map<uint32_t, Read> reads_;
  uint32_t next_read_ = 1;

  Readable ReadableTarget();
  void StartRead(Read& read, const Readable& from, const Rect& r, uint32_t least_capacity);
  void FinishRead(Read& read, void* dst, uint32_t pitch, Format fmt);

  // ---- pipelines.cpp
  Owned<SDL_GPUShader> vs_, fs_;
  Cache<PipelineKey, Owned<SDL_GPUGraphicsPipeline>> pipelines_;
  Cache<SamplerKey, Owned<SDL_GPUSampler>> samplers_;
  std::array<Owned<SDL_GPUGraphicsPipeline>, kPasses> pass_pipelines_;
  SDL_GPUTextureFormat present_fmt_ = SDL_GPU_TEXTUREFORMAT_INVALID;  // what those draw into

  Owned<SDL_GPUShader> CreateShader(const Program& program);
  Owned<SDL_GPUGraphicsPipeline> CreatePipeline(const PipelineKey& key, SDL_GPUShader* vs,
                                                SDL_GPUShader* fs);
  SDL_GPUGraphicsPipeline* Pipeline(const PipelineKey& key);
  SDL_GPUGraphicsPipeline* PresentPipeline(Pass pass);
  SDL_GPUSampler* Sampler(const SamplerKey& key);

  // ---- draws.cpp
  FixedFunction state_;
  std::array<TextureId, kStages> stage_tex_ = {};
  Rect scissor_;
  bool vs_dirty_ = true, fs_dirty_ = true;  // the next three are out of date
  VsUniforms vs_cur_;
  FsUniforms fs_cur_;
  std::array<SDL_GPUTextureSamplerBinding, kStages> stages_cur_;
  struct {
    uint32_t nv = 0, stride = 0;
    std::vector<uint8_t> vertices;
    std::vector<uint16_t> indices;
  } mapped_;

  void BuildUniforms();
  Rect DrawableArea(bool within_viewport) const;
  Cmd TargetCmd(VsUniforms& vs, const FsUniforms& fs);

  // ---- blits.cpp
  struct Image;
  std::vector<Tex> blit_pool_;
  struct {
    size_t page = 0;
    Rect rect;            // empty before the first image of a page
    uint32_t offset = 0;  // of its pixels in the batch
    int used = 0;         // columns
  } shelf_;

  Cmd InternalCmd(uint32_t fvf, bool alpha_test);
  void DrawImage(Image image, Rect dr);
  void OpenShelf(int w, int h);
  Rect Shelve(const Image& image, int border);

  // ---- flush.cpp
  Batch batch_;
  Sized<SDL_GPUTransferBuffer> upload_tb_;
  Sized<SDL_GPUBuffer> vbuf_, ibuf_;
  std::vector<Owned<SDL_GPUFence>> in_flight_;  // oldest first

  // Commands from their beginning to their submission.
  struct Recording {
    std::unique_lock<std::recursive_mutex> objects_lock;
    SDL_GPUCommandBuffer* commands;

    operator SDL_GPUCommandBuffer*() const { return commands; }
  };

  void Flush();
  void FlushInto(SDL_GPUCommandBuffer* commands);
  void CopyBatch(SDL_GPUCommandBuffer* commands);
  SDL_GPURenderPass* BeginBatchPass(SDL_GPUCommandBuffer* commands);
  void ReplayBatch(SDL_GPUCommandBuffer* commands);
  Recording Commands();
  Owned<SDL_GPUFence> SubmitFenced(SDL_GPUCommandBuffer* commands);
  void Submit(SDL_GPUCommandBuffer* commands);

  // ---- filters.cpp
  struct Canvas {
    SDL_GPUCommandBuffer* commands;
    SDL_GPUTexture* tex;
    Rect bounds;
  };
  PresentFilter filter_ = kBilinear;
  bool filter_key_down_ = false;
  float sharpness_ = 0.2f;
  bool deband_ = false;
  Tex fsr_tex_, deband_tex_;

  void PollFilterKey();
  void ChangeFilter(PresentFilter filter);
  void Present(SDL_GPUCommandBuffer* commands, const GpuHost::Drawable& drawable);
  PresentFilter FilterFor(const View& view, const Rect& fit) const;
  void FilterFrame(const Canvas& canvas, const Tex& frame, const View& view, const Rect& fit);
  void DrawBetween(SDL_GPUCommandBuffer* commands, Pass pass, const Tex& src, Tex& to,
                   const Rect& size);
  static SDL_GPURenderPass* BeginPass(const Canvas& canvas, SDL_GPULoadOp load);
  void DrawPass(const Canvas& canvas, SDL_GPURenderPass* render, Pass pass, const Tex& src,
                const SDL_GPUViewport& where, PresentParams params = {},
                const SamplerKey& sampler = kLinearSampler);

  // ---- overlays.cpp
  struct OverlayTex {
    TextureId image;
    Vec4 rect;  // x, y, w, h in frame pixels
  };
  struct PictureTex {
    TextureId image = 0;
    uint64_t gen = 0;
    float w = 0, h = 0;  // frame pixels
  };
  std::vector<OverlayTex> overlays_;
  TextureId overlay_ref_ = 0;  // what the frame has to show under them
  uint64_t overlay_gen_ = 0;
  Rect overlay_frame_;
  std::array<PictureTex, present_state::kPictureSlots> pictures_;

  TextureId UploadPicture(std::span<const uint32_t> argb, int w, int h);
  void SyncOverlays();
  void SyncCursor();
  void DrawOverlays(const Canvas& canvas, const Rect& fit);
  void DrawPicture(const Canvas& canvas, present_state::PictureSlot slot, const RectF& zoomed);

  // ---- swap_chain.cpp
  // Taken before mu_. Rebuilding the swap chain while one of its textures is acquired hangs the
  // submission of that one.
  std::mutex swap_chain_mu_;
  SDL_GPUPresentMode present_mode_ = SDL_GPU_PRESENTMODE_VSYNC;
  uint32_t drawable_w_ = 0, drawable_h_ = 0;  // of the last one; 0 after a reset
  std::atomic<SDL_Point> exposed_size_{};     // the window's, if exposed since the last frame
  int max_show_hz_ = 0;
  uint64_t refresh_ns_ = 0, next_show_ns_ = 0;
  std::thread presenter_;
  std::condition_variable_any present_cv_;
  bool pending_ = false, quit_ = false;
  uint32_t parts_ = 0;                 // handed over so far
  std::atomic<bool> drawing_ = false;  // the next one may follow at once
  std::atomic<uint64_t> shown_ = 0;
  uint64_t pending_since_ns_ = 0, last_hitch_ns_ = 0;
  uint32_t no_drawable_ = 0;  // the presenter's own

  Tex CreateColor(int w, int h);
  void StartPresenter(bool mailbox);
  static bool NoteExposure(void* device, SDL_Event* event);
  GpuHost::Drawable AcquireDrawable(SDL_GPUCommandBuffer* commands);
  void HandOver(bool complete);
  void Show(SDL_GPUCommandBuffer* commands);
  void PresentLoop();
  bool AwaitFrame();
  void AwaitSlot();
  void AwaitLastPart(std::unique_lock<std::recursive_mutex>& lock);
  bool ShowHandedOver();
  void NoteShown();
  void StopPresenter();
};

SDL_GPUTextureFormat GpuFormat(Format fmt);
bool HasAlpha(Format fmt);

inline void MakeOpaque(std::span<uint32_t> argb) {
  for (uint32_t& pixel : argb) pixel |= kOpaque;
}

// From the first pixel of `outer` to that of `inner`, in bytes of an image.
inline size_t OffsetIn(const Rect& outer, const Rect& inner, uint32_t pitch, Format fmt) {
  const auto apart = [](uint32_t from, uint32_t to) { return to - from; };
  return size_t{pitch} * RowCount(fmt, apart(outer.top, inner.top)) +
         RowPitch(fmt, apart(outer.left, inner.left));
}

// With all of the depth range.
inline SDL_GPUViewport ViewportOf(const Rect& r) {
  const auto f = [](int value) { return static_cast<float>(value); };
  return {f(r.left), f(r.top), f(r.width()), f(r.height()), 0, 1};
}

// A depth as the GPU demands it: from 0 to 1, and a number.
constexpr float ValidDepth(float z) {
  return z > 1 ? 1 : z > 0 ? z : 0;
}

}  // namespace recomp::gfx::gpu
