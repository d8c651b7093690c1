// MPEG audio, through FFmpeg's parser and decoder.
#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

#include "audio/decoders.h"
#include "audio/ffmpeg.h"

namespace recomp::audio {
namespace {

// The parser is given the file in pieces of this size.
constexpr size_t kPieceSize = 4096;

// The header of an ID3v2 tag. It ends in the size of the body, at seven bits a byte.
constexpr std::string_view kTagMark = "ID3";
constexpr size_t kTagFlags = 5;
constexpr size_t kTagBodySize = 6;
constexpr size_t kTagHeaderSize = 10;
constexpr uint8_t kTagHasFooter = 0x10;  // a copy of the header

// 0 unless the bytes begin with a whole tag.
size_t TagSize(std::span<const uint8_t> bytes) {
  if (bytes.size() < kTagHeaderSize ||
      std::memcmp(bytes.data(), kTagMark.data(), kTagMark.size()) != 0) {
    return 0;
  }
  size_t size = 0;
  for (size_t i = kTagBodySize; i < kTagHeaderSize; ++i) size = size << 7 | (bytes[i] & 0x7F);
  size += bytes[kTagFlags] & kTagHasFooter ? 2 * kTagHeaderSize : kTagHeaderSize;
  return size <= bytes.size() ? size : 0;
}

// The parser knows no tags. It would join one to the first frame, which the decoder then refuses,
// and take for sound whatever looks like a frame within it.
size_t StartOfSound(std::span<const uint8_t> file) {
  size_t start = 0;
  while (const size_t tag = TagSize(file.subspan(start))) start += tag;
  return start;
}

class Mp3Source final : public Source {
 public:
  Mp3Source(Bytes data, const AVCodec& codec) : data_(std::move(data)), codec_(codec) {}

  // Begins at the start of the sound, with a new parser and decoder.
  bool Open();
  // Refills `pending_`; false at the end.
  bool Decode();

  int Read(float* out, int frames) override;
  bool Seek(int64_t frame) override { return frame == 0 && Open(); }

 private:
  struct CloseParser {
    void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
  };

  bool Feed();
  void TakeFrame();

  const Bytes data_;
  const AVCodec& codec_;
  const AvPacket pkt_{av_packet_alloc()};
  const AvFrame frame_{av_frame_alloc()};
  std::unique_ptr<AVCodecParserContext, CloseParser> parser_;
  AvDecoder ctx_;
  size_t off_ = 0;        // bytes that the parser has taken
  bool flushed_ = false;  // the decoder knows that no more packets come
  // FFmpeg reads a little past the end of its input, for which the file itself has no room.
  std::array<uint8_t, kPieceSize + AV_INPUT_BUFFER_PADDING_SIZE> piece_{};
  std::vector<float> pending_;
  size_t pending_pos_ = 0;
};

bool Mp3Source::Open() {
  off_ = StartOfSound(*data_);
  flushed_ = false;
  pending_.clear();
  pending_pos_ = 0;
  parser_.reset(av_parser_init(codec_.id));
  ctx_.reset(avcodec_alloc_context3(&codec_));
  if (pkt_ && frame_ && parser_ && ctx_ && avcodec_open2(ctx_.get(), &codec_, nullptr) == 0) {
    // Its complaints about damaged frames would be written from the audio thread, at every pass.
    ctx_->log_level_offset = AV_LOG_TRACE;
    return true;
  }
  ctx_.reset();
  return false;
}

// Gives the parser more bytes, and the decoder what comes of them.
bool Mp3Source::Feed() {
  const size_t size = std::min(kPieceSize, data_->size() - off_);
  std::fill_n(std::copy_n(data_->data() + off_, size, piece_.begin()), AV_INPUT_BUFFER_PADDING_SIZE,
              0);
  const int used = av_parser_parse2(parser_.get(), ctx_.get(), &pkt_->data, &pkt_->size,
                                    size ? piece_.data() : nullptr, static_cast<int>(size),
                                    AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0);
  if (used < 0) return false;
  off_ += used;
  if (pkt_->size > 0) {
    // A packet that the decoder refuses is passed over.
    avcodec_send_packet(ctx_.get(), pkt_.get());
  } else if (size == 0) {
    avcodec_send_packet(ctx_.get(), nullptr);
    flushed_ = true;
  }
  return true;
}

// The first frame fixes the channels and the rate.
void Mp3Source::TakeFrame() {
  if (channels_ == 0) {
    channels_ = frame_->ch_layout.nb_channels == 1 ? 1 : 2;
    rate_ = frame_->sample_rate;
  }
  pending_.resize(static_cast<size_t>(frame_->nb_samples) * channels_);
  ConvertFrame(*frame_, channels_, pending_.data());
  av_frame_unref(frame_.get());
}

bool Mp3Source::Decode() {
  pending_.clear();
  pending_pos_ = 0;
  if (!ctx_) return false;
  while (pending_.empty()) {
    const int result = avcodec_receive_frame(ctx_.get(), frame_.get());
    if (result == 0) {
      TakeFrame();
    } else if (result != AVERROR(EAGAIN) || flushed_ || !Feed()) {
      return false;
    }
  }
  return true;
}

int Mp3Source::Read(float* out, int frames) {
  const size_t wanted = static_cast<size_t>(frames) * channels_;
  size_t written = 0;
  while (written < wanted && (pending_pos_ < pending_.size() || Decode())) {
    const size_t count = std::min(wanted - written, pending_.size() - pending_pos_);
    std::copy_n(pending_.data() + pending_pos_, count, out + written);
    pending_pos_ += count;
    written += count;
  }
  return static_cast<int>(written / channels_);
}

}  // namespace

std::unique_ptr<Source> MakeMp3Source(Bytes data, std::string* err) {
  const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_MP3);
  if (!codec) {
    *err = "no MP3 decoder in libavcodec";
    return nullptr;
  }
  auto source = std::make_unique<Mp3Source>(std::move(data), *codec);
  if (!source->Open()) {
    *err = "cannot open the MP3 decoder";
    return nullptr;
  }
  if (!source->Decode()) {
    *err = "no decodable MPEG audio frames";
    return nullptr;
  }
  return source;
}

}  // namespace recomp::audio
