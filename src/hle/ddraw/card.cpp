// The graphics card that DirectDraw describes to the game. It is the same on every machine.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "hle/ddraw/common.h"
#include "hle/ddraw/pixel_format.h"
#include "runtime/process/process.h"

namespace recomp::ddraw {
namespace {

// Answers the game's questions about its card from constants and one setting,
// Game().video_memory_mb. GetCaps and GetAvailableVidMem both work from TotalMemory and
// kMemoryInUse, so their memory figures agree. Each handler writes its answer to the addresses in
// its arguments and returns kDD_OK; nothing is kept between calls.
constexpr uint32_t kMiB = 1 << 20;
constexpr uint32_t kMemoryInUse = 8 * kMiB;

uint32_t TotalMemory() {
  // Has to fit 32 bits and be no less than kMemoryInUse, which callers subtract: a setting of 64
  // gives 67108864 bytes, 58720256 of them free.
  return Game().video_memory_mb * kMiB;
}

guest::DDCAPS_DX7 Capabilities() {
  constexpr uint32_t kSurfaceCaps = 0x18427A5C;
  constexpr uint32_t kSourceKeyedBlits = 0x200;
  return {.dwCaps = 0xC4C00241,
          .dwCaps2 = 0x080A1200,
          .dwCKeyCaps = kSourceKeyedBlits,
          .dwZBufferBitDepths = kDDBD_16 | kDDBD_24 | kDDBD_32,
          .dwVidMemTotal = TotalMemory(),
          .dwVidMemFree = TotalMemory() - kMemoryInUse,
          .ddsOldCaps = kSurfaceCaps,
          .ddsCaps = {kSurfaceCaps}};
}

// The record has grown over the versions: the game says how much of it it knows.
void PutCapabilities(uint32_t out) {
  guest::DDCAPS_DX7 caps = Capabilities();
  // Read before the copy, which then writes the game's own size back.
  caps.dwSize = Rd32(out);
  // A shorter record gets only its first bytes, so nothing after it is overwritten. A size of 0
  // gets the whole record.
  const size_t size = caps.dwSize ? std::min<size_t>(caps.dwSize, sizeof caps) : sizeof caps;
  std::memcpy(GPtr(out), &caps, size);
}

uint64_t hle_DD7_GetCaps(Ctx& c) {
  const uint32_t driver_out = Arg32(c, 1);
  const uint32_t emulation_out = Arg32(c, 2);
  if (driver_out) PutCapabilities(driver_out);
  if (emulation_out) PutCapabilities(emulation_out);
  return kDD_OK;
}
const Export r_GetCaps("IDirectDraw7::GetCaps", 3, hle_DD7_GetCaps);

uint64_t hle_DD7_GetAvailableVidMem(Ctx& c) {
  const uint32_t total_out = Arg32(c, 2);
  const uint32_t free_out = Arg32(c, 3);
  if (total_out) Wr32(total_out, TotalMemory());
  if (free_out) Wr32(free_out, TotalMemory() - kMemoryInUse);
  return kDD_OK;
}
const Export r_GetAvailableVidMem("IDirectDraw7::GetAvailableVidMem", 4,
                                  hle_DD7_GetAvailableVidMem);

uint64_t hle_DD7_GetFourCCCodes(Ctx& c) {
  constexpr uint32_t kCodes = std::size(kCompressedFormats);
  const uint32_t count = Arg32(c, 1);
  const uint32_t codes_out = Arg32(c, 2);
  // The count comes in as the array's room and goes out as the full number of codes, even when
  // fewer fitted or there was no array.
  const uint32_t room = codes_out ? std::min(Rd32(count), kCodes) : 0;
  for (uint32_t i = 0; i < room; ++i) Wr32(codes_out + 4 * i, FourCC(kCompressedFormats[i]));
  Wr32(count, kCodes);
  return kDD_OK;
}
const Export r_GetFourCCCodes("IDirectDraw7::GetFourCCCodes", 3, hle_DD7_GetFourCCCodes);

// Filled by position, so the order must be the record's. The driver version is two words, the low
// one first.
constexpr guest::DDDEVICEIDENTIFIER2 kIdentifier{
    "nv4_disp.dll",
    "NVIDIA GeForce3",
    10 << 16 | 2960,  // driver 6.14.10.2960
    6 << 16 | 14,
    0x10DE,  // vendor
    0x0200,  // device
    0,
    0,
    {0xD7B71E3E, 0x4340, 0x11CF, {0x83, 0x63, 0x23, 0x01, 0xA4, 0xC2, 0xC3, 0x5B}},
    1,  // certified
};

uint64_t hle_DD7_GetDeviceIdentifier(Ctx& c) {
  Wr(Arg32(c, 1), kIdentifier);
  return kDD_OK;
}
const Export r_GetDeviceIdentifier("IDirectDraw7::GetDeviceIdentifier", 3,
                                   hle_DD7_GetDeviceIdentifier);

}  // namespace
}  // namespace recomp::ddraw
