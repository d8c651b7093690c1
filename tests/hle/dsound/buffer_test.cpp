/*
 * Plays DirectSound buffers through the mixer and compares what comes out with what was written
 * into them. Many tests fill a buffer with counted samples, so the sound itself tells which frame
 * was played. Sound moves on as a test mixes frames, not with the clock, which makes cursors and
 * silence exact to the frame. Positions and sizes are in bytes while Mix and Heard count frames,
 * hence the factor of two for mono 16-bit sound.
 */
#include <array>
#include <bit>
#include <numeric>
#include <random>
#include <utility>

#include "direct_sound.h"

namespace recomp {
namespace {

using Samples = std::vector<int16_t>;
using Cursors = std::pair<uint32_t, uint32_t>;

Samples Counting(int first, int count) {
  Samples samples(count);
  std::iota(samples.begin(), samples.end(), static_cast<int16_t>(first));
  return samples;
}

class SoundBuffer : public DirectSound {
 protected:
  static Samples Heard(int frames) {
    Samples left;
    // Takes the left channel back to 16 bits; 0.5 becomes 16384. A float holds such values
    // exactly, so they can be compared for equality.
    for (const auto& frame : Mix(frames)) left.push_back(static_cast<int16_t>(frame[0] * 32768));
    return left;
  }
  // Plays 1, 2, 3 and so on.
  uint32_t Counter(int frames) {
    const uint32_t buffer = Create(0, 2 * frames);
    Write(buffer, 0, Counting(1, frames));
    return buffer;
  }
  // The play cursor comes first, then the write cursor, both in bytes.
  Cursors CursorsOf(uint32_t buffer) {
    EXPECT_EQ(Call(buffer, Buffer::GetCurrentPosition, out_, out_ + 4), kOk);
    return {Rd32(out_), Rd32(out_ + 4)};
  }
};

TEST_F(SoundBuffer, StartsAsWholeFramesOfSilence) {
  using Caps = std::array<uint32_t, 5>;
  const uint32_t stereo = Create(kPan, 1001, {.channels = 2, .block = 4});
  Wr32(out_, 20);
  // 1001 bytes are cut to 1000, as a frame of two 16-bit channels takes four.
  EXPECT_EQ(Get<Caps>(stereo, Buffer::GetCaps), (Caps{20, kPan | 8, 1000, 0, 0}));
  Write(stereo, 0, {16384, -32768});
  Call(stereo, Buffer::Play, 0, 0, 0);
  EXPECT_EQ(Mix(2), (std::vector<audio::Stereo>{{0.5f, -1}, {0, 0}}));

  const uint32_t bytes = Create(0, 1000, {.block = 1, .bits = 8});
  const uint32_t memory = Lock(bytes, 0, 1000).first;
  // 8-bit samples are unsigned, so their silence is 128.
  EXPECT_EQ(Rd8(memory + 999), 128);
  // Puts the bytes C0, 00, FF, FF into memory but unlocks two. 0xC0 is 64 above the middle and
  // gives 64 * 256 = 16384, 0 gives -32768, and the third stays silent.
  Wr32(memory, 0xFFFF00C0);
  Call(bytes, Buffer::Unlock, memory, 2, 0, 0);
  Call(bytes, Buffer::Play, 0, 0, 0);
  EXPECT_EQ(Heard(3), (Samples{16384, -32768, 0})) << "only what was unlocked is heard";
}

TEST_F(SoundBuffer, LocksWrapAroundItsEnd) {
  const uint32_t buffer = Create(0, 1000);
  const uint32_t start = Lock(buffer, 0, 1).first;
  using Pieces = std::array<uint32_t, 4>;
  const auto pieces = [&](uint32_t offset, uint32_t bytes, uint32_t flags) {
    return std::bit_cast<Pieces>(Lock(buffer, offset, bytes, flags));
  };
  EXPECT_EQ(pieces(900, 100, 0), (Pieces{start + 900, 100, 0, 0}));
  EXPECT_EQ(pieces(900, 200, 0), (Pieces{start + 900, 100, start, 100}));
  // Flag 2 locks the whole buffer from the offset on and ignores the size: 700 bytes to the end
  // and 300 from the start.
  EXPECT_EQ(pieces(300, 0, 2), (Pieces{start + 300, 700, start, 300}));
  Call(buffer, Buffer::SetCurrentPosition, 401);
  // Flag 1 locks at the write cursor and ignores the offset. In a stopped buffer that is the play
  // cursor, with 401 rounded down to a whole frame.
  EXPECT_EQ(pieces(5000, 10, 1), (Pieces{start + 400, 10, 0, 0}));
  Call(buffer, Buffer::Play, 0, 0, kLooping);
  Mix(10);
  // The write cursor lies behind the 1024 frames that the mixer has taken, not behind the 10
  // heard: 400 + 2048 is 2448, or 448 in a ring of 1000.
  EXPECT_EQ(pieces(0, 10, 1)[0], start + (400 + 2 * 1024) % 1000);

  EXPECT_EQ(TryLock(buffer, 0, 0), kInvalidParam);
  EXPECT_EQ(TryLock(buffer, 0, 1001), kInvalidParam);
  EXPECT_EQ(TryLock(buffer, 1000, 1, 2), kInvalidParam);
  // A lock that wraps needs somewhere to put its second piece.
  EXPECT_EQ(Call(buffer, Buffer::Lock, 900, 200, out_, out_ + 4, 0, 0, 0), kInvalidParam);
  EXPECT_EQ(Call(buffer, Buffer::Lock, 0, 200, out_, 0, 0, 0, 0), kInvalidParam);
  EXPECT_EQ(Call(buffer, Buffer::Unlock, start - 1, 2, 0, 0), kInvalidParam);
  EXPECT_EQ(Call(buffer, Buffer::Unlock, start, 2, start + 999, 2), kInvalidParam);
  // In 32 bits the end of this piece would wrap round to start + 1 and look as if it lay inside.
  EXPECT_EQ(Call(buffer, Buffer::Unlock, start + 2, 0xFFFFFFFF, 0, 0), kInvalidParam);
}

TEST_F(SoundBuffer, StopsAndGoesOnAtThePlayCursor) {
  const uint32_t buffer = Counter(3000);
  EXPECT_EQ(CursorsOf(buffer), Cursors(0, 0));
  Call(buffer, Buffer::Play, 0, 0, kLooping);
  EXPECT_EQ(Heard(100), Counting(1, 100));
  EXPECT_EQ(CursorsOf(buffer), Cursors(200, 2048));
  EXPECT_EQ(Get(buffer, Buffer::GetStatus), kPlaysOn);
  Call(buffer, Buffer::Stop);
  EXPECT_EQ(Heard(2), Samples(2));
  EXPECT_EQ(CursorsOf(buffer), Cursors(200, 200));
  EXPECT_EQ(Get(buffer, Buffer::GetStatus), kStopped);
  Call(buffer, Buffer::Play, 0, 0, kLooping);
  // The mixer had taken frames beyond the 100 heard, but Play goes on with 101, so none are lost
  // by stopping.
  EXPECT_EQ(Heard(2), Counting(101, 2));
  EXPECT_EQ(Call(buffer, Buffer::SetCurrentPosition, 6000), kInvalidParam);
  EXPECT_EQ(Call(buffer, Buffer::SetCurrentPosition, 5999), kOk);
  // 5999 is rounded down to 5998, the last of the 3000 frames, after which the loop starts over.
  EXPECT_EQ(Heard(2), (Samples{3000, 1}));
}

TEST_F(SoundBuffer, PlayedOutIsStoppedAtItsStart) {
  const uint32_t buffer = Counter(3);
  for (int round = 0; round < 2; ++round) {
    Call(buffer, Buffer::Play, 0, 0, 0);
    EXPECT_EQ(Get(buffer, Buffer::GetStatus), kPlaysOnce);
    EXPECT_EQ(Heard(5), (Samples{1, 2, 3, 0, 0}));
  }
  // Until the game has asked, it takes the buffer to be playing, and may move within it.
  Call(buffer, Buffer::SetCurrentPosition, 2);
  // Byte 2 is the second sample. Moving there makes the buffer sound again without another Play.
  EXPECT_EQ(Heard(3), (Samples{2, 3, 0}));
  EXPECT_EQ(CursorsOf(buffer), Cursors(0, 0));
  EXPECT_EQ(Get(buffer, Buffer::GetStatus), kStopped);
}

TEST_F(SoundBuffer, StartsAsLoudAsItWasSet) {
  const uint32_t buffer = Hum(kVolume);
  // The loud sound before must not leak into the quiet start, whether or not the mixer has run in
  // between.
  for (const bool lets_the_mixer_run : {false, true}) {
    Call(buffer, Buffer::SetVolume, 0);
    EXPECT_TRUE(HeardAt(1, 1));
    Call(buffer, Buffer::Stop);
    if (lets_the_mixer_run) Mix(100);
    Call(buffer, Buffer::SetVolume, -10000);
    Call(buffer, Buffer::Play, 0, 0, kLooping);
    EXPECT_EQ(Heard(1024), Samples(1024));
  }

  const uint32_t once = Create(kVolume, 200);
  Write(once, 0, Samples(100, 16384));
  // 50 frames leave the buffer in the midst of its 100, 1024 take it well past its end.
  for (const int played : {50, 1024}) {
    Call(once, Buffer::SetVolume, 0);
    Call(once, Buffer::Play, 0, 0, 0);
    Mix(played);
    Call(once, Buffer::SetVolume, -10000);
    Call(once, Buffer::SetCurrentPosition, 0);
    EXPECT_EQ(Heard(1024), Samples(1024)) << "moved to its start after " << played;
  }
}

TEST_F(SoundBuffer, PlaysToItsEndWhenLoopingIsSwitchedOff) {
  const uint32_t buffer = Counter(5);
  Call(buffer, Buffer::Play, 0, 0, kLooping);
  Heard(12);
  Call(buffer, Buffer::Play, 0, 0, 0);
  // Twelve frames are two rounds of five and two more, so the next is 3. The second Play changes
  // the looping but not the place.
  EXPECT_EQ(Heard(5), (Samples{3, 4, 5, 0, 0}));
}

TEST_F(SoundBuffer, StreamsWhatTheGameWritesBehindThePlayCursor) {
  constexpr int kRing = 3001;
  const uint32_t buffer = Counter(kRing);
  Call(buffer, Buffer::Play, 0, 0, kLooping);
  std::minstd_rand random;
  // The numbers stay below 32767, so the 16-bit count does not wrap.
  for (int played = 0, written = kRing; played < 25000;) {
    const int frames = 1 + random() % 1024;
    ASSERT_EQ(Heard(frames), Counting(played + 1, frames));
    played += frames;
    // The room reaches from the place last written up to the play cursor. After a first 500 frames
    // it is (500 + 3001 - 0) % 3001 = 500. A round plays at most 1024 frames, less than the ring,
    // so a full lap is not mistaken for none.
    const int room = (CursorsOf(buffer).first / 2 + kRing - written % kRing) % kRing;
    Write(buffer, 2 * (written % kRing), Counting(written + 1, room));
    written += room;
  }
}

TEST_F(SoundBuffer, ControlsNeedTheirFlagsAndKeepTheirRanges) {
  const uint32_t plain = Create(0, 400), buffer = Hum(kVolume | kPan | kFrequency);
  const struct {
    Buffer get, set;
    int32_t initial, low, high;
  } controls[] = {
      {Buffer::GetVolume, Buffer::SetVolume, 0, -10000, 0},
      {Buffer::GetPan, Buffer::SetPan, 0, -10000, 10000},
      {Buffer::GetFrequency, Buffer::SetFrequency, 48000, 100, 200000},
  };
  for (const auto& control : controls) {
    EXPECT_EQ(Call(plain, control.get, out_), kUnavailable);
    EXPECT_EQ(Call(plain, control.set, control.low), kUnavailable);
    EXPECT_EQ(Call(buffer, control.set, control.high), kOk);
    EXPECT_EQ(Call(buffer, control.set, control.low), kOk);
    EXPECT_EQ(Call(buffer, control.set, control.low - 1), kInvalidParam);
    EXPECT_EQ(Call(buffer, control.set, control.high + 1), kInvalidParam);
    EXPECT_EQ(Get<int32_t>(buffer, control.get), control.low);
    // 0 puts each control back to its start. For the frequency, where 0 is below the range, it
    // stands for the buffer's own 48000.
    EXPECT_EQ(Call(buffer, control.set, 0), kOk);
    EXPECT_EQ(Get<int32_t>(buffer, control.get), control.initial);
  }
  Call(buffer, Buffer::SetFrequency, 96000);
  Mix(10);
  // At twice the buffer's own rate, 10 mixed frames use up 20 of its frames, or 40 bytes.
  EXPECT_EQ(CursorsOf(buffer).first, 40u);
  Call(buffer, Buffer::SetVolume, -2000);
  Call(buffer, Buffer::SetPan, 2000);
  // The units are hundredths of a decibel. -2000 is a tenth on both sides, and a pan of 2000 to
  // the right takes another tenth from the left.
  EXPECT_TRUE(HeardAt(0.01, 0.1));
  Call(buffer, Buffer::SetVolume, -10000);
  Mix(1);
  // The lowest volume is true silence, not merely a factor of 0.00001.
  EXPECT_EQ(Mix(1)[0], (audio::Stereo{0, 0}));
}

TEST_F(SoundBuffer, DuplicateSharesTheSoundButNotThePlace) {
  const uint32_t original = Hum(kVolume);
  Call(original, Buffer::SetVolume, -2000);
  Mix(7);
  const uint32_t copy = Duplicate(original);
  EXPECT_EQ(CursorsOf(copy), Cursors(0, 0));
  EXPECT_EQ(Get(copy, Buffer::GetStatus), kStopped);
  Write(original, 0, Samples(100, -16384));
  EXPECT_EQ(Call(original, Unknown::Release), 0u);
  EXPECT_TRUE(HeardAt(0, 0));
  Call(copy, Buffer::Play, 0, 0, kLooping);
  // The sign comes from the samples written after duplicating, the tenth from the volume taken
  // over from the original. The sound outlives the original's release.
  EXPECT_TRUE(HeardAt(-0.1, -0.1));
}

TEST_F(SoundBuffer, HasNoEffects) {
  const uint32_t buffer = Create(0, 400);
  // The error is E_NOTIMPL, and the result is set to null as well.
  EXPECT_EQ(Call(buffer, Buffer::GetObjectInPath, 0, 0, 0, out_), 0x80004001);
  EXPECT_EQ(Rd32(out_), 0u);
}

}  // namespace
}  // namespace recomp
