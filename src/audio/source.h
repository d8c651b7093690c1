// What a voice plays: an object that hands out frames at its own rate. A frame is one float from
// -1 to 1 for each of one or two channels, left first. decoders.h makes sources from sound files.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

namespace recomp::audio {

// Not safe for several threads: a voice's source is used under the audio lock.
class Source {
 public:
  virtual ~Source() = default;

  int32_t channels() const { return channels_; }
  int32_t rate() const { return rate_; }  // frames a second

  // Gives the number of frames written, fewer than asked for only at the end.
  virtual int Read(float* out, int frames) = 0;
  virtual bool Seek(int64_t frame) = 0;
  // In frames; -1 when the source cannot tell.
  virtual int64_t Length() const { return -1; }
  // 0 when the data has no layout that a byte offset could address.
  virtual int bytes_per_frame() const { return 0; }

 protected:
  Source() = default;
  Source(int32_t channels, int32_t rate) : channels_(channels), rate_(rate) {}

  int32_t channels_ = 0;
  int32_t rate_ = 0;
};

// Filled by one thread while the mixer drains it. Its own lock comes after the audio lock.
class QueueSource final : public Source {
 public:
  QueueSource(int channels, int rate) : Source(channels, rate) {}

  void Push(const float* values, int frames);
  void Clear();
  // Drops the oldest of what waits, until no more than this is left.
  void KeepLast(int64_t frames);
  // Nothing more will be pushed. Until then, a queue that runs dry gives silence and does not end.
  void Finish();
  // Frames read so far, without that silence.
  int64_t Consumed() const;
  int64_t Waiting() const;  // frames

  int Read(float* out, int frames) override;
  // Lets a voice start, and moves nothing.
  bool Seek(int64_t frame) override { return frame == 0; }

 private:
  mutable std::mutex mu_;
  std::vector<float> q_;
  size_t head_ = 0;  // the first unread value
  int64_t consumed_ = 0;
  bool finished_ = false;
};

}  // namespace recomp::audio
