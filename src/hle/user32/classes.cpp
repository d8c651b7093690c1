// Window classes. They are found by name or number, never by the atom of their registration.
#include "base/ascii.h"
#include "base/find_in.h"
#include "hle/answer.h"
#include "hle/user32/constants.h"
#include "hle/user32/window.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {
namespace {

// Read straight from guest memory, so the order and the 32-bit width of the ten fields must stay.
struct WndClassA {
  uint32_t style, wndproc, cls_extra, wnd_extra;
  uint32_t instance, icon, cursor, background, menu_name, class_name;
};
// 4 + 40 + 4 bytes.
constexpr uint32_t kWndClassExSize = 48;  // its own size, the above, and a small icon

constexpr uint32_t kLargestNumberName = 0xFFFF;
constexpr uint32_t kMostExtraBytes = 1 << 20;

// Registering and unregistering change this under g_mu.
std::map<std::string, WndClass> g_classes;
uint16_t g_next_atom = 0xC100;

// Runs at each lookup but does its work when "edit" is absent, which stands for all three.
void EnsureSystemClasses() {
  if (g_classes.contains("edit")) return;
  for (const std::string name : {"static", "edit", "button"}) {
    g_classes[name] = {.wndproc = static_cast<uint32_t>(ThunkFor("user32.dll", "<" + name + ">"))};
    ++g_next_atom;
  }
}

uint64_t RegisterWndClass(gaddr address) {
  const auto given = Rd<WndClassA>(address);
  // Refused before anything is stored, so an absurd size cannot reach the making of a window.
  if (given.wnd_extra > kMostExtraBytes) return Fail(kErrorInvalidParameter);
  const std::string key = ClassKey(given.class_name);
  const std::lock_guard lock(g_mu);
  if (g_classes.contains(key)) return Fail(kErrorClassAlreadyExists);
  g_classes[key] = {given.style, given.wndproc, given.wnd_extra};
  // The atom just tells the game that it worked. It must not be 0, which means failure.
  return g_next_atom++;
}

uint64_t hle_RegisterClassA(Ctx& c) {
  return RegisterWndClass(Arg(c, 0));
}
const Registrar r_RegisterClassA("user32.dll", "RegisterClassA", 1, hle_RegisterClassA);

uint64_t hle_RegisterClassExA(Ctx& c) {
  const gaddr address = Arg(c, 0);
  // The larger structure has its size in front, so the fields of the plain one start 4 bytes
  // further on. The small icon at the end is not read.
  if (Rd32(address) != kWndClassExSize) return Fail(kErrorInvalidParameter);
  return RegisterWndClass(address + sizeof(uint32_t));
}
const Registrar r_RegisterClassExA("user32.dll", "RegisterClassExA", 1, hle_RegisterClassExA);

uint64_t hle_UnregisterClassA(Ctx& c) {
  const std::string key = ClassKey(Arg32(c, 0));
  const std::lock_guard lock(g_mu);
  // The number of entries removed, 1 or 0, is also the success or failure that the game expects.
  return g_classes.erase(key);
}
const Registrar r_UnregisterClassA("user32.dll", "UnregisterClassA", 2, hle_UnregisterClassA);

const Registrar r_SetClassLongA("user32.dll", "SetClassLongA", 3, Answer<0>);

}  // namespace

std::string ClassKey(uint32_t name) {
  // Values up to 0xFFFF are numbers and not addresses: 32770 gives "#32770". Names are put in
  // lower case because Windows ignores case in them.
  return name > kLargestNumberName ? ascii::Lower(GStr(name)) : "#" + std::to_string(name);
}

// Does not lock g_mu itself. The pointer leads into g_classes, so it is good only until the class
// is unregistered.
const WndClass* FindClass(const std::string& key) {
  EnsureSystemClasses();
  return FindIn(g_classes, key);
}

}  // namespace recomp::hle::user32
