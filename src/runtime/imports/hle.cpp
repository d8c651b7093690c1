/*
 * Turns a guest's call of an imported function into a call of a host handler. Registrars fill a
 * registry by library and name; asking for a function's address gives it a slot, whose place in
 * the thunk region is the address that the guest receives. CallThunk gets from that address back
 * to the slot, runs the handler and then returns to the guest's convention: result register and
 * stack pointer. A handler must be registered before its slot is added, because the slot keeps the
 * lookup's result, null included.
 */
#include "runtime/imports/hle.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "base/find_in.h"
#include "runtime/imports/data_exports.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/chores.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {

constinit thread_local int32_t t_hle_depth = 0;

namespace {

using Key = std::pair<std::string, std::string>;  // library, function

constexpr uint64_t kSlotSize = 16;
constexpr size_t kMaxSlots = kThunkSlotsSize / kSlotSize;

// One guest address that stands for a function. The address is only an identity: the 16 bytes
// behind it are never executed.
struct Slot {
  std::string dll;
  std::string name;
  const Def* def;  // null when nothing handles the function
  bool graphics;   // runs under the one ddraw.dll lock
};

// A function's static, because registrars of other units may run before this unit's own.
std::map<Key, Def>& Registry() {
  static std::map<Key, Def> registry;
  return registry;
}

// Guards g_slots and g_slot_index; g_slot_table is also written under it.
std::mutex g_slots_mu;
std::deque<Slot> g_slots;  // never moves a slot
std::map<Key, size_t> g_slot_index;
std::array<std::atomic<const Slot*>, kMaxSlots> g_slot_table;  // read without the lock

// Recursive, so that a ddraw.dll handler does not block itself when another one runs beneath it on
// the same thread.
std::recursive_mutex g_graphics_mu;

// The slot whose handler runs on this thread; a nested call puts the outer one back when it ends.
constinit thread_local const Slot* t_called = nullptr;

gaddr AddSlot(const std::string& dll, const std::string& name) {
  const std::lock_guard lock(g_slots_mu);
  // A known pair keeps its index, so one function has one address. The third function added has
  // index 2 and lies at thunk_base + 32.
  const auto [entry, added] = g_slot_index.try_emplace({dll, name}, g_slots.size());
  const size_t index = entry->second;
  if (added) {
    if (index == kMaxSlots) FatalF("thunk region exhausted");
    g_slots.push_back({dll, name, FindHandler(dll, name), dll == "ddraw.dll"});
    // The release store pairs with the acquire load in SlotAt: whoever sees the pointer sees the
    // finished slot.
    g_slot_table[index].store(&g_slots.back(), std::memory_order_release);
  }
  return Layout().thunk_base + index * kSlotSize;
}

const Slot& SlotAt(gaddr thunk, gaddr return_address) {
  // An address below the base wraps to a huge offset and fails the range check. Offset 0x20 gives
  // entry 2; 0x28 is no slot's start.
  const uint64_t offset = thunk - Layout().thunk_base;
  const Slot* slot = offset % kSlotSize == 0 && offset < kThunkSlotsSize
                         ? g_slot_table[offset / kSlotSize].load(std::memory_order_acquire)
                         : nullptr;
  if (!slot) {
    FatalF("call to unknown thunk %08llX (return address %08llX)", Printable(thunk),
           Printable(return_address));
  }
  return *slot;
}

bool Traced(const Slot& slot) {
  if (!g_trace) return false;
  // Read once. The filter matches any part of "library!function", so "ddraw.dll!" picks out a
  // whole library.
  static const char* const filter = Env("TRACE_FILTER");
  return !filter || (slot.dll + "!" + slot.name).find(filter) != std::string::npos;
}

void TraceCall(const Ctx& ctx, const Slot& slot, gaddr return_address) {
  constexpr int32_t kMostShown = 8;
  std::string args;
  // A negative nargs, as in kCallerCleans, shows no arguments.
  for (int32_t i = 0; i < std::min(slot.def->nargs, kMostShown); ++i) {
    char text[24];
    std::snprintf(text, sizeof text, i == 0 ? "%llX" : ", %llX", Printable(Arg(ctx, i)));
    args += text;
  }
  TraceF("[%04X] %s!%s(%s) from %08llX\n", CurrentThread()->tid, slot.dll.c_str(),
         slot.name.c_str(), args.c_str(), Printable(return_address));
}

uint64_t RunHandler(Ctx& ctx, const Slot& slot) {
  const DepthScope deeper(t_hle_depth + 1);
  const ScopedValue called(t_called, &slot);
  // Chores come before the graphics lock, so that waiting for it does not hold them up.
  DoChores();
  if (!slot.graphics) return slot.def->fn(ctx);
  const std::lock_guard lock(g_graphics_mu);
  return slot.def->fn(ctx);
}

// The error lives in the guest's own thread block, where guest code that reads the field directly
// finds it too.
gaddr LastErrorField() {
  return CurrentThread()->teb + (g_proc->x64 ? kTeb64 : kTeb32).last_error;
}

}  // namespace

// The order in which units run their registrars is not fixed, so between units only a different
// priority settles which handler holds.
Registrar::Registrar(const char* dll, const char* name, int32_t nargs, Fn fn, bool x64,
                     int32_t priority) {
  const auto [entry, added] = Registry().try_emplace({dll, name}, Def{nargs, fn, x64, priority});
  // Slots point at the entry, so a replacement takes its place.
  if (!added && entry->second.priority <= priority) entry->second = {nargs, fn, x64, priority};
}

const Def* FindHandler(const std::string& dll, const std::string& name) {
  return FindIn(Registry(), {dll, name});
}

const std::map<Key, Def>& Handlers() {
  return Registry();
}

gaddr ImportThunk(const std::string& dll, const std::string& name) {
  // Registry keys are canonical: "KERNEL32" becomes "kernel32.dll" and shares its slot.
  const std::string library = NormaliseDll(dll);
  // Asked first, because the import entry of a variable must lead to its memory and not to a
  // thunk.
  if (const gaddr variable = DataAddress(library, name)) return variable;
  if (g_trace && !FindHandler(library, name)) {
    TraceF("hle: import %s!%s has no handler\n", library.c_str(), name.c_str());
  }
  return AddSlot(library, name);
}

gaddr ThunkFor(const std::string& dll, const std::string& name) {
  return AddSlot(dll, name);
}

void CallThunk(Ctx& ctx, gaddr thunk) {
  const gaddr return_address = ReturnAddress(ctx);
  const Slot& slot = SlotAt(thunk, return_address);
  if (!slot.def) {
    FatalF("unimplemented import %s!%s called (return address %08llX)", slot.dll.c_str(),
           slot.name.c_str(), Printable(return_address));
  }
  const bool x64 = g_proc->x64;
  if (x64 && !slot.def->x64) {
    FatalF(
        "import %s!%s called from x64 code: its handler is not audited for x64 guests "
        "(return address %08llX)",
        slot.dll.c_str(), slot.name.c_str(), Printable(return_address));
  }
  const bool traced = Traced(slot);
  if (traced) TraceCall(ctx, slot, return_address);
  const uint64_t result = RunHandler(ctx, slot);
  if (traced) {
    TraceF("[%04X]   -> %llX\n", CurrentThread()->tid, Printable(result));
  }
  // Only now does the stack pointer move: Arg and ReturnAddress count from the return address
  // while the handler runs. An x64 caller removes its own arguments. In 32-bit code nargs 2 adds 4
  // + 8 = 12, and kCallerCleans adds only 4.
  if (x64) {
    ctx.rsp += 8;
    ctx.rax = result;
  } else {
    ctx.eax = static_cast<uint32_t>(result);
    ctx.esp += 4 + 4 * static_cast<uint32_t>(std::max(slot.def->nargs, 0));
  }
}

gaddr ReturnAddress(const Ctx& ctx) {
  return g_proc->x64 ? Rd64(ctx.rsp) : Rd32(ctx.esp);
}

std::string CalledFunction() {
  // C functions are imported with a decoration: "_Name@8".
  const std::string& name = t_called->name;
  if (!name.starts_with('_')) return name;
  // In "_Name@8" the '@' is at 5, which leaves the 4 characters "Name". Without an '@' the count
  // is huge and substr stops at the end.
  return name.substr(1, name.find('@') - 1);
}

uint64_t Arg(const Ctx& ctx, int32_t i) {
  if (!g_proc->x64) return Rd32(ctx.esp + 4 + 4 * static_cast<uint32_t>(i));
  switch (i) {
    case 0:
      return ctx.rcx;
    case 1:
      return ctx.rdx;
    case 2:
      return ctx.r8;
    case 3:
      return ctx.r9;
    default:
      // Above the return address lie 32 bytes of home space for the four register arguments, so
      // argument 4 is at rsp + 40.
      return Rd64(ctx.rsp + 8 + 8 * static_cast<uint64_t>(i));
  }
}

// Sign-extends for x64: 0x80000000 becomes 0xFFFFFFFF80000000, while 0x7FFFFFFF stays as it is.
uint64_t HandleRet(uint32_t handle) {
  return g_proc->x64 ? static_cast<uint64_t>(int64_t{static_cast<int32_t>(handle)}) : handle;
}

void SetLastError(uint32_t error) {
  Wr32(LastErrorField(), error);
}
uint32_t GetLastError() {
  return Rd32(LastErrorField());
}

}  // namespace recomp::hle
