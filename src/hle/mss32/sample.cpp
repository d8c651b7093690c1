/*
 * Carries out what the game asks of one sample. Audio arrives as a finished source, as raw bytes
 * that are decoded when first needed, or as buffers that are queued one after another; each way
 * ends in v.src, which the voice plays. New raw data or a changed format just sets raw_dirty_, so
 * playing and the calls in milliseconds run EnsureSource first. While buffers_ is set, it points
 * into the queue that v.src owns, and the two must change together. Levels in space come from the
 * shared State and have to be applied again when it changes.
 */
#include "hle/mss32/sample.h"

#include <algorithm>
#include <utility>

#include "hle/mss32/state.h"
#include "runtime/process/log.h"

namespace recomp::hle::miles {
namespace {

// Used for raw data and queues while no rate is set.
constexpr int32_t kDefaultRawRate = 22050;
constexpr size_t kBufferCount = 2;
constexpr float kEax2OcclusionRoomRatio = 0.5f;
constexpr float kMaxDistance65 = 200;
constexpr float kMaxDistance61 = 1e30f;

int32_t BytesPerFrame(const audio::RawFormat& format) {
  // 16-bit stereo gives 2 * 16 / 8 = 4. ADPCM has no fixed number of bytes for a frame, so it
  // gives 0, and callers must not divide by that.
  return format.adpcm ? 0 : format.channels * format.bits / 8;
}

}  // namespace

Sample::Sample(uint32_t new_handle, bool new_is3d, Prov new_prov)
    : handle(new_handle), is3d(new_is3d), prov(new_prov) {
  if (prov == Prov::kEax2) eax.occlusion_room_ratio = kEax2OcclusionRoomRatio;
  v.positional = is3d;
  v.ds3d = prov != Prov::kFast2D;
  // Comes last, as it relies on the handle's kind and provider being set.
  ResetSample();
}

void Sample::ResetSample() {
  // First, so that the voice has left the mixer before its settings change.
  DropSource();
  raw_ = {};
  raw_data_.clear();
  raw_dirty_ = false;
  next_buffer_ = 0;
  callback = 0;
  seq = S().NextSeq();

  // Chosen before the distances below, which depend on it.
  v.miles = S().MilesOf(prov);
  v.eos = false;
  v.rate = 0;
  v.loops = 1;
  dry = 1;
  wet = 0;
  SetVolumePan(1, 0.5f);
  if (!is3d) return;

  v.min_dist = 1;
  if (v.miles == Voice::Miles::k65) {
    v.max_dist = kMaxDistance65;
  } else {
    v.max_dist = kMaxDistance61;
    // Under the 6.5 law the position outlives a reset; here it returns to the origin.
    v.pos = {};
  }
  ApplyEax();
}

// Data

void Sample::ReplaceSource(std::unique_ptr<audio::Source> source) {
  // Holds a plain pointer to the queue that v.src owns, so it goes before that queue is destroyed.
  buffers_.reset();
  v.src = std::move(source);
}

void Sample::DropSource() {
  // The voice leaves the mixer before its source is destroyed.
  LeaveMixer();
  v.state = Voice::State::Idle;
  ReplaceSource(nullptr);
  start_pos_.reset();
}

// To the start of a new source.
void Sample::Rewind(int32_t bytes_per_frame) {
  v.Seek(0);
  bytes_per_frame_ = bytes_per_frame;
  // Also reached without a source, and the length is then 0.
  length_ = v.src ? v.src->Length() : 0;
}

void Sample::SetSource(std::unique_ptr<audio::Source> source) {
  DropSource();
  v.eos = false;
  v.rate = 0;
  seq = S().NextSeq();
  raw_dirty_ = false;  // or older headerless data would take this source's place at the start
  ReplaceSource(std::move(source));
  Rewind(v.src ? v.src->bytes_per_frame() : 0);
}

uint32_t Sample::ByteLength() const {
  // A source of 44100 frames with 4 bytes each gives 176400. It is 0 where a frame has no fixed
  // size.
  return static_cast<uint32_t>(bytes_per_frame_ * length_);
}

void Sample::SetRawData(std::span<const uint8_t> data) {
  DropSource();
  // A copy, so the game may reuse its memory. Decoding waits, as the format may still be set after
  // the data.
  raw_data_.assign(data.begin(), data.end());
  raw_dirty_ = true;
}

audio::RawFormat& Sample::ChangeRawFormat() {
  raw_dirty_ = true;
  return raw_;
}

bool Sample::SetRawSource(std::span<const uint8_t> data, const audio::RawFormat& format,
                          std::string* err) {
  // Decodes at once and so reports an error to the caller. It keeps the rate of the given format,
  // which EnsureSource would replace by RawRate.
  SetRawData(data);
  raw_ = format;
  return DecodeRawData(err);
}

bool Sample::DecodeRawData(std::string* err) {
  // Cleared even if decoding fails, so bad data is not tried again until the data or the format
  // changes.
  raw_dirty_ = false;
  ReplaceSource(audio::MakeRawSource(raw_data_.data(), raw_data_.size(), raw_, err));
  if (v.src) Rewind(BytesPerFrame(raw_));
  return v.src != nullptr;
}

void Sample::EnsureSource() {
  if (!raw_dirty_) return;
  raw_.rate = RawRate();
  std::string error;
  if (!DecodeRawData(&error)) WarnF("mss32: sample %08X: %s\n", handle, error.c_str());
}

int32_t Sample::RawRate() const {
  // Capped before the cast, as a double beyond the range of int32_t could not be converted.
  return v.rate > 0 ? static_cast<int32_t>(std::min<double>(v.rate, INT32_MAX)) : kDefaultRawRate;
}

// Double buffering

void Sample::MakeQueue() {
  LeaveMixer();
  v.state = Voice::State::Idle;  // so that it is started, whatever played before
  auto queue = std::make_unique<audio::QueueSource>(raw_.channels, RawRate());
  buffers_ = Buffers{queue.get()};
  v.src = std::move(queue);
  raw_dirty_ = false;
}

bool Sample::LoadBuffer(uint32_t number, std::span<const uint8_t> data, std::string* err) {
  // A queue has a fixed number of channels, so a changed format needs a new one, and what was
  // still queued is lost.
  if (!buffers_ || buffers_->queue->channels() != raw_.channels) MakeQueue();
  std::vector<float> values;
  if (!data.empty() && !audio::DecodeRaw(data.data(), data.size(), raw_, &values, err))
    return false;
  const int frames = static_cast<int>(values.size() / raw_.channels);
  buffers_->queue->Push(values.data(), frames);
  buffers_->queued += frames;
  // Ends count from the start of the queue: two buffers of 1000 frames end at 1000 and 2000. An
  // empty buffer ends where the one before it does.
  buffers_->pending_ends.push_back(buffers_->queued);
  // Buffer 0 is followed by 1, and 1 by 0.
  next_buffer_ = 1 - (number & 1);
  if (!playing()) Start(0);
  return true;
}

void Sample::RetireBuffers() {
  const int64_t consumed = buffers_->queue->Consumed();
  for (auto& ends = buffers_->pending_ends; !ends.empty() && ends.front() <= consumed;) {
    // Keeps the end of the last finished buffer, which is where the one being played begins.
    buffers_->retired_end = ends.front();
    ends.pop_front();
  }
}

uint32_t Sample::ReadyBuffer() {
  if (!buffers_) return next_buffer_;
  RetireBuffers();
  // With two buffers still pending, the game has to wait.
  return buffers_->pending_ends.size() < kBufferCount ? next_buffer_ : kNoBufferFree;
}

// Playing

void Sample::Play() {
  EnsureSource();
  // A position set while the sample was stopped is used once; the next Play starts at 0.
  if (v.src) Start(std::exchange(start_pos_, std::nullopt).value_or(0));
}

void Sample::PlayFromStart() {
  EnsureSource();
  if (!v.src) return;
  start_pos_.reset();
  Start(0);
}

void Sample::Resume() {
  if (playing() || paused()) return Continue();
  EnsureSource();
  // A stopped sample goes on from the position set meanwhile, or else from where it was.
  if (v.src) Start(std::exchange(start_pos_, std::nullopt).value_or(v.Position()));
}

void Sample::End() {
  if (playing() || paused()) v.state = Voice::State::Done;
  v.eos = false;
  seq = S().NextSeq();
}

// Position

void Sample::SetPosition(int64_t frame) {
  if (playing() || paused()) {
    v.Seek(frame);
  } else {
    // Kept for the next start, as the voice is not running.
    start_pos_ = frame;
  }
}

int64_t Sample::Position() const {
  // A sample that has finished reports its full length.
  return done() ? length_ : v.Position();
}

void Sample::SetBytePosition(uint32_t offset) {
  // Rounds down to a whole frame: byte 10 with 4 bytes a frame is frame 2. Without a fixed frame
  // size it goes to the start.
  SetPosition(bytes_per_frame_ ? offset / bytes_per_frame_ : 0);
}

// With double buffering, within the buffer that is being played.
uint32_t Sample::PositionOf() {
  if (!buffers_) return static_cast<uint32_t>(start_pos_.value_or(Position()) * bytes_per_frame_);
  RetireBuffers();
  if (buffers_->pending_ends.empty()) return 0;
  // With 1250 frames consumed and the last buffer ended at 1000, the position is 250 frames, or
  // 1000 bytes in 16-bit stereo.
  const int64_t frames = buffers_->queue->Consumed() - buffers_->retired_end;
  return static_cast<uint32_t>(frames * BytesPerFrame(raw_));
}

void Sample::SetMsPosition(int32_t ms) {
  EnsureSource();
  if (v.src) SetPosition(FrameAt(ms));
}

uint32_t Sample::MsPosition() {
  EnsureSource();
  return MsAt(Position());
}

uint32_t Sample::MsLength() {
  EnsureSource();
  return MsAt(length_);
}

// Space

void Sample::ApplyEax() {
  State& s = S();
  if (prov == Prov::kFast2D) {
    v.wet = s.float_api ? wet : 0;
    if (v.miles == Voice::Miles::k65) {
      v.dry = 1;
    } else {
      // Under the older law the dry level is written into the voice, so a change of it reaches the
      // voice when this runs again.
      v.direct_lf = v.direct_hf = audio::GetMixer().digital_reverb().dry();
    }
    return;
  }
  // A copy, so that the change for EAX 1 does not reach the listener that all samples share.
  audio::eax::Listener listener = s.EaxOf(prov);
  if (prov == Prov::kEax1) listener.air_absorption_hf = 0;
  const auto distance = static_cast<float>(Length(v.pos - s.lpos));
  const audio::eax::Levels levels =
      audio::eax::SourceLevels(eax, listener, distance * s.distance_factor,
                               v.min_dist * s.distance_factor, static_cast<int>(prov));
  // A sample of a provider that is not active keeps its direct sound but sends nothing into the
  // reverb.
  const bool sends = prov == s.active;
  v.direct_lf = levels.direct_lf;
  v.direct_hf = levels.direct_hf;
  v.send_lf[0] = sends ? levels.room_lf : 0;
  v.send_hf[0] = sends ? levels.room_hf : 0;
  v.wet = 0;
}

}  // namespace recomp::hle::miles
