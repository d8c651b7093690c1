// Strings, system messages, and what has no meaning here but is called all the same.
#include <vector>

#include "hle/answer.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"

namespace recomp::hle {
namespace {

uint64_t hle_lstrlenA(Ctx& c) {
  return GStr(Arg(c, 0)).size();
}
const Registrar r_lstrlenA("kernel32.dll", "lstrlenA", 1, hle_lstrlenA, kAlso64);

uint64_t hle_lstrcpyA(Ctx& c) {
  const gaddr destination = Arg(c, 0);
  // The source is read completely before anything is written, so the two ranges may overlap.
  const std::string text = GStr(Arg(c, 1));
  PutStr(destination, text);
  return destination;
}
const Registrar r_lstrcpyA("kernel32.dll", "lstrcpyA", 2, hle_lstrcpyA, kAlso64);

// A negative count means a terminated text. Only ASCII letters have a case here.
template <class Unit>
std::vector<Unit> ComparedUnits(gaddr text, uint32_t count, bool ignore_case) {
  const bool terminated = static_cast<int32_t>(count) < 0;
  std::vector<Unit> units;
  // A counted text is read to its full count, NULs included. A null address gives no units and so
  // compares like an empty text.
  for (; text && (terminated ? Rd<Unit>(text) != 0 : units.size() < count); text += sizeof(Unit)) {
    const auto unit = Rd<Unit>(text);
    units.push_back(ignore_case && unit >= 'a' && unit <= 'z' ? unit - 'a' + 'A' : unit);
  }
  return units;
}

// By the units' values, whatever the locale.
template <class Unit>
uint64_t hle_CompareString(Ctx& c) {
  constexpr uint32_t kNormIgnoreCase = 1;
  constexpr uint32_t kLess = 1, kEqual = 2, kGreater = 3;
  const bool ignore_case = Arg32(c, 1) & kNormIgnoreCase;
  const auto first = ComparedUnits<Unit>(Arg(c, 2), Arg32(c, 3), ignore_case);
  const auto second = ComparedUnits<Unit>(Arg(c, 4), Arg32(c, 5), ignore_case);
  // Vectors compare unit by unit, and a prefix is less than the longer text: "ab" against "abc"
  // gives 1. "B" against "a" gives 1 by value (0x42 < 0x61), but 3 when case is ignored. The
  // answer is never 0, which Win32 keeps for failure.
  return first == second ? kEqual : first < second ? kLess : kGreater;
}
const Registrar r_CompareStringA("kernel32.dll", "CompareStringA", 6, hle_CompareString<uint8_t>,
                                 false, kPortPriority);
const Registrar r_CompareStringW("kernel32.dll", "CompareStringW", 6, hle_CompareString<uint16_t>,
                                 false, kPortPriority);

uint64_t hle_FormatMessageA(Ctx& c) {
  constexpr uint32_t kAllocateBuffer = 0x100;
  constexpr uint32_t kFromSystem = 0x1000;
  const uint32_t flags = Arg32(c, 0);
  const uint32_t id = Arg32(c, 2);
  const gaddr buffer = Arg(c, 4);
  const uint32_t size = Arg32(c, 5);
  if (!(flags & kFromSystem)) {
    WarnF("FormatMessageA(flags %X): only FROM_SYSTEM is supported\n", flags);
    return 0;
  }
  // There is no table of messages; the text is made from the number alone. Id 5 gives "Error 5."
  // and a line end, 10 characters, which is also the result since the terminator does not count.
  const std::string text = "Error " + std::to_string(id) + ".\r\n";
  if (flags & kAllocateBuffer) {
    // Here the buffer argument is the address of a pointer, which receives the address of the new
    // block. The size argument is not looked at, and the block is the guest's from now on.
    const gaddr block = MustAllocProcess(text.size() + 1, false);
    PutStr(block, text);
    Wr32(buffer, static_cast<uint32_t>(block));
  } else {
    // The terminator needs room too: 10 characters fit a size of 11, but not of 10. Nothing is
    // written when the text does not fit.
    if (size <= text.size()) return 0;
    PutStr(buffer, text);
  }
  return text.size();
}
const Registrar r_FormatMessageA("kernel32.dll", "FormatMessageA", 7, hle_FormatMessageA);

// The guest's 8-bit text is Windows-1252, where each character is one byte, so there are no lead
// bytes.
const Registrar r_IsDBCSLeadByte("kernel32.dll", "IsDBCSLeadByte", 1, Answer<0>);
const Registrar r_IsDBCSLeadByteEx("kernel32.dll", "IsDBCSLeadByteEx", 2, Answer<0>);

const Registrar r_SetConsoleTitleA("kernel32.dll", "SetConsoleTitleA", 1, Answer<1>);

uint64_t hle_GetConsoleTitleA(Ctx&) {
  // The title set above is not kept, so there is none to give.
  return Fail(kErrorInvalidHandle);
}
const Registrar r_GetConsoleTitleA("kernel32.dll", "GetConsoleTitleA", 2, hle_GetConsoleTitleA);

const Registrar r_FlushInstructionCache("kernel32.dll", "FlushInstructionCache", 3, Answer<1>);

uint64_t hle_CreateProcessA(Ctx& c) {
  const std::string program = GStr(Arg(c, 0));
  const std::string command_line = GStr(Arg(c, 1));
  WarnF("CreateProcessA(%s, %s): not supported\n", program.c_str(), command_line.c_str());
  // To the guest this looks like a program that is not installed, a failure it can handle.
  return Fail(kErrorFileNotFound);
}
const Registrar r_CreateProcessA("kernel32.dll", "CreateProcessA", 10, hle_CreateProcessA);

uint64_t hle_DebugBreak(Ctx& c) {
  // No return follows, so FatalF must not come back: the function would run off its end without a
  // value.
  FatalF("DebugBreak() called from %08llX", Printable(ReturnAddress(c)));
}
const Registrar r_DebugBreak("kernel32.dll", "DebugBreak", 0, hle_DebugBreak, kAlso64);

}  // namespace
}  // namespace recomp::hle
