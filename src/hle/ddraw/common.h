// What the handlers of ddraw.dll have in common. They all run under that library's one lock, so
// nothing in this folder has a lock of its own.
#pragma once

#include <cstdint>

#include "hle/com_methods.h"
#include "hle/ddraw/ddraw_types.h"
#include "hle/ddraw/held.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"

namespace recomp::ddraw {

using hle::Arg32;
using hle::hle_AddRef;
using hle::hle_Release;

// Registers a handler of ddraw.dll.
struct Export : hle::Registrar {
  Export(const char* name, int32_t nargs, hle::Fn fn, int32_t priority = 0)
      : Registrar("ddraw.dll", name, nargs, fn, false, priority) {}
};

inline uint64_t hle_Succeed(Ctx&) {
  return kDD_OK;
}

// For methods whose one argument is where a fixed answer goes.
template <uint32_t kValue>
uint64_t hle_Answer(Ctx& c) {
  Wr32(Arg32(c, 1), kValue);
  return kDD_OK;
}

// Room for a record that an enumeration shows to the guest's callback.
template <class Record>
class CallbackRecord {
 public:
  CallbackRecord() : address_(MustAllocProcess(sizeof(Record), true)) {}
  ~CallbackRecord() { HeapFreeProcess(address_); }
  CallbackRecord(const CallbackRecord&) = delete;
  CallbackRecord& operator=(const CallbackRecord&) = delete;

  // Gives its guest address.
  gaddr Put(const Record& record) const {
    Wr(address_, record);
    return address_;
  }

 private:
  const gaddr address_;
};

}  // namespace recomp::ddraw
