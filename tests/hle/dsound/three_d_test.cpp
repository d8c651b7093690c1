/*
 * Checks the 3D side of DirectSound: the settings of a buffer (Place) and of the listener (Ears),
 * and the gains they lead to. Sound3D starts with a looping 3D buffer at the listener's own
 * position, so a test changes settings and compares the two channels of the mix through HeardAt.
 * Setters store their value at once, but a deferred one is heard only after Commit or a later
 * setting made with kNow. The last tests turn to lifetimes: interfaces that share a buffer, and
 * threads that create and release buffers during mixing.
 */
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <thread>

#include "direct_sound.h"

namespace recomp {
namespace {

// Vtable slots again; the three between GetAll and GetMaxDistance are not used here.
enum class Place {
  GetAll = 3,
  GetMaxDistance = 7,
  GetMinDistance,
  GetMode,
  GetPosition,
  GetVelocity,
  SetAll,
  SetConeAngles,
  SetConeOrientation,
  SetConeOutsideVolume,
  SetMaxDistance,
  SetMinDistance,
  SetMode,
  SetPosition,
  SetVelocity
};
enum class Ears {
  GetAll = 3,
  GetDistanceFactor,
  GetDopplerFactor,
  GetOrientation,
  GetPosition,
  GetRolloffFactor,
  GetVelocity,
  SetAll,
  SetDistanceFactor,
  SetDopplerFactor,
  SetOrientation,
  SetPosition,
  SetRolloffFactor,
  SetVelocity,
  Commit
};
// The last argument of the setters: 0 applies the setting now, 1 leaves it for Commit.
enum : uint32_t { kNow, kDeferred };

using audio::Vec3;
using Record = std::array<uint32_t, 16>;
// 1 / sqrt(2): a sound in the middle has equal power in both ears, since the two squares add up to
// 1.
constexpr double kAhead = 0.707107;

// Records are compared word by word, so floats enter them as their bits.
constexpr uint32_t F(float value) {
  return std::bit_cast<uint32_t>(value);
}

// Adds a primary buffer with its listener and a 3D Hum with its own interface. The destructor runs
// before that of DirectSound, so ears_ is still alive when the listener is reset through it.
class Sound3D : public DirectSound {
 protected:
  // Size, position, velocity, front (0, 0, 1), top (0, 1, 0), then the distance, rolloff and
  // Doppler factors.
  static constexpr Record kEarsAtFirst = {64, 0,    0, 0,    0, 0,    0,    0,
                                          0,  F(1), 0, F(1), 0, F(1), F(1), F(1)};

  // There is one listener for all objects, which outlives them.
  ~Sound3D() override { Call(ears_, Ears::SetAll, guest_.Put(kEarsAtFirst), kNow); }

  template <class Slot>
  Record All(uint32_t object, Slot get_all) {
    // The caller states the size in the first word: 60 is one word short and refused, 64 covers
    // the sixteen words.
    Wr32(out_, 60);
    EXPECT_EQ(Call(object, get_all, out_), kInvalidParam);
    Wr32(out_, 64);
    return Get<Record>(object, get_all);
  }

  // Members are set up in this order: the listener comes from the primary buffer, place_ from
  // buffer_.
  const uint32_t primary_ = Create(kPrimary | k3D, 0), ears_ = Query(primary_, kListenerId);
  const uint32_t buffer_ = Hum(k3D), place_ = Query(buffer_, kBuffer3DId);
};

TEST_F(Sound3D, BufferRecordHoldsWhatTheSettersSet) {
  const Record initial = {64, 0, 0, 0, 0, 0, 0, 360, 360, 0, 0, F(1), 0, F(1), F(1e9f), 0};
  EXPECT_EQ(All(place_, Place::GetAll), initial);
  Call(place_, Place::SetPosition, 1.f, 2.f, 3.f, kNow);
  // Deferred values read back straight away in the record below, though no Commit follows.
  Call(place_, Place::SetVelocity, 4.f, 5.f, 6.f, kDeferred);
  Call(place_, Place::SetConeAngles, 7, 8, kNow);
  Call(place_, Place::SetConeOrientation, 9.f, 10.f, 11.f, kNow);
  Call(place_, Place::SetConeOutsideVolume, 12, kNow);
  Call(place_, Place::SetMinDistance, 13.f, kNow);
  Call(place_, Place::SetMaxDistance, 14.f, kNow);
  Call(place_, Place::SetMode, 1, kDeferred);
  // Refused, so the mode 1 set before must remain.
  EXPECT_EQ(Call(place_, Place::SetMode, 3, kNow), kInvalidParam);
  EXPECT_EQ(All(place_, Place::GetAll), (Record{64, F(1), F(2), F(3), F(4), F(5), F(6), 7, 8, F(9),
                                                F(10), F(11), 12, F(13), F(14), 1}));
  EXPECT_EQ(Get<Vec3>(place_, Place::GetPosition), (Vec3{1, 2, 3}));
  EXPECT_EQ(Get<Vec3>(place_, Place::GetVelocity), (Vec3{4, 5, 6}));
  EXPECT_EQ(Get<float>(place_, Place::GetMinDistance), 13);
  EXPECT_EQ(Get<float>(place_, Place::GetMaxDistance), 14);
  EXPECT_EQ(Get(place_, Place::GetMode), 1u);
  EXPECT_EQ(Call(place_, Place::SetAll, guest_.Put(initial), kNow), kOk);
  EXPECT_EQ(All(place_, Place::GetAll), initial);
}

TEST_F(Sound3D, ListenerRecordHoldsWhatTheSettersSet) {
  EXPECT_EQ(All(ears_, Ears::GetAll), kEarsAtFirst);
  Call(ears_, Ears::SetPosition, 1.f, 2.f, 3.f, kNow);
  Call(ears_, Ears::SetVelocity, 4.f, 5.f, 6.f, kNow);
  // Front and top are not at right angles here (77 + 96 + 117 = 290, not 0), and yet they must
  // read back unchanged.
  Call(ears_, Ears::SetOrientation, 7.f, 8.f, 9.f, 11.f, 12.f, 13.f, kDeferred);
  Call(ears_, Ears::SetDistanceFactor, 14.f, kNow);
  Call(ears_, Ears::SetRolloffFactor, 10.f, kNow);
  Call(ears_, Ears::SetDopplerFactor, 15.f, kDeferred);
  // The rolloff factor may be 0 to 10. NAN is a case of its own because comparisons with it are
  // false, so a plain test for too low or too high would let it through.
  for (const float factor : {10.5f, -0.1f, NAN}) {
    EXPECT_EQ(Call(ears_, Ears::SetRolloffFactor, factor, kNow), kInvalidParam);
  }
  EXPECT_EQ(All(ears_, Ears::GetAll), (Record{64, F(1), F(2), F(3), F(4), F(5), F(6), F(7), F(8),
                                              F(9), F(11), F(12), F(13), F(14), F(10), F(15)}));
  EXPECT_EQ(Get<Vec3>(ears_, Ears::GetPosition), (Vec3{1, 2, 3}));
  EXPECT_EQ(Get<Vec3>(ears_, Ears::GetVelocity), (Vec3{4, 5, 6}));
  EXPECT_EQ(Get<float>(ears_, Ears::GetDistanceFactor), 14);
  EXPECT_EQ(Get<float>(ears_, Ears::GetRolloffFactor), 10);
  EXPECT_EQ(Get<float>(ears_, Ears::GetDopplerFactor), 15);
  // The two vectors go 12 bytes apart, which makes them six floats in a row.
  Call(ears_, Ears::GetOrientation, out_, out_ + 12);
  EXPECT_EQ((Rd<std::array<float, 6>>(out_)), (std::array<float, 6>{7, 8, 9, 11, 12, 13}));
  EXPECT_EQ(Call(ears_, Ears::SetAll, guest_.Put(kEarsAtFirst), kNow), kOk);
  EXPECT_EQ(All(ears_, Ears::GetAll), kEarsAtFirst);
}

TEST_F(Sound3D, DeferredSettingsAreHeardAtTheCommit) {
  Call(place_, Place::SetPosition, 0.f, 0.f, 4.f, kDeferred);
  Call(ears_, Ears::SetPosition, 0.f, 0.f, 2.f, kDeferred);
  Call(ears_, Ears::SetRolloffFactor, 2.f, kDeferred);
  // Nothing has moved yet: buffer and listener still share one place.
  EXPECT_TRUE(HeardAt(kAhead, kAhead));
  Call(ears_, Ears::Commit);
  // The distance is 4 - 2 = 2 and the minimum distance 1, so a rolloff of 2 gives (1 / 2)^2 = 1 /
  // 4.
  EXPECT_TRUE(HeardAt(kAhead / 4, kAhead / 4));

  // Or with the next setting that is not deferred.
  Call(place_, Place::SetPosition, 0.f, 0.f, 10.f, kDeferred);
  Call(place_, Place::SetMinDistance, 8.f, kNow);
  // The distance is now 10 - 2 = 8, equal to the minimum distance, so there is no loss.
  EXPECT_TRUE(HeardAt(kAhead, kAhead));
  Call(ears_, Ears::SetOrientation, 1.f, 0.f, 0.f, 0.f, 1.f, 0.f, kNow);
  // The listener faces along x with y up, which puts the sound on the z axis fully to the left.
  EXPECT_TRUE(HeardAt(1, 0));
  Call(place_, Place::SetMode, 1, kNow);
  // Mode 1 takes the position relative to the head: the sound is straight ahead again at distance
  // 10, and (8 / 10)^2 = 0.64.
  EXPECT_TRUE(HeardAt(kAhead * 0.64, kAhead * 0.64));
  // The copy takes over the 3D settings of this moment. Mode 2, which turns 3D off for the
  // original, must not reach it.
  const uint32_t copy = Duplicate(buffer_);
  Call(place_, Place::SetMode, 2, kNow);
  EXPECT_TRUE(HeardAt(1, 1));
  Call(buffer_, Buffer::Stop);
  Call(copy, Buffer::Play, 0, 0, kLooping);
  EXPECT_TRUE(HeardAt(kAhead * 0.64, kAhead * 0.64));
}

TEST_F(Sound3D, InterfacesKeepTheirBufferAlive) {
  // Only a buffer made with k3D has the 3D interface, and only the primary one has the listener.
  EXPECT_EQ(Query(Create(0, 400), kBuffer3DId), 0u);
  EXPECT_EQ(Query(buffer_, kListenerId), 0u);
  EXPECT_EQ(Query(primary_, kBuffer3DId), 0u);
  EXPECT_EQ(Query(primary_, kListenerId), ears_);
  EXPECT_EQ(Query(ears_, kBufferId), primary_);
  // The repeated query gave ears_ a second reference, counted apart from those of the primary
  // buffer.
  EXPECT_EQ(Call(ears_, Unknown::Release), 1u);

  EXPECT_EQ(Call(place_, Unknown::Release), 0u);
  const uint32_t place = Query(buffer_, kBuffer3DId);
  // The new 3D interface holds a reference of its own to the buffer, so one is left and the sound
  // goes on.
  EXPECT_EQ(Call(buffer_, Unknown::Release), 1u);
  EXPECT_TRUE(HeardAt(kAhead, kAhead));
  // Left pending on purpose: the buffer goes away with the next Release, and Commit must cope with
  // that.
  Call(place, Place::SetMode, 2, kDeferred);
  EXPECT_EQ(Call(place, Unknown::Release), 0u);
  Call(ears_, Ears::Commit);
  EXPECT_TRUE(HeardAt(0, 0));
}

TEST_F(Sound3D, HandsOutNoBufferThatWasReleasedTooOften) {
  while (Call(buffer_, Unknown::Release) != 0) continue;
  // The loop also took the reference that place_ relies on, so the way back to the buffer has to
  // end the process.
  EXPECT_EXIT(Query(place_, kBufferId), testing::ExitedWithCode(3), "of a released buffer");
}

// For ThreadSanitizer and AddressSanitizer above all.
TEST_F(Sound3D, BuffersComeAndGoOnSeveralThreadsWhileTheMixerRuns) {
  // Written once and only read by the threads. They use Call directly, because Create and Query
  // would share out_ and given_ between them.
  const uint32_t description = guest_.Words({20, k3D | kVolume, 400, 0, guest_.Put(Pcm{})});
  const uint32_t id = guest_.Put(kBuffer3DId);
  const gaddr game = guest_.Function(1, [&](Ctx& c) {
    const uint32_t out = hle::Arg32(c, 0);
    for (int round = 0; round < 300; ++round) {
      Call(device_, Device::CreateSoundBuffer, description, out, 0);
      const uint32_t buffer = Rd32(out);
      Call(buffer, Unknown::QueryInterface, id, out);
      const uint32_t place = Rd32(out);
      Call(buffer, Buffer::Play, 0, 0, round & kLooping);
      Call(place, Place::SetPosition, 1.f, 2.f, 3.f, kDeferred);
      Call(buffer, Buffer::SetVolume, -round);
      // Pointer, size and second pointer fill the 12 bytes that each thread gets; the address for
      // the second size is left null.
      Call(buffer, Buffer::Lock, 0, 100, out, out + 4, out + 8, 0, 1);
      Call(buffer, Buffer::Unlock, Rd32(out), Rd32(out + 4), 0, 0);
      Call(buffer, Buffer::GetCurrentPosition, out, 0);
      if (round % 3 == 0) Call(ears_, Ears::Commit);
      if (round % 5 == 0) Call(buffer, Buffer::Stop);
      Call(place, Unknown::Release);
      // Must be the last reference, so each round ends with its buffer gone.
      EXPECT_EQ(Call(buffer, Unknown::Release), 0u);
    }
    return 0u;
  });
  std::atomic<bool> done = false;
  std::thread audio([&] {
    for (; !done; std::this_thread::yield()) Mix(64);
  });
  std::array<uint32_t, 3> threads;
  for (uint32_t& thread : threads) {
    thread = guest_.Kernel("CreateThread", 0, 0, game, guest_.Alloc(12), 0, 0);
  }
  for (const uint32_t thread : threads) guest_.Kernel("WaitForSingleObject", thread, -1);
  // Set only after the guest threads have ended, so that mixing overlaps all their rounds. The
  // join comes before HeardAt, which mixes on this thread.
  done = true;
  audio.join();
  // Of all the buffers only the fixture's Hum is left, and the listener has not moved.
  EXPECT_TRUE(HeardAt(kAhead, kAhead));
}

}  // namespace
}  // namespace recomp
