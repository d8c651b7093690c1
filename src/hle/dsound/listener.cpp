// IDirectSound3DListener. A setter's last argument may defer it; getters tell what was set last,
// whether it is heard yet or not.
#include "hle/dsound/deferred.h"
#include "hle/dsound/facet.h"

namespace recomp::hle::dsound {
namespace {

using Listener = Facet<&SoundBuffer::listener>;

// Self stops the program when the pointer is not one of these objects, so a handler that ignores
// the result still calls this first to have its interface pointer checked.
const Listener& TheListener(const Ctx& c) {
  return Self<Listener>(c, "IDirectSound3DListener");
}

// PendingListener is told nothing of the object, so the settings live outside it. The record comes
// back by value, so a getter works on its own copy.
ListenerParams Pending(const Ctx& c) {
  TheListener(c);
  return PendingListener();
}

// The member pointer picks the one field to change, and the others keep their pending values. T is
// deduced from both `field` and `value`, so a value of another type does not compile.
template <class T>
uint32_t Set(const Ctx& c, T ListenerParams::*field, T value, uint32_t apply) {
  TheListener(c);
  ChangedListener(apply, [&](ListenerParams& params) { params.*field = value; });
  return DS_OK;
}

uint64_t hle_DS3DL_QueryInterface(Ctx& c) {
  return TheListener(c).QueryInterface(Arg32(c, 1), kIID_IDirectSound3DListener, Arg32(c, 2));
}

// The caller must have put 64 in the record's first word before the call. Otherwise nothing is
// written to it.
uint64_t hle_DS3DL_GetAllParameters(Ctx& c) {
  const ListenerParams params = Pending(c);
  const uint32_t record = Arg32(c, 1);
  return IsRecord<ListenerParams>(record) ? Give(record, params) : DSERR_INVALIDPARAM;
}

uint64_t hle_DS3DL_SetAllParameters(Ctx& c) {
  TheListener(c);
  const uint32_t record = Arg32(c, 1), apply = Arg32(c, 2);
  if (!IsRecord<ListenerParams>(record)) return DSERR_INVALIDPARAM;
  // The record is copied whole before the settings are touched. Its size word has just been found
  // to be 64, so the size kept in the settings stays right for later getters.
  const auto given = Rd<ListenerParams>(record);
  ChangedListener(apply, [&](ListenerParams& params) { params = given; });
  return DS_OK;
}

uint64_t hle_DS3DL_GetPosition(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).pos);
}

// A vector takes three argument slots, here 1 to 3, which puts the apply flag in slot 4.
uint64_t hle_DS3DL_SetPosition(Ctx& c) {
  return Set(c, &ListenerParams::pos, ArgVec3(c, 1), Arg32(c, 4));
}

uint64_t hle_DS3DL_GetVelocity(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).vel);
}

uint64_t hle_DS3DL_SetVelocity(Ctx& c) {
  return Set(c, &ListenerParams::vel, ArgVec3(c, 1), Arg32(c, 4));
}

uint64_t hle_DS3DL_GetOrientation(Ctx& c) {
  const ListenerParams params = Pending(c);
  Wr(Arg32(c, 1), params.front);
  Wr(Arg32(c, 2), params.top);
  return DS_OK;
}

uint64_t hle_DS3DL_SetOrientation(Ctx& c) {
  TheListener(c);
  const audio::Vec3 front = ArgVec3(c, 1), top = ArgVec3(c, 4);
  // Both vectors change within one ChangedListener call, which Set could not do with its single
  // field. Two calls would leave a moment with the new front beside the old top.
  ChangedListener(Arg32(c, 7), [&](ListenerParams& params) {
    params.front = front;
    params.top = top;
  });
  return DS_OK;
}

uint64_t hle_DS3DL_GetRolloffFactor(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).rolloff);
}

uint64_t hle_DS3DL_SetRolloffFactor(Ctx& c) {
  const float factor = ArgFloat(c, 1);
  // The test is written as a negated range so that a NaN, which fails every comparison, is refused
  // too. 0 and 10 pass, 10.5 does not.
  if (!(factor >= 0 && factor <= DS3D_MAXROLLOFFFACTOR)) return DSERR_INVALIDPARAM;
  return Set(c, &ListenerParams::rolloff, factor, Arg32(c, 2));
}

uint64_t hle_DS3DL_GetDistanceFactor(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).distance_factor);
}

uint64_t hle_DS3DL_SetDistanceFactor(Ctx& c) {
  return Set(c, &ListenerParams::distance_factor, ArgFloat(c, 1), Arg32(c, 2));
}

uint64_t hle_DS3DL_GetDopplerFactor(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).doppler);
}

uint64_t hle_DS3DL_SetDopplerFactor(Ctx& c) {
  return Set(c, &ListenerParams::doppler, ArgFloat(c, 1), Arg32(c, 2));
}

uint64_t hle_DS3DL_CommitDeferredSettings(Ctx& c) {
  TheListener(c);
  CommitDeferred();
  return DS_OK;
}

// The guest calls by position in the vtable, so the order must be that of the COM interface. The
// number counts 32-bit argument slots with the interface pointer: SetOrientation has 1 + 3 + 3 + 1
// = 8.
constexpr Method kMethods[] = {
    {"QueryInterface", 3, hle_DS3DL_QueryInterface},
    {"AddRef", 1, hle_AddRef},
    {"Release", 1, hle_Release},
    {"GetAllParameters", 2, hle_DS3DL_GetAllParameters},
    {"GetDistanceFactor", 2, hle_DS3DL_GetDistanceFactor},
    {"GetDopplerFactor", 2, hle_DS3DL_GetDopplerFactor},
    {"GetOrientation", 3, hle_DS3DL_GetOrientation},
    {"GetPosition", 2, hle_DS3DL_GetPosition},
    {"GetRolloffFactor", 2, hle_DS3DL_GetRolloffFactor},
    {"GetVelocity", 2, hle_DS3DL_GetVelocity},
    {"SetAllParameters", 3, hle_DS3DL_SetAllParameters},
    {"SetDistanceFactor", 3, hle_DS3DL_SetDistanceFactor},
    {"SetDopplerFactor", 3, hle_DS3DL_SetDopplerFactor},
    {"SetOrientation", 8, hle_DS3DL_SetOrientation},
    {"SetPosition", 5, hle_DS3DL_SetPosition},
    {"SetRolloffFactor", 3, hle_DS3DL_SetRolloffFactor},
    {"SetVelocity", 5, hle_DS3DL_SetVelocity},
    {"CommitDeferredSettings", 1, hle_DS3DL_CommitDeferredSettings},
};
const Interface g_interface(kDll, "IDirectSound3DListener", kMethods);

}  // namespace

// The Facet is tied to the buffer's `listener` field.
uint32_t ListenerOf(SoundBuffer& primary) {
  return Listener::Of(primary, g_interface.Vtable());
}

}  // namespace recomp::hle::dsound
