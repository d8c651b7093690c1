// The single guest process: everything that exists once a game runs.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <string>

#include "runtime/images/pe_image.h"
#include "runtime/memory/guest_alloc.h"
#include "runtime/memory/guest_memory.h"
#include "runtime/process/game_config.h"

namespace recomp {

// A further translated DLL, mapped at a fixed base.
struct Module {
  std::string name;  // canonical, as hle::NormaliseDll makes it
  std::string host_path;
  gaddr base = 0;
  PeImage img;
  int32_t refs = 0;    // the guest's outstanding loads
  bool stale = false;  // its image has run and must be mapped afresh before it runs again
  int32_t tls_index = -1;
};

struct Process {
  GameConfig game;
  GuestMemory mem;
  PeImage img;
  std::deque<Module> modules;
  GuestAllocator vm;
  std::string game_dir;   // host folder
  std::string game_args;  // as given behind "--"
  bool x64 = false;
  gaddr process_heap = 0;
  gaddr cmdline_a = 0;
  gaddr cmdline_w = 0;
  gaddr environ_a = 0;
  gaddr environ_w = 0;
  std::atomic<uint32_t> next_tid{256};
};

// Null until RunProcess has made it; never freed.
extern Process* g_proc;

inline const GameConfig& Game() {
  return g_proc->game;
}

// Guest addresses that the runtime fixes.
struct GuestLayout {
  gaddr thunk_base;     // import slots, then data exports, then the return sentinel
  gaddr module_region;  // pseudo handles of the emulated libraries; no memory lies behind them
  gaddr process_block;
  gaddr allocator_lo;
  gaddr allocator_hi;
  gaddr return_sentinel;
};
inline constexpr GuestLayout kLayout32{0x7F000000, 0x70000000, 0x7FFDF000,
                                       0x10000,    0x7F000000, 0x7F0FFFF0};
inline constexpr GuestLayout kLayout64{0xFFF000000, 0xFFE000000, 0xFFD000000,
                                       0x100000000, 0xFFC000000, 0xFFF0FFFF0};
inline constexpr uint64_t kThunkRegionSize = 0x100000;
inline constexpr uint64_t kThunkSlotsSize = 0x80000;

inline const GuestLayout& Layout() {
  return g_proc && g_proc->x64 ? kLayout64 : kLayout32;
}

// The Windows that the guest finds: XP in 32-bit guests, 10 in 64-bit ones.
struct WindowsVersion {
  uint32_t major;
  uint32_t minor;
  uint32_t build;
  uint32_t platform = 2;  // the NT family
};
inline constexpr WindowsVersion kWindows32{5, 1, 2600};
inline constexpr WindowsVersion kWindows64{10, 0, 19045};

// Writes a word as wide as the guest's pointers.
void WritePointer(gaddr address, gaddr value);

// Starts the process and runs the game's entry point on the calling thread, the host's main
// thread. Gives the game's exit code. Every failure is fatal.
uint32_t RunProcess(const GameConfig& config, const std::string& exe_path,
                    const std::string& game_dir, const std::string& game_args);

// Maps a further DLL, or maps it afresh. Every failure is fatal.
void MapModule(Module& module);

// The image whose range holds the address, or null.
const PeImage* ImageAt(gaddr va);

}  // namespace recomp
