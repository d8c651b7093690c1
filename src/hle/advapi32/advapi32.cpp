// The registry functions return the error code itself and leave the thread's last error alone.
#include <fstream>
#include <map>
#include <mutex>
#include <utility>

#include "base/ascii.h"
#include "hle/advapi32/registry.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

// The predefined root keys have consecutive handles from here on, in the order of kRootNames.
constexpr uint32_t kFirstRootKey = 0x80000000;
constexpr const char* kRootNames[] = {"hkcr", "hkcu", "hklm", "hku"};
constexpr uint32_t kCreatedNewKey = 1;
constexpr uint32_t kOpenedExistingKey = 2;

std::string RegFile() {
  return DataDir() + "/registry.txt";
}

std::mutex g_reg_mu;  // guards all below
Registry g_reg;
bool g_reg_loaded = false;
// While this is false, RegSetValueExA saves even a value that has not changed, so a failed save is
// tried again.
bool g_reg_saved = false;                // the file holds all of it
std::map<uint32_t, std::string> g_open;  // the path of each open key, by its handle
// OpenKey adds 4 before use, so the first handle is 0x1004. It lies far below the root keys, with
// which a handle must not collide.
uint32_t g_next_hkey = 0x1000;

// Once the file exists, it alone is the source.
void LoadOnce() {
  // The flag is set before the loading, which therefore runs once. Callers hold g_reg_mu.
  if (std::exchange(g_reg_loaded, true)) return;
  std::ifstream file(RegFile());
  g_reg_saved = file.is_open();
  // Without a file the registry starts from the game's own entries. They reach the disk with the
  // first Save.
  g_reg_saved ? g_reg.Read(file) : g_reg.Seed(Game().registry);
}

void Save() {
  MakeDirs(DataDir());
  const std::error_code error = g_reg.Save(RegFile());
  g_reg_saved = !error;
  // The change stays in memory, and the guest is not told that it could not be written.
  if (error) WarnF("cannot save the registry: %s\n", error.message().c_str());
}

// The path of the key that a handle names; empty for none.
std::string RootName(uint32_t handle) {
  // Handles below the first root wrap to large numbers, so one comparison checks both ends.
  // 0x80000002 gives 2, which is hklm, while 0x1004 gives 0x80001004 and is looked up among the
  // open keys.
  const uint32_t root = handle - kFirstRootKey;
  if (root < std::size(kRootNames)) return kRootNames[root];
  const auto key = g_open.find(handle);
  return key == g_open.end() ? "" : key->second;
}

uint32_t OpenKey(const std::string& path) {
  // Opening a path twice gives two handles, so closing one leaves the other usable.
  g_open[g_next_hkey += 4] = path;
  return g_next_hkey;
}

std::string Join(const std::string& base, const std::string& sub_key) {
  const size_t first = sub_key.find_first_not_of('\\');
  if (first == sub_key.npos) return base;
  const size_t last = sub_key.find_last_not_of('\\');
  return base + '\\' + ascii::Lower(sub_key.substr(first, last + 1 - first));
}

// Opens only keys that exist, and writes the handle only on success. The options and access
// rights, arguments 2 and 3, are not looked at.
uint64_t hle_RegOpenKeyExA(Ctx& c) {
  const uint32_t parent = Arg32(c, 0);
  const std::string sub_key = GStr(Arg(c, 1));
  const gaddr handle_out = Arg(c, 4);
  const std::lock_guard lock(g_reg_mu);
  LoadOnce();
  const std::string root = RootName(parent);
  if (root.empty()) return kErrorInvalidHandle;
  const std::string path = Join(root, sub_key);
  if (!g_reg.Find(path)) return kErrorFileNotFound;
  Wr32(handle_out, OpenKey(path));
  return kErrorSuccess;
}
const Registrar r_RegOpenKeyExA("advapi32.dll", "RegOpenKeyExA", 5, hle_RegOpenKeyExA);

uint64_t hle_RegCreateKeyExA(Ctx& c) {
  const uint32_t parent = Arg32(c, 0);
  const std::string sub_key = GStr(Arg(c, 1));
  const gaddr handle_out = Arg(c, 7);
  const gaddr disposition_out = Arg(c, 8);
  const std::lock_guard lock(g_reg_mu);
  LoadOnce();
  const std::string root = RootName(parent);
  if (root.empty()) return kErrorInvalidHandle;
  const std::string path = Join(root, sub_key);
  // Has to be asked before Create, after which the key is there in any case. The answer decides
  // both the disposition and whether to save.
  const bool existed = g_reg.Find(path);
  g_reg.Create(path);
  Wr32(handle_out, OpenKey(path));
  if (disposition_out) Wr32(disposition_out, existed ? kOpenedExistingKey : kCreatedNewKey);
  // An existing key leaves nothing new to write, so opening it this way does not wait for the
  // disk.
  if (!existed) Save();
  return kErrorSuccess;
}
const Registrar r_RegCreateKeyExA("advapi32.dll", "RegCreateKeyExA", 9, hle_RegCreateKeyExA);

uint64_t hle_RegCloseKey(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const std::lock_guard lock(g_reg_mu);
  // An unknown handle is no error here. The root keys are not in the map, so closing one has no
  // effect on it.
  g_open.erase(handle);
  return kErrorSuccess;
}
const Registrar r_RegCloseKey("advapi32.dll", "RegCloseKey", 1, hle_RegCloseKey);

// The value's bytes into the guest's buffer, whose size becomes the value's.
uint64_t PutData(const std::vector<uint8_t>& data, gaddr buffer, gaddr size_in_out) {
  if (!size_in_out) return buffer ? kErrorInvalidHandle : kErrorSuccess;
  const uint32_t capacity = Rd32(size_in_out);
  // Written before the capacity is checked, so a guest with no buffer or a small one learns the
  // size it needs. Data of 10 bytes with room for 4 gives a size of 10, kErrorMoreData and an
  // untouched buffer.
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
  LoadOnce();
  const std::string path = RootName(key);
  const Registry::Values* values = g_reg.Find(path);
  if (!values) return kErrorInvalidHandle;
  // RegSetValueExA stores names in lower case, so the search has to use that form too.
  const auto value = values->find(ascii::Lower(name));
  if (value == values->end()) {
    if (g_trace) TraceF("  RegQueryValueExA(%s, %s): not found\n", path.c_str(), name.c_str());
    return kErrorFileNotFound;
  }
  // Comes before PutData, so the guest learns the type even when its buffer is too small.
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
  LoadOnce();
  Registry::Values* values = g_reg.Find(RootName(key));
  if (!values) return kErrorInvalidHandle;
  // Games set all their values when a single one has changed, and each save waits for the disk.
  const auto [value, added] = values->try_emplace(ascii::Lower(name));
  // The guest's bytes are copied, and the old value is kept for the comparison. `added` is tested
  // as well, because a new entry set to an empty value could equal the default it started with.
  const RegValue before = std::exchange(value->second, {type, {data, data + size}});
  if (added || value->second != before || !g_reg_saved) Save();
  return kErrorSuccess;
}
const Registrar r_RegSetValueExA("advapi32.dll", "RegSetValueExA", 6, hle_RegSetValueExA);

uint64_t hle_GetUserNameA(Ctx& c) {
  constexpr std::string_view kUser = "Player";
  const gaddr buffer = Arg(c, 0);
  const gaddr size_in_out = Arg(c, 1);
  const uint32_t capacity = Rd32(size_in_out);
  // The size counts the terminating zero: 7 for the six letters. It is written even if the buffer
  // is too small, so the guest can ask again with enough room.
  Wr32(size_in_out, kUser.size() + 1);
  if (capacity <= kUser.size()) return Fail(kErrorInsufficientBuffer);
  PutStr(buffer, kUser);
  // Here 1 means success, unlike in the registry functions, where success is an error code.
  return 1;
}
const Registrar r_GetUserNameA("advapi32.dll", "GetUserNameA", 2, hle_GetUserNameA);

}  // namespace
}  // namespace recomp::hle
