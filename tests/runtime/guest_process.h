// A guest process without an executable file, for tests of everything that runs inside one:
//
//   GuestProcess guest;
//   EXPECT_EQ(guest.Kernel("lstrlenA", "four"), 4u);
//
// Callbacks for the guest are host functions that have a guest address:
//
//   const gaddr twice = guest.Function(1, [](Ctx& c) { return 2 * hle::Arg32(c, 0); });
//   EXPECT_EQ(guest.Call(twice, 21), 42u);
//
// The test's own thread runs a guest thread. CTest gives each test a process of its own; within one
// program, later objects of this class go on with the guest's memory as it stands.
#pragma once

#include <bit>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <string_view>
#include <type_traits>
#include <vector>

#include "runtime/dispatch.h"
#include "runtime/imports/hle.h"
#include "runtime/threads/thread.h"

namespace recomp {

class GuestProcess {
 public:
  // Where `functions`, written in the form of translated code, may lie.
  static constexpr gaddr kCode = 0x401000;
  static constexpr uint64_t kCodeSize = 0x10000;

  explicit GuestProcess(std::vector<LiftedFn> functions = {});

  // The guest function's result. Texts are copied into guest memory and passed by address.
  template <class... Args>
  uint32_t Call(gaddr function, const Args&... args) {
    return static_cast<uint32_t>(CallGuest(ctx(), function, {Word(args)...}));
  }

  // Calls an imported function, or an interface's method by "Interface::Method", as the guest
  // does.
  template <class... Args>
  uint32_t Call(const char* dll, const char* name, const Args&... args) {
    return Call(hle::ThunkFor(dll, name), args...);
  }
  template <class... Args>
  uint32_t Kernel(const char* name, const Args&... args) {
    return Call("kernel32.dll", name, args...);
  }

  // The address of a guest function that runs `body` and removes `nargs` stack arguments. In the
  // body hle::Arg32 gives the arguments.
  gaddr Function(int32_t nargs, std::function<uint32_t(Ctx&)> body);

  // Guest memory that stays until the test ends.
  uint32_t Alloc(uint64_t size);  // filled with zeros
  uint32_t Text(std::string_view text);
  uint32_t WideText(std::u16string_view text);
  uint32_t Words(std::initializer_list<uint32_t> words);
  template <class T>
  uint32_t Put(const T& value) {
    const uint32_t address = Alloc(sizeof value);
    Wr(address, value);
    return address;
  }

  Ctx& ctx() { return thread().ctx; }
  Thread& thread() { return *CurrentThread(); }

  // Host folders: the game's, and the one for everything that the runtime writes. Both are empty
  // at first and vanish with the program.
  const std::filesystem::path& game_dir() const;
  const std::filesystem::path& data_dir() const;

 private:
  template <class T>
  uint64_t Word(const T& value) {
    if constexpr (std::is_null_pointer_v<T>) {
      return 0;
    } else if constexpr (std::is_same_v<T, float>) {
      return std::bit_cast<uint32_t>(value);
    } else if constexpr (std::is_convertible_v<T, std::string_view>) {
      return Text(value);
    } else if constexpr (std::is_convertible_v<T, std::u16string_view>) {
      return WideText(value);
    } else {
      return static_cast<uint32_t>(value);
    }
  }

  // The test's own code is host code: when it faults, no guest handler is asked.
  hle::DepthScope host_code_{1};
};

}  // namespace recomp
