/*
 * Registers the methods of COM interfaces under "Interface::Method" names and gives unsupported
 * ones a common failing answer.
 */
#include "hle/com_methods.h"

#include <string>

#include "runtime/process/log.h"

namespace recomp::hle {

uint64_t FailNotSupported(Ctx& c, int32_t out) {
  // Argument 0 is the object itself, so 0 can stand for no out-pointer.
  if (const uint32_t address = out ? Arg32(c, out) : 0) Wr32(address, 0);
  WarnF("qv: %s: not supported, failing\n", CalledFunction().c_str());
  return com::kE_NOTIMPL;
}

Interface::Interface(const char* dll, const char* name, std::span<const Method> methods)
    : dll_(dll), name_(name) {
  for (const Method& method : methods) {
    // A method without a function is listed too, or the later ones would move up a slot.
    methods_.push_back(method.name);
    if (!method.fn) continue;
    Registrar(dll, (std::string(name) + "::" + method.name).c_str(), method.nargs, method.fn);
  }
}

}  // namespace recomp::hle
