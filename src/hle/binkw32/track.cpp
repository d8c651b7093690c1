#include "hle/binkw32/track.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>

namespace recomp::hle::bink {

using audio::GetMixer;
using audio::Voice;
using std::chrono::nanoseconds;

namespace {

// Less is not noticed.
constexpr std::chrono::milliseconds kLate{150};
// A device that takes much sound at once needs a reserve of it, which looks like a delay until it
// is taken. So does a machine that is busy for a moment.
constexpr std::chrono::milliseconds kPatience{500};

int64_t FramesIn(nanoseconds time, int rate) {
  return static_cast<int64_t>(std::chrono::duration<double>(time).count() * rate);
}

}  // namespace

Track::Track(uint32_t id, int stream, audio::AvDecoder decoder, bool dsound)
    : id_(id), stream_(stream), dec_(std::move(decoder)) {
  voice_.dsound = dsound;
  voice_.state = Voice::State::Playing;
}

Track::~Track() {
  const std::lock_guard lock(GetMixer().mu());
  GetMixer().Remove(&voice_);
}

void Track::Decode(const AVPacket& packet, nanoseconds due, AVFrame& frame) {
  // A movie may have less sound than picture. None of it is for a time before its picture.
  end_ = std::max(end_, FramesIn(due, dec_->sample_rate));
  int result = avcodec_send_packet(dec_.get(), &packet);
  if (result == 0) {
    while ((result = avcodec_receive_frame(dec_.get(), &frame)) == 0) {
      QueueAudio(frame);
      av_frame_unref(&frame);
    }
    if (result == AVERROR(EAGAIN)) return;
  }
  // After a damaged packet the decoder would refuse all that follow.
  avcodec_flush_buffers(dec_.get());
}

void Track::CatchUpWith(nanoseconds picture) {
  if (!queue_) return;
  const int64_t ahead = std::max<int64_t>(end_ - FramesIn(picture, queue_->rate()), 0);
  const int64_t behind = queue_->Waiting() - ahead;
  if (behind <= FramesIn(kLate, queue_->rate())) return late_since_.reset();
  if (!late_since_) late_since_ = picture;
  if (behind <= FramesIn(kPatience, queue_->rate()) && picture - *late_since_ < kPatience) return;
  queue_->KeepLast(ahead);
  late_since_.reset();
}

void Track::Flush() {
  avcodec_flush_buffers(dec_.get());
  if (queue_) queue_->Clear();
  end_ = 0;
  late_since_.reset();
}

void Track::SetVolume(float volume) {
  const std::lock_guard lock(GetMixer().mu());
  voice_.volume = volume;
}

void Track::SetPaused(bool paused) {
  const std::lock_guard lock(GetMixer().mu());
  if (!paused) return voice_.Play();
  voice_.state = Voice::State::Paused;
}

void Track::QueueAudio(const AVFrame& frame) {
  const int channels = std::min(frame.ch_layout.nb_channels, 2);
  const bool first = queue_ == nullptr;
  if (first) {
    auto queue = std::make_unique<audio::QueueSource>(channels, frame.sample_rate);
    queue_ = queue.get();
    voice_.src = std::move(queue);
  }
  if (channels != queue_->channels()) return;
  values_.resize(static_cast<size_t>(frame.nb_samples) * channels);
  audio::ConvertFrame(frame, channels, values_.data());
  queue_->Push(values_.data(), frame.nb_samples);
  end_ += frame.nb_samples;
  if (first) {
    const std::lock_guard lock(GetMixer().mu());
    GetMixer().Add(&voice_);
  }
}

}  // namespace recomp::hle::bink
