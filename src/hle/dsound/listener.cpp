// IDirectSound3DListener. A setter's last argument may defer it; getters tell what was set last,
// whether it is heard yet or not.
#include "hle/dsound/deferred.h"
#include "hle/dsound/facet.h"

namespace recomp::hle::dsound {
namespace {

using Listener = Facet<&SoundBuffer::listener>;

const Listener& TheListener(const Ctx& c) {
  return Self<Listener>(c, "IDirectSound3DListener");
}

ListenerParams Pending(const Ctx& c) {
  TheListener(c);
  return PendingListener();
}

template <class T>
uint32_t Set(const Ctx& c, T ListenerParams::*field, T value, uint32_t apply) {
  TheListener(c);
  ChangedListener(apply, [&](ListenerParams& params) { params.*field = value; });
  return DS_OK;
}

uint64_t hle_DS3DL_QueryInterface(Ctx& c) {
  return TheListener(c).QueryInterface(Arg32(c, 1), kIID_IDirectSound3DListener, Arg32(c, 2));
}
const Registrar r_DS3DL_QueryInterface(kDll, "IDirectSound3DListener::QueryInterface", 3,
                                       hle_DS3DL_QueryInterface);

const Registrar r_DS3DL_AddRef(kDll, "IDirectSound3DListener::AddRef", 1, hle_AddRef);
const Registrar r_DS3DL_Release(kDll, "IDirectSound3DListener::Release", 1, hle_Release);

uint64_t hle_DS3DL_GetAllParameters(Ctx& c) {
  const ListenerParams params = Pending(c);
  const uint32_t record = Arg32(c, 1);
  return IsRecord<ListenerParams>(record) ? Give(record, params) : DSERR_INVALIDPARAM;
}
const Registrar r_DS3DL_GetAllParameters(kDll, "IDirectSound3DListener::GetAllParameters", 2,
                                         hle_DS3DL_GetAllParameters);

uint64_t hle_DS3DL_SetAllParameters(Ctx& c) {
  TheListener(c);
  const uint32_t record = Arg32(c, 1), apply = Arg32(c, 2);
  if (!IsRecord<ListenerParams>(record)) return DSERR_INVALIDPARAM;
  const auto given = Rd<ListenerParams>(record);
  ChangedListener(apply, [&](ListenerParams& params) { params = given; });
  return DS_OK;
}
const Registrar r_DS3DL_SetAllParameters(kDll, "IDirectSound3DListener::SetAllParameters", 3,
                                         hle_DS3DL_SetAllParameters);

uint64_t hle_DS3DL_GetPosition(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).pos);
}
const Registrar r_DS3DL_GetPosition(kDll, "IDirectSound3DListener::GetPosition", 2,
                                    hle_DS3DL_GetPosition);

uint64_t hle_DS3DL_SetPosition(Ctx& c) {
  return Set(c, &ListenerParams::pos, ArgVec3(c, 1), Arg32(c, 4));
}
const Registrar r_DS3DL_SetPosition(kDll, "IDirectSound3DListener::SetPosition", 5,
                                    hle_DS3DL_SetPosition);

uint64_t hle_DS3DL_GetVelocity(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).vel);
}
const Registrar r_DS3DL_GetVelocity(kDll, "IDirectSound3DListener::GetVelocity", 2,
                                    hle_DS3DL_GetVelocity);

uint64_t hle_DS3DL_SetVelocity(Ctx& c) {
  return Set(c, &ListenerParams::vel, ArgVec3(c, 1), Arg32(c, 4));
}
const Registrar r_DS3DL_SetVelocity(kDll, "IDirectSound3DListener::SetVelocity", 5,
                                    hle_DS3DL_SetVelocity);

uint64_t hle_DS3DL_GetOrientation(Ctx& c) {
  const ListenerParams params = Pending(c);
  Wr(Arg32(c, 1), params.front);
  Wr(Arg32(c, 2), params.top);
  return DS_OK;
}
const Registrar r_DS3DL_GetOrientation(kDll, "IDirectSound3DListener::GetOrientation", 3,
                                       hle_DS3DL_GetOrientation);

uint64_t hle_DS3DL_SetOrientation(Ctx& c) {
  TheListener(c);
  const audio::Vec3 front = ArgVec3(c, 1), top = ArgVec3(c, 4);
  ChangedListener(Arg32(c, 7), [&](ListenerParams& params) {
    params.front = front;
    params.top = top;
  });
  return DS_OK;
}
const Registrar r_DS3DL_SetOrientation(kDll, "IDirectSound3DListener::SetOrientation", 8,
                                       hle_DS3DL_SetOrientation);

uint64_t hle_DS3DL_GetRolloffFactor(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).rolloff);
}
const Registrar r_DS3DL_GetRolloffFactor(kDll, "IDirectSound3DListener::GetRolloffFactor", 2,
                                         hle_DS3DL_GetRolloffFactor);

uint64_t hle_DS3DL_SetRolloffFactor(Ctx& c) {
  const float factor = ArgFloat(c, 1);
  if (!(factor >= 0 && factor <= DS3D_MAXROLLOFFFACTOR)) return DSERR_INVALIDPARAM;
  return Set(c, &ListenerParams::rolloff, factor, Arg32(c, 2));
}
const Registrar r_DS3DL_SetRolloffFactor(kDll, "IDirectSound3DListener::SetRolloffFactor", 3,
                                         hle_DS3DL_SetRolloffFactor);

uint64_t hle_DS3DL_GetDistanceFactor(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).distance_factor);
}
const Registrar r_DS3DL_GetDistanceFactor(kDll, "IDirectSound3DListener::GetDistanceFactor", 2,
                                          hle_DS3DL_GetDistanceFactor);

uint64_t hle_DS3DL_SetDistanceFactor(Ctx& c) {
  return Set(c, &ListenerParams::distance_factor, ArgFloat(c, 1), Arg32(c, 2));
}
const Registrar r_DS3DL_SetDistanceFactor(kDll, "IDirectSound3DListener::SetDistanceFactor", 3,
                                          hle_DS3DL_SetDistanceFactor);

uint64_t hle_DS3DL_GetDopplerFactor(Ctx& c) {
  return Give(Arg32(c, 1), Pending(c).doppler);
}
const Registrar r_DS3DL_GetDopplerFactor(kDll, "IDirectSound3DListener::GetDopplerFactor", 2,
                                         hle_DS3DL_GetDopplerFactor);

uint64_t hle_DS3DL_SetDopplerFactor(Ctx& c) {
  return Set(c, &ListenerParams::doppler, ArgFloat(c, 1), Arg32(c, 2));
}
const Registrar r_DS3DL_SetDopplerFactor(kDll, "IDirectSound3DListener::SetDopplerFactor", 3,
                                         hle_DS3DL_SetDopplerFactor);

uint64_t hle_DS3DL_CommitDeferredSettings(Ctx& c) {
  TheListener(c);
  CommitDeferred();
  return DS_OK;
}
const Registrar r_DS3DL_CommitDeferredSettings(kDll,
                                               "IDirectSound3DListener::CommitDeferredSettings", 1,
                                               hle_DS3DL_CommitDeferredSettings);

uint32_t ListenerVtable() {
  return com::Vtable(
      kDll, "IDirectSound3DListener",
      {"QueryInterface", "AddRef", "Release", "GetAllParameters", "GetDistanceFactor",
       "GetDopplerFactor", "GetOrientation", "GetPosition", "GetRolloffFactor", "GetVelocity",
       "SetAllParameters", "SetDistanceFactor", "SetDopplerFactor", "SetOrientation", "SetPosition",
       "SetRolloffFactor", "SetVelocity", "CommitDeferredSettings"});
}

}  // namespace

uint32_t ListenerOf(SoundBuffer& primary) {
  return Listener::Of(primary, ListenerVtable());
}

}  // namespace recomp::hle::dsound
