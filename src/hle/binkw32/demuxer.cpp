#include "hle/binkw32/demuxer.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <utility>

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace recomp::hle::bink {
namespace {

constexpr int kIoBufferSize = 32768;

// Parts of a frame that the decoder never writes show black, not what the memory held before.
int BlackGetBuffer(AVCodecContext* context, AVFrame* frame, int flags) {
  constexpr std::array<uint8_t, 4> kBlack = {0, 128, 128, 255};  // Y, U, V, alpha
  const int result = avcodec_default_get_buffer2(context, frame, flags);
  const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame->format));
  if (result < 0 || !format || !(format->flags & AV_PIX_FMT_FLAG_PLANAR) ||
      (format->flags & AV_PIX_FMT_FLAG_RGB)) {
    return result;
  }
  for (size_t plane = 0; plane < kBlack.size() && frame->data[plane]; ++plane) {
    const bool chroma = plane == 1 || plane == 2;
    const size_t rows = AV_CEIL_RSHIFT(frame->height, chroma ? format->log2_chroma_h : 0);
    std::memset(frame->data[plane], kBlack[plane], rows * frame->linesize[plane]);
  }
  return result;
}

}  // namespace

Demuxer::Demuxer(std::vector<uint8_t> file) : data_(std::move(file)) {}

// FFmpeg may have replaced the buffer that it was given.
void Demuxer::FreeIo::operator()(AVIOContext* io) const {
  av_freep(&io->buffer);
  avio_context_free(&io);
}

std::unique_ptr<Demuxer> Demuxer::Open(std::vector<uint8_t> file) {
  av_log_set_level(AV_LOG_ERROR);
  std::unique_ptr<Demuxer> self(new Demuxer(std::move(file)));
  auto* buffer = static_cast<uint8_t*>(av_malloc(kIoBufferSize));
  if (!buffer) return nullptr;
  self->io_.reset(
      avio_alloc_context(buffer, kIoBufferSize, 0, self.get(), ReadCb, nullptr, SeekCb));
  if (!self->io_) {
    av_free(buffer);
    return nullptr;
  }
  // Without the format's name FFmpeg would try all that it knows on the bytes.
  const AVInputFormat* bink = av_find_input_format("bink");
  AVFormatContext* format = bink ? avformat_alloc_context() : nullptr;
  if (!format) return nullptr;
  format->flags |= AVFMT_FLAG_CUSTOM_IO;
  format->pb = self->io_.get();
  if (avformat_open_input(&format, nullptr, bink, nullptr) < 0) return nullptr;  // and has freed it
  self->fmt_.reset(format);
  if (avformat_find_stream_info(format, nullptr) < 0) return nullptr;
  return self;
}

int Demuxer::VideoStream() const {
  return av_find_best_stream(fmt_.get(), AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
}

std::vector<int> Demuxer::AudioStreams() const {
  std::vector<int> streams;
  for (int i = 0; i < static_cast<int>(fmt_->nb_streams); ++i) {
    if (fmt_->streams[i]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO) streams.push_back(i);
  }
  return streams;
}

audio::AvDecoder Demuxer::OpenDecoder(int stream) const {
  const AVCodecParameters* parameters = fmt_->streams[stream]->codecpar;
  const AVCodec* codec = avcodec_find_decoder(parameters->codec_id);
  audio::AvDecoder decoder(codec ? avcodec_alloc_context3(codec) : nullptr);
  if (!decoder) return nullptr;
  if (parameters->codec_type == AVMEDIA_TYPE_VIDEO) decoder->get_buffer2 = BlackGetBuffer;
  if (avcodec_parameters_to_context(decoder.get(), parameters) < 0 ||
      avcodec_open2(decoder.get(), codec, nullptr) < 0) {
    return nullptr;
  }
  return decoder;
}

bool Demuxer::ReadPacket(AVPacket& packet) {
  return av_read_frame(fmt_.get(), &packet) >= 0;
}

bool Demuxer::Rewind(int stream) {
  return av_seek_frame(fmt_.get(), stream, 0, AVSEEK_FLAG_BACKWARD) >= 0;
}

int Demuxer::ReadCb(void* self, uint8_t* buffer, int size) {
  Demuxer& demuxer = *static_cast<Demuxer*>(self);
  const int64_t available = std::ssize(demuxer.data_) - demuxer.pos_;
  if (available < 1) return AVERROR_EOF;
  const int count = static_cast<int>(std::min<int64_t>(available, size));
  std::copy_n(demuxer.data_.data() + demuxer.pos_, count, buffer);
  demuxer.pos_ += count;
  return count;
}

int64_t Demuxer::SeekCb(void* self, int64_t offset, int whence) {
  Demuxer& demuxer = *static_cast<Demuxer*>(self);
  const int64_t size = std::ssize(demuxer.data_);
  switch (whence & ~AVSEEK_FORCE) {
    case AVSEEK_SIZE:
      return size;
    case SEEK_SET:
      break;
    case SEEK_CUR:
      offset += demuxer.pos_;
      break;
    case SEEK_END:
      offset += size;
      break;
    default:
      return -1;
  }
  if (offset < 0 || offset > size) return -1;
  return demuxer.pos_ = offset;
}

}  // namespace recomp::hle::bink
