/*
 * Checks what a game gets back from the DirectSound device and its buffers: result codes, filled
 * records, gains in the mix, and process exits at requests that are not supported. The first test
 * does without the fixture because it needs the opening of host audio to fail; the others use the
 * DirectSound fixture, which has a device ready on an offline mixer. Results arrive in the area at
 * out_, which later calls overwrite, so they are read before the next call.
 */
#include <array>
#include <string>

#include "direct_sound.h"
#include "platform/host_process.h"
#include "runtime/memory/heaps.h"

namespace recomp {
namespace {

TEST(DirectSoundWithoutCard, FailsAndSaysWhy) {
  GuestProcess guest;
  platform::SetVariable("SDL_AUDIO_DRIVER", "none");
  // The 7 must be gone afterwards: a failed creation has to clear the caller's pointer.
  const uint32_t out = guest.Words({7});
  testing::internal::CaptureStderr();
  EXPECT_EQ(guest.Call("dsound.dll", "#1", 0, out, 0), 0x88780078);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("audio: SDL audio init failed: "),
            std::string::npos);
  EXPECT_EQ(Rd32(out), 0u);
  EXPECT_FALSE(audio::GetMixer().is_open());
}

TEST_F(DirectSound, DeviceDescribesItself) {
  EXPECT_EQ(guest_.Call("dsound.dll", "#11", 0, 0, 0), kInvalidParam);
  EXPECT_EQ(guest_.Call("dsound.dll", "#11", 0, out_, 1), 0x80040110);
  EXPECT_EQ(Query(device_, kDeviceId), device_);
  EXPECT_EQ(Query(device_, kBufferId), 0u);
  // The query for the same interface added a reference and the refused one did not, so 1 + 1 - 1
  // leaves 1.
  EXPECT_EQ(Call(device_, Unknown::Release), 1u);
  EXPECT_EQ(Get(device_, Device::GetSpeakerConfig), 4u);
  EXPECT_EQ(Call(device_, Device::Compact), kOk);

  using Caps = std::array<uint32_t, 25>;
  Caps caps;
  // 25 words are one more than the 96 bytes of the record. The fill makes the size field 95, one
  // byte short, and puts 95 in the last word, which must survive the successful call.
  caps.fill(95);
  Wr(out_, caps);
  EXPECT_EQ(Call(device_, Device::GetCaps, out_), kInvalidParam);
  Wr32(out_, 96);
  Caps expected = {96, 0xF1F, 100, 200000, 1};
  expected.back() = 95;
  EXPECT_EQ(Get<Caps>(device_, Device::GetCaps), expected);
}

TEST_F(DirectSound, RefusesBuffersThatItCannotPlay) {
  // The cases vary a 48000 Hz mono 16-bit format. A format error wins over a size error: 3 bytes
  // with a block of 3 give kBadFormat, not kInvalidParam.
  const struct {
    uint32_t flags, bytes;
    Pcm format;
    uint32_t result;
  } cases[] = {
      {0, 3, {}, kInvalidParam},
      {0, 4, {}, kOk},
      {0, 0x10000000, {}, kInvalidParam},
      {k3D, 400, {.channels = 2, .block = 4}, kInvalidParam},
      {kPrimary, 0, {}, kInvalidParam},
      {0, 3, {.block = 3}, kBadFormat},
      {0, 400, {.tag = 3}, kBadFormat},
      {0, 400, {.channels = 3, .block = 6}, kBadFormat},
      {0, 400, {.block = 3, .bits = 24}, kBadFormat},
      {0, 400, {.rate = 99}, kBadFormat},
      {0, 400, {.rate = 200000}, kOk},
      {0, 400, {.rate = 200001}, kBadFormat},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(TryCreate(c.flags, c.bytes, guest_.Put(c.format)), c.result) << &c - cases;
    // A success leaves a pointer in out_, so a refusal after it passes only if the call clears it.
    EXPECT_EQ(Rd32(out_) != 0, c.result == kOk) << &c - cases;
  }
  EXPECT_EQ(TryCreate(0, 400, 0), kBadFormat);
  // A size of 20 ends the description right after the format pointer, 36 adds four words, and 24
  // fits neither.
  EXPECT_EQ(TryCreate(0, 400, guest_.Put(Pcm{}), 20), kOk);
  EXPECT_EQ(TryCreate(0, 400, guest_.Put(Pcm{}), 24), kInvalidParam);
}

TEST_F(DirectSound, SaysSoWhenTheGuestHasNoRoomForABuffer) {
  const uint32_t format = guest_.Put(Pcm{});
  std::vector<gaddr> taken;
  while (taken.empty() || taken.back() != 0) taken.push_back(HeapAllocProcess(0x8000000, false));
  // No free block of 0x8000000 bytes is left, so a request for nearly twice that must fail,
  // although its size is itself allowed.
  EXPECT_EQ(TryCreate(0, 0x0FFFFFFF, format), 0x8007000E);
  for (const gaddr block : taken) HeapFreeProcess(block);
}

TEST_F(DirectSound, HasOnePrimaryBufferAtATime) {
  const uint32_t secondary = Create(0, 400), primary = Create(kPrimary, 0);
  EXPECT_EQ(Create(kPrimary, 0), primary);
  EXPECT_EQ(Call(primary, Unknown::Release), 1u);
  EXPECT_EQ(Call(primary, Unknown::Release), 0u);
  uint32_t other = 0;  // that gets the pointer which has become free
  for (int i = 0; i < 1000 && other != primary; ++i) other = Duplicate(secondary);
  ASSERT_EQ(other, primary);
  // The old pointer now belongs to a secondary buffer. Handing it out again would show in the
  // status, which for the primary buffer lacks the 0x10 bit of kStopped and kPlaysOn.
  const uint32_t again = Create(kPrimary, 0);
  EXPECT_EQ(Get(again, Buffer::GetStatus), 0u);
  Call(again, Buffer::Play, 0, 0, kLooping);
  EXPECT_EQ(Get(again, Buffer::GetStatus), 5u);
}

TEST_F(DirectSound, PrimaryBufferKeepsAFormatAndSetsTheMasterVolume) {
  const uint32_t primary = Create(kPrimary | kVolume | kPan | kFrequency, 0);
  const uint32_t size = out_ + 32;
  using Record = std::array<uint16_t, 9>;
  // The 7 lies just behind the 16 bytes asked for and must stay, while the size reported is still
  // the full 18.
  Wr16(out_ + 16, 7);
  Call(primary, Buffer::GetFormat, out_, 16, size);
  EXPECT_EQ(Rd<Record>(out_), (Record{1, 2, 22050, 0, 88200 - 65536, 1, 4, 16, 7}));
  EXPECT_EQ(Rd32(size), 18u);
  EXPECT_EQ(Call(primary, Buffer::SetFormat, 0), kBadFormat);
  // Pcm leaves bytes_per_second at 0; the 16000 read back is worked out as 8000 frames of 2 bytes.
  EXPECT_EQ(Call(primary, Buffer::SetFormat, guest_.Put(Pcm{.rate = 8000})), kOk);
  Call(primary, Buffer::GetFormat, out_, 100, 0);
  EXPECT_EQ(Rd<Record>(out_), (Record{1, 1, 8000, 0, 16000, 0, 2, 16, 0}));

  EXPECT_EQ(Call(Hum(0), Buffer::SetFormat, guest_.Put(Pcm{})), kInvalidCall);
  // Volumes are in hundredths of a decibel: -2000 is -20 dB, a factor of 0.1 on the Hum above.
  EXPECT_EQ(Call(primary, Buffer::SetVolume, -2000), kOk);
  EXPECT_TRUE(HeardAt(0.1, 0.1));

  EXPECT_EQ(Call(primary, Buffer::SetPan, 0), kUnavailable);
  EXPECT_EQ(Get(primary, Buffer::GetPan), 0u);
  EXPECT_EQ(Call(primary, Buffer::GetFrequency, out_), kUnavailable);
  EXPECT_EQ(Call(primary, Buffer::SetCurrentPosition, 0), kInvalidCall);
  EXPECT_EQ(Call(primary, Buffer::Unlock, 0, 0, 0, 0), kInvalidCall);
  EXPECT_EQ(Call(device_, Device::DuplicateSoundBuffer, primary, out_), kInvalidParam);
}

TEST_F(DirectSound, EndsTheProgramAtWhatItCannotDo) {
  const uint32_t primary = Create(kPrimary, 0);
  const auto fatal = testing::ExitedWithCode(3);
  EXPECT_EXIT(Create(0x200, 400), fatal, "buffers with effects");
  EXPECT_EXIT(TryLock(primary, 0, 4), fatal, "Lock of the primary buffer");
  // The method is called by name with the device as its object, which no vtable of the device
  // would allow.
  EXPECT_EXIT(guest_.Call("dsound.dll", "IDirectSoundBuffer8::Stop", device_), fatal,
              "IDirectSoundBuffer8 call on unknown object");
}

}  // namespace
}  // namespace recomp
