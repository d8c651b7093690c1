// The calls that 2-D samples, 3-D samples and streams have in common.
#include <utility>

#include "audio/miles65.h"
#include "hle/mss32/calls.h"

namespace recomp::hle::miles {
namespace {

template <class Locked>
uint64_t hle_release(Ctx& c) {
  // Release belongs to the lock object, not to the sound, hence the dot. The temporary lives to
  // the end of the statement, so the lock covers the release, as the destructor of Sound requires.
  Locked(c).Release();
  return 0;
}
// Each kind of sound gets its own instance of the template, and the Locked type decides which
// handles it accepts. The other tables here work in the same way.
const Export r_release[] = {
    {"_AIL_release_sample_handle@4", hle_release<LockedSample>},
    {"_AIL_release_3D_sample_handle@4", hle_release<Locked3DSample>},
    {"_AIL_close_stream@4", hle_release<LockedStream>},
};

// Playing

template <class Locked>
uint64_t hle_stop(Ctx& c) {
  // Only a playing sound is paused, and it then reports kStopped, not kDone. It keeps its place
  // for a later resume.
  if (const Locked sound{c}) sound->Pause();
  return 0;
}
const Export r_stop[] = {
    {"_AIL_stop_sample@4", hle_stop<LockedSample>},
    {"_AIL_stop_3D_sample@4", hle_stop<Locked3DSample>},
};

template <class Locked>
uint64_t hle_resume(Ctx& c) {
  // Resume, End and the byte positions belong to Sample. Stream is plain Sound and has none of
  // them, so these tables have no line for streams.
  if (const Locked sound{c}) sound->Resume();
  return 0;
}
const Export r_resume[] = {
    {"_AIL_resume_sample@4", hle_resume<LockedSample>},
    {"_AIL_resume_3D_sample@4", hle_resume<Locked3DSample>},
};

template <class Locked>
uint64_t hle_end(Ctx& c) {
  // The game stops the sound itself here, so it gets no callback for this end.
  if (const Locked sound{c}) sound->End();
  return 0;
}
const Export r_end[] = {
    {"_AIL_end_sample@4", hle_end<LockedSample>},
    {"_AIL_end_3D_sample@4", hle_end<Locked3DSample>},
};

template <class Locked>
uint64_t hle_register_callback(Ctx& c) {
  const uint32_t callback = Arg32(c, 1);
  const Locked sound(c);
  // The game gets the former callback back, or 0 for an unknown handle. A callback of 0 turns the
  // notice off. An end that the service thread has already collected still goes to the old one.
  return sound ? std::exchange(sound->callback, callback) : 0;
}
const Export r_register_callback[] = {
    {"_AIL_register_EOS_callback@8", hle_register_callback<LockedSample>},
    {"_AIL_register_3D_EOS_callback@8", hle_register_callback<Locked3DSample>},
    {"_AIL_register_stream_callback@8", hle_register_callback<LockedStream>},
};

// Levels

template <class Locked>
uint64_t hle_set_volume(Ctx& c) {
  const int32_t volume = ArgInt(c, 1);
  // Whole numbers from 0 to 127 become 0 to 1, and the pan is passed back unchanged because
  // SetVolumePan sets both.
  if (const Locked sound{c}) sound->SetVolumePan(LevelOf(volume), sound->pan);
  return 0;
}
// 3-D samples are missing here because their volume argument may be a float, which their own call
// sorts out.
const Export r_set_volume[] = {
    {"_AIL_set_sample_volume@8", hle_set_volume<LockedSample>},
    {"_AIL_set_stream_volume@8", hle_set_volume<LockedStream>},
};

template <class Locked>
uint64_t hle_set_volume_pan(Ctx& c) {
  const float volume = ArgFloat(c, 1);
  const float pan = ArgFloat(c, 2);
  // Already floats, so they skip LevelOf and are stored without its clamping.
  if (const Locked sound{c}) sound->SetVolumePan(volume, pan);
  return 0;
}
const Export r_set_volume_pan[] = {
    {"_AIL_set_sample_volume_pan@12", hle_set_volume_pan<LockedSample>},
    {"_AIL_set_stream_volume_pan@12", hle_set_volume_pan<LockedStream>},
};

template <class Locked>
uint64_t hle_volume_pan(Ctx& c) {
  using audio::miles65::FromVolumePan;
  using audio::miles65::ReportedVolume;
  const gaddr volume_out = Arg32(c, 1);
  const gaddr pan_out = Arg32(c, 2);
  const Locked sound(c);
  // The volume is not simply the stored one: it is worked out from volume and pan together by the
  // functions of miles65.
  PutIfAsked(volume_out, sound ? ReportedVolume(FromVolumePan(sound->vol, sound->pan)) : 0.0f);
  // For an unknown handle, 0.5 is the same pan that a new sound starts with.
  PutIfAsked(pan_out, sound ? sound->pan : 0.5f);
  return 0;
}
const Export r_volume_pan[] = {
    {"_AIL_sample_volume_pan@12", hle_volume_pan<LockedSample>},
    {"_AIL_stream_volume_pan@12", hle_volume_pan<LockedStream>},
};

template <class Locked>
uint64_t hle_set_reverb_levels(Ctx& c) {
  const float dry = ArgFloat(c, 1);
  const float wet = ArgFloat(c, 2);
  // Both are clamped to between 0 and 1, so a dry level of 1.5 counts as 1.
  if (const Locked sound{c}) sound->SetReverbLevels(dry, wet);
  return 0;
}
// 3-D samples have no line, since their provider decides these levels and ApplyVolume would not
// pass them to a positional voice.
const Export r_set_reverb_levels[] = {
    {"_AIL_set_sample_reverb_levels@12", hle_set_reverb_levels<LockedSample>},
    {"_AIL_set_stream_reverb_levels@12", hle_set_reverb_levels<LockedStream>},
};

// Rate, loops and position

template <class Locked>
uint64_t hle_set_playback_rate(Ctx& c) {
  const int32_t rate = ArgInt(c, 1);
  // A rate of 0 goes back to the source's own. Times in milliseconds are reckoned at the source's
  // rate, so they do not shift with this one.
  if (const Locked sound{c}) sound->SetRate(rate);
  return 0;
}
const Export r_set_playback_rate[] = {
    {"_AIL_set_sample_playback_rate@8", hle_set_playback_rate<LockedSample>},
    {"_AIL_set_3D_sample_playback_rate@8", hle_set_playback_rate<Locked3DSample>},
    {"_AIL_set_stream_playback_rate@8", hle_set_playback_rate<LockedStream>},
};

template <class Locked>
uint64_t hle_playback_rate(Ctx& c) {
  const Locked sound(c);
  // Without a rate from the game this is the source's own, and 0 if there is no source either.
  return sound ? RateOf(sound->v) : 0;
}
const Export r_playback_rate[] = {
    {"_AIL_sample_playback_rate@4", hle_playback_rate<LockedSample>},
    {"_AIL_3D_sample_playback_rate@4", hle_playback_rate<Locked3DSample>},
    {"_AIL_stream_playback_rate@4", hle_playback_rate<LockedStream>},
};

template <class Locked>
uint64_t hle_set_loop_count(Ctx& c) {
  const int32_t count = ArgInt(c, 1);
  // Negative counts are stored as 0 and so loop for ever.
  if (const Locked sound{c}) sound->SetLoopCount(count);
  return 0;
}
const Export r_set_loop_count[] = {
    {"_AIL_set_sample_loop_count@8", hle_set_loop_count<LockedSample>},
    {"_AIL_set_3D_sample_loop_count@8", hle_set_loop_count<Locked3DSample>},
    {"_AIL_set_stream_loop_count@8", hle_set_loop_count<LockedStream>},
};

template <class Locked>
uint64_t hle_set_position(Ctx& c) {
  const uint32_t offset = Arg32(c, 1);
  if (const Locked sound{c}) sound->SetBytePosition(offset);
  return 0;
}
// For 3-D samples the exported name says offset, as position there means the place in space.
const Export r_set_position[] = {
    {"_AIL_set_sample_position@8", hle_set_position<LockedSample>},
    {"_AIL_set_3D_sample_offset@8", hle_set_position<Locked3DSample>},
};

template <class Locked>
uint64_t hle_position(Ctx& c) {
  const Locked sound(c);
  // An unknown handle gives 0, the same as a sample at its start.
  return sound ? sound->PositionOf() : 0;
}
const Export r_position[] = {
    {"_AIL_sample_position@4", hle_position<LockedSample>},
    {"_AIL_3D_sample_offset@4", hle_position<Locked3DSample>},
};

}  // namespace
}  // namespace recomp::hle::miles
