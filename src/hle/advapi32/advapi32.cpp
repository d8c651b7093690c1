// The registry functions return the error code itself and leave the thread's last error alone.
#include <fstream>
#include <map>
#include <mutex>

#include "base/ascii.h"
#include "hle/advapi32/registry.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

constexpr uint32_t kFirstRootKey = 0x80000000;
constexpr const char* kRootNames[] = {"hkcr", "hkcu", "hklm", "hku"};
constexpr uint32_t kCreatedNewKey = 1;
constexpr uint32_t kOpenedExistingKey = 2;

std::string RegFile() {
  return DataDir() + "/registry.txt";
}

// The registry as the guest sees it, with the keys that it has open.
class OpenRegistry {
 public:
  // Once the file exists, it alone is the source.
  OpenRegistry() {
    std::ifstream file(RegFile());
    file ? registry.Read(file) : registry.Seed(Game().registry);
  }

  void Save() const {
    MakeDirs(DataDir());
    if (const std::error_code error = registry.Save(RegFile())) {
      WarnF("cannot save the registry: %s\n", error.message().c_str());
    }
  }

  // Empty for a handle that names no key.
  std::string PathOf(uint32_t handle) const {
    const uint32_t root = handle - kFirstRootKey;
    if (root < std::size(kRootNames)) return kRootNames[root];
    const auto key = open_.find(handle);
    return key == open_.end() ? "" : key->second;
  }
  uint32_t Open(std::string path) {
    open_[next_handle_ += 4] = std::move(path);
    return next_handle_;
  }
  void Close(uint32_t handle) { open_.erase(handle); }

  Registry registry;

 private:
  std::map<uint32_t, std::string> open_;
  uint32_t next_handle_ = 0x1000;
};

std::mutex g_reg_mu;

// Never destroyed: the game's threads may outlive its entry point.
OpenRegistry& Reg() {
  static OpenRegistry& registry = *new OpenRegistry;
  return registry;
}

std::string Join(const std::string& base, const std::string& sub_key) {
  const size_t first = sub_key.find_first_not_of('\\');
  if (first == sub_key.npos) return base;
  const size_t last = sub_key.find_last_not_of('\\');
  return base + '\\' + ascii::Lower(sub_key.substr(first, last + 1 - first));
}

uint64_t hle_RegOpenKeyExA(Ctx& c) {
  const uint32_t parent = Arg32(c, 0);
  const std::string sub_key = GStr(Arg(c, 1));
  const gaddr handle_out = Arg(c, 4);
  const std::lock_guard lock(g_reg_mu);
  const std::string root = Reg().PathOf(parent);
  if (root.empty()) return kErrorInvalidHandle;
  const std::string path = Join(root, sub_key);
  if (!Reg().registry.Find(path)) return kErrorFileNotFound;
  Wr32(handle_out, Reg().Open(path));
  return kErrorSuccess;
}
const Registrar r_RegOpenKeyExA("advapi32.dll", "RegOpenKeyExA", 5, hle_RegOpenKeyExA);

uint64_t hle_RegCreateKeyExA(Ctx& c) {
  const uint32_t parent = Arg32(c, 0);
  const std::string sub_key = GStr(Arg(c, 1));
  const gaddr handle_out = Arg(c, 7);
  const gaddr disposition_out = Arg(c, 8);
  const std::lock_guard lock(g_reg_mu);
  const std::string root = Reg().PathOf(parent);
  if (root.empty()) return kErrorInvalidHandle;
  const std::string path = Join(root, sub_key);
  const bool existed = Reg().registry.Find(path);
  Reg().registry.Create(path);
  Wr32(handle_out, Reg().Open(path));
  if (disposition_out) Wr32(disposition_out, existed ? kOpenedExistingKey : kCreatedNewKey);
  if (!existed) Reg().Save();
  return kErrorSuccess;
}
const Registrar r_RegCreateKeyExA("advapi32.dll", "RegCreateKeyExA", 9, hle_RegCreateKeyExA);

uint64_t hle_RegCloseKey(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const std::lock_guard lock(g_reg_mu);
  Reg().Close(handle);
  return kErrorSuccess;
}
const Registrar r_RegCloseKey("advapi32.dll", "RegCloseKey", 1, hle_RegCloseKey);

// The value's bytes into the guest's buffer, whose size becomes the value's.
uint64_t PutData(const std::vector<uint8_t>& data, gaddr buffer, gaddr size_in_out) {
  if (!size_in_out) return buffer ? kErrorInvalidHandle : kErrorSuccess;
  const uint32_t capacity = Rd32(size_in_out);
  Wr32(size_in_out, static_cast<uint32_t>(data.size()));
  if (!buffer) return kErrorSuccess;
  if (capacity < data.size()) return kErrorMoreData;
  std::memcpy(GPtr(buffer), data.data(), data.size());
  return kErrorSuccess;
}

uint64_t hle_RegQueryValueExA(Ctx& c) {
  const uint32_t key = Arg32(c, 0);
  const std::string name = GStr(Arg(c, 1));
  const gaddr type_out = Arg(c, 3);
  const gaddr buffer = Arg(c, 4);
  const gaddr size_in_out = Arg(c, 5);
  const std::lock_guard lock(g_reg_mu);
  const std::string path = Reg().PathOf(key);
  const Registry::Values* values = Reg().registry.Find(path);
  if (!values) return kErrorInvalidHandle;
  const auto value = values->find(ascii::Lower(name));
  if (value == values->end()) {
    if (g_trace) TraceF("  RegQueryValueExA(%s, %s): not found\n", path.c_str(), name.c_str());
    return kErrorFileNotFound;
  }
  if (type_out) Wr32(type_out, value->second.type);
  return PutData(value->second.data, buffer, size_in_out);
}
const Registrar r_RegQueryValueExA("advapi32.dll", "RegQueryValueExA", 6, hle_RegQueryValueExA);

uint64_t hle_RegSetValueExA(Ctx& c) {
  const uint32_t key = Arg32(c, 0);
  const std::string name = GStr(Arg(c, 1));
  const uint32_t type = Arg32(c, 3);
  const uint8_t* data = GPtr(Arg(c, 4));
  const uint32_t size = Arg32(c, 5);
  const std::lock_guard lock(g_reg_mu);
  Registry::Values* values = Reg().registry.Find(Reg().PathOf(key));
  if (!values) return kErrorInvalidHandle;
  (*values)[ascii::Lower(name)] = {type, {data, data + size}};
  Reg().Save();
  return kErrorSuccess;
}
const Registrar r_RegSetValueExA("advapi32.dll", "RegSetValueExA", 6, hle_RegSetValueExA);

uint64_t hle_GetUserNameA(Ctx& c) {
  constexpr std::string_view kUser = "Player";
  const gaddr buffer = Arg(c, 0);
  const gaddr size_in_out = Arg(c, 1);
  const uint32_t capacity = Rd32(size_in_out);
  Wr32(size_in_out, kUser.size() + 1);
  if (capacity <= kUser.size()) return Fail(kErrorInsufficientBuffer);
  PutStr(buffer, kUser);
  return 1;
}
const Registrar r_GetUserNameA("advapi32.dll", "GetUserNameA", 2, hle_GetUserNameA);

}  // namespace
}  // namespace recomp::hle
