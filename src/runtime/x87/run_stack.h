// The register stack as a run holds it, in values of the run's own kind. Everything here but the
// values is known when the run is compiled, and so costs nothing.
#pragma once

#include <cstdint>

#include "runtime/x87/run.h"

// A run stays in host registers only if all its functions are expanded in place.
#define X87_INLINE [[nodiscard, gnu::always_inline]]

namespace recomp::x87::run {

// A `Value` comes from `Run::FromRegister(F80, Value*)`, which may decline, and goes back through
// `Run::ToRegister(Value)`.
template <class Value, class Run>
class RunStack {
 public:
  // Takes the registers that the run reads. False when Guard() does not hold for the masks, or a
  // value is declined.
  X87_INLINE bool Enter(const State& s, uint32_t full, uint32_t empty) {
    was_empty_ = empty;
    if (!Guard(s, full, empty)) return false;
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) {
      if ((full >> i & 1) && !Run::FromRegister(s.r[(s.top + i) & 7], &st_[i])) return false;
    }
    return true;
  }

  X87_INLINE Value operator[](int i) const {
    return st_[Slot(i)];
  }
  X87_INLINE uint32_t Top(const State& s) const {
    return (s.top + moved_) & 7;
  }

  // Writes a register that is full; Put, one that may be empty.
  [[gnu::always_inline]] void Set(int i, Value v) {
    st_[Slot(i)] = v;
    written_ |= Bit(i);
  }
  [[gnu::always_inline]] void Put(int i, Value v) {
    Set(i, v);
    full_ |= Bit(i);
    empty_ &= ~Bit(i);
  }
  [[gnu::always_inline]] void Push(Value v) {
    moved_ = Slot(7);
    Put(0, v);
  }
  [[gnu::always_inline]] void Pop() {
    full_ &= ~Bit(0);
    empty_ |= Bit(0);
    moved_ = Slot(1);
  }
  [[gnu::always_inline]] void Exchange(int i) {
    const Value top = (*this)[0];
    Set(0, (*this)[i]);
    Set(i, top);
  }

  // A register that was popped again keeps what it last held, and saved images show that.
  [[gnu::always_inline]] void Leave(State& s) const {
    const uint32_t top = s.top;
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) {
      if (written_ >> i & 1) s.r[(top + i) & 7] = Run::ToRegister(st_[i]);
    }
    const uint32_t emptied = empty_ & ~was_empty_;
    if ((full_ | emptied) != 0) {
      s.empty = static_cast<uint8_t>((s.empty & ~Rotl8(full_, top)) | Rotl8(emptied, top));
    }
    if (moved_ != 0) s.top = (top + moved_) & 7;
  }

 private:
  X87_INLINE uint32_t Slot(int i) const {
    return (moved_ + i) & 7;
  }
  X87_INLINE uint32_t Bit(int i) const {
    return 1u << Slot(i);
  }

  Value st_[8] = {};    // ST(0) to ST(7) as they were at the beginning. The masks count likewise.
  uint32_t moved_ = 0;  // Where ST(0) is now.
  uint32_t written_ = 0, full_ = 0, empty_ = 0;
  uint32_t was_empty_ = 0;
};

}  // namespace recomp::x87::run
