// IDirectSound3DBuffer: a secondary buffer's place. A setter's last argument may defer it; getters
// tell what was set last, whether it is heard yet or not.
#include "hle/dsound/deferred.h"
#include "hle/dsound/facet.h"

namespace recomp::hle::dsound {
namespace {

using Buffer3D = Facet<&SoundBuffer::buffer3d>;

// Goes from the face that the game holds to the buffer behind it. Owner() gives null when that
// buffer is gone or no longer names this face in its slot, and then there is nothing sensible to
// set or read.
SoundBuffer& Buf3D(const Ctx& c) {
  SoundBuffer* buffer = Self<Buffer3D>(c, "IDirectSound3DBuffer").Owner();
  if (!buffer) FatalF("dsound: IDirectSound3DBuffer of a released buffer");
  return *buffer;
}

// Serves the setters that change a single field. T is deduced from both the field and the value,
// so the two must have exactly the same type. The lambda may capture by reference because
// Changed3D runs it before returning.
template <class T>
uint32_t Set(const Ctx& c, T Params3D::*field, T value, uint32_t apply) {
  Changed3D(Buf3D(c), apply, [&](Params3D& params) { params.*field = value; });
  return DS_OK;
}

uint64_t hle_DS3DB_QueryInterface(Ctx& c) {
  // Called only for its check, which stops the program if the buffer has been released; the result
  // is not needed.
  Buf3D(c);
  return Self<Buffer3D>(c, "IDirectSound3DBuffer")
      .QueryInterface(Arg32(c, 1), kIID_IDirectSound3DBuffer, Arg32(c, 2));
}

uint64_t hle_DS3DB_GetAllParameters(Ctx& c) {
  const SoundBuffer& buffer = Buf3D(c);
  const uint32_t record = Arg32(c, 1);
  return IsRecord<Params3D>(record) ? Give(record, buffer.pending3d) : DSERR_INVALIDPARAM;
}

uint64_t hle_DS3DB_SetAllParameters(Ctx& c) {
  SoundBuffer& buffer = Buf3D(c);
  const uint32_t record = Arg32(c, 1), apply = Arg32(c, 2);
  if (!IsRecord<Params3D>(record)) return DSERR_INVALIDPARAM;
  // The record is read from guest memory when the lambda is made, thus before Changed3D takes its
  // lock. It replaces all the pending values, including those set one by one before.
  Changed3D(buffer, apply, [given = Rd<Params3D>(record)](Params3D& params) { params = given; });
  return DS_OK;
}

uint64_t hle_DS3DB_GetPosition(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.pos);
}

uint64_t hle_DS3DB_SetPosition(Ctx& c) {
  // The vector takes up arguments 1 to 3, one for each coordinate, so the apply flag is argument
  // 4.
  return Set(c, &Params3D::pos, ArgVec3(c, 1), Arg32(c, 4));
}

uint64_t hle_DS3DB_GetVelocity(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.vel);
}

uint64_t hle_DS3DB_SetVelocity(Ctx& c) {
  return Set(c, &Params3D::vel, ArgVec3(c, 1), Arg32(c, 4));
}

uint64_t hle_DS3DB_GetMinDistance(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.min_dist);
}

uint64_t hle_DS3DB_SetMinDistance(Ctx& c) {
  return Set(c, &Params3D::min_dist, ArgFloat(c, 1), Arg32(c, 2));
}

uint64_t hle_DS3DB_GetMaxDistance(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.max_dist);
}

uint64_t hle_DS3DB_SetMaxDistance(Ctx& c) {
  return Set(c, &Params3D::max_dist, ArgFloat(c, 1), Arg32(c, 2));
}

uint64_t hle_DS3DB_GetMode(Ctx& c) {
  return Give(Arg32(c, 1), Buf3D(c).pending3d.mode);
}

uint64_t hle_DS3DB_SetMode(Ctx& c) {
  // Looks the buffer up before the mode is judged, so a released buffer is noticed even when the
  // mode is invalid.
  Buf3D(c);
  const uint32_t mode = Arg32(c, 1), apply = Arg32(c, 2);
  // The mode is unsigned and DS3DMODE_DISABLE is the highest one, so a single comparison covers
  // the range.
  return mode > DS3DMODE_DISABLE ? DSERR_INVALIDPARAM : Set(c, &Params3D::mode, mode, apply);
}

uint64_t hle_DS3DB_SetConeAngles(Ctx& c) {
  const uint32_t inside = Arg32(c, 1), outside = Arg32(c, 2), apply = Arg32(c, 3);
  // Both angles go into one change. Two calls of Set could let the mixer hear the new inner angle
  // with the old outer one.
  Changed3D(Buf3D(c), apply, [&](Params3D& params) {
    params.inside_cone = inside;
    params.outside_cone = outside;
  });
  return DS_OK;
}

uint64_t hle_DS3DB_SetConeOrientation(Ctx& c) {
  return Set(c, &Params3D::cone_orient, ArgVec3(c, 1), Arg32(c, 4));
}

uint64_t hle_DS3DB_SetConeOutsideVolume(Ctx& c) {
  return Set(c, &Params3D::cone_outside_volume, ArgInt(c, 1), Arg32(c, 2));
}

// The order is that of the COM interface, by which the game finds the methods. The counts include
// the object pointer and three arguments for a vector: SetPosition has 1 + 3 + 1 = 5,
// SetMinDistance 1 + 1 + 1 = 3.
constexpr Method kMethods[] = {
    {"QueryInterface", 3, hle_DS3DB_QueryInterface},
    {"AddRef", 1, hle_AddRef},
    {"Release", 1, hle_Release},
    {"GetAllParameters", 2, hle_DS3DB_GetAllParameters},
    {"GetConeAngles", 3, NotSupported<>},
    {"GetConeOrientation", 2, NotSupported<>},
    {"GetConeOutsideVolume", 2, NotSupported<>},
    {"GetMaxDistance", 2, hle_DS3DB_GetMaxDistance},
    {"GetMinDistance", 2, hle_DS3DB_GetMinDistance},
    {"GetMode", 2, hle_DS3DB_GetMode},
    {"GetPosition", 2, hle_DS3DB_GetPosition},
    {"GetVelocity", 2, hle_DS3DB_GetVelocity},
    {"SetAllParameters", 3, hle_DS3DB_SetAllParameters},
    {"SetConeAngles", 4, hle_DS3DB_SetConeAngles},
    {"SetConeOrientation", 5, hle_DS3DB_SetConeOrientation},
    {"SetConeOutsideVolume", 3, hle_DS3DB_SetConeOutsideVolume},
    {"SetMaxDistance", 3, hle_DS3DB_SetMaxDistance},
    {"SetMinDistance", 3, hle_DS3DB_SetMinDistance},
    {"SetMode", 3, hle_DS3DB_SetMode},
    {"SetPosition", 5, hle_DS3DB_SetPosition},
    {"SetVelocity", 5, hle_DS3DB_SetVelocity},
};
const Interface g_interface(kDll, "IDirectSound3DBuffer", kMethods);

}  // namespace

// The first call makes the face and later ones return the same pointer while it lives, each with
// one more reference that the game has to release.
uint32_t Buffer3DOf(SoundBuffer& secondary) {
  return Buffer3D::Of(secondary, g_interface.Vtable());
}

}  // namespace recomp::hle::dsound
