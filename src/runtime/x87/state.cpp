/*
 * Works on the unit's control state, register stack and memory images, all held in State. TOP
 * lives in its own field and emptiness in a bit mask, so the guest's status and tag words are put
 * together when read and taken apart when loaded. The instructions that wait go through Wait or
 * Report, which latch unmasked_fault. StoreEnv and Save share WriteEnv, LoadEnv and Restore share
 * ReadEnv.
 */
#include "runtime/x87/state.h"

#include <cstring>
#include <type_traits>

#include "runtime/x87/run.h"
#include "runtime/x87/stack.h"

namespace recomp::x87 {

// Contexts are zero-filled and copied as bytes.
static_assert(std::is_trivial_v<State> && std::is_standard_layout_v<State>);

// All exceptions masked, 64-bit precision, rounding to nearest. Register contents and
// unmasked_fault survive.
void Init(State& s) {
  s.cw = 0x37F;
  s.sw = 0;
  s.empty = 0xFF;
  s.top = 0;
  s.fip = s.fdp = 0;
  s.fop = 0;
}

uint16_t StatusWord(const State& s) {
  return run::StatusWordOf(s.sw, s.top, s.cw);
}
uint16_t ControlWord(const State& s) {
  return static_cast<uint16_t>(s.cw);
}

namespace {

// Bit 6 reads as 1 and the other reserved bits as 0, whatever is loaded.
constexpr uint32_t LoadedControlWord(uint32_t v) {
  // For example, 0xFFFF becomes 0x1F7F and 0 becomes 0x40.
  return (v & 0x1F3F) | 0x40;
}

}  // namespace

void SetControlWord(State& s, uint16_t v) {
  // Pending exceptions are judged by the old masks first.
  Wait(s);
  s.cw = LoadedControlWord(v);
}

void ClearExceptions(State& s) {
  s.sw &= 0x7F00;
}

uint16_t TagWord(const State& s) {
  uint32_t tags = 0;
  for (int p = 0; p < 8; ++p) {
    tags |= (EmptyPhys(s, p) ? 3 : run::Tag(run::ToV(s.r[p]))) << (2 * p);
  }
  return static_cast<uint16_t>(tags);
}

void Pop(State& s) {
  // Marked before TOP moves; afterwards this would empty the old ST(1).
  SetEmpty(s, s.top, true);
  s.top = (s.top + 1) & 7;
}

void Xch(State& s, int i) {
  // Both tags are read before either Put, which marks its register full.
  const bool empty0 = Empty(s, 0), empty_i = Empty(s, i);
  Report(s, empty0 || empty_i ? kIE | kSF : 0, false);
  const F80 a = empty0 ? kIndefinite : Get(s, 0);
  const F80 b = empty_i ? kIndefinite : Get(s, i);
  Put(s, 0, b);
  Put(s, i, a);
}

void CopySt(State& s, int i) {
  // A successful copy reports nothing, so it needs its own Wait.
  Wait(s);
  if (Empty(s, 0) || Empty(s, i)) {
    Underflow(s);
    Put(s, 0, kIndefinite);
  } else {
    Put(s, 0, Get(s, i));
  }
}

void Free(State& s, int i) {
  Report(s, 0, false);
  SetEmpty(s, Phys(s, i), true);
}

void IncStp(State& s) {
  Report(s, 0, false);
  // Unlike Pop, this leaves the tags alone.
  s.top = (s.top + 1) & 7;
}

void DecStp(State& s) {
  Report(s, 0, false);
  s.top = (s.top + 7) & 7;
}

namespace {

// The 32-bit protected-mode environment, seven words. Selectors are written as 0 and not read.
struct Env {
  uint32_t cw;
  uint32_t sw;
  uint32_t tags;
  uint32_t fip;
  uint32_t fop;  // in bits 16-26, above the code selector
  uint32_t fdp;
  uint32_t operand_selector;
};
static_assert(sizeof(Env) == kEnvBytes);

constexpr uint32_t kReserved = 0xFFFF0000;
constexpr int kRegisterBytes = 10;
static_assert(kEnvBytes + 8 * kRegisterBytes == kSaveBytes);

void WriteEnv(const State& s, void* image) {
  const Env env = {.cw = kReserved | ControlWord(s),
                   .sw = kReserved | StatusWord(s),
                   .tags = kReserved | TagWord(s),
                   .fip = s.fip,
                   .fop = (s.fop & 0x7FFu) << 16,
                   .fdp = s.fdp,
                   .operand_selector = kReserved};
  std::memcpy(image, &env, sizeof env);
}

void ReadEnv(State& s, const void* image) {
  Env env;
  std::memcpy(&env, image, sizeof env);
  s.cw = LoadedControlWord(env.cw);
  // Drops TOP, ES and B; TOP goes to its own field.
  s.sw = env.sw & 0x477F;
  s.top = env.sw >> 11 & 7;
  s.empty = 0;
  // Only tag 3 counts; TagWord works out the others from the contents.
  for (int p = 0; p < 8; ++p) SetEmpty(s, p, (env.tags >> (2 * p) & 3) == 3);
  s.fip = env.fip;
  s.fdp = env.fdp;
  s.fop = env.fop >> 16 & 0x7FF;
}

}  // namespace

void StoreEnv(State& s, void* image) {
  WriteEnv(s, image);
  // Comes after the image, which must keep the old masks.
  s.cw |= kExceptionMask;
}

void LoadEnv(State& s, const void* image) {
  Wait(s);
  ReadEnv(s, image);
}

void Save(State& s, void* image) {
  WriteEnv(s, image);
  char* p = static_cast<char*>(image) + kEnvBytes;
  for (int i = 0; i < 8; ++i, p += kRegisterBytes) {
    const F80 v = Get(s, i);
    std::memcpy(p, &v.sig, 8);
    std::memcpy(p + 8, &v.se, 2);
  }
  Init(s);
}

void Restore(State& s, const void* image) {
  Wait(s);
  ReadEnv(s, image);
  const char* p = static_cast<const char*>(image) + kEnvBytes;
  for (int i = 0; i < 8; ++i, p += kRegisterBytes) {
    // Images hold ST order, so this needs the TOP that ReadEnv has just loaded.
    F80& r = s.r[Phys(s, i)];
    std::memcpy(&r.sig, p, 8);
    std::memcpy(&r.se, p + 8, 2);
  }
}

}  // namespace recomp::x87
