// References to COM objects: those that our own objects keep, and those that the guest is given.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "runtime/imports/com.h"

namespace recomp::ddraw {

// Owns one of the references that the guest can count. A game that releases an object once too
// often takes away its interface pointer, but not the object from under its holder.
template <class T>
class Held {
 public:
  Held() = default;
  // Adds a reference. Empty when the interface pointer is no T's.
  explicit Held(uint32_t address) : object_(std::dynamic_pointer_cast<T>(com::Lookup(address))) {
    if (object_) com::AddRef(address);
  }
  ~Held() {
    if (address()) com::Release(address());
  }
  Held(Held&&) = default;
  Held& operator=(Held other) {
    std::swap(object_, other.object_);
    return *this;
  }

  // Takes over the reference with which the object was published.
  static Held Adopt(std::shared_ptr<T> object) {
    Held held;
    held.object_ = std::move(object);
    return held;
  }

  explicit operator bool() const { return object_ != nullptr; }
  T* get() const { return object_.get(); }
  T* operator->() const { return object_.get(); }

  // The interface pointer, or 0.
  uint32_t address() const { return object_ && object_->refs > 0 ? object_->guest : 0; }

 private:
  std::shared_ptr<T> object_;
};

// Stores an interface pointer, or 0, for the guest, with a reference of its own.
inline uint32_t HandOut(uint32_t address, uint32_t out) {
  if (address) com::AddRef(address);
  Wr32(out, address);
  return com::kS_OK;
}

// Stores no interface pointer, and gives the error.
inline uint32_t Refuse(uint32_t out, uint32_t error) {
  Wr32(out, 0);
  return error;
}

}  // namespace recomp::ddraw
