// A game that does next to nothing, for what the sample title never does: damaged lists, guest
// jumps, exact numbers. Its functions are host code that a test may replace. The hooks keep their
// state for good, so each test needs a process for itself, as CTest gives it.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <map>
#include <string>
#include <vector>

#include "gfx/format.h"
#include "hooks/hook.h"
#include "runtime/guest_process.h"

namespace recomp::gen {

class FakeGame {
 public:
  static constexpr uint32_t kResult = 0x600D0001;  // of a function without a body
  static constexpr uint32_t kPlainWindow = 0x00900000;

  // Like a real function each removes its arguments, unless that is its caller's to do, spoils
  // their places and changes ecx and edx.
  struct Function {
    uint32_t arguments = 0;
    bool caller_removes = false;
    std::function<uint32_t(Ctx&)> body;
    int calls = 0;
  };
  std::map<uint32_t, Function> functions;  // by address
  static const std::vector<uint32_t>& Replaced();

  // With a top window of this size, as the screen. The layout is QV_LAYOUT's.
  explicit FakeGame(int w = 1820, int h = 1024);

  GuestProcess guest;
  uint32_t top = 0;
  std::vector<std::pair<uint32_t, Rect>> invalidated;

  // Through its hook. Ends the program unless the registers come back as the guest expects them.
  uint32_t Call(uint32_t function, uint32_t object = 0, std::initializer_list<uint32_t> args = {});
  void Pass() { Call(0x008D1360); }
  uint32_t return_address = 0x00500000;

  uint32_t Window(uint32_t parent, const Rect& rect, uint32_t vtable = kPlainWindow);
  void Close(uint32_t window);  // its memory stays as it is
  uint32_t Vtable(const std::string& class_name);
  void Append(uint32_t head_at, uint32_t item);  // makes the list if need be

  // In guest memory, with `fill` in each 16 bits. It becomes the surface in that variable.
  uint32_t Surface(uint32_t variable, int w, int h, uint16_t fill,
                   gfx::Format format = gfx::Format::R5G6B5);
  static uint16_t& Pixel(uint32_t variable, int x, int y);

 private:
  uint32_t next_vtable_ = kPlainWindow + 0x100;
};

}  // namespace recomp::gen
