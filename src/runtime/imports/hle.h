// Host handlers of the functions that the guest imports: their registry, the guest addresses that
// stand for them, and what every handler needs.
//
// A handler is a free function named hle_ and the API name, with its registration beside it:
//
//   uint64_t hle_GetTickCount(Ctx&) { return TickCount(); }
//   const Registrar r_GetTickCount("kernel32.dll", "GetTickCount", 0, hle_GetTickCount, kAlso64);
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "base/scoped_value.h"
#include "runtime/cpu/ctx.h"
#include "runtime/memory/guest.h"

namespace recomp::hle {

// Gives the value for the guest's result register.
using Fn = uint64_t (*)(Ctx&);

struct Def {
  int32_t nargs = 0;
  Fn fn = nullptr;
  bool x64 = false;
  int32_t priority = 0;
};

inline constexpr int32_t kCallerCleans = -1;
inline constexpr bool kAlso64 = true;
inline constexpr int32_t kPortPriority = 1;

// Registers a handler: `dll` in canonical form, `name` as the guest imports it, "#" and an
// ordinal, or "Interface::Method". `nargs` is the number of 32-bit stack arguments that the call
// removes; a wrong one corrupts the guest's stack. Of two registrations of one name the higher
// priority holds, then the later.
struct Registrar {
  Registrar(const char* dll, const char* name, int32_t nargs, Fn fn, bool x64 = false,
            int32_t priority = 0);
};

// The registered handler, or null.
const Def* FindHandler(const std::string& dll, const std::string& name);

// All of them, by library and name.
const std::map<std::pair<std::string, std::string>, Def>& Handlers();

// The address that the loader writes into an import table entry. An import without a handler is an
// error only when it is called.
gaddr ImportThunk(const std::string& dll, const std::string& name);

// The address that stands for a handler, to give to the guest; `dll` in canonical form.
gaddr ThunkFor(const std::string& dll, const std::string& name);

// Runs the handler behind a thunk address as the real function would run.
void CallThunk(Ctx& ctx, gaddr thunk);

// How many handlers run on this thread; 0 while guest code runs. Faults reach the guest only at 0.
extern constinit thread_local int32_t t_hle_depth;

// Another depth for the length of a scope.
class DepthScope : ScopedValue<int32_t> {
 public:
  explicit DepthScope(int32_t depth) : ScopedValue(t_hle_depth, depth) {}
};

// Argument i, from 0, of the call being handled.
uint64_t Arg(const Ctx& ctx, int32_t i);
inline uint32_t Arg32(const Ctx& ctx, int32_t i) {
  return static_cast<uint32_t>(Arg(ctx, i));
}

// Where the guest goes on after the call being handled.
gaddr ReturnAddress(const Ctx& ctx);

// The function that the call being handled names, for messages: "lstrlenA", "IThing::GetPart".
// One handler may stand for several.
std::string CalledFunction();

// A handle as the result register holds it: 0xFFFFFFFF is all ones in a 64-bit guest too.
uint64_t HandleRet(uint32_t handle);

void SetLastError(uint32_t error);
uint32_t GetLastError();

// Leaves the error and gives the result that most functions fail with.
inline uint64_t Fail(uint32_t error, uint64_t result = 0) {
  SetLastError(error);
  return result;
}

// The canonical library name: lower case, no folder, with extension.
std::string NormaliseDll(std::string_view name);

// The pseudo handle of an emulated library, or 0.
gaddr ModuleHandle(std::string_view dll);

// What GetProcAddress gives for a pseudo handle, or 0 with a warning.
gaddr ProcAddress(gaddr module, const std::string& name);

// A variable that an emulated library exports; `init` writes its first contents.
struct DataExport {
  DataExport(const char* dll, const char* name, uint32_t size, void (*init)(gaddr));
};

// Names that a library has although nothing handles them yet.
struct Exports {
  Exports(const char* dll, std::initializer_list<const char*> names);
};

}  // namespace recomp::hle
