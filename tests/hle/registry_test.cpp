/*
 * Tests the registry at two levels. The RegistryFile tests write a Registry as text and read it
 * back with no guest involved, which settles the format. The RegistryFunctions tests go through
 * advapi32 and watch registry.txt in the data folder, to see when it is read, when it is written
 * and what happens if it cannot be. What a test puts in that file must be there before its first
 * registry call.
 */
#include "hle/advapi32/registry.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "hle/guest_files.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

constexpr uint32_t kCurrentUser = 0x80000001, kLocalMachine = 0x80000002;
constexpr uint32_t kNotFound = 2, kInvalidHandle = 6, kMoreData = 234;

std::string Written(const Registry& registry) {
  std::ostringstream text;
  registry.Write(text);
  return text.str();
}

// A key is a line in brackets, and a value is its name, type and bytes in hex, separated by tabs.
// Type 4 stores 1024, or 0x400, with the low byte first as 00040000; a string carries its
// terminating zero.
constexpr const char* kDefaults =
    "[hkcu\\software]\n"
    "[hkcu\\software\\dunmarrow forge]\n"
    "[hkcu\\software\\dunmarrow forge\\varnholt]\n"
    "resolution\t4\t00040000\n"
    "[hklm\\software]\n"
    "[hklm\\software\\dunmarrow forge]\n"
    "[hklm\\software\\dunmarrow forge\\varnholt]\n"
    "[hklm\\software\\dunmarrow forge\\varnholt\\1.0]\n"
    "apppath\t1\t433a5c5661726e686f6c7400\n";

TEST(RegistryFile, HoldsTheDefaults) {
  Registry registry;
  // The defaults name only the innermost keys, in mixed case and with HKLM first. The output has
  // every parent from the software key down, in lower case and sorted.
  registry.Seed({{R"(HKLM\SOFTWARE\Dunmarrow Forge\Varnholt\1.0)", "AppPath", "C:\\Varnholt", 1},
                 {R"(HKCU\Software\Dunmarrow Forge\Varnholt)", "resolution", "1024", 4}});
  EXPECT_EQ(Written(registry), kDefaults);
  std::istringstream text(kDefaults);
  Registry read;
  read.Read(text);
  EXPECT_EQ(Written(read), kDefaults);
}

// Players edit the file, and bring it from other systems.
TEST(RegistryFile, IsReadWithOddLines) {
  std::istringstream text(
      "first\t1\t00\r\n"
      "[hkcu\\a]\r\n"
      "\r\n"
      "odd digits\t3\t0a0b0\r\n"
      "no type\t\t00\n"
      "no number\tone\t00\n"
      "no digits\t3\txy\n"
      "nothing\t3\n"
      "only a name\n"
      "[\n"
      "[hkcu\\Kept As It Is]");
  Registry registry;
  registry.Read(text);
  // The value before any key lands under an empty one, and an odd last digit is dropped. Values
  // with no type, a type that is no number or data that is not hex are left out, but missing data
  // counts as empty. Keys keep their case, so the K sorts before the a.
  EXPECT_EQ(Written(registry),
            "[]\n"
            "first\t1\t00\n"
            "[hkcu\\Kept As It Is]\n"
            "[hkcu\\a]\n"
            "nothing\t3\t\n"
            "odd digits\t3\t0a0b\n");
}

class RegistryFunctions : public testing::Test {
 protected:
  // The members are made first, so the process exists here, and the defaults are in place before a
  // test makes its first registry call.
  RegistryFunctions() {
    g_proc->game.registry = {{R"(HKLM\Software\Game)", "Path", "C:\\Game", 1}};
  }
  uint32_t Open(uint32_t parent, std::string_view name) {
    return guest.Call("advapi32.dll", "RegOpenKeyExA", parent, name, 0, 0, out);
  }
  uint32_t Create(uint32_t parent, std::string_view name) {
    return guest.Call("advapi32.dll", "RegCreateKeyExA", parent, name, 0, 0, 0, 0, 0, out, out + 4);
  }
  // The word at `out + 4` is the buffer's size on the way in and the value's size on the way out.
  // The type goes to `out`.
  uint32_t Query(uint32_t key, std::string_view name, uint32_t size) {
    Wr32(out + 4, size);
    return guest.Call("advapi32.dll", "RegQueryValueExA", key, name, 0, out, data, out + 4);
  }
  // Stores a string, type 1, and counts its terminating zero in the size.
  uint32_t Set(uint32_t key, std::string_view name, std::string_view bytes) {
    return guest.Call("advapi32.dll", "RegSetValueExA", key, name, 0, 1, bytes, bytes.size() + 1);
  }

  GuestFiles guest;
  const std::filesystem::path file = guest.data_dir() / "registry.txt";
  const uint32_t out = guest.Alloc(8);
  const uint32_t data = guest.Alloc(100);
};

TEST_F(RegistryFunctions, FindAndKeepValues) {
  EXPECT_EQ(Open(kLocalMachine, ""), kNotFound);
  EXPECT_EQ(Open(12345, "software"), kInvalidHandle);
  // Letter case and backslashes at either end do not matter.
  EXPECT_EQ(Open(kLocalMachine, "\\SOFTWARE\\game\\"), 0u);
  const uint32_t game = Rd32(out);
  EXPECT_EQ(game, 0x1004u);
  // The value is seven characters and a zero. A buffer of 7 is refused, and the size needed, 8, is
  // reported.
  EXPECT_EQ(Query(game, "PATH", 7), kMoreData);
  EXPECT_EQ(Rd32(out + 4), 8u);
  EXPECT_EQ(Query(game, "PATH", 8), 0u);
  EXPECT_EQ(Rd32(out), 1u);
  EXPECT_EQ(GStr(data), "C:\\Game");
  EXPECT_EQ(Query(game, "missing", 8), kNotFound);
  // Opening and querying must not create the file.
  EXPECT_EQ(FileText(file), "(none)") << "nothing has changed yet";

  EXPECT_EQ(Create(game, "Options\\Sound"), 0u);
  // 1 says the key was created; 2, further down, that it was already there.
  EXPECT_EQ(Rd32(out + 4), 1u);
  const uint32_t sound = Rd32(out);
  EXPECT_EQ(Set(sound, "Volume", "10"), 0u);
  // The first change writes out everything, the defaults and all parent keys included. "10" is
  // stored as 31 30 and its zero.
  const std::string expected =
      "[hklm]\n"
      "[hklm\\software]\n"
      "[hklm\\software\\game]\n"
      "path\t1\t433a5c47616d6500\n"
      "[hklm\\software\\game\\options]\n"
      "[hklm\\software\\game\\options\\sound]\n"
      "volume\t1\t313000\n";
  EXPECT_EQ(FileText(file), expected);
  EXPECT_EQ(Create(game, "options\\SOUND"), 0u);
  EXPECT_EQ(Rd32(out + 4), 2u);

  // Closing a second time also answers 0, although the handle no longer works for a query.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(guest.Call("advapi32.dll", "RegCloseKey", sound), 0u);
  EXPECT_EQ(Query(sound, "volume", 8), kInvalidHandle);
  EXPECT_EQ(Open(kLocalMachine, ""), 0u) << "the root has become a key";
}

TEST_F(RegistryFunctions, TakeTheFileAsTheOnlySource) {
  PutContents(file, "[hkcu\\mine]\r\nname\t1\t78\r\n");
  // The game's defaults are not added to a file that exists.
  EXPECT_EQ(Open(kLocalMachine, "software\\game"), kNotFound);
  EXPECT_EQ(Open(kCurrentUser, "mine"), 0u);
  // The stored string is the single byte 78 without a zero, so a buffer of one byte is enough.
  EXPECT_EQ(Query(Rd32(out), "name", 1), 0u);
  EXPECT_EQ(Rd8(data), 'x');
}

// A game sets all its options when the player closes their screen, and each write waits for the
// disk.
TEST_F(RegistryFunctions, WriteOnlyWhatHasChanged) {
  // Besides giving a key, this puts the file on the disk, which setting its time in `writes`
  // needs.
  ASSERT_EQ(Create(kCurrentUser, "mine"), 0u);
  const uint32_t key = Rd32(out);
  // Sets the file's time back to the clock's zero and reports whether the call moved it. The call
  // itself must answer 0 either way, even when the disk refuses the write.
  const auto writes = [&](std::string_view name, std::string_view bytes) {
    std::filesystem::last_write_time(file, {});
    EXPECT_EQ(Set(key, name, bytes), 0u);
    return std::filesystem::last_write_time(file) != std::filesystem::file_time_type();
  };
  EXPECT_TRUE(writes("Volume", "")) << "it is new";
  EXPECT_TRUE(writes("Volume", "10"));
  // The same bytes under a name that differs only in case are no change.
  EXPECT_FALSE(writes("VOLUME", "10"));
  EXPECT_TRUE(writes("Volume", "11"));

  std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  EXPECT_FALSE(writes("Volume", "12"));
  std::filesystem::permissions(file, std::filesystem::perms::owner_all);
  // Memory already holds "12" from the write that failed. Comparing with memory alone would skip
  // this write and leave "11" on the disk.
  EXPECT_TRUE(writes("Volume", "12")) << "it is not on the disk yet";
}

// The registry goes on in memory, and the old file stays whole.
TEST_F(RegistryFunctions, SurviveAFileThatCannotBeWritten) {
  PutContents(file, "[hkcu\\mine]\n");
  std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  EXPECT_EQ(Open(kCurrentUser, "mine"), 0u);
  const uint32_t key = Rd32(out);
  EXPECT_EQ(Set(key, "name", "x"), 0u);
  // The new value can be read back although the file below still has its old contents.
  EXPECT_EQ(Query(key, "name", 9), 0u);
  EXPECT_EQ(FileText(file), "[hkcu\\mine]\n");
}

TEST(UserName, IsThatOfAnyPlayer) {
  GuestFiles guest;
  const uint32_t name = guest.Alloc(10);
  // "Player" needs seven bytes with its zero. The first call, given 6, fails with error 122 and
  // stores 7, and the second succeeds with that size.
  const uint32_t size = guest.Words({6});
  EXPECT_EQ(guest.Call("advapi32.dll", "GetUserNameA", name, size), 0u);
  EXPECT_EQ(Rd32(size), 7u);
  EXPECT_EQ(guest.error(), 122u);
  EXPECT_EQ(guest.Call("advapi32.dll", "GetUserNameA", name, size), 1u);
  EXPECT_EQ(GStr(name), "Player");
}

}  // namespace
}  // namespace recomp
