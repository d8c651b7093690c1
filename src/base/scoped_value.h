// Gives a variable another value for the length of a scope. It gets its own back also when a guest
// jump passes.
#pragma once

#include <type_traits>
#include <utility>

namespace recomp {

template <class T>
class ScopedValue {
 public:
  ScopedValue(T& variable, std::type_identity_t<T> value)
      : variable_(variable), previous_(std::exchange(variable, value)) {}
  ~ScopedValue() { variable_ = previous_; }
  ScopedValue(const ScopedValue&) = delete;
  ScopedValue& operator=(const ScopedValue&) = delete;

 private:
  T& variable_;
  const T previous_;
};

}  // namespace recomp
