// The published constants and records of DirectSound 8.
#pragma once

#include <cstdint>

#include "audio/vec3.h"
#include "runtime/imports/com.h"

namespace recomp::hle::dsound {

inline constexpr char kDll[] = "dsound.dll";

inline constexpr uint32_t DS_OK = com::kS_OK;
inline constexpr uint32_t DSERR_INVALIDPARAM = com::kE_INVALIDARG;
inline constexpr uint32_t DSERR_OUTOFMEMORY = com::kE_OUTOFMEMORY;
inline constexpr uint32_t DSERR_NOAGGREGATION = com::kCLASS_E_NOAGGREGATION;
inline constexpr uint32_t DSERR_CONTROLUNAVAIL = 0x8878001E;
inline constexpr uint32_t DSERR_INVALIDCALL = 0x88780032;
inline constexpr uint32_t DSERR_BADFORMAT = 0x88780064;
inline constexpr uint32_t DSERR_NODRIVER = 0x88780078;

inline constexpr uint32_t DSBCAPS_PRIMARYBUFFER = 0x1;
inline constexpr uint32_t DSBCAPS_LOCSOFTWARE = 0x8;
inline constexpr uint32_t DSBCAPS_CTRL3D = 0x10;
inline constexpr uint32_t DSBCAPS_CTRLFREQUENCY = 0x20;
inline constexpr uint32_t DSBCAPS_CTRLPAN = 0x40;
inline constexpr uint32_t DSBCAPS_CTRLVOLUME = 0x80;
inline constexpr uint32_t DSBCAPS_CTRLFX = 0x200;

inline constexpr uint32_t DSBPLAY_LOOPING = 0x1;
inline constexpr uint32_t DSBLOCK_FROMWRITECURSOR = 0x1;
inline constexpr uint32_t DSBLOCK_ENTIREBUFFER = 0x2;
inline constexpr uint32_t DSBSTATUS_PLAYING = 0x1;
inline constexpr uint32_t DSBSTATUS_LOOPING = 0x4;
inline constexpr uint32_t DSBSTATUS_LOCSOFTWARE = 0x10;
inline constexpr uint32_t DSSPEAKER_STEREO = 4;

inline constexpr uint32_t DS3D_DEFERRED = 1;
inline constexpr uint32_t DS3DMODE_HEADRELATIVE = 1;
inline constexpr uint32_t DS3DMODE_DISABLE = 2;
inline constexpr float DS3D_MAXROLLOFFFACTOR = 10;

// Volumes and pans are hundredths of a decibel.
inline constexpr int32_t DSBVOLUME_MIN = -10000, DSBVOLUME_MAX = 0;
inline constexpr int32_t DSBPAN_LEFT = -10000, DSBPAN_RIGHT = 10000;
inline constexpr uint32_t DSBFREQUENCY_MIN = 100, DSBFREQUENCY_MAX = 200000;
inline constexpr uint32_t DSBSIZE_MIN = 4, DSBSIZE_MAX = 0x0FFFFFFF;

inline constexpr guest::GUID kIID_IDirectSound{
    0x279AFA83, 0x4981, 0x11CE, {0xA5, 0x21, 0x00, 0x20, 0xAF, 0x0B, 0xE5, 0x60}};
inline constexpr guest::GUID kIID_IDirectSound8{
    0xC50A7E93, 0xF395, 0x4834, {0x9E, 0xF6, 0x7F, 0xA9, 0x9D, 0xE5, 0x09, 0x66}};
inline constexpr guest::GUID kIID_IDirectSoundBuffer{
    0x279AFA85, 0x4981, 0x11CE, {0xA5, 0x21, 0x00, 0x20, 0xAF, 0x0B, 0xE5, 0x60}};
inline constexpr guest::GUID kIID_IDirectSoundBuffer8{
    0x6825A449, 0x7524, 0x4D82, {0x92, 0x0F, 0x50, 0xE3, 0x6A, 0xB3, 0xAB, 0x1E}};
inline constexpr guest::GUID kIID_IDirectSound3DListener{
    0x279AFA84, 0x4981, 0x11CE, {0xA5, 0x21, 0x00, 0x20, 0xAF, 0x0B, 0xE5, 0x60}};
inline constexpr guest::GUID kIID_IDirectSound3DBuffer{
    0x279AFA86, 0x4981, 0x11CE, {0xA5, 0x21, 0x00, 0x20, 0xAF, 0x0B, 0xE5, 0x60}};
inline constexpr guest::GUID kIID_IDirectSoundNotify{
    0xB0210783, 0x89CD, 0x11D0, {0xAF, 0x08, 0x00, 0xA0, 0xC9, 0x25, 0xCD, 0x16}};

// PCMWAVEFORMAT. A WAVEFORMATEX adds the 16-bit count of the bytes that follow it.
struct WaveFormat {
  static constexpr uint16_t kPcm = 1;

  uint16_t tag, channels;
  uint32_t rate, bytes_per_second;
  uint16_t block, bits;
};
static_assert(sizeof(WaveFormat) == 16);

// The records below begin with their own size, by which the caller says which version it knows.

// DSCAPS. The rest tells of mixing in hardware.
struct DeviceCaps {
  uint32_t size = sizeof(DeviceCaps);
  uint32_t flags = 0xF1F;  // mono and stereo, 8 and 16 bits in both kinds of buffer; any rate
  uint32_t min_rate = DSBFREQUENCY_MIN, max_rate = DSBFREQUENCY_MAX;
  uint32_t primary_buffers = 1;
  uint32_t rest[19] = {};
};
static_assert(sizeof(DeviceCaps) == 96);

// DSBUFFERDESC1. The later version adds the id of a 3-D algorithm.
struct BufferDescription {
  uint32_t size, flags, bytes, reserved, format;
};
static_assert(sizeof(BufferDescription) == 20);

// DSBCAPS
struct BufferCaps {
  uint32_t size = sizeof(BufferCaps);
  uint32_t flags = 0, bytes = 0, transfer_rate = 0, cpu_overhead = 0;
};
static_assert(sizeof(BufferCaps) == 20);

// DS3DBUFFER. Velocity and cone are only kept.
struct Params3D {
  uint32_t size = sizeof(Params3D);
  audio::Vec3 pos, vel;
  uint32_t inside_cone = 360, outside_cone = 360;
  audio::Vec3 cone_orient{0, 0, 1};
  int32_t cone_outside_volume = 0;
  float min_dist = 1, max_dist = 1e9f;
  uint32_t mode = 0;
};
static_assert(sizeof(Params3D) == 64);

// DS3DLISTENER. Velocity, distance factor and Doppler factor are only kept.
struct ListenerParams {
  uint32_t size = sizeof(ListenerParams);
  audio::Vec3 pos, vel, front{0, 0, 1}, top{0, 1, 0};
  float distance_factor = 1, rolloff = 1, doppler = 1;
};
static_assert(sizeof(ListenerParams) == 64);

}  // namespace recomp::hle::dsound
