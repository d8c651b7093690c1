// What the guest asks of the system that it believes to run on: modules, versions and messages.
#include <gtest/gtest.h>

#include <array>
#include <string>

#include "hle/buffers.h"
#include "hle/guest_files.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

class System : public testing::Test {
 protected:
  GuestFiles guest;
  const uint32_t buffer = guest.Alloc(200);
};

TEST_F(System, KnowsItsModulesByManyNames) {
  const auto executable = static_cast<uint32_t>(g_proc->img.image_base);
  // Generic, because a name may be a narrow text or 0 for the executable itself.
  const auto module = [this](auto name) { return guest.Kernel("GetModuleHandleA", name); };
  EXPECT_EQ(module(0), executable);
  for (const char* name : {"varnholt.exe", "VARNHOLT.EXE", "varnholt"}) {
    EXPECT_EQ(module(name), executable) << name;
  }
  // Without an extension, \"ddraw.dll\" is meant. The handle must be the same for any spelling,
  // with or without a path.
  const uint32_t ddraw = guest.Kernel("LoadLibraryA", "DDRAW");
  EXPECT_NE(ddraw, 0u);
  EXPECT_EQ(guest.Kernel("LoadLibraryExW", u"C:\\WINDOWS\\system32\\ddraw.dll", 0, 0), ddraw);
  EXPECT_EQ(module("ddraw.dll"), ddraw);
  EXPECT_EQ(guest.Kernel("LoadLibraryW", u"DDraw.dll"), ddraw);
  EXPECT_EQ(guest.Kernel("GetModuleHandleW", u"ddraw"), ddraw);
  EXPECT_EQ(guest.Kernel("GetModuleHandleW", 0), executable);
  EXPECT_EQ(guest.Kernel("FreeLibrary", ddraw), 1u);
  EXPECT_EQ(guest.Kernel("LoadLibraryA", "dinput8.dll"), 0u);
  EXPECT_EQ(guest.error(), 126u);

  // Five bytes hold four characters and the terminator, so the path is cut to that.
  EXPECT_EQ(guest.Kernel("GetModuleFileNameA", 0, buffer, 5), 4u);
  EXPECT_EQ(GStr(buffer), "C:\\V");
  EXPECT_EQ(guest.Kernel("GetModuleFileNameA", ddraw, buffer, 5), 0u);
  EXPECT_EQ(guest.error(), 126u);
}

TEST_F(System, FindsFunctionsByName) {
  const uint32_t kernel = guest.Kernel("GetModuleHandleA", "kernel32");
  const uint32_t function = guest.Kernel("GetProcAddress", kernel, "GetVersion");
  // The low bytes give version 5.1, and the upper half, 0x0A28, is build 2600.
  EXPECT_EQ(guest.Call(function), 0x0A280105u);
  // Unlike module names, function names are compared with case.
  EXPECT_EQ(guest.Kernel("GetProcAddress", kernel, "getversion"), 0u);
  EXPECT_EQ(guest.error(), 127u);
  EXPECT_EQ(guest.Kernel("GetProcAddress", kernel, 1), 0u);
}

TEST_F(System, FindsResourcesInASectionWithoutASize) {
  // The high bit of an entry's second word says that it leads to another directory and not to
  // data.
  constexpr uint32_t kSection = GuestProcess::kCode, kDirectory = 0x80000000;
  g_proc->img.sections.push_back({.name = ".rsrc", .va = kSection});
  // Type 10, name 1, English; each directory has one entry with a number.
  const uint32_t words[] = {
      0, 0, 0,       1 << 16, 10, kDirectory | 24, 0, 0, 0, 1 << 16, 1, kDirectory | 48, 0,
      0, 0, 1 << 16, 1033,    72, 0x1234,          5};
  std::memcpy(GPtr(kSection), words, sizeof words);
  // Each directory takes 16 bytes and its entry 8, so the three levels start at 0, 24 and 48 and
  // the data entry follows at 72.
  EXPECT_EQ(guest.Kernel("FindResourceA", 0, 1, 10), kSection + 72);
  // The data's address counts from the image base and not from the section.
  EXPECT_EQ(guest.Kernel("LoadResource", 0, kSection + 72), g_proc->img.image_base + 0x1234);
}

TEST_F(System, FillsTheVersionAsFarAsAsked) {
  for (const uint32_t size : {148u, 156u}) {
    // The pattern shows which bytes the call left alone.
    std::memset(GPtr(buffer), 0xCC, 160);
    Wr32(buffer, size);
    EXPECT_EQ(guest.Kernel("GetVersionExA", buffer), 1u);
    EXPECT_EQ((Rd<std::array<uint32_t, 4>>(buffer + 4)), (std::array{5u, 1u, 2600u, 2u}));
    EXPECT_EQ(GStr(buffer + 20), "Service Pack 3");
    // The short form must not write past byte 148. The long one adds service pack 3.0, two more
    // fields and leaves its last byte, still CC, untouched.
    EXPECT_EQ(Rd64(buffer + 148), size == 148 ? 0xCCCCCCCCCCCCCCCC : 0xCC01010000000003);
  }
}

TEST_F(System, NamesTheComputer) {
  // The name has 6 characters, so 6 bytes are one too few. The failed call stores the 7 it needs,
  // which the next call uses; success stores the length without the terminator.
  const uint32_t size = guest.Words({6});
  EXPECT_EQ(guest.Kernel("GetComputerNameA", buffer, size), 0u);
  EXPECT_EQ(guest.error(), 111u);
  EXPECT_EQ(Rd32(size), 7u);
  EXPECT_EQ(guest.Kernel("GetComputerNameA", buffer, size), 1u);
  EXPECT_EQ(GStr(buffer), "QVHOST");
  EXPECT_EQ(Rd32(size), 6u);
}

TEST_F(System, WritesItsMessages) {
  constexpr uint32_t kAllocate = 0x100, kFromSystem = 0x1000;
  // With the allocate flag, buffer receives the address of the text instead of the text, so the
  // size may be 0.
  EXPECT_EQ(guest.Kernel("FormatMessageA", kFromSystem | kAllocate, 0, 5, 0, buffer, 0, 0), 10u);
  EXPECT_EQ(GStr(Rd32(buffer)), "Error 5.\r\n");
  // The 10 characters need 11 bytes with the terminator. A message that does not fit is refused
  // and not cut.
  EXPECT_EQ(guest.Kernel("FormatMessageA", kFromSystem, 0, 5, 0, buffer, 10, 0), 0u);
  EXPECT_EQ(guest.Kernel("FormatMessageA", kFromSystem, 0, 5, 0, buffer, 11, 0), 10u);
  EXPECT_EQ(guest.Kernel("FormatMessageA", 0x400, "x", 0, 0, buffer, 11, 0), 0u);
}

TEST_F(System, CopiesAndMeasuresTexts) {
  PutStr(buffer, "longer than that");
  EXPECT_EQ(guest.Kernel("lstrcpyA", buffer, "caf\xE9"), buffer);
  EXPECT_EQ(GStr(buffer), "caf\xE9");
  // The copy writes 5 bytes, terminator included, and what lay behind them stays.
  EXPECT_EQ(GStr(buffer + 5), "r than that");
  EXPECT_EQ(guest.Kernel("lstrlenA", buffer), 4u);
  EXPECT_EQ(guest.Kernel("lstrlenA", 0), 0u);
}

TEST_F(System, RemembersItsState) {
  EXPECT_EQ(guest.Kernel("SetThreadExecutionState", 1), 0x80000000);
  // Still the first state: the 1 set before lacks the high bit and so was not kept. 0x80000003 has
  // it and is returned by the next call.
  EXPECT_EQ(guest.Kernel("SetThreadExecutionState", 0x80000003), 0x80000000);
  EXPECT_EQ(guest.Kernel("SetThreadExecutionState", 1), 0x80000003);
  // This and the exception filter return the previous value, so each second call reads back what
  // the first one set.
  EXPECT_EQ(guest.Kernel("SetErrorMode", 3), 0u);
  EXPECT_EQ(guest.Kernel("SetErrorMode", 0), 3u);
  EXPECT_EQ(guest.Kernel("SetUnhandledExceptionFilter", 0x401230), 0u);
  EXPECT_EQ(guest.Kernel("SetUnhandledExceptionFilter", 0), 0x401230u);
}

}  // namespace
}  // namespace recomp
