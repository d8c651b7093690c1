// Start-up, preferences, and the digital driver with its master volume and reverb.
#include "hle/mss32/driver.h"

#include <algorithm>
#include <fstream>
#include <string>
#include <string_view>
#include <utility>

#include "base/ascii.h"
#include "hle/answer.h"
#include "hle/kernel32/paths.h"
#include "hle/mss32/calls.h"
#include "hle/mss32/service.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"

namespace recomp::hle {

// The temporary LockedState lives to the end of the return statement, so the handle is read under
// the lock. CloseDriver sets it back to 0.
bool MilesDriverOpen() {
  return miles::LockedState()->driver != 0;
}

namespace miles {
namespace {

using audio::GetMixer;

// The name of the version must lie within the first 1048576 bytes of the library, or it is not
// found.
constexpr size_t kVersionSearchLimit = 1 << 20;
constexpr std::string_view kVersionMark = "Version 6.";
// Compared with the number after "Version 6.", so 6.5 is the first version that takes the float
// interface.
constexpr int kFirstFloatApiVersion = 5;

constexpr uint32_t kErrorBufferSize = 256;
constexpr uint32_t kRedistBufferSize = 260;
constexpr int32_t kDefaultFrequency = 44100;

// The game was written for the library that it ships with, and that one names its version.
bool GameMilesIsFloatApi() {
  std::ifstream file(HostPath(GuestGameDir() + "\\mss32.dll", PathAccess::kRead), std::ios::binary);
  std::string bytes(kVersionSearchLimit, '\0');
  // Cuts the string to what was read. A file shorter than the limit ends the read early, but
  // gcount still tells its size. A file that cannot be opened gives 0 bytes, so the mark is not
  // found and the older interface is chosen.
  bytes.resize(file.read(bytes.data(), kVersionSearchLimit).gcount());
  const size_t mark = bytes.find(kVersionMark);
  if (mark == std::string::npos) return false;
  // With "Version 6.5" in the file the text after the mark starts with 5, which gives true; with
  // 6.1 the number is 1 and the result false.
  const int minor = ascii::LeadingInt(std::string_view(bytes).substr(mark + kVersionMark.size()));
  if (g_trace) TraceF("  mss32: game ships Miles 6.%d\n", minor);
  return minor >= kFirstFloatApiVersion;
}

uint64_t hle_AIL_startup(Ctx&) {
  // The disk is read before the lock is taken, so that other threads need not wait for it.
  const bool float_api = GameMilesIsFloatApi();
  LockedState()->float_api = float_api;
  return 1;
}
const Export r_AIL_startup("_AIL_startup@0", hle_AIL_startup);

void CloseDriver(State& s) {
  // The handles are collected before the maps are cleared, as the keys are gone afterwards. The
  // caller holds the lock.
  for (const auto& [handle, sample] : s.samples) s.free_blocks.push_back(handle);
  for (const auto& [handle, stream] : s.streams) s.free_blocks.push_back(handle);
  s.samples.clear();
  s.streams.clear();
  s.timers.clear();
  // The exchange leaves 0 behind, so a second shutdown does not put the same block on the free
  // list twice.
  if (s.driver) s.free_blocks.push_back(std::exchange(s.driver, 0));
  if (s.listener) s.free_blocks.push_back(std::exchange(s.listener, 0));
}

uint64_t hle_AIL_shutdown(Ctx&) {
  // The lock ends with this statement, so the mixer is closed without it. The flag service_started
  // stays set, and a driver opened later does not start the service again.
  CloseDriver(*LockedState());
  GetMixer().Close();
  return 0;
}
const Export r_AIL_shutdown("_AIL_shutdown@0", hle_AIL_shutdown);

uint64_t hle_AIL_set_preference(Ctx& c) {
  const uint32_t number = Arg32(c, 0);
  const uint32_t value = Arg32(c, 1);
  // The game gets the value that it replaces, read and overwritten under one lock.
  return std::exchange(LockedState()->prefs[number], value);
}
const Export r_AIL_set_preference("_AIL_set_preference@8", hle_AIL_set_preference);

uint64_t hle_AIL_get_preference(Ctx& c) {
  const uint32_t number = Arg32(c, 0);
  return LockedState()->prefs[number];
}
const Export r_AIL_get_preference("_AIL_get_preference@4", hle_AIL_get_preference);

uint64_t hle_AIL_last_error(Ctx&) {
  const LockedState s;
  // Allocated at the first call and kept, so the game gets the same address each time and a later
  // call overwrites the text there.
  if (!s->error_buf) s->error_buf = static_cast<uint32_t>(MustAllocProcess(kErrorBufferSize, true));
  // At most 255 characters are copied, which leaves a byte of the 256 for the closing zero.
  PutStr(s->error_buf, std::string_view(s->last_error).substr(0, kErrorBufferSize - 1));
  return s->error_buf;
}
const Export r_AIL_last_error("_AIL_last_error@0", hle_AIL_last_error);

// No provider is loaded from a file, so the folder means nothing.
uint64_t hle_AIL_set_redist_directory(Ctx&) {
  const LockedState s;
  if (!s->redist_buf) {
    s->redist_buf = static_cast<uint32_t>(MustAllocProcess(kRedistBufferSize, true));
    PutStr(s->redist_buf, ".");
  }
  return s->redist_buf;
}
const Export r_AIL_set_redist_directory("_AIL_set_redist_directory@4",
                                        hle_AIL_set_redist_directory);

// The digital driver

void ApplyMaster(const State& s) {
  // The caller holds the lock, since the volume is read from the shared state.
  GetMixer().set_master(LevelOf(s.master));
}

// Uses just the frequency of its arguments. A second call gives the handle of the driver that is
// already open, whatever frequency it asks for.
uint64_t hle_AIL_open_digital_driver(Ctx& c) {
  const int32_t frequency = ArgInt(c, 0);
  // This lock lasts for the condition's initialization alone, so the device is opened without it.
  // Two threads may both get past this point, which is why the handle is tested again below.
  if (const uint32_t open = LockedState()->driver) return open;
  // A frequency of 0 asks for the default, 44100; 22050 is passed on as it is.
  const bool opened = GetMixer().Open(frequency ? frequency : kDefaultFrequency);

  const LockedState s;
  if (!opened) {
    s->last_error = "No digital audio device available";
    return 0;
  }
  if (!s->driver) s->driver = s->NewBlock();  // unless another thread was quicker
  // Hands the mixer the stored volume, which the game may have set before it opened the driver.
  ApplyMaster(*s);
  // The exchange gives the old value, so the service starts for the first caller alone. It happens
  // under the lock, or two threads could both read false.
  if (!std::exchange(s->service_started, true)) StartService();
  return s->driver;
}
const Export r_AIL_open_digital_driver("_AIL_open_digital_driver@16", hle_AIL_open_digital_driver);

uint64_t hle_AIL_set_digital_master_volume(Ctx& c) {
  const int32_t volume = ArgInt(c, 1);
  const LockedState s;
  // An out-of-range volume is brought to the nearest limit, so -5 becomes 0. The result is kept in
  // the state for the next opening of the driver.
  s->master = std::clamp(volume, 0, kMaxVolume);
  ApplyMaster(*s);
  return 0;
}
const Export r_AIL_set_digital_master_volume("_AIL_set_digital_master_volume@8",
                                             hle_AIL_set_digital_master_volume);

// Answers 0 and changes nothing; the window handle is not used.
const Export r_AIL_set_DirectSound_HWND("_AIL_set_DirectSound_HWND@8", Answer<0>);

// The load is reported as 0, since nothing here measures it.
const Export r_AIL_digital_CPU_percent("_AIL_digital_CPU_percent@4", Answer<0>);

// Its reverb

// Under the older law the reverb's dry level is part of every voice's own.
void ApplyLevelsAll(State& s) {
  // Positional samples get their levels from ApplyEax, the others from ApplyVolume. ApplyEax reads
  // the reverb's dry level, so call this after that level has changed. The caller holds the lock.
  for (auto& [handle, sample] : s.samples) sample.is3d ? sample.ApplyEax() : sample.ApplyVolume();
  for (auto& [handle, stream] : s.streams) stream.ApplyVolume();
}

uint64_t hle_AIL_set_digital_master_room_type(Ctx& c) {
  const uint32_t room = Arg32(c, 1);
  // The number is unsigned, so a room of -1 arrives as 4294967295 and is refused too; the warning
  // prints it as signed again.
  if (room >= audio::DigitalReverb::kRooms) {
    WarnF("mss32: AIL_set_digital_master_room_type: room %d out of range\n",
          static_cast<int32_t>(room));
    return 0;
  }
  const LockedState s;
  GetMixer().digital_reverb().SetRoomType(room, GetMixer().now_ms());
  ApplyLevelsAll(*s);
  return 0;
}
const Export r_AIL_set_digital_master_room_type("_AIL_set_digital_master_room_type@8",
                                                hle_AIL_set_digital_master_room_type);

uint64_t hle_AIL_set_digital_master_reverb(Ctx& c) {
  const float time = ArgFloat(c, 1);
  const float predelay = ArgFloat(c, 2);
  const float damping = ArgFloat(c, 3);
  // The mixer's own mutex is enough, as nothing in State is used and the voices are not gone
  // through.
  const std::lock_guard lock(GetMixer().mu());
  GetMixer().digital_reverb().SetReverb(time, predelay, damping, GetMixer().now_ms());
  return 0;
}
const Export r_AIL_set_digital_master_reverb("_AIL_set_digital_master_reverb@16",
                                             hle_AIL_set_digital_master_reverb);

uint64_t hle_AIL_digital_master_reverb(Ctx& c) {
  const gaddr time_out = Arg32(c, 1);
  const gaddr predelay_out = Arg32(c, 2);
  const gaddr damping_out = Arg32(c, 3);
  // One lock covers the three reads, so the values belong together even if another thread sets the
  // reverb meanwhile.
  const std::lock_guard lock(GetMixer().mu());
  const audio::DigitalReverb& reverb = GetMixer().digital_reverb();
  PutIfAsked<float>(time_out, reverb.time());
  PutIfAsked<float>(predelay_out, reverb.predelay());
  PutIfAsked<float>(damping_out, reverb.damping());
  return 0;
}
const Export r_AIL_digital_master_reverb("_AIL_digital_master_reverb@16",
                                         hle_AIL_digital_master_reverb);

uint64_t hle_AIL_set_digital_master_reverb_levels(Ctx& c) {
  const float dry = ArgFloat(c, 1);
  const float wet = ArgFloat(c, 2);
  const LockedState s;
  // Comes before the voices are updated, since they take the new dry level from the reverb.
  GetMixer().digital_reverb().SetLevels(dry, wet, GetMixer().now_ms());
  ApplyLevelsAll(*s);
  return 0;
}
const Export r_AIL_set_digital_master_reverb_levels("_AIL_set_digital_master_reverb_levels@12",
                                                    hle_AIL_set_digital_master_reverb_levels);

uint64_t hle_AIL_digital_master_reverb_levels(Ctx& c) {
  const gaddr dry_out = Arg32(c, 1);
  const gaddr wet_out = Arg32(c, 2);
  const std::lock_guard lock(GetMixer().mu());
  PutIfAsked<float>(dry_out, GetMixer().digital_reverb().dry());
  PutIfAsked<float>(wet_out, GetMixer().digital_reverb().wet());
  return 0;
}
const Export r_AIL_digital_master_reverb_levels("_AIL_digital_master_reverb_levels@12",
                                                hle_AIL_digital_master_reverb_levels);

}  // namespace
}  // namespace miles
}  // namespace recomp::hle
