// The emulated libraries as modules: their names, pseudo handles and exports. No guest memory lies
// behind a pseudo handle.
#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "base/ascii.h"
#include "runtime/imports/data_exports.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

// A library's handle is the module region's base plus kModuleSize times its place here.
constexpr std::array<std::string_view, 16> kKnownDlls = {
    "kernel32.dll", "user32.dll",   "gdi32.dll", "advapi32.dll", "ole32.dll",   "version.dll",
    "winmm.dll",    "wsock32.dll",  "ddraw.dll", "mss32.dll",    "binkw32.dll", "dbghelp.dll",
    "imm32.dll",    "shfolder.dll", "ntdll.dll", "opengl32.dll"};
constexpr uint64_t kModuleSize = 0x10000;

// Data exports lie in the upper half of the thunk window, below the return sentinel's page.
constexpr uint64_t kDataExportsEnd = 0xFF000;
constexpr uint64_t kDataExportAlignment = 16;

using Key = std::pair<std::string, std::string>;

struct DataDef {
  uint32_t size;
  void (*init)(gaddr);
};

std::mutex g_placed_mu;
std::map<Key, gaddr> g_placed;            // where data exports lie that the guest has asked for
uint64_t g_placed_end = kThunkSlotsSize;  // from the thunk region's base

std::map<Key, DataDef>& DataRegistry() {
  static std::map<Key, DataDef> registry;
  return registry;
}

std::map<std::string, std::set<std::string>>& DeclaredExports() {
  static std::map<std::string, std::set<std::string>> exports;
  return exports;
}

}  // namespace

DataExport::DataExport(const char* dll, const char* name, uint32_t size, void (*init)(gaddr)) {
  DataRegistry()[{dll, name}] = {size, init};
}

Exports::Exports(const char* dll, std::initializer_list<const char*> names) {
  DeclaredExports()[dll].insert(names.begin(), names.end());
}

gaddr DataAddress(const std::string& dll, const std::string& name) {
  const auto def = DataRegistry().find({dll, name});
  if (def == DataRegistry().end()) return 0;

  const std::lock_guard lock(g_placed_mu);
  const auto [entry, added] = g_placed.try_emplace({dll, name}, Layout().thunk_base + g_placed_end);
  if (!added) return entry->second;
  g_placed_end += RoundUp(def->second.size, kDataExportAlignment);
  if (g_placed_end > kDataExportsEnd) FatalF("data export region exhausted");
  if (def->second.init) def->second.init(entry->second);
  return entry->second;
}

std::string NormaliseDll(std::string_view name) {
  if (const size_t slash = name.find_last_of("/\\"); slash != name.npos) {
    name.remove_prefix(slash + 1);
  }
  std::string dll = ascii::Lower(name);
  if (dll.find('.') == dll.npos) dll += ".dll";
  return dll.starts_with("api-ms-win-crt-") ? "ucrtbase.dll" : dll;
}

gaddr ModuleHandle(std::string_view dll) {
  const auto known = std::ranges::find(kKnownDlls, NormaliseDll(dll));
  if (known == kKnownDlls.end()) return 0;
  return Layout().module_region +
         kModuleSize * static_cast<uint64_t>(std::distance(kKnownDlls.begin(), known));
}

gaddr ProcAddress(gaddr module, const std::string& name) {
  const uint64_t index = (module - Layout().module_region) / kModuleSize;
  if (module < Layout().module_region || index >= kKnownDlls.size()) return 0;
  const std::string dll(kKnownDlls[index]);
  if (const gaddr variable = DataAddress(dll, name)) return variable;
  const auto declared = DeclaredExports().find(dll);
  if (FindHandler(dll, name) ||
      (declared != DeclaredExports().end() && declared->second.contains(name))) {
    return ThunkFor(dll, name);
  }
  WarnF("GetProcAddress(%s, %s): not implemented, returning NULL\n", dll.c_str(), name.c_str());
  return 0;
}

}  // namespace recomp::hle
