/*
 * Builds the single guest process in g_proc and runs it to its end. RunProcess stores the
 * configuration, reserves guest memory, loads the executable and its modules, then sets up the
 * allocator, process block, TLS slot and dispatch before guest code starts. The order matters: the
 * layout depends on the x64 flag, the allocator must know the ranges of the loaded images, and the
 * start hook comes last because the heap it makes draws on that allocator.
 */
#include "runtime/process/process.h"

#include <algorithm>
#include <functional>

#include "platform/host_thread.h"
#include "platform/virtual_memory.h"
#include "runtime/dispatch.h"
#include "runtime/imports/hle.h"
#include "runtime/process/environment.h"
#include "runtime/process/kernel.h"
#include "runtime/process/log.h"
#include "runtime/process/process_start.h"
#include "runtime/threads/thread.h"
#include "runtime/x87/run.h"

namespace recomp {

constinit Process* g_proc = nullptr;

namespace {

// Offsets of the fields within the process block. One set for each pointer width lets
// WriteProcessBlock do with a single body.
struct ProcessBlockLayout {
  uint32_t image_base, processors, major, minor, build, platform;
};

void WriteProcessBlock() {
  constexpr ProcessBlockLayout kBlock32{0x08, 0x64, 0xA4, 0xA8, 0xAC, 0xB0};
  constexpr ProcessBlockLayout kBlock64{0x10, 0xB8, 0x118, 0x11C, 0x120, 0x124};

  const gaddr block = Layout().process_block;
  const ProcessBlockLayout& at = g_proc->x64 ? kBlock64 : kBlock32;
  const WindowsVersion& version = g_proc->x64 ? kWindows64 : kWindows32;
  if (!g_proc->mem.Commit(block, kGuestPage, Prot::RW)) FatalF("cannot commit the process block");
  WritePointer(block + at.image_base, g_proc->img.image_base);
  Wr32(block + at.processors, GuestProcessorCount());
  Wr32(block + at.major, version.major);
  Wr32(block + at.minor, version.minor);
  Wr16(block + at.build, static_cast<uint16_t>(version.build));
  Wr32(block + at.platform, version.platform);
}

void StartAllocator() {
  constexpr uint64_t kModuleHandles = 0x200000;
  const GuestLayout& layout = Layout();
  g_proc->vm.Init(g_proc->mem, layout.allocator_lo, layout.allocator_hi);
  // In the 32-bit layout the handles at 0x70000000 lie inside the allocator's range, which ends at
  // 0x7F000000, so they must be kept out of it. The 64-bit ones lie above the end of theirs.
  if (!g_proc->x64) g_proc->vm.MarkReserved(layout.module_region, kModuleHandles);
  const auto keep_out = [](const PeImage& image) {
    g_proc->vm.MarkReserved(image.image_base, image.image_size);
  };
  keep_out(g_proc->img);
  for (const Module& module : g_proc->modules) keep_out(module.img);
}

// Such callbacks would never run, so an image that has some is refused.
void CheckNoTlsCallbacks(const PeImage& image, const std::string& name) {
  if (!image.has_tls || image.tls.callbacks == 0) return;
  // The callbacks form a list that ends with a zero pointer, so a zero first entry means an empty
  // list, which is accepted.
  const uint64_t first = image.x64 ? Rd64(image.tls.callbacks) : Rd32(image.tls.callbacks);
  if (first != 0) FatalF("%s has TLS callbacks: not supported", name.c_str());
}

// The executable owns the first slot of the threads' TLS arrays, its modules those behind it.
void StartExecutableTls() {
  if (!g_proc->img.has_tls) return;
  CheckNoTlsCallbacks(g_proc->img, g_proc->game.exe_name);
  Wr32(g_proc->img.tls.index_va, 0);
}

void MapLiftedDlls() {
  for (const GameConfig::LiftedDll& dll : g_proc->game.lifted_dlls) {
    // A deque keeps references to its elements valid when it grows at the end, so earlier Module
    // references survive this.
    Module& module = g_proc->modules.emplace_back();
    module.name = hle::NormaliseDll(dll.name);
    module.host_path = g_kernel.game_file(dll.name);
    module.base = dll.base;
    MapModule(module);
  }
}

// Each guest call costs a host frame, more than the host gives its main thread.
uint32_t RunOnLargeStack(const std::function<uint32_t()>& body) {
  // Reserving only sets the addresses aside; the stack has to be opened as well before anything
  // runs on it.
  void* const stack = platform::ReserveMemory(kHostStack, nullptr);
  if (!stack || !platform::OpenMemory(stack, kHostStack)) {
    FatalF("cannot allocate the main guest stack");
  }
  uint32_t result = 0;
  platform::RunOnStack(stack, kHostStack, [&] { result = body(); });
  platform::ReleaseMemory(stack, kHostStack);
  return result;
}

bool IsOn(const char* value) {
  // Unset counts as on, unlike in EnvSwitch; only a value that begins with "0" switches off.
  return !value || *value != '0';
}

}  // namespace

void WritePointer(gaddr address, gaddr value) {
  if (g_proc->x64) {
    Wr64(address, value);
  } else {
    Wr32(address, static_cast<uint32_t>(value));
  }
}

void OpenGuestSpace(bool x64) {
  // Set before anything else, because Layout() chooses the addresses by it.
  g_proc->x64 = x64;
  if (!g_proc->mem.Reserve(x64 ? 36 : 32)) FatalF("cannot reserve the guest arena");
  g_guest_base = g_proc->mem.base();

  const gaddr thunks = Layout().thunk_base;
  // The whole region is committed read-only, then the part behind the slots is made writable: in a
  // 32-bit guest, 0x7F080000 up to 0x7F100000.
  if (!g_proc->mem.Commit(thunks, kThunkRegionSize, Prot::R) ||
      !g_proc->mem.Protect(thunks + kThunkSlotsSize, kThunkRegionSize - kThunkSlotsSize,
                           Prot::RW)) {
    FatalF("cannot commit the thunk region");
  }
}

void FurnishGuest() {
  StartAllocator();
  WriteProcessBlock();
  StartExecutableTls();
  InitDispatch();
  g_kernel.process_starts();
}

uint32_t RunProcess(const GameConfig& config, const std::string& exe_path,
                    const std::string& game_dir, const std::string& game_args) {
  g_proc = new Process;
  // Has to be stored before the first Env call, which takes the game's id from it.
  g_proc->game = config;
  g_proc->game_dir = game_dir;
  g_proc->game_args = game_args;
  g_trace = EnvSwitch("TRACE");
  x87::run::g_enabled = IsOn(Env("X87_RUNS"));
  x87::run::g_doubles = IsOn(Env("X87_DOUBLE"));

  // The width comes from the file itself and must be known before loading, since the image goes
  // into the space reserved here.
  OpenGuestSpace(PeImage::IsX64File(exe_path));
  std::string error;
  if (!g_proc->img.Load(exe_path, g_proc->mem, error, 0, hle::ImportThunk)) {
    FatalF("%s: %s", exe_path.c_str(), error.c_str());
  }
  MapLiftedDlls();
  FurnishGuest();
  Thread& main_thread = CreateGuestThread(g_proc->img.stack_reserve);
  const uint32_t exit_code =
      RunOnLargeStack([&] { return RunGuestThread(main_thread, g_proc->img.entry, nullptr); });
  // Claimed before the closing hook, so that another thread which calls ClaimEnd waits instead of
  // ending the process in the middle of it.
  ClaimEnd();
  g_kernel.process_ends();
  return exit_code;
}

void MapModule(Module& module) {
  PeImage& image = module.img;
  // A size other than 0 means that the module was mapped before; its old pages go first, so that
  // the fresh image does not land on used memory.
  if (image.image_size != 0) g_proc->mem.Decommit(image.image_base, image.image_size, true);
  std::string error;
  if (!image.Load(module.host_path, g_proc->mem, error, module.base, hle::ImportThunk)) {
    FatalF("lifted DLL %s: %s", module.name.c_str(), error.c_str());
  }
  if (image.has_tls) {
    if (!g_proc->x64) {
      FatalF("lifted DLL %s has static TLS (__declspec(thread)): not supported",
             module.name.c_str());
    }
    CheckNoTlsCallbacks(image, module.name);
    // A module that is mapped afresh keeps the index it was given.
    if (module.tls_index < 0) {
      // Slot 0 belongs to the executable. Modules without an index hold -1 and so never raise the
      // result: indexes 1, 2 and -1 give 3.
      int32_t next = 1;
      for (const Module& other : g_proc->modules) next = std::max(next, other.tls_index + 1);
      module.tls_index = next;
    }
    Wr32(image.tls.index_va, static_cast<uint32_t>(module.tls_index));
  }
  module.stale = false;
}

const PeImage* ImageAt(gaddr va) {
  if (!g_proc) return nullptr;
  // The executable is tried first, then the modules in the order in which they were added.
  if (g_proc->img.Holds(va)) return &g_proc->img;
  for (const Module& module : g_proc->modules) {
    if (module.img.Holds(va)) return &module.img;
  }
  return nullptr;
}

}  // namespace recomp
