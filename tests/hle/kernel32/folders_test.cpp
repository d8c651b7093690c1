/*
 * Tests the guest's view of folders: searching, attributes, making, removing, moving and copying.
 * The guest sees one tree made of several layers, the game's folder, the overlay and optionally a
 * translation, and names match in any case. Tests fill the layers from the host's side, act
 * through kernel32 calls and then look at the layers again. Changes may land only in the overlay,
 * so the game's own files can be covered by others but not altered. The fixture's helpers turn a
 * whole search or a failed call into one value to compare.
 */
#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "hle/guest_files.h"
#include "hle/kernel32/paths.h"
#include "hle/kernel32/wildcards.h"

namespace recomp {
namespace {

namespace fs = std::filesystem;

// The size of WIN32_FIND_DATAA, in which the name starts at byte 44, after the attributes, dates
// and sizes.
constexpr uint32_t kFindDataSize = 320;
constexpr uint32_t kFileName = 44;

class Folders : public testing::Test {
 protected:
  // The names that a search finds, one after the other; "error N" when there are none.
  std::string Find(std::string_view pattern) {
    const uint32_t search = guest.Kernel("FindFirstFileA", pattern, found);
    if (search == kNoHandle) return "error " + std::to_string(guest.error());
    std::string names = GStr(found + kFileName);
    while (guest.Kernel("FindNextFileA", search, found)) names += " " + GStr(found + kFileName);
    // A search has to end with 18, ERROR_NO_MORE_FILES; any other error would mean that it broke
    // off early.
    EXPECT_EQ(guest.error(), 18u);
    EXPECT_TRUE(guest.Kernel("FindClose", search));
    // A closed search must be refused as an invalid handle.
    EXPECT_FALSE(guest.Kernel("FindNextFileA", search, found));
    EXPECT_EQ(guest.error(), 6u);
    return names;
  }
  uint32_t Attributes(std::string_view path) { return guest.Kernel("GetFileAttributesA", path); }

  // Calls the function and gives 0, or its last error when it fails.
  template <class... Args>
  uint32_t Error(const char* function, const Args&... args) {
    // The last error is asked for only after a failure, so an old one is not mistaken for the
    // result of a call that succeeded.
    return guest.Kernel(function, args...) ? 0 : guest.error();
  }

  GuestFiles guest;
  // This and the paths below are initialised from guest, which must therefore be declared first.
  const uint32_t found = guest.Alloc(kFindDataSize);
  const fs::path game = guest.game_dir();
  const fs::path overlay = guest.overlay();
};

TEST(WildcardMatch, TakesStarsAndQuestionMarks) {
  // A pattern has to cover the whole text. In "aXbXbXc" the star must be able to pass over a "b",
  // and a star may also stand for nothing, as in "a**" on "a".
  const std::vector<std::tuple<const char*, const char*, bool>> kCases = {
      {"*", "", true},
      {"*", "a.b", true},
      {"*.qvs", "a.qvs", true},
      {"*.qvs", "a.qvs.bak", false},
      {"?.txt", "a.txt", true},
      {"?.txt", ".txt", false},
      {"a*b*c", "aXbXbXc", true},
      {"a*b*c", "aXbXbX", false},
      {"a**", "a", true},
      {"", "", true},
      {"", "a", false},
      {"ab", "abc", false},
      {"a?", "a", false},
  };
  for (const auto& [pattern, text, matches] : kCases) {
    EXPECT_EQ(WildcardMatch(pattern, text), matches) << pattern << " on " << text;
  }
  // A naive search takes longer than the universe for this one.
  EXPECT_FALSE(WildcardMatch("*a*a*a*a*a*a*a*a*a*a*a*a*b", std::string(5000, 'a')));
}

TEST_F(Folders, ListTheUnionOfTheirLayers) {
  PutContents(game / "Maps/a.TXT", "game's");
  PutContents(game / "Maps/b.txt", "");
  PutContents(game / "Maps/C.qvc", "");
  PutContents(game / "Maps/d", "");
  PutContents(overlay / "MAPS/A.txt", "mine");
  SetTranslationFiles(guest.data_dir() / "translation");
  PutContents(guest.data_dir() / "translation/maps/B.TXT", "");

  // Each name is listed once although two layers have it. The overlay's A.txt hides the game's
  // a.TXT, and the translation's B.TXT hides b.txt.
  EXPECT_EQ(Find("Maps\\*.txt"), "A.txt B.TXT");
  // "*.*" finds everything, even "d", which has no dot.
  EXPECT_EQ(Find("maps\\*.*"), ". .. A.txt B.TXT C.qvc d");
  EXPECT_EQ(Find("Maps\\?"), ". d");
  // With a backslash at the end, the search finds the folder itself and not what is in it.
  EXPECT_EQ(Find("C:\\VARNHOLT\\MAPS\\"), "MAPS");
  EXPECT_EQ(Find("Maps\\*.sav"), "error 2");
  EXPECT_EQ(Find("Nowhere\\*"), "error 2");
  SetTranslationFiles("");

  const uint32_t search = guest.Kernel("FindFirstFileA", "maps\\a.txt", found);
  EXPECT_EQ(Rd32(found), 0x80u);
  EXPECT_EQ(Rd32(found + 32), 4u) << "the size is that of the overlay's file";
  guest.Kernel("FindClose", search);
}

TEST_F(Folders, ListNamesInOrderWhateverTheirCase) {
  for (const char* name : {"delta", "Alpha", "charlie", "Bravo", "!first"})
    PutContents(game / name, "");
  // The two dot entries lead the list, although "!" comes before "." in ASCII.
  EXPECT_EQ(Find("*"), ". .. !first Alpha Bravo charlie delta");
}

TEST_F(Folders, TellTheAttributesOfFiles) {
  PutContents(game / "read only", "");
  fs::permissions(game / "read only", fs::perms::owner_read);
  PutContents(overlay / ".hidden", "12345");
  fs::create_directories(overlay / "Saves");
  // The attributes are 0x01 for read-only, 0x02 for hidden, 0x10 for a folder and 0x80 for a
  // normal file, so a hidden file gives 0x82.
  const std::pair<const char*, uint32_t> kCases[] = {
      {"READ ONLY", 0x01}, {".hidden", 0x82}, {"saves", 0x10}, {"C:\\Varnholt", 0x10}};
  for (const auto& [path, attributes] : kCases) EXPECT_EQ(Attributes(path), attributes) << path;
  // The second path goes through a file as though it were a folder, so the path is at fault (3)
  // and not the name (2).
  for (const auto& [path, error] : {std::pair{"missing", 2u}, {"read only\\x", 3u}}) {
    EXPECT_EQ(Attributes(path), 0xFFFFFFFF);
    EXPECT_EQ(guest.error(), error);
  }
  EXPECT_TRUE(guest.Kernel("GetFileAttributesExW", u".HIDDEN", 0, found));
  EXPECT_EQ(Rd32(found), 0x82u);
  // The high half of the size comes first, so in a 64-bit read the 5 bytes appear in the upper
  // half.
  EXPECT_EQ(Rd64(found + 28), 5ull << 32);
}

TEST_F(Folders, AreMadeAndRemovedInTheOverlayOnly) {
  fs::create_directories(game / "Maps");
  EXPECT_EQ(Error("CreateDirectoryA", "maps", 0), 183u);
  // "New" does not exist either, so both levels are made by one call.
  EXPECT_EQ(Error("CreateDirectoryA", R"(C:\Varnholt\New\Deep)", 0), 0u);
  EXPECT_TRUE(fs::is_directory(overlay / "New/Deep"));
  EXPECT_EQ(Error("RemoveDirectoryA", "new"), 5u) << "it is not empty";
  EXPECT_EQ(Error("RemoveDirectoryW", u"new\\deep"), 0u);
  // What a crash left behind is no file to the guest.
  PutContents(overlay / "New/game.sav.kestrune-part", "half a g");
  // This succeeds although the host's folder still holds the leftover part.
  EXPECT_EQ(Error("RemoveDirectoryA", "new"), 0u);
  // Only the game has this folder, so there is nothing in the overlay to remove.
  EXPECT_EQ(Error("RemoveDirectoryA", "maps"), 2u);
  PutContents(overlay / "file", "");
  EXPECT_EQ(Error("RemoveDirectoryA", "file"), 3u);
  EXPECT_EQ(Error("DeleteFileA", "file"), 0u);
  fs::create_directories(overlay / "empty");
  EXPECT_EQ(Error("DeleteFileA", "empty"), 5u) << "a folder is no file, also when it is empty";
  EXPECT_TRUE(fs::exists(game / "Maps"));
}

TEST_F(Folders, AreTheSameByWideAndNarrowNames) {
  EXPECT_EQ(Error("CreateDirectoryW", u"Zoë", 0), 0u);
  // EB is "ë" in Windows-1252, as 80 below is "€", so the narrow name meets the folder just made
  // by its wide one.
  EXPECT_EQ(Error("CreateDirectoryA", "Zo\xEB", 0), 183u);
  EXPECT_TRUE(guest.Save("Zo\xEB\\5\x80.sav", "game"));
  EXPECT_EQ(FileText(overlay / "Zoë/5€.sav"), "game");
  EXPECT_EQ(Error("DeleteFileW", u"Zoë\\5€.SAV"), 0u);
  EXPECT_TRUE(fs::is_empty(overlay / "Zoë"));
  EXPECT_EQ(Error("DeleteFileW", u"Zoë\\5€.SAV"), 2u);
}

TEST_F(Folders, KeepTheGamesOwnFiles) {
  PutContents(game / "own", "own");
  PutContents(overlay / "mine", "mine");
  const auto before = Snapshot(game);
  EXPECT_EQ(Error("DeleteFileA", "own"), 5u);
  EXPECT_EQ(Error("MoveFileA", "own", "new"), 5u);
  EXPECT_EQ(Error("MoveFileA", "mine", "own"), 183u);
  // Flag 1 allows replacing, and the overlay's file then covers the game's. Deleting it uncovers
  // the original again.
  EXPECT_EQ(Error("MoveFileExW", u"mine", u"own", 1), 0u);
  EXPECT_EQ(guest.Load("own"), "mine");
  EXPECT_EQ(Error("DeleteFileA", "own"), 0u);
  EXPECT_EQ(guest.Load("own"), "own");
  EXPECT_EQ(Snapshot(game), before);
}

TEST_F(Folders, CopyFilesWhole) {
  PutContents(game / "own", "own");
  PutContents(overlay / "mine", "mine");
  // A last argument of 1 forbids overwriting a file, and 0 allows it.
  EXPECT_EQ(Error("CopyFileA", "OWN", "copy", 1), 0u);
  EXPECT_EQ(FileText(overlay / "copy"), "own");
  EXPECT_EQ(Error("CopyFileA", "mine", "copy", 1), 80u);
  EXPECT_EQ(Error("CopyFileA", "mine", "copy", 0), 0u);
  EXPECT_EQ(FileText(overlay / "copy"), "mine");
  EXPECT_EQ(Error("CopyFileA", "mine", "own", 1), 0u) << "only the game's folder has it";
  EXPECT_EQ(Error("CopyFileA", "missing", "copy", 0), 2u);
  // Onto itself.
  for (const char* name : {"mine", "MINE", R"(C:\Varnholt\.\Mine)"}) {
    // Refused with 32, ERROR_SHARING_VIOLATION, however the name is spelled; the contents are
    // checked afterwards because copying a file onto itself could empty it.
    EXPECT_EQ(Error("CopyFileA", "mine", name, 0), 32u) << name;
  }
  EXPECT_EQ(FileText(overlay / "mine"), "mine");
  EXPECT_EQ(FileText(overlay / "copy"), "mine");

  fs::permissions(overlay / "copy", fs::perms::owner_read);
  // That the target exists is noticed before its being read-only; once overwriting is allowed, the
  // latter gives 5, ERROR_ACCESS_DENIED.
  EXPECT_EQ(Error("CopyFileA", "own", "copy", 1), 80u);
  EXPECT_EQ(Error("CopyFileA", "own", "copy", 0), 5u);
}

TEST_F(Folders, LieOnOneFixedDrive) {
  const uint32_t text = guest.Text("------");
  // "C:\" needs five bytes with its own null and the one that ends the list. A buffer that is too
  // small is left untouched and the call returns 5; on success it returns 4, without the last
  // null.
  EXPECT_EQ(guest.Kernel("GetLogicalDriveStringsA", 4, text), 5u);
  EXPECT_EQ(GStr(text), "------");
  EXPECT_EQ(guest.Kernel("GetLogicalDriveStringsA", 5, text), 4u);
  // The sixth byte shows that nothing was written past the end; the explicit length keeps the
  // nulls in the comparison.
  EXPECT_EQ(std::string(reinterpret_cast<char*>(GPtr(text)), 6), std::string("C:\\\0\0-", 6));

  const uint32_t name = guest.Text("------");
  const uint32_t numbers = guest.Words({0, 0, 0});
  const uint32_t system = guest.Text("------");
  // The volume's name has room for one character and a null, while the five bytes for "NTFS" are
  // just enough.
  EXPECT_TRUE(guest.Kernel("GetVolumeInformationA", "C:\\", name, 2, numbers, numbers + 4,
                           numbers + 8, system, 5));
  EXPECT_EQ(GStr(name), "Q") << "cut to the buffer";
  EXPECT_EQ(GStr(system), "NTFS");
  EXPECT_EQ(Rd32(numbers), 0x1DEADD51u);
  EXPECT_EQ(Rd32(numbers + 4), 255u);
}

}  // namespace
}  // namespace recomp
