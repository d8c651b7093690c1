// The calls for 2-D samples.
#include <string>
#include <utility>

#include "hle/mss32/calls.h"
#include "hle/mss32/sound_info.h"
#include "runtime/process/log.h"

namespace recomp::hle::miles {
namespace {

// Flags of a sample's type.
constexpr uint32_t kPcmSigned = 1;
// Kept apart from the format: this flag leads to a warning and changes no field.
constexpr uint32_t kPcmBigEndian = 2;

// Used in place of the bit count in the game's format word, which counts only when the data is not
// ADPCM.
constexpr int32_t kAdpcmBits = 4;

uint64_t hle_AIL_allocate_sample_handle(Ctx& c) {
  const uint32_t driver = Arg32(c, 0);
  const LockedState s;
  // The lock in s lasts from the check of the driver to the making of the handle, so no other
  // thread can change the driver in between. An unknown driver gives 0.
  return s->IsDriver(driver) ? s->NewSample(false, Prov::kFast2D) : 0;
}
const Export r_AIL_allocate_sample_handle("_AIL_allocate_sample_handle@4",
                                          hle_AIL_allocate_sample_handle);

uint64_t hle_AIL_init_sample(Ctx& c) {
  if (const LockedSample sample{c}) sample->ResetSample();
  return 0;
}
const Export r_AIL_init_sample("_AIL_init_sample@4", hle_AIL_init_sample);

// Data

uint64_t hle_AIL_set_sample_file(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const gaddr image = Arg32(c, 1);
  return SetFile(c, handle, image, /*is3d=*/false);
}
const Export r_AIL_set_sample_file("_AIL_set_sample_file@12", hle_AIL_set_sample_file);

uint64_t hle_AIL_set_sample_address(Ctx& c) {
  const uint32_t start = Arg32(c, 1);
  const uint32_t length = Arg32(c, 2);
  // The range is checked before the sample is looked up, so a bad one leaves the sample with the
  // data it had.
  const auto data = ReadableBytes(c, start, length);
  if (!data) {
    WarnF("mss32: AIL_set_sample_address: unreadable data %08X+%u\n", start, length);
  } else if (const LockedSample sample{c}) {
    sample->SetRawData(*data);
  }
  return 0;
}
const Export r_AIL_set_sample_address("_AIL_set_sample_address@12", hle_AIL_set_sample_address);

uint64_t hle_AIL_set_sample_type(Ctx& c) {
  const SampleFormat format{Arg32(c, 1)};
  const uint32_t flags = Arg32(c, 2);
  const LockedSample sample(c);
  if (!sample) return 0;
  // These fields are written under one lock, so no decoding can meet a half-changed format. The
  // block size is not touched here; it has its own call, which may come before or after this one.
  audio::RawFormat& raw = sample->ChangeRawFormat();
  raw.channels = format.channels();
  raw.adpcm = format.adpcm();
  raw.bits = format.adpcm() ? kAdpcmBits : format.bits();
  // With flags of 3, for example, both bits are set: the data is marked as signed, the warning is
  // written, and the channels and bits still stand.
  raw.pcm_signed = flags & kPcmSigned;
  if (flags & kPcmBigEndian) WarnF("mss32: DIG_PCM_ORDER (big-endian samples) not supported\n");
  return 0;
}
const Export r_AIL_set_sample_type("_AIL_set_sample_type@12", hle_AIL_set_sample_type);

uint64_t hle_AIL_set_sample_adpcm_block_size(Ctx& c) {
  const uint32_t size = Arg32(c, 1);
  if (const LockedSample sample{c}) sample->ChangeRawFormat().block_size = size;
  return 0;
}
const Export r_AIL_set_sample_adpcm_block_size("_AIL_set_sample_adpcm_block_size@8",
                                               hle_AIL_set_sample_adpcm_block_size);

uint64_t hle_AIL_load_sample_buffer(Ctx& c) {
  const uint32_t number = Arg32(c, 1);
  const gaddr start = Arg32(c, 2);
  const uint32_t length = Arg32(c, 3);
  const auto data = ReadableBytes(c, start, length);
  if (!data) return 0;
  const LockedSample sample(c);
  std::string error;
  // The handle is tested first, so an unknown one is neither used nor reported; only a failed load
  // is.
  if (sample && !sample->LoadBuffer(number, *data, &error)) {
    WarnF("mss32: AIL_load_sample_buffer: %s\n", error.c_str());
  }
  return 0;
}
const Export r_AIL_load_sample_buffer("_AIL_load_sample_buffer@16", hle_AIL_load_sample_buffer);

uint64_t hle_AIL_sample_buffer_ready(Ctx& c) {
  const LockedSample sample(c);
  // An unknown handle must not give 0, which would ask the game to fill buffer 0.
  return sample ? sample->ReadyBuffer() : kNoBufferFree;
}
const Export r_AIL_sample_buffer_ready("_AIL_sample_buffer_ready@4", hle_AIL_sample_buffer_ready);

// Playing

uint64_t hle_AIL_start_sample(Ctx& c) {
  // Play honours a position that was set beforehand, whereas the 3-D call goes back to the start.
  if (const LockedSample sample{c}) sample->Play();
  return 0;
}
const Export r_AIL_start_sample("_AIL_start_sample@4", hle_AIL_start_sample);

uint64_t hle_AIL_sample_status(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  // The temporary LockedState lives to the end of the full expression, so the lock still holds
  // while StatusIn searches the map.
  return StatusIn(LockedState()->samples, handle);
}
const Export r_AIL_sample_status("_AIL_sample_status@4", hle_AIL_sample_status);
// 2-D and 3-D samples lie in one map under their handles, so one function answers for both.
const Export r_AIL_3D_sample_status("_AIL_3D_sample_status@4", hle_AIL_sample_status);

// Levels

// Rate, loops and position

uint64_t hle_AIL_set_sample_ms_position(Ctx& c) {
  const int32_t ms = ArgInt(c, 1);
  if (const LockedSample sample{c}) sample->SetMsPosition(ms);
  return 0;
}
const Export r_AIL_set_sample_ms_position("_AIL_set_sample_ms_position@8",
                                          hle_AIL_set_sample_ms_position);

uint64_t hle_AIL_sample_ms_position(Ctx& c) {
  const gaddr total_out = Arg32(c, 1);
  const gaddr current_out = Arg32(c, 2);
  const LockedSample sample(c);
  // Length and position are read under the same lock and so belong to the same moment. An unknown
  // handle gives 0 for both.
  PutIfAsked(total_out, sample ? sample->MsLength() : 0);
  PutIfAsked(current_out, sample ? sample->MsPosition() : 0);
  return 0;
}
const Export r_AIL_sample_ms_position("_AIL_sample_ms_position@12", hle_AIL_sample_ms_position);

}  // namespace
}  // namespace recomp::hle::miles
