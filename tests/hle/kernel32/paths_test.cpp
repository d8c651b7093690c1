/*
 * Follows guest paths from their spelling to the host file they reach. Paths are first made
 * absolute against the guest's current folder, then looked up without regard to letter case in
 * three layers: the overlay, the translation and the game's own folder. Writes end in the data
 * folder, which the tests check by looking at the host's files directly. Each test builds its own
 * GuestFiles and puts files on the host before the guest asks for them.
 */
#include "hle/kernel32/paths.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "hle/guest_files.h"

namespace recomp {
namespace {

namespace fs = std::filesystem;

TEST(GuestPaths, AreMadeAbsoluteAsWindowsDoes) {
  GuestFiles guest;
  fs::create_directories(guest.game_dir() / "Maps");
  // Steps upwards stop at the root of the drive. A path with `c:` but no backslash starts from the
  // current folder, while `d:` has none of its own here and starts from its root.
  const std::pair<const char*, const char*> kCases[] = {
      {R"(c:/Varnholt//Data/../Maps/./a.qvc)", R"(C:\Varnholt\Maps\a.qvc)"},
      {R"(C:\Varnholt\)", R"(C:\Varnholt)"},
      {R"(\Temp\x)", R"(C:\Temp\x)"},
      {R"(C:\..\..\x)", R"(C:\x)"},
      {"C:", R"(C:\)"},
      {"", R"(C:\Varnholt\Maps)"},
      {"a.qvc", R"(C:\Varnholt\Maps\a.qvc)"},
      {"c:a.qvc", R"(C:\Varnholt\Maps\a.qvc)"},
      {"d:a.qvc", R"(D:\a.qvc)"},
      {R"(..\..\..\..\etc)", R"(C:\etc)"},
  };
  // The folder has to exist, hence the one created above; the relative and empty paths in the
  // table count from it.
  EXPECT_TRUE(guest.Kernel("SetCurrentDirectoryA", R"(C:\VARNHOLT\maps\)"));
  EXPECT_TRUE(guest.Kernel("SetCurrentDirectoryA", R"(C:\Varnholt\Maps\)"));
  for (const auto& [path, absolute] : kCases) EXPECT_EQ(AbsGuest(path), absolute) << path;

  PutContents(guest.game_dir() / "file", "");
  // A file is no folder to change to, and error 3 says that the path was not found.
  EXPECT_FALSE(guest.Kernel("SetCurrentDirectoryA", R"(C:\Varnholt\file)"));
  EXPECT_EQ(guest.error(), 3u);
  EXPECT_TRUE(guest.Kernel("SetCurrentDirectoryA", R"(C:\Varnholt)"));
}

TEST(GuestPaths, TellWhereTheFileNameBegins) {
  GuestFiles guest;
  const uint32_t buffer = guest.Alloc(100);
  const uint32_t file = guest.Alloc(4);
  // The answer is the length without the terminator, and the last argument receives the address
  // inside the buffer where the file's own name begins.
  EXPECT_EQ(guest.Kernel("GetFullPathNameA", "a.qvc", 100, buffer, file), 17u);
  EXPECT_EQ(GStr(buffer), R"(C:\Varnholt\a.qvc)");
  EXPECT_EQ(GStr(Rd32(file)), "a.qvc");
  // A bare drive has no file name, so that address becomes 0.
  EXPECT_EQ(guest.Kernel("GetFullPathNameA", "C:", 100, buffer, file), 3u);
  EXPECT_EQ(Rd32(file), 0u);
  // The 17 characters need 18 bytes with the terminator, so nothing may be written and the size
  // needed is returned.
  EXPECT_EQ(guest.Kernel("GetFullPathNameA", "a.qvc", 17, buffer, file), 18u);
  EXPECT_EQ(GStr(buffer), R"(C:\)") << "a name that does not fit must not be written";
}

TEST(GuestPaths, AreTheirOwnLongForm) {
  GuestFiles guest;
  const uint32_t path = guest.Text(R"(..\NOSUCH~1)");
  EXPECT_EQ(guest.Kernel("GetLongPathNameA", path, 0, 0), 12u);
  // Input and output are the same buffer here, which has to work. The file need not exist, and its
  // short-looking name stays as it is.
  EXPECT_EQ(guest.Kernel("GetLongPathNameA", path, path, 12), 11u);
  EXPECT_EQ(GStr(path), R"(..\NOSUCH~1)");
}

TEST(GuestPaths, FindTheStrongestLayer) {
  GuestFiles guest;
  const fs::path game = guest.game_dir();
  const fs::path translation = guest.data_dir() / "translation";
  SetTranslationFiles(translation);
  // The same name is put into one layer after another, from the weakest to the strongest and each
  // time in other letter case; every load must find the newest.
  PutContents(game / "Data/varnholt.QVR", "game");
  EXPECT_EQ(guest.Load(R"(c:\varnholt\DATA\Varnholt.qvr)"), "game");
  PutContents(translation / "DATA/Varnholt.qvr", "translation");
  EXPECT_EQ(guest.Load(R"(c:\varnholt\DATA\Varnholt.qvr)"), "translation");
  PutContents(guest.overlay() / "data/VARNHOLT.qvr", "overlay");
  EXPECT_EQ(guest.Load(R"(c:\varnholt\DATA\Varnholt.qvr)"), "overlay");
  // Deleting removes only the overlay's copy, so the translation shows through again.
  EXPECT_TRUE(guest.Kernel("DeleteFileA", "data/varnholt.qvr"));
  EXPECT_EQ(guest.Load(R"(c:\varnholt\DATA\Varnholt.qvr)"), "translation");
  SetTranslationFiles("");
  EXPECT_EQ(guest.Load(R"(c:\varnholt\DATA\Varnholt.qvr)"), "game");
}

TEST(GuestPaths, KeepAccentsOnTheHost) {
  GuestFiles guest;
  PutContents(guest.game_dir() / "Größe.sav", "size");
  // The literal is split because the E would otherwise be read as another digit of the escape
  // \xDF.
  EXPECT_EQ(guest.Load("GR\xF6\xDF"
                       "E.SAV"),
            "size");
  EXPECT_TRUE(guest.Save("Caf\xE9 \x80.sav", "coffee"));
  EXPECT_EQ(FileText(guest.overlay() / "Café €.sav"), "coffee");
  // "CAFÉ €.sav"
  EXPECT_TRUE(guest.Save("CAF\xC9 \x80.sav", "tea"));
  // The accented capital finds the file with the small letter, so the save replaces its contents
  // instead of making a second file.
  EXPECT_EQ(FileText(guest.overlay() / "Café €.sav"), "tea");
  const uint32_t wide =
      guest.Kernel("CreateFileW", u"Café €.sav", kRead, 0, 0, kOpenExisting, 0, 0);
  EXPECT_EQ(guest.Read(wide), "tea");
  EXPECT_EXIT(guest.Kernel("GetFileAttributesW", u"Ā"), testing::ExitedWithCode(3),
              "path with a character outside Windows-1252 \\(U\\+0100\\): not supported");
}

// Players bring maps with names in any language, or unpacked by old programs.
TEST(GuestPaths, ReachFilesWhoseNamesTheGuestCannotSpell) {
  GuestFiles guest;
  const uint32_t found = guest.Alloc(320);
  // The first name has letters outside Windows-1252; the second has a lone byte 0x81, which is not
  // valid UTF-8.
  for (const char* name : {"Łódź.sav", "M\x81hle.sav"}) {
    const fs::path file = guest.overlay() / name;
    PutContents(file, "old");
    guest.Kernel("FindClose", guest.Kernel("FindFirstFileA", "*.sav", found));
    // Whatever spelling the search returns must lead back to the same host file for reading,
    // overwriting and deleting.
    const std::string listed = GStr(found + 44);
    EXPECT_EQ(guest.Load(listed), "old") << listed;
    EXPECT_TRUE(guest.Save(listed, "new")) << listed;
    EXPECT_EQ(FileText(file), "new");
    EXPECT_TRUE(guest.Kernel("DeleteFileA", listed)) << listed;
    // With this file gone, the search in the next turn can find only its own.
    EXPECT_FALSE(fs::exists(file));
  }
}

// Whatever the guest writes stays in the data folder, and the game's folder stays as it is.
TEST(GuestPaths, LeadNowhereElse) {
  GuestFiles guest;
  PutContents(guest.game_dir() / "Data/a.txt", "original");
  // Taken before any guest write and compared at the end, so that a change anywhere in the game's
  // folder shows.
  const auto game = Snapshot(guest.game_dir());
  const fs::path outside = guest.data_dir().parent_path().parent_path();
  PutContents(outside / "victim", "untouched");
  const std::string kPaths[] = {
      R"(..\..\..\victim)",
      R"(C:\Varnholt\..\..\..\..\victim)",
      R"(C:\Varnholt\Data\..\..\victim)",
      R"(\\.\PhysicalDrive0)",
      R"(\\.\C:\victim)",
      R"(\\?\C:\..\..\victim)",
      R"(\\?\UNC\server\share\victim)",
      R"(\\server\share\..\..\..\victim)",
      R"(\??\C:\victim)",
      "/" + (outside / "victim").string(),
      (outside / "victim").string(),
      "/dev/null",
      R"(.:\..\victim)",
      R"(/:\..\victim)",
      "\xE9:\\victim",
      R"(Z:..\..\victim)",
      R"(C:\Varnholt\Data\a.txt)",
      R"(data\A.TXT\..\..\Data\A.txt)",
      R"(CON)",
      R"(C:\NUL)",
      R"(...\....\victim)",
      R"(a.txt:stream)",
  };
  for (const std::string& path : kPaths) {
    for (const PathAccess access : {PathAccess::kWrite, PathAccess::kUpdate}) {
      // Resolves `..` and links on the host, and also works when the file does not exist yet. The
      // slash added below keeps a neighbouring folder whose name merely begins the same from
      // passing.
      const std::string host = fs::weakly_canonical(HostPath(path, access));
      EXPECT_TRUE(host.starts_with(guest.data_dir().string() + "/")) << path << " is " << host;
    }
    // Strange paths are not refused but redirected: each can be written, read back and deleted
    // like a common file.
    EXPECT_TRUE(guest.Save(path, "written")) << path;
    EXPECT_EQ(guest.Load(path), "written") << path;
    EXPECT_TRUE(guest.Kernel("DeleteFileA", path)) << path;
  }
  EXPECT_EQ(FileText(outside / "victim"), "untouched");
  EXPECT_EQ(Snapshot(guest.game_dir()), game);
}

// An old installer may have made a folder that we name ourselves.
TEST(GuestPaths, FindOurOwnFoldersInAnyLetterCase) {
  GuestFiles guest;
  const fs::path drive = guest.data_dir() / "drive_c";
  PutContents(drive / "Temp/a.txt", "temporary");
  PutContents(drive / "Drive_D/a.txt", "on D:");
  PutContents(drive / "documents and settings/player/MY DOCUMENTS/a.txt", "document");
  const uint32_t path = guest.Alloc(300);
  guest.Kernel("GetTempPathA", 300, path);
  EXPECT_EQ(guest.Load(GStr(path) + "a.txt"), "temporary");
  EXPECT_EQ(guest.Call("shell32.dll", "SHGetFolderPathA", 0, 5, 0, 0, path), 0u);
  EXPECT_EQ(guest.Load(GStr(path) + "\\a.txt"), "document");
  EXPECT_TRUE(guest.Save("D:\\b.txt", "new"));
  // The name was saved by the guest next to this file, so drive D: must have led both times to the
  // folder that was already there.
  EXPECT_EQ(guest.Load("D:\\A.TXT"), "on D:");
  // Still the three folders made above: none was created a second time in our own spelling.
  EXPECT_EQ(std::distance(fs::directory_iterator(drive), {}), 3);
}

TEST(TemporaryFiles, HaveNamesOfTheirOwn) {
  GuestFiles guest;
  const uint32_t name = guest.Alloc(300);
  EXPECT_EQ(guest.Kernel("GetTempPathA", 300, name), 8u);
  EXPECT_EQ(GStr(name), R"(C:\TEMP\)");
  // Left behind by an earlier run.
  PutContents(guest.data_dir() / "drive_c/TEMP/abc2.TMP", "old");
  // Only three letters of the prefix count. The number 0 asks for the first free name and for an
  // empty file under it; the number used is returned.
  EXPECT_EQ(guest.Kernel("GetTempFileNameA", R"(C:\TEMP)", "abcd", 0, name), 1u);
  EXPECT_EQ(GStr(name), R"(C:\TEMP\abc1.TMP)");
  // abc1 was made by the call before and abc2 was left behind, so 3 is the next free number.
  EXPECT_EQ(guest.Kernel("GetTempFileNameA", R"(C:\TEMP)", "abcd", 0, name), 3u);
  EXPECT_EQ(FileText(guest.data_dir() / "drive_c/TEMP/abc3.TMP"), "");
  // A given number is used without looking for a free name or making a file. The name takes its
  // low 16 bits, 2345, while the whole number is returned.
  EXPECT_EQ(guest.Kernel("GetTempFileNameA", "C:\\TEMP\\", "abcd", 0x12345, name), 0x12345u);
  EXPECT_EQ(GStr(name), R"(C:\TEMP\abc2345.TMP)");
  EXPECT_EQ(FileText(guest.data_dir() / "drive_c/TEMP/abc2345.TMP"), "(none)");
}

}  // namespace
}  // namespace recomp
