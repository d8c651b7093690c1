// IDirectSound3DBuffer: a secondary buffer's place. A setter's last argument may defer it; getters
// tell what was set last, whether it is heard yet or not.
#include "hle/com_fallback.h"
#include "hle/dsound/deferred.h"
#include "hle/dsound/facet.h"

namespace recomp::hle::dsound {
namespace {

using Buffer3D = Facet<&SoundBuffer::buffer3d>;

SoundBuffer& Buf3D(const Ctx& c) {
  SoundBuffer* buffer = Self<Buffer3D>(c, "IDirectSound3DBuffer").Owner();
  if (!buffer) FatalF("dsound: IDirectSound3DBuffer of a released buffer");
  return *buffer;
}

template <class T>
uint32_t Set(const Ctx& c, T Params3D::*field, T value, uint32_t apply) {
  Changed3D(Buf3D(c), apply, [&](Params3D& params) { params.*field = value; });
  return DS_OK;
}

uint64_t hle_DS3DB_QueryInterface(Ctx& c) {
  Buf3D(c);
  return Self<Buffer3D>(c, "IDirectSound3DBuffer")
      .QueryInterface(Arg32(c, 1), kIID_IDirectSound3DBuffer, Arg32(c, 2));
}
const Registrar r_DS3DB_QueryInterface(kDll, "IDirectSound3DBuffer::QueryInterface", 3,
                                       hle_DS3DB_QueryInterface);

const Registrar r_DS3DB_AddRef(kDll, "IDirectSound3DBuffer::AddRef", 1, hle_AddRef);
const Registrar r_DS3DB_Release(kDll, "IDirectSound3DBuffer::Release", 1, hle_Release);

uint64_t hle_DS3DB_GetAllParameters(Ctx& c) {
  const SoundBuffer& buffer = Buf3D(c);
  const uint32_t record = Arg32(c, 1);
  return IsRecord<Params3D>(record) ? Give(record, buffer.pending3d) : DSERR_INVALIDPARAM;
}
const Registrar r_DS3DB_GetAllParameters(kDll, "IDirectSound3DBuffer::GetAllParameters", 2,
                                         hle_DS3DB_GetAllParameters);

uint64_t hle_DS3DB_SetAllParameters(Ctx& c) {
  SoundBuffer& buffer = Buf3D(c);
  const uint32_t record = Arg32(c, 1), apply = Arg32(c, 2);
  if (!IsRecord<Params3D>(record)) return DSERR_INVALIDPARAM;
  Changed3D(buffer, apply, [given = Rd<Params3D>(record)](Params3D& params) { params = given; });
  return DS_OK;
}
const Registrar r_DS3DB_SetAllParameters(kDll, "IDirectSound3DBuffer::SetAllParameters", 3,
                                         hle_DS3DB_SetAllParameters);

uint64_t hle_DS3DB_GetPosition(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.pos);
}
const Registrar r_DS3DB_GetPosition(kDll, "IDirectSound3DBuffer::GetPosition", 2,
                                    hle_DS3DB_GetPosition);

uint64_t hle_DS3DB_SetPosition(Ctx& c) {
  return Set(c, &Params3D::pos, ArgVec3(c, 1), Arg32(c, 4));
}
const Registrar r_DS3DB_SetPosition(kDll, "IDirectSound3DBuffer::SetPosition", 5,
                                    hle_DS3DB_SetPosition);

uint64_t hle_DS3DB_GetVelocity(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.vel);
}
const Registrar r_DS3DB_GetVelocity(kDll, "IDirectSound3DBuffer::GetVelocity", 2,
                                    hle_DS3DB_GetVelocity);

uint64_t hle_DS3DB_SetVelocity(Ctx& c) {
  return Set(c, &Params3D::vel, ArgVec3(c, 1), Arg32(c, 4));
}
const Registrar r_DS3DB_SetVelocity(kDll, "IDirectSound3DBuffer::SetVelocity", 5,
                                    hle_DS3DB_SetVelocity);

uint64_t hle_DS3DB_GetMinDistance(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.min_dist);
}
const Registrar r_DS3DB_GetMinDistance(kDll, "IDirectSound3DBuffer::GetMinDistance", 2,
                                       hle_DS3DB_GetMinDistance);

uint64_t hle_DS3DB_SetMinDistance(Ctx& c) {
  return Set(c, &Params3D::min_dist, ArgFloat(c, 1), Arg32(c, 2));
}
const Registrar r_DS3DB_SetMinDistance(kDll, "IDirectSound3DBuffer::SetMinDistance", 3,
                                       hle_DS3DB_SetMinDistance);

uint64_t hle_DS3DB_GetMaxDistance(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.max_dist);
}
const Registrar r_DS3DB_GetMaxDistance(kDll, "IDirectSound3DBuffer::GetMaxDistance", 2,
                                       hle_DS3DB_GetMaxDistance);

uint64_t hle_DS3DB_SetMaxDistance(Ctx& c) {
  return Set(c, &Params3D::max_dist, ArgFloat(c, 1), Arg32(c, 2));
}
const Registrar r_DS3DB_SetMaxDistance(kDll, "IDirectSound3DBuffer::SetMaxDistance", 3,
                                       hle_DS3DB_SetMaxDistance);

uint64_t hle_DS3DB_GetMode(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.mode);
}
const Registrar r_DS3DB_GetMode(kDll, "IDirectSound3DBuffer::GetMode", 2, hle_DS3DB_GetMode);

uint64_t hle_DS3DB_SetMode(Ctx& c) {
  Buf3D(c);
  const uint32_t mode = Arg32(c, 1), apply = Arg32(c, 2);
  return mode > DS3DMODE_DISABLE ? DSERR_INVALIDPARAM : Set(c, &Params3D::mode, mode, apply);
}
const Registrar r_DS3DB_SetMode(kDll, "IDirectSound3DBuffer::SetMode", 3, hle_DS3DB_SetMode);

uint64_t hle_DS3DB_SetConeAngles(Ctx& c) {
  const uint32_t inside = Arg32(c, 1), outside = Arg32(c, 2), apply = Arg32(c, 3);
  Changed3D(Buf3D(c), apply, [&](Params3D& params) {
    params.inside_cone = inside;
    params.outside_cone = outside;
  });
  return DS_OK;
}
const Registrar r_DS3DB_SetConeAngles(kDll, "IDirectSound3DBuffer::SetConeAngles", 4,
                                      hle_DS3DB_SetConeAngles);

uint64_t hle_DS3DB_SetConeOrientation(Ctx& c) {
  return Set(c, &Params3D::cone_orient, ArgVec3(c, 1), Arg32(c, 4));
}
const Registrar r_DS3DB_SetConeOrientation(kDll, "IDirectSound3DBuffer::SetConeOrientation", 5,
                                           hle_DS3DB_SetConeOrientation);

uint64_t hle_DS3DB_SetConeOutsideVolume(Ctx& c) {
  return Set(c, &Params3D::cone_outside_volume, ArgInt(c, 1), Arg32(c, 2));
}
const Registrar r_DS3DB_SetConeOutsideVolume(kDll, "IDirectSound3DBuffer::SetConeOutsideVolume", 3,
                                             hle_DS3DB_SetConeOutsideVolume);

constexpr ComFallback kFallbacks[] = {
    {"IDirectSound3DBuffer::GetConeAngles", 3, ComFallback::kFails},
    {"IDirectSound3DBuffer::GetConeOrientation", 2, ComFallback::kFails},
    {"IDirectSound3DBuffer::GetConeOutsideVolume", 2, ComFallback::kFails},
};
const ComFallbacks<kFallbacks> r_fallbacks(kDll);

uint32_t Buffer3DVtable() {
  return com::Vtable(kDll, "IDirectSound3DBuffer",
                     {"QueryInterface",
                      "AddRef",
                      "Release",
                      "GetAllParameters",
                      "GetConeAngles",
                      "GetConeOrientation",
                      "GetConeOutsideVolume",
                      "GetMaxDistance",
                      "GetMinDistance",
                      "GetMode",
                      "GetPosition",
                      "GetVelocity",
                      "SetAllParameters",
                      "SetConeAngles",
                      "SetConeOrientation",
                      "SetConeOutsideVolume",
                      "SetMaxDistance",
                      "SetMinDistance",
                      "SetMode",
                      "SetPosition",
                      "SetVelocity"});
}

}  // namespace

uint32_t Buffer3DOf(SoundBuffer& secondary) {
  return Buffer3D::Of(secondary, Buffer3DVtable());
}

}  // namespace recomp::hle::dsound
