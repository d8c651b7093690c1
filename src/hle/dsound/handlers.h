// What the handlers of DirectSound's four interfaces share.
#pragma once

#include <cstdint>
#include <memory>

#include "hle/answer.h"
#include "hle/arguments.h"
#include "hle/com_methods.h"
#include "hle/dsound/sound_buffer.h"
#include "runtime/imports/com.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"

namespace recomp::hle::dsound {

// The object whose method is being called.
template <class T>
T& Self(const Ctx& c, const char* interface_name) {
  T* object = com::As<T>(Arg32(c, 0));
  if (!object) FatalF("%s call on unknown object %08X", interface_name, Arg32(c, 0));
  return *object;
}

// Answers through an out-pointer.
template <class T>
uint32_t Give(uint32_t out, const T& value) {
  Wr(out, value);
  return DS_OK;
}

// Answers with one more reference to an object, or that there is no such interface if it is 0.
inline uint32_t GiveObject(uint32_t out, uint32_t object) {
  Wr32(out, object);
  if (object == 0) return com::kE_NOINTERFACE;
  com::AddRef(object);
  return DS_OK;
}

// Whether a record is there and says that it has the size of a T.
template <class T>
bool IsRecord(uint32_t address) {
  return address != 0 && Rd32(address) == sizeof(T);
}

inline bool IsBufferId(uint32_t iid) {
  return com::GuidEq(iid, kIID_IDirectSoundBuffer8) || com::GuidEq(iid, kIID_IDirectSoundBuffer);
}

// The guest's pointer to a new buffer.
uint32_t PublishBuffer(std::shared_ptr<SoundBuffer> buffer);
// The same for a buffer's 3-D interface, which is made at the first request. Each adds a reference.
uint32_t Buffer3DOf(SoundBuffer& secondary);
uint32_t ListenerOf(SoundBuffer& primary);

}  // namespace recomp::hle::dsound
