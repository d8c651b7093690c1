#include "hle/binkw32/movie.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

extern "C" {
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace recomp::hle::bink {
namespace {

using std::chrono::steady_clock;

// The scaler takes levels to run from 16 to 235, which in later revisions they do not.
void UseFullRange(SwsContext* scaler) {
  constexpr int kUnchanged = 1 << 16;  // of contrast and saturation
  const int* coefficients = sws_getCoefficients(SWS_CS_DEFAULT);
  sws_setColorspaceDetails(scaler, coefficients, 1, coefficients, 0, 0, kUnchanged, kUnchanged);
}

}  // namespace

Movie::Movie(Header header, std::unique_ptr<Demuxer> demuxer)
    : header_(std::move(header)),
      demuxer_(std::move(demuxer)),
      vs_(demuxer_->VideoStream()),
      vdec_(vs_ < 0 ? nullptr : demuxer_->OpenDecoder(vs_)),
      clock_(header_.fps()) {}

void Movie::FreeScaler::operator()(SwsContext* scaler) const {
  sws_freeContext(scaler);
}

std::unique_ptr<Movie> Movie::Open(std::vector<uint8_t> file, std::string* err) {
  std::optional<Header> header = ReadHeader(file);
  if (!header) return nullptr;
  FillInFrameRate(*header, file);
  auto demuxer = Demuxer::Open(std::move(file));
  if (!demuxer) {
    *err = "ffmpeg cannot parse the movie";
    return nullptr;
  }
  std::unique_ptr<Movie> movie(new Movie(std::move(*header), std::move(demuxer)));
  if (!movie->vdec_ || !movie->pkt_ || !movie->frame_ || !movie->bgra_) {
    *err = "no decodable video stream";
    return nullptr;
  }
  return movie;
}

const char* Movie::PixelFormatName() const {
  const char* name = av_get_pix_fmt_name(vdec_->pix_fmt);
  return name ? name : "none";
}

void Movie::PlayTracks(std::span<const uint32_t> ids, bool dsound) {
  const std::vector<int> streams = demuxer_->AudioStreams();
  for (const uint32_t id : ids) {
    for (uint32_t i = 0; i < streams.size(); ++i) {
      if (id != (i < header_.track_ids.size() ? header_.track_ids[i] : i)) continue;
      if (auto decoder = demuxer_->OpenDecoder(streams[i])) {
        tracks_.emplace_back(id, streams[i], std::move(decoder), dsound);
      }
    }
  }
}

void Movie::SetVolume(uint32_t track_id, float volume) {
  for (Track& track : tracks_) {
    if (track.id() == track_id) track.SetVolume(volume);
  }
}

bool Movie::FrameIsDue() {
  return clock_.IsDue(frame_num_, steady_clock::now());
}

void Movie::DecodeFrame() {
  while (decoded_ < frame_num_ && DecodeNextFrame()) ++decoded_;
  if (decoded_ == 0) return;
  for (Track& track : tracks_) track.CatchUpWith(clock_.TimeOf(decoded_));
}

void Movie::NextFrame() {
  if (frame_num_ < header_.frames) ++frame_num_;
}

bool Movie::Goto(uint32_t frame) {
  frame_num_ = std::clamp(frame, 1u, std::max(header_.frames, 1u));
  if (frame_num_ < decoded_ && !Rewind()) return false;
  DecodeFrame();
  clock_.JumpTo(frame_num_, steady_clock::now());
  return true;
}

void Movie::SetPaused(bool paused) {
  clock_.SetPaused(paused, steady_clock::now());
  for (Track& track : tracks_) track.SetPaused(paused);
}

const Bgra* Movie::Row(uint32_t y) const {
  return reinterpret_cast<const Bgra*>(bgra_->data[0] + size_t{y} * bgra_->linesize[0]);
}

bool Movie::DecodeNextFrame() {
  while (const int result = avcodec_receive_frame(vdec_.get(), frame_.get())) {
    if (result != AVERROR(EAGAIN) || video_eof_) return false;
    FeedPacket();
  }
  ConvertVideo();
  av_frame_unref(frame_.get());
  return true;
}

void Movie::FeedPacket() {
  if (!demuxer_->ReadPacket(*pkt_)) {
    avcodec_send_packet(vdec_.get(), nullptr);
    video_eof_ = true;
    return;
  }
  if (pkt_->stream_index == vs_) avcodec_send_packet(vdec_.get(), pkt_.get());
  for (Track& track : tracks_) {
    if (track.stream() != pkt_->stream_index) continue;
    track.Decode(*pkt_, clock_.TimeOf(decoded_ + 1), *frame_);
  }
  av_packet_unref(pkt_.get());
}

// The picture has padded rows, as FFmpeg makes them: the scaler converts several pixels at a time,
// and leaves out the last ones of a row that has no room for a whole group.
void Movie::ConvertVideo() {
  const int width = static_cast<int>(header_.width);
  const int height = static_cast<int>(header_.height);
  sws_.reset(sws_getCachedContext(sws_.release(), frame_->width, frame_->height,
                                  static_cast<AVPixelFormat>(frame_->format), width, height,
                                  AV_PIX_FMT_BGRA, SWS_POINT, nullptr, nullptr, nullptr));
  if (!sws_) return;
  if (frame_->color_range == AVCOL_RANGE_JPEG) UseFullRange(sws_.get());
  if (!has_picture()) {
    bgra_->format = AV_PIX_FMT_BGRA;
    bgra_->width = width;
    bgra_->height = height;
    if (av_frame_get_buffer(bgra_.get(), 0) < 0) return;
    std::memset(bgra_->data[0], 0, size_t{header_.height} * bgra_->linesize[0]);
  }
  sws_scale(sws_.get(), frame_->data, frame_->linesize, 0, frame_->height, bgra_->data,
            bgra_->linesize);
}

// A frame builds on the one before, so the only way back leads through the start.
bool Movie::Rewind() {
  if (!demuxer_->Rewind(vs_)) return false;
  avcodec_flush_buffers(vdec_.get());
  for (Track& track : tracks_) track.Flush();
  decoded_ = 0;
  video_eof_ = false;
  return true;
}

}  // namespace recomp::hle::bink
