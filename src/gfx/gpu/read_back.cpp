// The way of pixels back from the GPU.
#include <algorithm>

#include "gfx/gpu/device_impl.h"
#include "runtime/process/log.h"

namespace recomp::gfx::gpu {
namespace {

// In bytes: enough for 512x512 pixels of four bytes, so that small reads of differing sizes share
// one buffer without replacing it.
constexpr uint32_t kSharedCapacity = 1 << 20;

}  // namespace

// Floating-point pixels are not read.
GpuDevice::Readable GpuDevice::ReadableTarget() {
  Rebind();
  if (pass_.formats.color[0] != kArgbFormat) return {};
  return {pass_.colors[0], pass_.formats.alpha};
}

// Records a copy of the part of `r` that lies inside the source and submits it with a fence.
// FinishRead later waits for that fence and converts the pixels.
void GpuDevice::StartRead(Read& read, const Readable& from, const Rect& r,
                          uint32_t least_capacity) {
  const Region& region = from.region;
  read.r = r;
  read.c = Intersection(r, region.rect);
  read.alpha = from.alpha;
  // Sets no fence, by which FinishRead knows that there is nothing to copy and leaves the
  // destination alone.
  if (read.c.empty()) return Flush();

  const uint32_t size = RowPitch(Format::A8R8G8B8, read.c.width()) * read.c.height();
  // The buffer only ever grows. A first read of 100x100 needs 40,000 bytes; ReadBack asks for 1
  // MiB at least, StartReadBack for no more than the size.
  if (read.download.capacity < size) {
    const SDL_GPUTransferBufferCreateInfo info{SDL_GPU_TRANSFERBUFFERUSAGE_DOWNLOAD,
                                               std::max(size, least_capacity)};
    read.download = {Own(SDL_CreateGPUTransferBuffer(dev_.get(), &info)), info.size};
    if (!read.download.buffer) FatalF("gfx: download buffer: %s", SDL_GetError());
  }

  const Recording commands = Commands();
  // Drawing recorded so far has to come before the copy, or the pixels would be out of date.
  FlushInto(commands);
  SDL_GPUCopyPass* copy = SDL_BeginGPUCopyPass(commands);
  const SDL_GPUTextureRegion source = Region{region.tex, read.c, region.level}.ForCopy();
  // With no row length given, SDL packs the rows tightly; FinishRead relies on that when it
  // advances by the width.
  const SDL_GPUTextureTransferInfo destination{read.download.buffer.get()};
  SDL_DownloadFromGPUTexture(copy, &source, &destination);
  SDL_EndGPUCopyPass(copy);
  read.fence = SubmitFenced(commands);
}

void GpuDevice::FinishRead(Read& read, void* dst, uint32_t pitch, Format fmt) {
  if (!read.fence) return;
  // Must come before the mapping, since the pixels have not all arrived until the fence is
  // signalled.
  read.fence.reset();  // waits
  // A null destination abandons the pixels, but only after the wait, so that the buffer can be
  // used again.
  if (!dst) return;

  SDL_GPUTransferBuffer* buffer = read.download.buffer.get();
  auto* argb = static_cast<uint32_t*>(SDL_MapGPUTransferBuffer(dev_.get(), buffer, false));
  if (!argb) FatalF("gfx: download buffer: %s", SDL_GetError());
  // Skips to where the clipped part starts within the requested rectangle. Pixels of the
  // destination outside that part are not written.
  uint8_t* row = static_cast<uint8_t*>(dst) + OffsetIn(read.r, read.c, pitch, fmt);
  const auto width = static_cast<size_t>(read.c.width());
  for (int y = 0; y < read.c.height(); ++y, argb += width, row += pitch) {
    // R5G6B5 has no bit to spare for it.
    if (!read.alpha && fmt != Format::R5G6B5) MakeOpaque({argb, width});
    EncodeRow(row, fmt, argb, width);
  }
  SDL_UnmapGPUTransferBuffer(dev_.get(), buffer);
}

void GpuDevice::ReadBack(const Rect& r, void* dst, uint32_t pitch, Format fmt) {
  const Lock lock(mu_), objects_lock(objects_mu_);
  StartRead(shared_read_, ReadableTarget(), r, kSharedCapacity);
  FinishRead(shared_read_, dst, pitch, fmt);
}

void GpuDevice::ReadBackFront(const Rect& r, void* dst, uint32_t pitch, Format fmt) {
  const Lock lock(mu_), objects_lock(objects_mu_);
  StartRead(shared_read_, {{front_.get(), front_.Bounds()}}, r, kSharedCapacity);
  FinishRead(shared_read_, dst, pitch, fmt);
}

uint32_t GpuDevice::StartReadBack(const Rect& r) {
  const Lock lock(mu_), objects_lock(objects_mu_);
  // Keeps 0 from being handed out as a ticket.
  if (next_read_ == 0) ++next_read_;
  StartRead(reads_[next_read_], ReadableTarget(), r, 0);
  return next_read_++;
}

void GpuDevice::FinishReadBack(uint32_t ticket, void* dst, uint32_t pitch, Format fmt) {
  const Lock lock(mu_), objects_lock(objects_mu_);
  // Taking the entry out makes a ticket good for one use and frees its buffer afterwards. An
  // unknown ticket does nothing.
  if (const auto read = reads_.extract(ticket)) FinishRead(read.mapped(), dst, pitch, fmt);
}

}  // namespace recomp::gfx::gpu
