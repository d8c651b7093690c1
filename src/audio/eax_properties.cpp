// How the game reads and writes the environment effects: by whole blocks and by name.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <span>

#include "audio/eax.h"
#include "audio/numbers.h"

namespace recomp::audio::eax {
namespace {

static_assert(std::endian::native == std::endian::little, "fields are copied as their bytes");
// ReadListener3 and WriteListener3 copy everything before `volume` in one piece, so a field added
// or resized ahead of it would break the game's layout. Anything kept only for this program
// belongs after it.
static_assert(offsetof(Listener, volume) == kListener3Bytes);
static_assert(offsetof(Source, reverb_mix) == kSource3Bytes);

constexpr size_t kValueBytes = 4, kPanBytes = 12;

// One bit for each version, so version 3 is 4 here, not 3.
constexpr unsigned kE1 = 1, kE2 = 2, kE3 = 4, kE23 = kE2 | kE3;

// A version other than 1 or 2 is taken as 3.
bool Accepts(unsigned versions, int version) {
  return versions & (version == 1 ? kE1 : version == 2 ? kE2 : kE3);
}

// These names are each looked up in more than one place: in a field table, and in kSetters or by a
// direct comparison. Sharing the constant keeps the spellings equal.
constexpr std::string_view kEnvironment = "EAX environment selection";
constexpr std::string_view kEffectVolume = "EAX effect volume";
constexpr std::string_view kDamping = "EAX damping";
constexpr std::string_view kDecayTime = "EAX decay time";
constexpr std::string_view kEnvironmentSize = "EAX2 environment size";
constexpr std::string_view kReverbMix = "EAX sample reverb mix";

// Ties an attribute's name to its bytes in Listener or Source. `versions` is a mask of the bits
// above, and `bytes` is 4 unless an entry says otherwise, as the pans do.
struct Field {
  std::string_view name;
  unsigned versions;
  size_t offset;
  size_t bytes = kValueBytes;
};

// Reading goes straight through this table. For setting, ListenerAttribute handles the environment
// itself and tries kSetters next, so for those names the entries here serve setting only where no
// setter accepts the version, as with the decay time in versions 2 and 3.
constexpr Field kListenerFields[] = {
    {kEnvironment, kE1 | kE23, offsetof(Listener, environment)},
    {kEffectVolume, kE1, offsetof(Listener, volume)},
    {kDamping, kE1, offsetof(Listener, damping)},
    {kDecayTime, kE1 | kE23, offsetof(Listener, decay_time)},
    {"EAX2 room", kE23, offsetof(Listener, room)},
    {"EAX2 room HF", kE23, offsetof(Listener, room_hf)},
    {"EAX2 room rolloff", kE23, offsetof(Listener, room_rolloff_factor)},
    {"EAX2 decay HF ratio", kE23, offsetof(Listener, decay_hf_ratio)},
    {"EAX2 reflections", kE23, offsetof(Listener, reflections)},
    {"EAX2 reflections delay", kE23, offsetof(Listener, reflections_delay)},
    {"EAX2 reverb", kE23, offsetof(Listener, reverb)},
    {"EAX2 reverb delay", kE23, offsetof(Listener, reverb_delay)},
    {kEnvironmentSize, kE23, offsetof(Listener, environment_size)},
    {"EAX2 environment diffusion", kE23, offsetof(Listener, environment_diffusion)},
    {"EAX2 air absorption", kE23, offsetof(Listener, air_absorption_hf)},
    {"EAX2 flags", kE23, offsetof(Listener, flags)},
    {"EAX3 room LF", kE3, offsetof(Listener, room_lf)},
    {"EAX3 decay LF ratio", kE3, offsetof(Listener, decay_lf_ratio)},
    {"EAX3 reflections pan", kE3, offsetof(Listener, reflections_pan), kPanBytes},
    {"EAX3 reverb pan", kE3, offsetof(Listener, reverb_pan), kPanBytes},
    {"EAX3 echo time", kE3, offsetof(Listener, echo_time)},
    {"EAX3 echo depth", kE3, offsetof(Listener, echo_depth)},
    {"EAX3 modulation time", kE3, offsetof(Listener, modulation_time)},
    {"EAX3 modulation depth", kE3, offsetof(Listener, modulation_depth)},
    {"EAX3 HF reference", kE3, offsetof(Listener, hf_reference)},
    {"EAX3 LF reference", kE3, offsetof(Listener, lf_reference)},
};

constexpr Field kSourceFields[] = {
    {kReverbMix, kE1, offsetof(Source, reverb_mix)},
    {"EAX2 sample direct", kE23, offsetof(Source, direct)},
    {"EAX2 sample direct HF", kE23, offsetof(Source, direct_hf)},
    {"EAX2 sample room", kE23, offsetof(Source, room)},
    {"EAX2 sample room HF", kE23, offsetof(Source, room_hf)},
    {"EAX2 sample room rolloff", kE23, offsetof(Source, room_rolloff_factor)},
    {"EAX2 sample obstruction", kE23, offsetof(Source, obstruction)},
    {"EAX2 sample obstruction LF ratio", kE23, offsetof(Source, obstruction_lf_ratio)},
    {"EAX2 sample occlusion", kE23, offsetof(Source, occlusion)},
    {"EAX2 sample occlusion LF ratio", kE23, offsetof(Source, occlusion_lf_ratio)},
    {"EAX2 sample occlusion room ratio", kE23, offsetof(Source, occlusion_room_ratio)},
    {"EAX2 sample outside volume HF", kE23, offsetof(Source, outside_volume_hf)},
    {"EAX2 sample air absorption", kE23, offsetof(Source, air_absorption_factor)},
    {"EAX2 sample flags", kE23, offsetof(Source, flags)},
    {"EAX3 sample exclusion", kE3, offsetof(Source, exclusion)},
    {"EAX3 sample exclusion LF ratio", kE3, offsetof(Source, exclusion_lf_ratio)},
    {"EAX3 sample occlusion direct ratio", kE3, offsetof(Source, occlusion_direct_ratio)},
    {"EAX3 sample doppler factor", kE3, offsetof(Source, doppler_factor)},
};

// The fields of the older blocks, in their order there.
constexpr size_t kListener1Block[kListener1Bytes / kValueBytes] = {
    offsetof(Listener, environment),
    offsetof(Listener, volume),
    offsetof(Listener, decay_time),
    offsetof(Listener, damping),
};
// The length comes from the block's size, 56 / 4 = 14 entries. One too many won't compile, but a
// missing one would be filled with offset 0, which is `environment`.
constexpr size_t kListener2Block[kListener2Bytes / kValueBytes] = {
    offsetof(Listener, room),
    offsetof(Listener, room_hf),
    offsetof(Listener, room_rolloff_factor),
    offsetof(Listener, decay_time),
    offsetof(Listener, decay_hf_ratio),
    offsetof(Listener, reflections),
    offsetof(Listener, reflections_delay),
    offsetof(Listener, reverb),
    offsetof(Listener, reverb_delay),
    offsetof(Listener, environment),
    offsetof(Listener, environment_size),
    offsetof(Listener, environment_diffusion),
    offsetof(Listener, air_absorption_hf),
    offsetof(Listener, flags),
};
// Offset 0 is a real field here, `direct`, so a missing entry would go unnoticed and copy that
// field twice.
constexpr size_t kSource2Block[kSource2Bytes / kValueBytes] = {
    offsetof(Source, direct),
    offsetof(Source, direct_hf),
    offsetof(Source, room),
    offsetof(Source, room_hf),
    offsetof(Source, room_rolloff_factor),
    offsetof(Source, obstruction),
    offsetof(Source, obstruction_lf_ratio),
    offsetof(Source, occlusion),
    offsetof(Source, occlusion_lf_ratio),
    offsetof(Source, occlusion_room_ratio),
    offsetof(Source, outside_volume_hf),
    offsetof(Source, air_absorption_factor),
    offsetof(Source, flags),
};

// Takes 4 bytes for each offset, in the block's order, and leaves fields that are not listed as
// they were. The bytes go through memcpy because the block may have any alignment and the fields
// mix integers and floats.
void ReadBlock(std::span<const size_t> fields, const uint8_t* block, void* properties) {
  for (const size_t offset : fields) {
    std::memcpy(static_cast<uint8_t*>(properties) + offset, block, kValueBytes);
    block += kValueBytes;
  }
}

void WriteBlock(std::span<const size_t> fields, const void* properties, uint8_t* block) {
  for (const size_t offset : fields) {
    std::memcpy(block, static_cast<const uint8_t*>(properties) + offset, kValueBytes);
    block += kValueBytes;
  }
}

// Copies in either direction between `value` and the named field. An unknown name, or one the
// version doesn't have, returns false with nothing copied. Names must match exactly, including
// case. Values are stored as given, without any limits.
bool CopyField(std::span<const Field> fields, void* properties, std::string_view name, int version,
               void* value, bool set) {
  const auto field = std::ranges::find(fields, name, &Field::name);
  if (field == fields.end() || !Accepts(field->versions, version)) return false;
  void* stored = static_cast<uint8_t*>(properties) + field->offset;
  std::memcpy(set ? stored : value, set ? value : stored, field->bytes);
  return true;
}

// Copies the bytes out instead of casting the pointer, since the game's value needs no particular
// alignment.
template <class T>
T Load(const void* value) {
  T loaded;
  std::memcpy(&loaded, value, sizeof loaded);
  return loaded;
}

// Limits a computed value before narrowing it, so that an infinite logarithm ends at a bound
// instead of reaching the integer cast. Millibels drops the fraction toward zero: -1602.06 becomes
// -1602.
struct Range {
  double low, high;
  float Seconds(double value) const { return static_cast<float>(Limit(value, low, high)); }
  int32_t Millibels(double value) const { return static_cast<int32_t>(Limit(value, low, high)); }
};
constexpr Range kDecayTimes{0.1, 20}, kReflectionsDelays{0, 0.3}, kReverbDelays{0, 0.1};
constexpr Range kEchoTimes{0.075, 0.25}, kModulationTimes{0.04, 4};
constexpr Range kRoomLevels{kSilentMb, 0}, kReflectionsLevels{kSilentMb, 1000};
constexpr Range kReverbLevels{kSilentMb, 2000}, kSourceRoomLevels{kSilentMb, 1000};
constexpr double kEax1RoomAtHalfVolume = -1000;

// Half volume gives the logarithm of 1, which is 0, and so a room of -1000. A volume of 0.25 gives
// -1602, and 0 gives minus infinity, which the range turns into -10000.
void SetEffectVolume(Listener& l, float volume) {
  l.volume = static_cast<float>(Limit(volume, 0, 1));
  l.room = kRoomLevels.Millibels(2000 * std::log10(2.0 * l.volume) + kEax1RoomAtHalfVolume);
}

// A damping of 0 gives a ratio of 0.4, 0.5 gives 0.8, and the highest, 2, just reaches the cap of
// 2.
void SetDamping(Listener& l, float damping) {
  l.damping = static_cast<float>(Limit(damping, 0, 2));
  l.decay_hf_ratio = static_cast<float>(std::min(2.0, 0.8 * l.damping + 0.4));
}

// In EAX 1 a longer decay is also a louder one.
void SetEax1DecayTime(Listener& l, float seconds) {
  // Limiting first keeps the seconds at 0.1 or more, so the logarithm below never sees zero or
  // less from them.
  seconds = kDecayTimes.Seconds(seconds);
  // Needs the old decay time, so it must come before the assignment below. Doubling the decay from
  // 1.49 to 2.98 adds 301 and takes a reverb of 200 to 501.
  l.reverb = kReverbLevels.Millibels(l.reverb + 1000 * std::log10(double{seconds} / l.decay_time));
  l.decay_time = seconds;
}

// Rescales the fields whose flags are set by the ratio of the new size to the old. With the
// defaults, going from 7.5 to 15 metres doubles the decay to 2.98 and both delays, and lowers the
// reflections from -2602 to -3204 and the reverb from 200 to -402. The echo and modulation times
// stay, as their flags are off.
void SetEnvironmentSize(Listener& l, float metres) {
  const double old = l.environment_size;
  l.environment_size = static_cast<float>(Limit(metres, 1, 100));
  // The old size may come unchecked from a block, so zero, negative or NaN gives no usable ratio;
  // the new size is stored all the same.
  if (!(old > 0) || old == l.environment_size) return;
  const double ratio = l.environment_size / old;
  const auto stretch = [&](uint32_t flag, float& seconds, const Range& range) {
    if (l.flags & flag) seconds = range.Seconds(seconds * ratio);
  };
  // A larger room has a ratio above 1 and a positive logarithm, so its level falls; a smaller one
  // gets louder, up to the range's top.
  const auto weaken = [&](uint32_t flag, int32_t& level, const Range& range, double per_decade) {
    if (l.flags & flag) level = range.Millibels(level - per_decade * std::log10(ratio));
  };
  stretch(kDecayTimeScale, l.decay_time, kDecayTimes);
  stretch(kReflectionsDelayScale, l.reflections_delay, kReflectionsDelays);
  stretch(kReverbDelayScale, l.reverb_delay, kReverbDelays);
  stretch(kEchoTimeScale, l.echo_time, kEchoTimes);
  stretch(kModulationTimeScale, l.modulation_time, kModulationTimes);
  weaken(kReflectionsScale, l.reflections, kReflectionsLevels, 2000);
  // If the decay time doesn't follow the size, the reverb changes more steeply: doubling the size
  // costs 903 instead of 602.
  weaken(kReverbScale, l.reverb, kReverbLevels, l.flags & kDecayTimeScale ? 2000 : 3000);
}

// The attributes that change other fields along with their own.
constexpr struct {
  std::string_view name;
  unsigned versions;
  // Every setter takes a float, which lets RunSetter load the value in one way; an integer
  // attribute would need a different signature.
  void (*set)(Listener&, float);
} kSetters[] = {
    {kEffectVolume, kE1, SetEffectVolume},
    {kDamping, kE1, SetDamping},
    {kDecayTime, kE1, SetEax1DecayTime},
    {kEnvironmentSize, kE23, SetEnvironmentSize},
};

// False means only that no setter fits this name and version. The caller then tries the plain
// copy.
bool RunSetter(Listener& listener, std::string_view name, int version, const void* value) {
  for (const auto& setter : kSetters) {
    if (setter.name != name || !Accepts(setter.versions, version)) continue;
    setter.set(listener, Load<float>(value));
    return true;
  }
  return false;
}

}  // namespace

// Starts from the block's preset, so nothing of the former listener remains. The preset must come
// before the three setters: it would overwrite their results, and the decay setter changes the
// reverb relative to the preset's own decay time and level.
void ReadListener1(const uint8_t* block, Listener* listener) {
  Listener given;
  ReadBlock(kListener1Block, block, &given);
  *listener = Preset(given.environment);
  SetEffectVolume(*listener, given.volume);
  SetEax1DecayTime(*listener, given.decay_time);
  SetDamping(*listener, given.damping);
}

// Stores the block as given: its environment number loads no preset, and its size rescales
// nothing. The fields known only to versions 1 and 3 keep their values.
void ReadListener2(const uint8_t* block, Listener* listener) {
  ReadBlock(kListener2Block, block, listener);
}

// `volume` and `damping` lie past the copied bytes and keep their values.
void ReadListener3(const uint8_t* block, Listener* listener) {
  std::memcpy(static_cast<void*>(listener), block, kListener3Bytes);
}

// Gives back the stored volume and damping; they are not worked out from the room level or decay
// ratio, which may have changed since.
void WriteListener1(const Listener& listener, uint8_t* block) {
  WriteBlock(kListener1Block, &listener, block);
}

void WriteListener2(const Listener& listener, uint8_t* block) {
  WriteBlock(kListener2Block, &listener, block);
}

void WriteListener3(const Listener& listener, uint8_t* block) {
  std::memcpy(block, &listener, kListener3Bytes);
}

// The exclusion, the direct ratio of the occlusion, the doppler and rolloff factors and the reverb
// mix are not in this block and stay as they were.
void ReadSource2(const uint8_t* block, Source* source) {
  ReadBlock(kSource2Block, block, source);
}

void ReadSource3(const uint8_t* block, Source* source) {
  std::memcpy(static_cast<void*>(source), block, kSource3Bytes);
}

void WriteSource2(const Source& source, uint8_t* block) {
  WriteBlock(kSource2Block, &source, block);
}

void WriteSource3(const Source& source, uint8_t* block) {
  std::memcpy(block, &source, kSource3Bytes);
}

// `value` is read when setting and written when getting. Setting the environment replaces the
// whole listener with a preset, in every version; other names change one field and whatever its
// setter derives from it.
bool ListenerAttribute(Listener* listener, std::string_view name, int version, void* value,
                       bool set) {
  if (set && name == kEnvironment) {
    *listener = Preset(Load<uint32_t>(value));
    // Returns before the version 3 step below, which would replace the preset's number with the
    // custom one.
    return true;
  }
  // The setter must come first: once it succeeds, the copy is skipped and can't overwrite the
  // limited value with the raw one.
  const bool found = (set && RunSetter(*listener, name, version, value)) ||
                     CopyField(kListenerFields, listener, name, version, value, set);
  // In version 3, changing any single attribute makes the room a custom one; reading leaves the
  // number alone.
  if (found && set && version == 3) listener->environment = kCustomEnvironment;
  return found;
}

// Plain copies through kSourceFields, except for the reverb mix in versions 2 and 3, which that
// table would refuse and which is converted to and from `room` instead.
bool SourceAttribute(Source* source, std::string_view name, int version, void* value, bool set) {
  if (name != kReverbMix || version == 1) {
    return CopyField(kSourceFields, source, name, version, value, set);
  }
  // The later versions have no mix of its own, but take it as the room level.
  if (set) {
    // A mix of 1 is level 0 and 0.1 is -3333; a mix of 0 has an infinite logarithm and ends at
    // -10000. The top of 1000 is reached at a mix of about 2.
    source->room =
        kSourceRoomLevels.Millibels(kMixMbPerDecade * std::log10(double{Load<float>(value)}));
  } else {
    // The silent level is tested because the power alone would return 0.001 for -10000, and a mix
    // set to 0 must read back as 0.
    const auto mix = static_cast<float>(
        source->room <= kSilentMb ? 0 : std::pow(10.0, source->room / kMixMbPerDecade));
    std::memcpy(value, &mix, sizeof mix);
  }
  return true;
}

}  // namespace recomp::audio::eax
