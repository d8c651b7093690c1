// A sound track of a movie: its packets are decoded into a queue that a voice of the mixer plays.
// The calls take the audio lock themselves.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "audio/ffmpeg.h"
#include "audio/mixer.h"
#include "audio/source.h"

namespace recomp::hle::bink {

class Track {
 public:
  // `dsound`: its volume follows DirectSound's law, not that of Miles.
  Track(uint32_t id, int stream, audio::AvDecoder decoder, bool dsound);
  ~Track();
  Track(const Track&) = delete;
  Track& operator=(const Track&) = delete;

  uint32_t id() const { return id_; }
  int stream() const { return stream_; }

  // `due` is the time of the picture that the packet came with; `frame` is room to work in.
  void Decode(const AVPacket& packet, std::chrono::nanoseconds due, AVFrame& frame);
  // Skips what should have been heard before this picture, once the sound stays behind it.
  void CatchUpWith(std::chrono::nanoseconds picture);
  // For a movie that begins anew: forgets what has been decoded and not yet heard.
  void Flush();

  void SetVolume(float volume);
  void SetPaused(bool paused);

 private:
  void QueueAudio(const AVFrame& frame);

  const uint32_t id_;
  const int stream_;
  const audio::AvDecoder dec_;
  int64_t end_ = 0;  // of what has been decoded, in frames from the movie's start
  std::optional<std::chrono::nanoseconds> late_since_;  // the first picture of an unbroken row
  audio::Voice voice_;                   // in the mixer from the first decoded frame on
  audio::QueueSource* queue_ = nullptr;  // its source
  std::vector<float> values_;
};

}  // namespace recomp::hle::bink
