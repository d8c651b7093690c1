/*
 * Queues samples in one vector with an index to the first unread value, so that reading moves the
 * index and shifts no memory. Each method holds the same lock, so a writer and a reader see size
 * and index in step.
 */
#include "audio/source.h"

#include <algorithm>

namespace recomp::audio {
namespace {

// Values that have been read stay in the queue until they are this many, and the greater part.
constexpr size_t kCompactAbove = 65536;

}  // namespace

void QueueSource::Push(const float* values, int frames) {
  const std::lock_guard lock(mu_);
  // With 70000 values read of 130000, the erase moves 60000, fewer than it frees, so copying stays
  // cheap per value pushed.
  if (head_ > kCompactAbove && q_.size() < 2 * head_) {
    q_.erase(q_.begin(), q_.begin() + static_cast<ptrdiff_t>(head_));
    head_ = 0;
  }
  q_.insert(q_.end(), values, values + static_cast<size_t>(frames) * channels_);
}

void QueueSource::Clear() {
  const std::lock_guard lock(mu_);
  q_.clear();
  head_ = 0;
}

void QueueSource::KeepLast(int64_t frames) {
  const std::lock_guard lock(mu_);
  const size_t values = static_cast<size_t>(frames) * channels_;
  // Frames skipped here are not added to `consumed_`.
  if (q_.size() - head_ > values) head_ = q_.size() - values;
}

void QueueSource::Finish() {
  const std::lock_guard lock(mu_);
  finished_ = true;
}

int64_t QueueSource::Consumed() const {
  const std::lock_guard lock(mu_);
  return consumed_;
}

int64_t QueueSource::Waiting() const {
  const std::lock_guard lock(mu_);
  return static_cast<int64_t>((q_.size() - head_) / channels_);
}

int QueueSource::Read(float* out, int frames) {
  const std::lock_guard lock(mu_);
  const size_t wanted = static_cast<size_t>(frames) * channels_;
  const size_t values = std::min(wanted, q_.size() - head_);
  std::copy_n(q_.data() + head_, values, out);
  head_ += values;
  const int queued = static_cast<int>(values / channels_);
  consumed_ += queued;
  // Once finished, a short count tells the caller that the end is here; before that, silence fills
  // the gap.
  if (finished_) return queued;
  std::fill(out + values, out + wanted, 0.0f);
  return frames;
}

}  // namespace recomp::audio
