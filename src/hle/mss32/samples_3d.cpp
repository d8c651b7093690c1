// The calls for 3-D samples, and the positions that they share with the listener.
#include <algorithm>
#include <bit>
#include <cmath>
#include <string>
#include <utility>

#include "hle/buffers.h"
#include "hle/mss32/calls.h"
#include "hle/mss32/providers.h"
#include "hle/mss32/sound_info.h"
#include "runtime/process/log.h"
#include "runtime/x87/state.h"

namespace recomp::hle::miles {
namespace {

// The one name that stands for a whole block of properties; other names go to SourceAttribute one
// at a time.
constexpr std::string_view kAllParameters = "EAX sample all parameters";
// Readability is checked before the sample is found, when its provider is not yet known, so the
// EAX 3 size is asked for whatever the version.
constexpr uint32_t kAllParametersSize = audio::eax::kSource3Bytes;
constexpr uint32_t kParameterSize = 4;
constexpr float kAutomaticReverbMix = -1;

uint64_t hle_AIL_allocate_3D_sample_handle(Ctx& c) {
  const ProviderDef* provider = FindProvider(Arg32(c, 0));
  const LockedState s;
  // Unlike the 2-D call, this one is given a provider and no driver, so it needs some driver to be
  // open. The provider's kind stays with the sample for life and later decides how its EAX
  // properties are read.
  return provider && s->driver ? s->NewSample(true, provider->kind) : 0;
}
const Export r_AIL_allocate_3D_sample_handle("_AIL_allocate_3D_sample_handle@4",
                                             hle_AIL_allocate_3D_sample_handle);

// Data

bool Fast2DRefuses(const Sample& sample, uint32_t format, int32_t channels) {
  const bool pcm = format == audio::kWavePcm;
  // The test goes by the voice's law, so voices of another law take anything. Under k65, mono PCM
  // passes, stereo PCM is "Not mono data", and compressed data is "Not linear PCM data" even when
  // mono. The caller must hold the lock, as last_error is shared state.
  if (sample.v.miles != Voice::Miles::k65 || (pcm && channels == 1)) return false;
  S().last_error = pcm ? "Not mono data" : "Not linear PCM data";
  return true;
}

// Unlike a 2-D sample, it starts afresh with new data.
void ResetForData(Sample& sample) {
  // ResetSample forgets the callback too, so it is saved around the reset; a game may register it
  // before it gives the data.
  const uint32_t callback = sample.callback;
  sample.ResetSample();
  sample.callback = callback;
}

uint64_t hle_AIL_set_3D_sample_file(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const gaddr image = Arg32(c, 1);
  const auto wav = WavInfoOf(c, image);
  if (const Locked3DSample sample{c}) {
    // Refusal comes before the reset, so a refused file leaves the old sound in place. If no
    // header could be read, nothing is refused here and SetFile has to deal with the image.
    if (wav && Fast2DRefuses(*sample, wav->format, wav->channels)) return 0;
    ResetForData(*sample);
  } else {
    return 0;
  }
  // The lock of the if statement has ended by now, and SetFile goes by the handle rather than by
  // the sample found above.
  return SetFile(c, handle, image, /*is3d=*/true);
}
const Export r_AIL_set_3D_sample_file("_AIL_set_3D_sample_file@8", hle_AIL_set_3D_sample_file);

uint64_t hle_AIL_set_3D_sample_info(Ctx& c) {
  const auto info = Rd<SoundInfo>(Arg32(c, 1));
  const auto data = ReadableBytes(c, info.data, info.length);
  if (!data) return 0;
  const Locked3DSample sample(c);
  if (!sample || Fast2DRefuses(*sample, info.format, info.channels)) return 0;
  // A failure above this line leaves the sample as it was; one below it leaves the sample without
  // its old data, though still with its callback.
  ResetForData(*sample);
  if (!info.decodable()) {
    WarnF("mss32: AIL_set_3D_sample_info: wave format %u not supported\n", info.format);
    return 0;
  }
  std::string error;
  // The format is complete here, so the data is decoded at once and the game learns of a failure
  // from the result.
  if (sample->SetRawSource(*data, info.raw(), &error)) return 1;
  WarnF("mss32: AIL_set_3D_sample_info: %s\n", error.c_str());
  return 0;
}
const Export r_AIL_set_3D_sample_info("_AIL_set_3D_sample_info@8", hle_AIL_set_3D_sample_info);

uint64_t hle_AIL_3D_sample_length(Ctx& c) {
  const Locked3DSample sample(c);
  return sample ? sample->ByteLength() : 0;
}
const Export r_AIL_3D_sample_length("_AIL_3D_sample_length@4", hle_AIL_3D_sample_length);

// Playing

uint64_t hle_AIL_start_3D_sample(Ctx& c) {
  // A position set before the start does not count here, unlike for a 2-D sample.
  if (const Locked3DSample sample{c}) sample->PlayFromStart();
  return 0;
}
const Export r_AIL_start_3D_sample("_AIL_start_3D_sample@4", hle_AIL_start_3D_sample);

// Levels. The two volume calls kept their names when the library went over to floats.

uint64_t hle_AIL_set_3D_sample_volume(Ctx& c) {
  const Locked3DSample sample(c);
  if (!sample) return 0;
  // The same argument slot holds a float or a whole number, depending on which interface the game
  // uses. As a whole number, 64 becomes 64/127, about 0.504.
  const float volume = S().float_api ? ArgFloat(c, 1) : LevelOf(ArgInt(c, 1));
  sample->SetVolumePan(volume, sample->pan);
  return 0;
}
const Export r_AIL_set_3D_sample_volume("_AIL_set_3D_sample_volume@8",
                                        hle_AIL_set_3D_sample_volume);

uint64_t hle_AIL_3D_sample_volume(Ctx& c) {
  const Locked3DSample sample(c);
  const float volume = sample ? sample->vol : 0;
  if (!S().float_api) return VolumeOf(volume);
  // A 32-bit caller expects a float result on the x87 stack and pops it, so a value has to be
  // pushed even for an unknown handle, which gives 0. The integer that is returned then means
  // nothing.
  x87::LoadF32(c.fpu, std::bit_cast<uint32_t>(volume));
  return 0;
}
const Export r_AIL_3D_sample_volume("_AIL_3D_sample_volume@4", hle_AIL_3D_sample_volume);

uint64_t hle_AIL_set_3D_sample_effects_level(Ctx& c) {
  const float level = ArgFloat(c, 1);
  const Locked3DSample sample(c);
  if (!sample) return 0;
  // The sign selects the mode and the size gives the level: -0.5 sets the automatic mix with a wet
  // level of 0.5, while 0.5 sets both to 0.5.
  sample->eax.reverb_mix = level < 0 ? kAutomaticReverbMix : std::min(level, 1.0f);
  sample->wet = std::abs(level);
  sample->ApplyEax();
  // WakeReverb reads the voice's wet level, so it has to follow ApplyEax. A sample that is not
  // playing needs no wake now, since Start does it.
  if (sample->playing()) sample->WakeReverb();
  return 0;
}
const Export r_AIL_set_3D_sample_effects_level("_AIL_set_3D_sample_effects_level@8",
                                               hle_AIL_set_3D_sample_effects_level);

bool SampleAttribute(Sample& sample, const std::string& name, gaddr value) {
  if (sample.prov == Prov::kFast2D) return false;
  if (name != kAllParameters) {
    // The kind's number is also its EAX version, hence the plain cast. The value must have been
    // checked as readable by the caller.
    return audio::eax::SourceAttribute(&sample.eax, name, static_cast<int>(sample.prov),
                                       GPtr(value), true);
  }
  // The provider without EAX has already left, so exactly one of these three applies. For EAX 1
  // the whole block is a single float, the reverb mix.
  if (sample.prov == Prov::kEax1) sample.eax.reverb_mix = Rd<float>(value);
  if (sample.prov == Prov::kEax2) audio::eax::ReadSource2(GPtr(value), &sample.eax);
  if (sample.prov == Prov::kEax3) audio::eax::ReadSource3(GPtr(value), &sample.eax);
  return true;
}

uint64_t hle_AIL_set_3D_sample_preference(Ctx& c) {
  const std::string name = GStr(Arg32(c, 1));
  const gaddr value = Arg32(c, 2);
  const uint32_t size = name == kAllParameters ? kAllParametersSize : kParameterSize;
  // A null or unreadable value is refused before the lock is taken and before any property
  // changes.
  if (value == 0 || !EnsureReadable(c, value, size)) return kRefused;
  const Locked3DSample sample(c);
  if (!sample || !SampleAttribute(*sample, name, value)) {
    if (g_trace) TraceF("  AIL_set_3D_sample_preference(%s): not provided\n", name.c_str());
    return kRefused;
  }
  sample->ApplyEax();
  return kTaken;
}
const Export r_AIL_set_3D_sample_preference("_AIL_set_3D_sample_preference@12",
                                            hle_AIL_set_3D_sample_preference);

// Space

uint64_t hle_AIL_set_3D_sample_distances(Ctx& c) {
  const float max_distance = ArgFloat(c, 1);
  const float min_distance = ArgFloat(c, 2);
  const Locked3DSample sample(c);
  if (!sample) return 0;
  // The game passes the maximum first, and the two are sorted in case it has them the other way
  // round: a maximum of 10 with a minimum of 50 is stored as 10 to 50.
  sample->v.min_dist = std::min(min_distance, max_distance);
  sample->v.max_dist = std::max(min_distance, max_distance);
  // The levels depend on the distance as judged by this range, so they are worked out again.
  sample->ApplyEax();
  return 0;
}
const Export r_AIL_set_3D_sample_distances("_AIL_set_3D_sample_distances@12",
                                           hle_AIL_set_3D_sample_distances);

uint64_t hle_AIL_set_3D_position(Ctx& c) {
  const uint32_t object = Arg32(c, 0);
  const audio::Vec3 position = ArgVec3(c, 1);
  const LockedState s;
  if (s->IsListener(object)) {
    s->lpos = position;
    audio::GetMixer().SetListener(s->lpos, s->lface, s->lup);
    // A move of the listener changes its distance to every 3-D sample, so all levels are renewed;
    // a move of one sample renews only its own.
    s->ApplyEaxAll();
  } else if (Sample* sample = FindSample(object, true)) {
    sample->v.pos = position;
    sample->ApplyEax();
  }
  return 0;
}
const Export r_AIL_set_3D_position("_AIL_set_3D_position@16", hle_AIL_set_3D_position);

uint64_t hle_AIL_3D_position(Ctx& c) {
  const uint32_t object = Arg32(c, 0);
  const LockedState s;
  // An object that is neither the listener nor a 3-D sample is reported at the origin.
  audio::Vec3 position{};
  if (s->IsListener(object)) {
    position = s->lpos;
  } else if (const Sample* sample = FindSample(object, true)) {
    position = sample->v.pos;
  }
  PutIfAsked(Arg32(c, 1), position.x);
  PutIfAsked(Arg32(c, 2), position.y);
  PutIfAsked(Arg32(c, 3), position.z);
  return 0;
}
const Export r_AIL_3D_position("_AIL_3D_position@16", hle_AIL_3D_position);

// Samples sound the same in all directions.
uint64_t hle_AIL_set_3D_orientation(Ctx& c) {
  const uint32_t object = Arg32(c, 0);
  const LockedState s;
  if (!s->IsListener(object)) return 0;
  s->lface = ArgVec3(c, 1);
  s->lup = ArgVec3(c, 4);
  // The mixer takes place and direction together, so the stored position goes along. The EAX
  // levels depend on distance, not on direction, and need no renewal.
  audio::GetMixer().SetListener(s->lpos, s->lface, s->lup);
  return 0;
}
const Export r_AIL_set_3D_orientation("_AIL_set_3D_orientation@28", hle_AIL_set_3D_orientation);

}  // namespace
}  // namespace recomp::hle::miles
