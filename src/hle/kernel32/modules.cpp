// Modules as the guest loads and asks for them: the executable, further translated DLLs, and the
// emulated libraries, which have a pseudo handle and no image.
#include <algorithm>
#include <mutex>

#include "base/ascii.h"
#include "hle/answer.h"
#include "hle/buffers.h"
#include "hle/kernel32/paths.h"
#include "hle/kernel32/text.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {
namespace {

constexpr uint32_t kDllProcessDetach = 0;
constexpr uint32_t kDllProcessAttach = 1;
constexpr uint64_t kLastOrdinal = 0xFFFF;  // anything above is the address of a name

// Guards the modules' load counts. Held while a DllMain runs, which may load further modules.
std::recursive_mutex g_loader_mu;

// Finds a translated DLL whether or not it is loaded; callers look at its load count themselves.
Module* LiftedDll(const std::string& name) {
  const std::string dll = NormaliseDll(name);
  const auto module = std::ranges::find(g_proc->modules, dll, &Module::name);
  return module == g_proc->modules.end() ? nullptr : &*module;
}

// Only modules with a load count above 0 match. The caller must hold g_loader_mu, since the counts
// are read here.
Module* LoadedAt(gaddr base) {
  const auto module = std::ranges::find_if(
      g_proc->modules, [base](const Module& m) { return m.refs > 0 && m.img.image_base == base; });
  return module == g_proc->modules.end() ? nullptr : &*module;
}

bool CallDllMain(Ctx& c, Module& module, uint32_t reason) {
  // Guest code is about to run on the image and may change its data, so LoadModule must map it
  // afresh before the next first load.
  module.stale = true;
  if (g_trace) TraceF("  %s: DllMain(%u)\n", module.name.c_str(), reason);
  // DllMain returns a 32-bit BOOL, so the upper half of a 64-bit result means nothing and is cut
  // off.
  return static_cast<uint32_t>(
             CallGuest(c, module.img.entry, {module.img.image_base, reason, 0})) != 0;
}

// Translated DLLs come first; other names can only be emulated libraries, which have no load count
// and no DllMain. The function's name is used for the warnings alone.
uint64_t LoadModule(Ctx& c, const char* function, const std::string& name) {
  Module* module = LiftedDll(name);
  if (!module) {
    if (const gaddr known = ModuleHandle(name)) return known;
    WarnF("%s(%s): not provided\n", function, name.c_str());
    return Fail(kErrorModNotFound);
  }
  const std::lock_guard lock(g_loader_mu);
  // The count goes up before DllMain runs. If DllMain loads its own module again, that nested call
  // finds a count of 1 and returns the base instead of starting DllMain a second time.
  if (module->refs++ > 0) return module->img.image_base;
  if (module->stale) MapModule(*module);
  // A DLL without an entry point has nothing to run and counts as loaded.
  if (module->img.entry == 0 || CallDllMain(c, *module, kDllProcessAttach)) {
    return module->img.image_base;
  }
  WarnF("%s(%s): DllMain failed\n", function, name.c_str());
  // Set to 0 rather than lowered by one, so that loads which DllMain made of its own module are
  // dropped too. The module is stale by now, so another attempt starts from a fresh image.
  module->refs = 0;
  return Fail(kErrorDllInitFailed);
}

uint64_t hle_LoadLibraryA(Ctx& c) {
  const std::string name = GStr(Arg(c, 0));
  return LoadModule(c, "LoadLibraryA", name);
}
const Registrar r_LoadLibraryA("kernel32.dll", "LoadLibraryA", 1, hle_LoadLibraryA, kAlso64);

uint64_t hle_LoadLibraryW(Ctx& c) {
  const std::string name = win32::Narrow(GWStr(Arg(c, 0)));
  return LoadModule(c, "LoadLibraryW", name);
}
const Registrar r_LoadLibraryW("kernel32.dll", "LoadLibraryW", 1, hle_LoadLibraryW, kAlso64);

// The file handle and the flags are not read; the call does the same as LoadLibraryA.
uint64_t hle_LoadLibraryExA(Ctx& c) {
  const std::string name = GStr(Arg(c, 0));
  return LoadModule(c, "LoadLibraryExA", name);
}
const Registrar r_LoadLibraryExA("kernel32.dll", "LoadLibraryExA", 3, hle_LoadLibraryExA, kAlso64);

uint64_t hle_LoadLibraryExW(Ctx& c) {
  const std::string name = win32::Narrow(GWStr(Arg(c, 0)));
  return LoadModule(c, "LoadLibraryExW", name);
}
const Registrar r_LoadLibraryExW("kernel32.dll", "LoadLibraryExW", 3, hle_LoadLibraryExW, kAlso64);

uint64_t hle_FreeLibrary(Ctx& c) {
  const gaddr handle = Arg(c, 0);
  const std::lock_guard lock(g_loader_mu);
  Module* module = LoadedAt(handle);
  // The handles of emulated libraries match no module here and need no work. DllMain is told to
  // detach only when the last load is undone. The image is not unmapped; it stays stale until the
  // next load.
  if (module && --module->refs == 0 && module->img.entry != 0) {
    CallDllMain(c, *module, kDllProcessDetach);
  }
  return 1;
}
const Registrar r_FreeLibrary("kernel32.dll", "FreeLibrary", 1, hle_FreeLibrary, kAlso64);

const Registrar r_DisableThreadLibraryCalls("kernel32.dll", "DisableThreadLibraryCalls", 1,
                                            Answer<1>, kAlso64);

// By file name, or by the same without its extension.
bool NamesExecutable(const std::string& name) {
  const std::string exe = ascii::Lower(Game().exe_name);
  // For an executable named Game.exe, "GAME" matches through the second test, which compares with
  // "game".
  return NormaliseDll(name) == exe || ascii::Lower(name) == exe.substr(0, exe.rfind('.'));
}

uint64_t ModuleHandleOf(gaddr name_address, bool wide) {
  // No name means the executable itself, as in Windows.
  if (name_address == 0) return g_proc->img.image_base;
  const std::string name = wide ? win32::Narrow(GWStr(name_address)) : GStr(name_address);
  if (NamesExecutable(name)) return g_proc->img.image_base;
  if (const Module* module = LiftedDll(name)) {
    const std::lock_guard lock(g_loader_mu);
    // A translated DLL that is not loaded is not found, although its image address is known.
    // Asking does not raise the load count.
    return module->refs > 0 ? module->img.image_base : Fail(kErrorModNotFound);
  }
  const gaddr known = ModuleHandle(name);
  return known ? known : Fail(kErrorModNotFound);
}

uint64_t hle_GetModuleHandleA(Ctx& c) {
  return ModuleHandleOf(Arg(c, 0), false);
}
const Registrar r_GetModuleHandleA("kernel32.dll", "GetModuleHandleA", 1, hle_GetModuleHandleA,
                                   kAlso64);

uint64_t hle_GetModuleHandleW(Ctx& c) {
  return ModuleHandleOf(Arg(c, 0), true);
}
const Registrar r_GetModuleHandleW("kernel32.dll", "GetModuleHandleW", 1, hle_GetModuleHandleW,
                                   kAlso64);

// The name is an ordinal up to 0xFFFF and otherwise the address of a text: 5 means ordinal 5,
// while 0x403000 is read as a string. An ordinal must not be passed to GStr, as it is no address.
// Names are compared with their case.
uint64_t ExportOf(const Module& module, gaddr name) {
  const bool by_ordinal = name <= kLastOrdinal;
  const std::string text = by_ordinal ? std::string() : GStr(name);
  const auto found = std::ranges::find_if(module.img.exports, [&](const PeExport& e) {
    return by_ordinal ? e.ordinal == name : e.name == text;
  });
  return found == module.img.exports.end() ? Fail(kErrorProcNotFound) : found->va;
}

uint64_t hle_GetProcAddress(Ctx& c) {
  const gaddr handle = Arg(c, 0);
  const gaddr name = Arg(c, 1);
  {
    // The lock covers the search and the export lookup, so the module cannot be unloaded in
    // between. The block ends it before the emulated libraries are asked, which have no load
    // counts to guard.
    const std::lock_guard lock(g_loader_mu);
    if (const Module* module = LoadedAt(handle)) return ExportOf(*module, name);
  }
  // Reached for handles that are no loaded DLL; these are served by name only.
  if (name <= kLastOrdinal) {
    WarnF("GetProcAddress by ordinal %u: not supported\n", static_cast<uint32_t>(name));
    return 0;
  }
  const gaddr address = ProcAddress(handle, GStr(name));
  return address ? address : Fail(kErrorProcNotFound);
}
const Registrar r_GetProcAddress("kernel32.dll", "GetProcAddress", 2, hle_GetProcAddress, kAlso64);

// The guest path of a loaded module's file; empty for any other handle.
std::string FileNameOf(gaddr handle) {
  if (handle == 0 || handle == g_proc->img.image_base) return GuestExePath();
  const std::lock_guard lock(g_loader_mu);
  // The index is needed because the file name comes from the game's own list. That list and the
  // process's modules must keep the same order, or a handle would get another DLL's file name.
  for (size_t i = 0; i < g_proc->modules.size(); ++i) {
    if (g_proc->modules[i].refs > 0 && g_proc->modules[i].img.image_base == handle) {
      return GuestGameDir() + "\\" + Game().lifted_dlls[i].name;
    }
  }
  return {};
}

uint64_t hle_GetModuleFileNameA(Ctx& c) {
  const gaddr module = Arg(c, 0);
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  const std::string path = FileNameOf(module);
  // The handles of emulated libraries end here too, as they have no file.
  if (path.empty()) return Fail(kErrorModNotFound);
  return PutCutText(buffer, size, path);
}
const Registrar r_GetModuleFileNameA("kernel32.dll", "GetModuleFileNameA", 3,
                                     hle_GetModuleFileNameA, kAlso64);

}  // namespace
}  // namespace recomp::hle
