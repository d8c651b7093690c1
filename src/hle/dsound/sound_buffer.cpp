/*
 * Carries out DirectSound buffer calls on a voice of the mixer. Sound goes from the guest's block
 * through Data::Refresh into the host's bytes, from which RingSource feeds the voice. Settings
 * stay in DirectSound's units until ApplyVoice or Apply3D translates them. The mixer's mutex
 * guards the voice, its source and the host's bytes, and the private helpers expect it to be held.
 * Nothing calls back when a sound runs out: Play, Stop, Status and Position find that out through
 * SettleIfDone before they do their work.
 */
#include "hle/dsound/sound_buffer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <span>
#include <utility>

#include "audio/decoders.h"
#include "audio/mixer.h"
#include "audio/numbers.h"
#include "hle/dsound/deferred.h"
#include "runtime/memory/heaps.h"

namespace recomp::hle::dsound {
namespace {

using audio::GetMixer;
using State = audio::Voice::State;

// PCM of 8 bits is unsigned, so its middle is silence. Zeros would be the lowest level instead.
constexpr uint8_t kSilence8 = 128;

// A volume of -600 is -6 dB. The minimum is cut to a true 0, since -100 dB would still leave a
// small gain.
float Amplitude(int32_t volume) {
  return volume <= DSBVOLUME_MIN ? 0 : static_cast<float>(audio::DbToGain(volume / 100.0));
}

}  // namespace

std::optional<Format> ReadFormat(uint32_t address) {
  if (address == 0) return {};
  const auto wave = Rd<WaveFormat>(address);
  // The block size must agree with the rest, as 2 channels of 16 bits give 4. An accepted format
  // therefore has a block of 1, 2 or 4, and later code can divide by it.
  if (wave.tag != WaveFormat::kPcm || (wave.channels != 1 && wave.channels != 2) ||
      (wave.bits != 8 && wave.bits != 16) || wave.block != wave.channels * wave.bits / 8 ||
      wave.rate < DSBFREQUENCY_MIN || wave.rate > DSBFREQUENCY_MAX) {
    return {};
  }
  return Format{wave.channels, wave.bits, wave.block, wave.rate};
}

uint32_t WriteFormat(const Format& f, uint32_t address, uint32_t capacity) {
  const WaveFormat wave{WaveFormat::kPcm, f.channels, f.rate, f.rate * f.block, f.block, f.bits};
  // The two bytes after the 16 of the PCM part stay zero: no extra bytes follow. The result is 18
  // even without an address, so a caller can ask for the size first, and a capacity of 16 gets
  // just the PCM part.
  std::array<uint8_t, sizeof wave + sizeof(uint16_t)> record{};
  std::memcpy(record.data(), &wave, sizeof wave);
  if (address)
    std::copy_n(record.begin(), std::min<size_t>(capacity, record.size()), GPtr(address));
  return record.size();
}

std::shared_ptr<Data> Data::Make(const Format& format, uint32_t size) {
  // With a block of 4, 1003 bytes become 1000.
  size -= size % format.block;
  auto data = std::make_shared<Data>();
  data->mem = static_cast<uint32_t>(HeapAllocProcess(size, false));
  if (data->mem == 0) return nullptr;
  data->fmt = format;
  data->bytes.assign(size, format.bits == 8 ? kSilence8 : 0);
  std::ranges::copy(data->bytes, GPtr(data->mem));
  return data;
}

Data::~Data() {
  // `mem` is still 0 when Make found no room and drops the half-made object.
  if (mem) HeapFreeProcess(mem);
}

bool Data::Refresh(uint32_t address, uint32_t count) {
  const uint32_t offset = address - mem;
  // An address below the block would wrap the offset, so it is tested as well. The count is
  // compared with what remains, because offset + count could overflow: at offset 900 of 1000, 100
  // bytes pass and 101 do not.
  if (address < mem || offset > size() || count > size() - offset) return false;
  const std::lock_guard lock(GetMixer().mu());
  std::copy_n(GPtr(address), count, bytes.begin() + offset);
  return true;
}

// It loops by itself, so that the voice sees one endless sound and interpolates across the seam.
class RingSource final : public audio::Source {
 public:
  // The base class is initialised before `d_`, so `data` is read before it is moved from.
  explicit RingSource(std::shared_ptr<const Data> data)
      : Source(data->fmt.channels, static_cast<int32_t>(data->fmt.rate)), d_(std::move(data)) {}

  int Read(float* out, int frames) override {
    int done = 0;
    // Each turn copies up to the end of the ring at most. Asked for 300 frames at frame 900 of
    // 1000, a looping source gives 100, then 200 from the start, and `next_` becomes 1200. Without
    // looping it stops at 1000 and returns 100.
    while (done < frames && (loop || next_ < d_->frames())) {
      const int64_t first = next_ % d_->frames();
      const auto count = static_cast<int>(std::min<int64_t>(frames - done, d_->frames() - first));
      audio::ConvertPcm(&d_->bytes[first * d_->fmt.block], d_->fmt.bits, /*pcm_signed=*/false,
                        std::span(out + done * channels_, count * channels_));
      next_ += count;
      done += count;
    }
    return done;
  }
  bool Seek(int64_t frame) override {
    next_ = frame;
    return true;
  }
  int64_t Length() const override { return loop ? -1 : d_->frames(); }

  int64_t next() const { return next_; }
  bool loop = false;

 private:
  const std::shared_ptr<const Data> d_;
  int64_t next_ = 0;  // counts on over the passes
};

// Members are initialised in the order of their declaration, so `primary` looks at the parameter
// before `data` takes it over.
SoundBuffer::SoundBuffer(uint32_t flags, std::shared_ptr<Data> data)
    : primary(!data), flags(flags), data(std::move(data)) {
  if (primary) return;
  // The parameter has been moved from by now, hence `this->data`. The voice owns the source, and
  // `src_` only points at it.
  auto source = std::make_unique<RingSource>(this->data);
  src_ = source.get();
  voice_.src = std::move(source);
  voice_.ds3d = voice_.dsound = true;
  voice_.state = State::Paused;
  ApplyVoice();
  Apply3D();
}

SoundBuffer::~SoundBuffer() {
  ForgetDeferred(*this);
  const std::lock_guard lock(GetMixer().mu());
  // The mixer was given the bare address of the voice, so it must let go before the members are
  // destroyed.
  GetMixer().Remove(&voice_);
}

std::shared_ptr<SoundBuffer> SoundBuffer::Duplicate() const {
  auto copy = std::make_shared<SoundBuffer>(flags, data);
  copy->volume = volume;
  copy->pan = pan;
  copy->frequency = frequency;
  copy->ApplyVoice();
  const std::lock_guard lock(DeferredLock());
  // The copy starts from the settings that are heard, so changes still deferred on the original do
  // not come along. Its voice has not been added to the mixer yet, so Apply3D needs no audio lock
  // here.
  copy->pending3d = p3d;
  copy->Apply3D();
  return copy;
}

void SoundBuffer::ApplyVoice() {
  const std::lock_guard lock(GetMixer().mu());
  if (primary) return GetMixer().set_master(Amplitude(volume));
  voice_.volume = Amplitude(volume);
  voice_.pan = static_cast<float>(pan);
  voice_.rate = static_cast<float>(frequency);
}

void SoundBuffer::Apply3D() {
  p3d = pending3d;
  // Without the 3-D flag the voice is never positional, whatever the mode says.
  voice_.positional = (flags & DSBCAPS_CTRL3D) && p3d.mode != DS3DMODE_DISABLE;
  voice_.head_relative = p3d.mode == DS3DMODE_HEADRELATIVE;
  voice_.pos = p3d.pos;
  voice_.min_dist = p3d.min_dist;
  voice_.max_dist = p3d.max_dist;
}

void SoundBuffer::Play(bool looping) {
  const std::lock_guard lock(GetMixer().mu());
  // A sound that ran out is first put back to its start, so that Play begins it anew.
  SettleIfDone();
  playing_ = true;
  if (primary) return;
  // What was read ahead counted on the old setting, and may reach into the next pass.
  if (src_->loop != looping) voice_.Seek(PlayFrame());
  src_->loop = looping;
  voice_.Play();
  GetMixer().Add(&voice_);
}

void SoundBuffer::Stop() {
  const std::lock_guard lock(GetMixer().mu());
  SettleIfDone();
  playing_ = false;
  if (primary) return;
  voice_.state = State::Paused;
  // This goes back from the frame read to the frame heard. After 2300 frames of a 1000-frame loop
  // that is frame 300.
  voice_.Seek(PlayFrame());
}

uint32_t SoundBuffer::Status() {
  const std::lock_guard lock(GetMixer().mu());
  // The primary buffer must be answered before `src_` is used, since it has none.
  if (primary) return playing_ ? DSBSTATUS_PLAYING | DSBSTATUS_LOOPING : 0;
  SettleIfDone();
  if (!playing_) return DSBSTATUS_LOCSOFTWARE;
  return DSBSTATUS_LOCSOFTWARE | DSBSTATUS_PLAYING | (src_->loop ? DSBSTATUS_LOOPING : 0);
}

SoundBuffer::Cursors SoundBuffer::Position() {
  const std::lock_guard lock(GetMixer().mu());
  SettleIfDone();
  return {static_cast<uint32_t>(PlayFrame() * data->fmt.block), WriteCursor()};
}

void SoundBuffer::SetPosition(uint32_t offset) {
  const std::lock_guard lock(GetMixer().mu());
  // An offset inside a frame is rounded down: with a block of 4, byte 1003 means frame 250.
  voice_.Seek(offset / data->fmt.block);
  voice_.reached_.reset();  // by the sound that it leaves
  // `playing_` is what the game was last told. A voice that has run out unnoticed since then
  // therefore plays on from the new place.
  voice_.state = playing_ ? State::Playing : State::Paused;
}

uint32_t SoundBuffer::LockCursor() const {
  const std::lock_guard lock(GetMixer().mu());
  return WriteCursor();
}

int64_t SoundBuffer::PlayFrame() const {
  return voice_.Position() % data->frames();
}

uint32_t SoundBuffer::WriteCursor() const {
  // While playing, the source is ahead of what is heard, and its next frame is the first one still
  // free to change. When stopped, both cursors are the same.
  const int64_t frame = playing_ ? src_->next() % data->frames() : PlayFrame();
  return static_cast<uint32_t>(frame * data->fmt.block);
}

// A buffer that has played to its end is a stopped one at its start.
void SoundBuffer::SettleIfDone() {
  if (voice_.state != State::Done) return;
  voice_.Seek(0);
  voice_.state = State::Paused;
  playing_ = false;
}

}  // namespace recomp::hle::dsound
