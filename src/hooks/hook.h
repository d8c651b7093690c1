// What every hook is made of. A hook, f_ADDRESS, is entered as the game's own function would be,
// with `esp` at the return address. It either runs that function, f_ADDRESS_lifted, which returns
// for it, or returns by itself. Afterwards the arguments are gone, so it reads them first.
//
// Wherever guest code runs, a guest jump may pass through the hook. What the hook has changed is
// therefore undone by scope, with plain writes; the registers then belong to the jump.
//
// All hooks run on the game's main thread.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "port/game/windows.h"
#include "runtime/cpu/ctx.h"

namespace recomp::gen {

#define REPLACED(va) \
  void f_##va(Ctx&); \
  void f_##va##_lifted(Ctx&);
#include "hooks/replaced.inc"
#undef REPLACED

// Where stack argument i, from 0, lies.
inline uint32_t ArgAt(const Ctx& c, uint32_t i) {
  return c.esp + 4 + 4 * i;
}

// In place of the game's function, which would have removed so many arguments.
inline void Return(Ctx& c, uint32_t arguments) {
  c.esp = ArgAt(c, arguments);
}

inline int32_t RdInt(gaddr address) {
  return Rd<int32_t>(address);
}

// Calls the game and gives its result. All registers are afterwards as they were.
uint32_t Call(Ctx& c, uint32_t method, uint32_t object, std::initializer_list<uint64_t> args = {});
inline uint32_t CallFunction(Ctx& c, uint32_t function, std::initializer_list<uint64_t> args = {}) {
  return Call(c, function, c.ecx, args);
}

// Guest memory for what we hand to the game by address. The game may run other hooks before it has
// read it, so each use has an area of its own.
enum class Area : uint32_t {
  kMove,
  kMapSize,
  kWhole,
  kPart,
  kPlacement,
  kPoint,
  kSurface,
  kString,
  kText,  // the last: it has the rest of the page
};
uint32_t Scratch(Area area);

template <class T>
uint32_t Scratch(Area area, const T& value) {
  const uint32_t address = Scratch(area);
  Wr(address, value);
  return address;
}

// Gives a field of the game another value for the length of a scope.
template <class T>
class ScopedField {
 public:
  ScopedField(uint32_t address, T value) : address_(address), previous_(Rd<T>(address)) {
    Wr(address, value);
  }
  ~ScopedField() {
    if (Readable(address_, sizeof(T))) Wr(address_, previous_);
  }
  ScopedField(const ScopedField&) = delete;
  ScopedField& operator=(const ScopedField&) = delete;

 private:
  const uint32_t address_;
  const T previous_;
};

}  // namespace recomp::gen
