// IDirectSoundBuffer8
#include <algorithm>
#include <utility>

#include "hle/dsound/handlers.h"

namespace recomp::hle::dsound {
namespace {

SoundBuffer& Buffer(const Ctx& c) {
  return Self<SoundBuffer>(c, "IDirectSoundBuffer8");
}

// The primary buffer has neither pan nor frequency to set, whatever its flags say.
bool SecondaryControls(const SoundBuffer& buffer, uint32_t control) {
  return (buffer.flags & control) && !buffer.primary;
}

// The 3-D face depends on the kind of buffer: the primary one has the listener, a secondary one
// its place in space. Without DSBCAPS_CTRL3D both ids fall through to the last line and are
// treated like any other id.
uint64_t hle_DSB8_QueryInterface(Ctx& c) {
  SoundBuffer& buffer = Buffer(c);
  const uint32_t iid = Arg32(c, 1), out = Arg32(c, 2);
  if (com::GuidEq(iid, kIID_IDirectSoundNotify)) {
    FatalF("dsound: IDirectSoundNotify (position notifications) is not supported yet");
  }
  if ((buffer.flags & DSBCAPS_CTRL3D) &&
      com::GuidEq(iid, buffer.primary ? kIID_IDirectSound3DListener : kIID_IDirectSound3DBuffer)) {
    // Plain Give suffices, because the pointer comes with a reference already counted for the
    // game.
    return Give(out, buffer.primary ? ListenerOf(buffer) : Buffer3DOf(buffer));
  }
  return GiveObject(out, IsBufferId(iid) ? buffer.guest : 0);
}

uint64_t hle_DSB8_GetCaps(Ctx& c) {
  const SoundBuffer& buffer = Buffer(c);
  const uint32_t caps = Arg32(c, 1);
  if (!IsRecord<BufferCaps>(caps)) return DSERR_INVALIDPARAM;
  // The primary buffer is made without data, so its size is told as 0 and the data pointer is not
  // touched.
  return Give(caps, BufferCaps{.flags = buffer.flags | DSBCAPS_LOCSOFTWARE,
                               .bytes = buffer.primary ? 0 : buffer.data->size()});
}

uint64_t hle_DSB8_GetFormat(Ctx& c) {
  const SoundBuffer& buffer = Buffer(c);
  const uint32_t record = Arg32(c, 1), capacity = Arg32(c, 2), size_out = Arg32(c, 3);
  // Only a secondary buffer has data to take the format from; the primary one keeps its own, which
  // SetFormat replaces.
  const Format& format = buffer.primary ? buffer.primary_format : buffer.data->fmt;
  PutIfAsked(size_out, WriteFormat(format, record, capacity));
  return DS_OK;
}

uint64_t hle_DSB8_SetFormat(Ctx& c) {
  SoundBuffer& buffer = Buffer(c);
  // A secondary buffer keeps the format that it was created with, since its data is laid out in
  // it.
  if (!buffer.primary) return DSERR_INVALIDCALL;
  const auto format = ReadFormat(Arg32(c, 1));
  if (!format) return DSERR_BADFORMAT;
  buffer.primary_format = *format;
  return DS_OK;
}

uint64_t hle_DSB8_GetVolume(Ctx& c) {
  const SoundBuffer& buffer = Buffer(c);
  if (!(buffer.flags & DSBCAPS_CTRLVOLUME)) return DSERR_CONTROLUNAVAIL;
  return Give(Arg32(c, 1), buffer.volume);
}

uint64_t hle_DSB8_SetVolume(Ctx& c) {
  SoundBuffer& buffer = Buffer(c);
  const int32_t volume = ArgInt(c, 1);
  // The missing control is reported first, so even a volume out of range gets DSERR_CONTROLUNAVAIL
  // here. Both limits themselves are allowed.
  if (!(buffer.flags & DSBCAPS_CTRLVOLUME)) return DSERR_CONTROLUNAVAIL;
  if (volume < DSBVOLUME_MIN || volume > DSBVOLUME_MAX) return DSERR_INVALIDPARAM;
  buffer.volume = volume;
  // Storing the value changes only what GetVolume tells; this call hands the new setting on to the
  // voice.
  buffer.ApplyVoice();
  return DS_OK;
}

uint64_t hle_DSB8_GetPan(Ctx& c) {
  const SoundBuffer& buffer = Buffer(c);
  if (!(buffer.flags & DSBCAPS_CTRLPAN)) return DSERR_CONTROLUNAVAIL;
  return Give(Arg32(c, 1), buffer.pan);
}

uint64_t hle_DSB8_SetPan(Ctx& c) {
  SoundBuffer& buffer = Buffer(c);
  const int32_t pan = ArgInt(c, 1);
  if (!SecondaryControls(buffer, DSBCAPS_CTRLPAN)) return DSERR_CONTROLUNAVAIL;
  if (pan < DSBPAN_LEFT || pan > DSBPAN_RIGHT) return DSERR_INVALIDPARAM;
  buffer.pan = pan;
  buffer.ApplyVoice();
  return DS_OK;
}

uint64_t hle_DSB8_GetFrequency(Ctx& c) {
  const SoundBuffer& buffer = Buffer(c);
  if (!SecondaryControls(buffer, DSBCAPS_CTRLFREQUENCY)) return DSERR_CONTROLUNAVAIL;
  // A stored 0 stands for the data's own rate: a sound of 22050 Hz answers 22050 until another
  // frequency is set.
  return Give(Arg32(c, 1), buffer.frequency ? buffer.frequency : buffer.data->fmt.rate);
}

uint64_t hle_DSB8_SetFrequency(Ctx& c) {
  SoundBuffer& buffer = Buffer(c);
  const uint32_t frequency = Arg32(c, 1);
  if (!SecondaryControls(buffer, DSBCAPS_CTRLFREQUENCY)) return DSERR_CONTROLUNAVAIL;
  // 0 is let through below the minimum, as it brings back the data's own rate.
  if (frequency != 0 && (frequency < DSBFREQUENCY_MIN || frequency > DSBFREQUENCY_MAX)) {
    return DSERR_INVALIDPARAM;
  }
  buffer.frequency = frequency;
  buffer.ApplyVoice();
  return DS_OK;
}

uint64_t hle_DSB8_Play(Ctx& c) {
  const uint32_t flags = Arg32(c, 3);
  // Only the looping flag counts; arguments 1 and 2 are not read.
  Buffer(c).Play(flags & DSBPLAY_LOOPING);
  return DS_OK;
}

uint64_t hle_DSB8_Stop(Ctx& c) {
  Buffer(c).Stop();
  return DS_OK;
}

uint64_t hle_DSB8_GetStatus(Ctx& c) {
  PutIfAsked(Arg32(c, 1), Buffer(c).Status());
  return DS_OK;
}

uint64_t hle_DSB8_GetCurrentPosition(Ctx& c) {
  SoundBuffer& buffer = Buffer(c);
  if (buffer.primary) FatalF("dsound: GetCurrentPosition of the primary buffer");
  // Both cursors come from one call, so they belong to the same moment. The game may leave out
  // either pointer.
  const auto [play, write] = buffer.Position();
  PutIfAsked(Arg32(c, 1), play);
  PutIfAsked(Arg32(c, 2), write);
  return DS_OK;
}

uint64_t hle_DSB8_SetCurrentPosition(Ctx& c) {
  SoundBuffer& buffer = Buffer(c);
  const uint32_t offset = Arg32(c, 1);
  // This must come before the size check, because the primary buffer has no data to ask.
  if (buffer.primary) return DSERR_INVALIDCALL;
  // The last valid offset is size - 1; the size itself is refused and not wrapped to 0.
  if (offset >= buffer.data->size()) return DSERR_INVALIDPARAM;
  buffer.SetPosition(offset);
  return DS_OK;
}

// Locks nothing: it tells where the part lies in the guest's copy, in two pieces if it wraps.
uint64_t hle_DSB8_Lock(Ctx& c) {
  // The result is only addresses and lengths. What the game writes there is taken over when Unlock
  // calls Refresh.
  const SoundBuffer& buffer = Buffer(c);
  const uint32_t first_out = Arg32(c, 3), first_bytes_out = Arg32(c, 4);
  const uint32_t second_out = Arg32(c, 5), second_bytes_out = Arg32(c, 6), flags = Arg32(c, 7);
  if (buffer.primary) {
    FatalF("dsound: Lock of the primary buffer (DSSCL_WRITEPRIMARY) is not supported");
  }
  const uint32_t size = buffer.data->size();
  // With DSBLOCK_FROMWRITECURSOR the game's offset is ignored, and with DSBLOCK_ENTIREBUFFER its
  // length. The two are independent, so a whole buffer locked from the middle comes in two pieces.
  const uint32_t offset = flags & DSBLOCK_FROMWRITECURSOR ? buffer.LockCursor() : Arg32(c, 1);
  const uint32_t bytes = flags & DSBLOCK_ENTIREBUFFER ? size : Arg32(c, 2);
  // An offset below the size keeps the subtraction below from underflowing and the first piece
  // from being empty. A length of at most the size keeps the pieces from overlapping.
  if (offset >= size || bytes == 0 || bytes > size) return DSERR_INVALIDPARAM;
  if (first_out == 0 || first_bytes_out == 0) return DSERR_INVALIDPARAM;

  // With a size of 1000, an offset of 800 and 300 bytes, the first piece is 200 bytes at mem + 800
  // and the second 100 bytes at mem.
  const uint32_t first_bytes = std::min(bytes, size - offset);
  const bool wraps = first_bytes < bytes;
  Wr32(first_out, buffer.data->mem + offset);
  Wr32(first_bytes_out, first_bytes);
  PutIfAsked(second_out, wraps ? buffer.data->mem : 0);
  PutIfAsked(second_bytes_out, bytes - first_bytes);
  // The second pointer may be left out only if the part does not wrap, for otherwise the game
  // would not learn of the rest.
  return wraps && second_out == 0 ? DSERR_INVALIDPARAM : DS_OK;
}

uint64_t hle_DSB8_Unlock(Ctx& c) {
  const SoundBuffer& buffer = Buffer(c);
  if (buffer.primary) return DSERR_INVALIDCALL;
  // Arguments 1 and 2 are the first piece, 3 and 4 the second, as Lock gave them out. A part that
  // did not wrap has a null address and 0 bytes for its second piece, which is skipped.
  for (const int32_t piece : {1, 3}) {
    const uint32_t address = Arg32(c, piece), bytes = Arg32(c, piece + 1);
    if (address != 0 && bytes != 0 && !buffer.data->Refresh(address, bytes)) {
      return DSERR_INVALIDPARAM;
    }
  }
  return DS_OK;
}

// No buffer is ever lost.
uint64_t hle_DSB8_Restore(Ctx& c) {
  // The object is still looked up, though the answer does not depend on it.
  Buffer(c);
  return DS_OK;
}

// The game calls these by their place in the table, so the order must stay that of the COM
// interface, also for methods that are not supported. Each number counts the arguments including
// the object pointer: Lock takes seven and has 8.
constexpr Method kMethods[] = {
    {"QueryInterface", 3, hle_DSB8_QueryInterface},
    {"AddRef", 1, hle_AddRef},
    {"Release", 1, hle_Release},
    {"GetCaps", 2, hle_DSB8_GetCaps},
    {"GetCurrentPosition", 3, hle_DSB8_GetCurrentPosition},
    {"GetFormat", 4, hle_DSB8_GetFormat},
    {"GetVolume", 2, hle_DSB8_GetVolume},
    {"GetPan", 2, hle_DSB8_GetPan},
    {"GetFrequency", 2, hle_DSB8_GetFrequency},
    {"GetStatus", 2, hle_DSB8_GetStatus},
    {"Initialize", 3, Answer<DS_OK>},
    {"Lock", 8, hle_DSB8_Lock},
    {"Play", 4, hle_DSB8_Play},
    {"SetCurrentPosition", 2, hle_DSB8_SetCurrentPosition},
    {"SetFormat", 2, hle_DSB8_SetFormat},
    {"SetVolume", 2, hle_DSB8_SetVolume},
    {"SetPan", 2, hle_DSB8_SetPan},
    {"SetFrequency", 2, hle_DSB8_SetFrequency},
    {"Stop", 1, hle_DSB8_Stop},
    {"Unlock", 5, hle_DSB8_Unlock},
    {"Restore", 1, hle_DSB8_Restore},
    {"SetFX", 4, NotSupported<>},
    {"AcquireResources", 4, NotSupported<>},
    {"GetObjectInPath", 5, NotSupported<4>},
};
const Interface g_interface(kDll, "IDirectSoundBuffer8", kMethods);

}  // namespace

// Returns the guest's pointer to the buffer, which the callers in device.cpp write out for the
// game.
uint32_t PublishBuffer(std::shared_ptr<SoundBuffer> buffer) {
  return com::Publish(std::move(buffer), g_interface.Vtable());
}

}  // namespace recomp::hle::dsound
