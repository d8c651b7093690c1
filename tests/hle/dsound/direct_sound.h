// DirectSound as a game calls it, through the slots of its vtables, on a mixer that the test runs.
// The numbers here are the published ones, written apart from those that the handlers use.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <vector>

#include "audio/mixer.h"
#include "runtime/guest_process.h"
#include "runtime/imports/com.h"

namespace recomp {

// Result codes as the guest sees them in 32 bits; failures have the top bit set.
enum : uint32_t {
  kOk = 0,
  kInvalidParam = 0x80070057,
  kBadFormat = 0x88780064,
  kInvalidCall = 0x88780032,
  kUnavailable = 0x8878001E,
  kNoInterface = 0x80004002,
};
enum : uint32_t { kPrimary = 1, k3D = 0x10, kFrequency = 0x20, kPan = 0x40, kVolume = 0x80 };
// kLooping is the flag that Play takes. In a status 1 means playing and 4 looping, so kPlaysOn is
// 0x10 + 4 + 1.
enum : uint32_t { kLooping = 1, kStopped = 0x10, kPlaysOnce = 0x11, kPlaysOn = 0x15 };

// The values are vtable slots, so their order must not change. The three slots here open every COM
// interface, which is why the other lists begin at 3.
enum class Unknown { QueryInterface, AddRef, Release };
enum class Device {
  CreateSoundBuffer = 3,
  GetCaps,
  DuplicateSoundBuffer,
  SetCooperativeLevel,
  Compact,
  GetSpeakerConfig
};
enum class Buffer {
  GetCaps = 3,
  GetCurrentPosition,
  GetFormat,
  GetVolume,
  GetPan,
  GetFrequency,
  GetStatus,
  Initialize,
  Lock,
  Play,
  SetCurrentPosition,
  SetFormat,
  SetVolume,
  SetPan,
  SetFrequency,
  Stop,
  Unlock,
  Restore,
  SetFX,
  AcquireResources,
  GetObjectInPath
};

// Copied into guest memory as it stands: 2 + 2 + 4 + 4 + 2 + 2 bytes make 16 without padding, so
// members must keep their order and widths.
struct Pcm {
  uint16_t tag = 1, channels = 1;
  uint32_t rate = 48000, bytes_per_second = 0;
  uint16_t block = 2, bits = 16;
};

// Most of DirectSound's ids differ only in their first number.
constexpr guest::GUID SoundId(uint32_t first) {
  return {first, 0x4981, 0x11CE, {0xA5, 0x21, 0x00, 0x20, 0xAF, 0x0B, 0xE5, 0x60}};
}
inline constexpr auto kDeviceId = SoundId(0x279AFA83), kListenerId = SoundId(0x279AFA84),
                      kBufferId = SoundId(0x279AFA85), kBuffer3DId = SoundId(0x279AFA86);

// Gives each test a guest process with a device, and owns the interfaces recorded by Given(). The
// mixer is shared by the whole process, so the fixture has to leave it as the next test expects
// it.
class DirectSound : public testing::Test {
 protected:
  DirectSound() {
    // Opened before the first guest call, so that the device finds a mixer already running and
    // tests pull its sound with Mix.
    audio::GetMixer().OpenOffline(48000);
    EXPECT_EQ(guest_.Call("dsound.dll", "#11", 0, out_, 0), kOk);
    device_ = Given();
  }
  // A buffer that nobody releases would play on in the next test.
  ~DirectSound() override {
    // Walks from the newest entry back to the device, which was recorded first. Zeros from failed
    // calls and pointers already dead fail the Lookup and are skipped.
    for (; !given_.empty(); given_.pop_back()) {
      while (com::Lookup(given_.back())) com::Release(given_.back());
    }
    audio::Mixer& mixer = audio::GetMixer();
    mixer.Close();
    const std::lock_guard lock(mixer.mu());
    // A test may have changed the master volume through a primary buffer.
    mixer.set_master(1);
  }

  template <class Slot, class... Args>
  uint32_t Call(uint32_t object, Slot slot, Args... args) {
    // The object's first word is the address of its vtable, with 4 bytes a slot: Buffer::Play is
    // slot 12, so its function is read at offset 48. The object goes in as the first argument.
    return guest_.Call(Rd32(Rd32(object) + 4 * static_cast<uint32_t>(slot)), object, args...);
  }
  template <class T = uint32_t, class Slot>
  T Get(uint32_t object, Slot slot) {
    EXPECT_EQ(Call(object, slot, out_), kOk);
    return Rd<T>(out_);
  }
  // 0 if it has no such interface.
  uint32_t Query(uint32_t object, const guest::GUID& id) {
    const uint32_t result = Call(object, Unknown::QueryInterface, guest_.Put(id), out_);
    // Result and pointer must agree: kOk with an interface, kNoInterface with 0.
    EXPECT_EQ(result, Rd32(out_) ? kOk : kNoInterface);
    return Given();
  }

  uint32_t TryCreate(uint32_t flags, uint32_t bytes, uint32_t format, uint32_t size = 36) {
    // Nine words are the full 36 bytes; a smaller size tells the handler to take only the front
    // part. The fifth word is the address of the format.
    const uint32_t description = guest_.Words({size, flags, bytes, 0, format, 0, 0, 0, 0});
    const uint32_t result = Call(device_, Device::CreateSoundBuffer, description, out_, 0);
    Given();
    return result;
  }
  uint32_t Create(uint32_t flags, uint32_t bytes, Pcm format = {}) {
    // A primary buffer is refused when its description carries a format, so the format argument is
    // ignored for one.
    EXPECT_EQ(TryCreate(flags, bytes, flags & kPrimary ? 0 : guest_.Put(format)), kOk);
    return Rd32(out_);
  }
  uint32_t Duplicate(uint32_t buffer) {
    EXPECT_EQ(Call(device_, Device::DuplicateSoundBuffer, buffer, out_), kOk);
    return Given();
  }

  // Matches the four addresses that TryLock passes, so one read of out_ fetches both parts.
  struct Region {
    uint32_t first, first_bytes, second, second_bytes;
  };
  uint32_t TryLock(uint32_t buffer, uint32_t offset, uint32_t bytes, uint32_t flags = 0) {
    return Call(buffer, Buffer::Lock, offset, bytes, out_, out_ + 4, out_ + 8, out_ + 12, flags);
  }
  Region Lock(uint32_t buffer, uint32_t offset, uint32_t bytes, uint32_t flags = 0) {
    EXPECT_EQ(TryLock(buffer, offset, bytes, flags), kOk);
    return Rd<Region>(out_);
  }
  void Write(uint32_t buffer, uint32_t offset, const std::vector<int16_t>& samples) {
    const Region r = Lock(buffer, offset, 2 * samples.size());
    for (uint32_t at = 0; at < 2 * samples.size(); at += 2) {
      // A range that crosses the buffer's end continues in the second part. With 200 bytes, 20
      // from offset 190 split into 10 and 10, and at = 10 lands at the start of second.
      Wr(at < r.first_bytes ? r.first + at : r.second + at - r.first_bytes, samples[at / 2]);
    }
    EXPECT_EQ(Call(buffer, Buffer::Unlock, r.first, r.first_bytes, r.second, r.second_bytes), kOk);
  }
  // A buffer that plays half of full scale for ever.
  uint32_t Hum(uint32_t flags) {
    const uint32_t buffer = Create(flags, 200);
    // 200 bytes hold 100 mono samples, and 16384 of 32768 is 0.5.
    Write(buffer, 0, std::vector<int16_t>(100, 16384));
    Call(buffer, Buffer::Play, 0, 0, kLooping);
    return buffer;
  }

  static std::vector<audio::Stereo> Mix(int frames) {
    std::vector<float> samples(2 * frames);
    audio::GetMixer().Mix(samples.data(), frames);
    std::vector<audio::Stereo> mixed;
    // Samples come interleaved, left before right.
    for (int i = 0; i < frames; ++i) mixed.push_back({samples[2 * i], samples[2 * i + 1]});
    return mixed;
  }
  // The gains at which a Hum is heard once its ramps have ended.
  static testing::AssertionResult HeardAt(double left, double right) {
    // Sixteen frames let the gain ramps finish. Doubling then undoes the half scale of the Hum, so
    // the figures hold only while a single Hum sounds.
    Mix(16);
    const audio::Stereo frame = Mix(1)[0];
    if (std::abs(2 * frame[0] - left) < 1e-5 && std::abs(2 * frame[1] - right) < 1e-5) {
      return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "heard at " << 2 * frame[0] << ", " << 2 * frame[1];
  }

  GuestProcess guest_;
  // Needs guest_, so it must be declared after it.
  const uint32_t out_ = guest_.Alloc(128);
  uint32_t device_ = 0;

 private:
  // The interface that the last call gave out, if any.
  uint32_t Given() { return given_.emplace_back(Rd32(out_)); }

  // Interfaces to release at the end, possibly with zeros and repeats.
  std::vector<uint32_t> given_;
};

}  // namespace recomp
