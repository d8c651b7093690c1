// What the handlers of ddraw.dll have in common. They all run under that library's one lock, so
// nothing in this folder has a lock of its own.
#pragma once

#include <cstdint>

#include "hle/answer.h"
#include "hle/com_methods.h"
#include "hle/ddraw/ddraw_types.h"
#include "hle/ddraw/held.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"

namespace recomp::ddraw {

using hle::Answer;
using hle::Arg32;
using hle::hle_AddRef;
using hle::hle_Release;

// Registers a handler of ddraw.dll.
struct Export : hle::Registrar {
  Export(const char* name, int32_t nargs, hle::Fn fn, int32_t priority = 0)
      : Registrar("ddraw.dll", name, nargs, fn, false, priority) {}
};

// For methods whose one argument is where a fixed answer goes.
template <uint32_t kValue>
uint64_t AnswerThroughPointer(Ctx& c) {
  Wr32(Arg32(c, 1), kValue);
  return kDD_OK;
}

// Room for a record that an enumeration shows to the guest's callback.
template <class Record>
class CallbackRecord {
 public:
  // Gives its guest address.
  gaddr Put(const Record& record) const {
    Wr(block_.address(), record);
    return block_.address();
  }

 private:
  const ScopedHeapBlock block_{MustAllocProcess(sizeof(Record), true)};
};

}  // namespace recomp::ddraw
