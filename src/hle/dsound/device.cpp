// IDirectSound8: the device, which opens the mixer and makes buffers.
#include <memory>

#include "audio/mixer.h"
#include "hle/dsound/handlers.h"

namespace recomp::hle::dsound {
namespace {

// Every device opens the mixer at this rate, whatever the formats of its buffers.
constexpr int kMixerRate = 48000;

struct DirectSound : com::Object {
  uint32_t coop = 0;  // only kept
  // Not the guest's pointer: once the buffer is released, that may name any other object.
  std::weak_ptr<SoundBuffer> primary;
};

DirectSound& Device(const Ctx& c) {
  return Self<DirectSound>(c, "IDirectSound8");
}

uint64_t hle_DS8_QueryInterface(Ctx& c) {
  const DirectSound& device = Device(c);
  const uint32_t iid = Arg32(c, 1), out = Arg32(c, 2);
  const bool known = com::GuidEq(iid, kIID_IDirectSound8) || com::GuidEq(iid, kIID_IDirectSound);
  return GiveObject(out, known ? device.guest : 0);
}

uint64_t hle_DS8_SetCooperativeLevel(Ctx& c) {
  // Argument 1, the window, is not used.
  Device(c).coop = Arg32(c, 2);
  return DS_OK;
}

uint64_t hle_DS8_GetCaps(Ctx& c) {
  Device(c);
  const uint32_t caps = Arg32(c, 1);
  return IsRecord<DeviceCaps>(caps) ? Give(caps, DeviceCaps{}) : DSERR_INVALIDPARAM;
}

uint64_t hle_DS8_GetSpeakerConfig(Ctx& c) {
  Device(c);
  const uint32_t out = Arg32(c, 1);
  return out ? Give(out, DSSPEAKER_STEREO) : DSERR_INVALIDPARAM;
}

// A device has one primary buffer at a time. While it lives, asking again gives the same object
// with another reference, and the flags of the later request have no effect. Size and format must
// be 0, as this buffer has no data of its own.
uint32_t CreatePrimary(DirectSound& device, const BufferDescription& wanted, uint32_t out) {
  if (wanted.bytes != 0 || wanted.format != 0) return DSERR_INVALIDPARAM;
  if (const auto living = device.primary.lock()) return GiveObject(out, living->guest);
  const auto buffer = std::make_shared<SoundBuffer>(wanted.flags, nullptr);
  // The device only watches the buffer. Publishing it is what keeps it alive after this function
  // returns, so once the game has released it, lock() gives null and the next request makes a new
  // one.
  device.primary = buffer;
  return Give(out, PublishBuffer(buffer));
}

uint32_t CreateSecondary(const BufferDescription& wanted, uint32_t out) {
  const auto format = ReadFormat(wanted.format);
  if (!format) return DSERR_BADFORMAT;
  // Both limits are allowed. The check comes before Data::Make, so a size out of range never leads
  // to an allocation.
  if (wanted.bytes < DSBSIZE_MIN || wanted.bytes > DSBSIZE_MAX) return DSERR_INVALIDPARAM;
  // A sound with a place in space must be mono.
  if ((wanted.flags & DSBCAPS_CTRL3D) && format->channels > 1) return DSERR_INVALIDPARAM;
  const auto data = Data::Make(*format, wanted.bytes);
  if (!data) return DSERR_OUTOFMEMORY;
  return Give(out, PublishBuffer(std::make_shared<SoundBuffer>(wanted.flags, data)));
}

uint64_t hle_DS8_CreateSoundBuffer(Ctx& c) {
  DirectSound& device = Device(c);
  const uint32_t description = Arg32(c, 1), out = Arg32(c, 2), outer = Arg32(c, 3);
  if (description == 0 || out == 0) return DSERR_INVALIDPARAM;
  const auto wanted = Rd<BufferDescription>(description);
  // Two sizes are accepted: the record alone, or with a GUID of 16 bytes behind it, as the newer
  // interface has it. Only the common beginning is read, so that GUID has no effect.
  if (wanted.size != sizeof wanted && wanted.size != sizeof wanted + sizeof(guest::GUID)) {
    return DSERR_INVALIDPARAM;
  }
  // From here on each failure leaves a null pointer with the game. The errors above leave its
  // variable as it was.
  Wr32(out, 0);
  if (outer != 0) return DSERR_NOAGGREGATION;
  if (wanted.flags & DSBCAPS_CTRLFX) {
    FatalF("dsound: buffers with effects (DSBCAPS_CTRLFX) are not supported");
  }
  return wanted.flags & DSBCAPS_PRIMARYBUFFER ? CreatePrimary(device, wanted, out)
                                              : CreateSecondary(wanted, out);
}

uint64_t hle_DS8_DuplicateSoundBuffer(Ctx& c) {
  const SoundBuffer* original = com::As<SoundBuffer>(Arg32(c, 1));
  const uint32_t out = Arg32(c, 2);
  // The primary buffer has no data to share or copy, so only a secondary one can be duplicated.
  if (!original || original->primary || out == 0) return DSERR_INVALIDPARAM;
  return Give(out, PublishBuffer(original->Duplicate()));
}

// The order is that of the COM interface, since the game calls by place in the table; the counts
// include the object pointer. Methods with Answer<DS_OK> succeed without doing anything.
constexpr Method kMethods[] = {
    {"QueryInterface", 3, hle_DS8_QueryInterface},
    {"AddRef", 1, hle_AddRef},
    {"Release", 1, hle_Release},
    {"CreateSoundBuffer", 4, hle_DS8_CreateSoundBuffer},
    {"GetCaps", 2, hle_DS8_GetCaps},
    {"DuplicateSoundBuffer", 3, hle_DS8_DuplicateSoundBuffer},
    {"SetCooperativeLevel", 3, hle_DS8_SetCooperativeLevel},
    {"Compact", 1, Answer<DS_OK>},
    {"GetSpeakerConfig", 2, hle_DS8_GetSpeakerConfig},
    {"SetSpeakerConfig", 2, Answer<DS_OK>},
    {"Initialize", 2, Answer<DS_OK>},
    {"VerifyCertification", 2, Answer<DS_OK>},
};
const Interface g_interface(kDll, "IDirectSound8", kMethods);

// Whichever device the game names, it gets the default one.
uint64_t hle_DirectSoundCreate8(Ctx& c) {
  // This is a plain function without an object pointer, so argument 0 is already the wanted
  // device.
  const uint32_t out = Arg32(c, 1), outer = Arg32(c, 2);
  if (out == 0) return DSERR_INVALIDPARAM;
  Wr32(out, 0);
  if (outer != 0) return DSERR_NOAGGREGATION;
  // The mixer is opened before the object is made: if that fails, the game gets DSERR_NODRIVER and
  // keeps the null written above.
  if (!audio::GetMixer().Open(kMixerRate)) return DSERR_NODRIVER;
  return Give(out, com::Publish(std::make_shared<DirectSound>(), g_interface.Vtable()));
}
const Registrar r_DirectSoundCreate8(kDll, "#11", 3, hle_DirectSoundCreate8);
// The older interface is the beginning of the newer one.
const Registrar r_DirectSoundCreate(kDll, "#1", 3, hle_DirectSoundCreate8, false, kPortPriority);

}  // namespace
}  // namespace recomp::hle::dsound
