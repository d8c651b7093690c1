/*
 * Turns a source's frames into output at another rate by drawing a straight line between two
 * neighbouring frames. Resample steps along and calls Advance at each whole frame; that shifts the
 * pair and fetches the next frame from the read-ahead buffer, which Refill loads in chunks. At the
 * end of the source a new pass starts or the voice is marked done.
 */
#include "audio/voice.h"

#include <algorithm>
#include <cmath>

namespace recomp::audio {
namespace {

// An empty buffer afterwards means the end of the source; a negative count is taken as zero
// frames.
bool Refill(Voice& v) {
  const size_t channels = v.src->channels();
  v.buf_.resize(kChunk * channels);
  v.buf_.resize(std::max(v.src->Read(v.buf_.data(), kChunk), 0) * channels);
  v.buf_head_ = 0;
  // A decoder makes anything of damaged data.
  for (float& sample : v.buf_) sample = std::isfinite(sample) ? sample : 0;
  return !v.buf_.empty();
}

inline bool Fetch(Voice& v, Stereo& frame) {
  const size_t channels = v.src->channels();
  if ((v.buf_head_ + 1) * channels > v.buf_.size() && !Refill(v)) return false;
  const float* samples = &v.buf_[v.buf_head_++ * channels];
  if (channels == 1) {
    frame = {samples[0], samples[0]};
  } else if (v.positional) {
    const float mono = (samples[0] + samples[1]) / 2;
    frame = {mono, mono};
  } else {
    frame = {samples[0], samples[1]};
  }
  return true;
}

// The last frame is played out in full, against a copy of itself.
inline void FetchNext(Voice& v) {
  if (Fetch(v, v.b_)) return;
  v.at_end_ = true;
  v.b_ = v.a_;
}

bool Prime(Voice& v) {
  v.primed_ = true;
  v.at_end_ = false;
  if (!Fetch(v, v.a_)) return false;
  FetchNext(v);
  return true;
}

bool StartNextPass(Voice& v) {
  // The count stops at its maximum, so a voice that loops for ever cannot overflow it.
  if (v.passes < INT32_MAX) ++v.passes;
  if (v.loops != 0 && v.passes >= v.loops) return false;
  v.Seek(0);
  // An empty source fails here, which ends even an endless loop.
  return Prime(v);
}

// One source frame on; false at the voice's end.
inline bool Advance(Voice& v) {
  if (v.at_end_) return StartNextPass(v);
  v.a_ = v.b_;
  ++v.pos_;
  FetchNext(v);
  return true;
}

}  // namespace

void Voice::Seek(int64_t frame) {
  if (src) src->Seek(frame);
  buf_.clear();
  buf_head_ = 0;
  pos_ = frame;
  frac_ = 0;
  primed_ = at_end_ = false;
}

void Voice::Play() {
  if (state != State::Playing) reached_.reset();
  state = State::Playing;
}

std::span<Stereo> Voice::Resample(double step, std::span<Stereo> out) {
  if (!primed_ && !Prime(*this)) {
    End();
    return {};
  }
  for (size_t i = 0; i < out.size(); ++i) {
    const auto part = static_cast<float>(frac_);
    out[i] = {a_[0] + (b_[0] - a_[0]) * part, a_[1] + (b_[1] - a_[1]) * part};
    frac_ += step;
    // A step of 2.5 from 0 advances two frames and leaves 0.5.
    while (frac_ >= 1) {
      frac_ -= 1;
      if (Advance(*this)) continue;
      End();
      // Frame `i` was written before the end was met, so it counts.
      return out.first(i + 1);
    }
  }
  return out;
}

void Voice::End() {
  state = State::Done;
  eos = true;
}

}  // namespace recomp::audio
