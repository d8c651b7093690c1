// The small functions around the windows: texts, the system's answers, folders, the old Winsock.
#include <array>
#include <filesystem>
#include <fstream>
#include <random>

#include "hle/kernel32/paths.h"
#include "hle/shell32/command_line.h"
#include "hle/user32/fixture.h"

namespace recomp::hle::user32 {
namespace {

using Answers = Windows;

TEST_F(Answers, WsprintfFormats) {
  // Also checks that the length returned is that of the text written.
  const auto print = [&](const char* format, const auto&... args) {
    const uint32_t length = User("wsprintfA", out, format, args...);
    EXPECT_EQ(length, GStr(out).size());
    return GStr(out);
  };
  EXPECT_EQ(print("%d %u %#x %08X %+.3hi", -1, -1, 255, 255, 7),
            "-1 4294967295 0xff 000000FF +007");
  // A 64-bit number takes two argument words, the low one first: 1 and 2 make 0x200000001. Reading
  // only one word would shift the arguments after it.
  EXPECT_EQ(print("%I64d %llx %ld", -1, 0x7FFFFFFF, 1, 2, 3), "9223372036854775807 200000001 3");
  // A null string prints as "(null)". Wide text is turned into the ANSI code page, where the euro
  // sign is 0x80 and a letter it lacks becomes a question mark.
  EXPECT_EQ(print("%s|%-5s|%.2s|%ls|%S", 0, "ab", "abcdef", u"€", u"Ж"), "(null)|ab   |ab|\x80|?");
  // A character is cut to its low byte, 0x41, and gets no padding. Formats that are not known are
  // copied as they stand and take no argument, so the 4 is left for the last %d. An unfinished one
  // at the end prints nothing.
  EXPECT_EQ(print("%5c%5%%-3q%n%*d%d%-", 0x141, 4), "A%%-3q%n%*d4");
  // One field is held to 511 characters and the whole text to 1023, which with its zero fills 1024
  // bytes.
  EXPECT_EQ(print("%600d", 1).size(), 511u);
  EXPECT_EQ(print("%500d%500d%500d%99999999999d", 1, 2, 3, 4).size(), 1023u);
}

TEST_F(Answers, DescribeAPlainDesktop) {
  EXPECT_EQ(User("RegisterWindowMessageA", "Ping"), 0xC000u);
  // Names that differ only in case share a number; the next new name, even an empty one, gets the
  // next.
  EXPECT_EQ(User("RegisterWindowMessageA", "PING"), 0xC000u);
  EXPECT_EQ(User("RegisterWindowMessageA", ""), 0xC001u);
  EXPECT_EQ(User("GetSysColor", 30), 0xF0F0F0u);
  EXPECT_EQ(User("GetSysColor", 31), 0u);
  EXPECT_EQ(User("SystemParametersInfoA", 48, 0, out, 0), 1u);
  EXPECT_EQ(Rd<Rect>(out), (Rect{0, 0, 1024, 768}));
  // The address is that of the rectangle's last two words. The first of them, 1024, stays and only
  // the second is cleared.
  EXPECT_EQ(User("SystemParametersInfoA", 58, 0, out + 8, 0), 1u);
  EXPECT_EQ(Rd<Rect>(out), (Rect{0, 0, 1024, 0}));
  // A metric that is known answers quietly, and only the unknown one warns.
  EXPECT_EQ(LogOf([&] { User("GetSystemMetrics", 23), User("GetSystemMetrics", 1000); }),
            "warning: GetSystemMetrics(1000): returning 0\n");

  guest.Call("gdi32.dll", "GetTextMetricsA", 0, out);
  EXPECT_EQ(Rd32(out + 28), 400u);
  // The low word holds four characters, from the lowest byte: first 0x20, last 0xFF, default 0x3F
  // and break 0x20.
  EXPECT_EQ(Rd64(out + 44), 0x26000000'203FFF20u);
  // Two codes write two widths, and the 3 and 0 left by the metrics stay. The range ends at the
  // highest 32-bit number, so a loop that counts up to and including it would wrap round.
  guest.Call("gdi32.dll", "GetCharWidthA", 0, 0xFFFFFFFE, 0xFFFFFFFF, out);
  EXPECT_EQ(Rd<Rect>(out), (Rect{7, 7, 3, 0}));
  EXPECT_EQ(guest.Call("gdi32.dll", "CreateSolidBrush", 0), 0x00E00020u);
}

TEST_F(Answers, SystemParametersWriteOnlyTheirOwnWord) {
  const std::array<uint32_t, 4> cases[] = {
      // action, result, the two words that were 9
      {3, 1, 0, 9},  {16, 1, 0, 9}, {98, 1, 0, 9}, {104, 1, 3, 9}, {50, 1, 9, 0}, {52, 1, 9, 0},
      {17, 1, 9, 9}, {51, 1, 9, 9}, {53, 1, 9, 9}, {59, 1, 9, 9},  {1, 0, 9, 9}};
  for (const auto& row : cases) {
    // Both words start as 9, so any word still 9 was not written.
    const uint32_t words = guest.Words({9, 9});
    const uint32_t result = User("SystemParametersInfoA", row[0], 0, words, 0);
    EXPECT_EQ((std::array{row[0], result, Rd32(words), Rd32(words + 4)}), row);
    // A null address must give the same answer without a write.
    EXPECT_EQ(User("SystemParametersInfoA", row[0], 0, 0, 0), result);
  }
}

TEST_F(Answers, ImagesAreOnlyHandles) {
  std::ofstream(guest.game_dir() / "Hand.cur") << "x";
  // The file is called Hand.cur, so the lookup ignores case. The flag 0x10 loads from a file.
  EXPECT_EQ(User("LoadImageA", 0, "hand.cur", 2, 0, 0, 0x10), 0x30010u);
  EXPECT_EQ(User("LoadImageA", 0, "foot.cur", 2, 0, 0, 0x10), 0u);
  EXPECT_EQ(GetLastError(), 2u);
  // The handle of a numbered resource holds its id in the low 16 bits, under a prefix for its
  // kind: 32512 is 0x7F00. Higher bits of the id are dropped, as with the menu below.
  EXPECT_EQ(User("LoadImageA", 0, 32512, 2, 0, 0, 0), 0x17F00u);
  EXPECT_EQ(User("LoadIconA", 0, 32512), 0x27F00u);
  EXPECT_EQ(User("LoadMenuA", 0, 0x10065), 0xA20065u);
}

TEST_F(Answers, ABoxThatCannotBeShownAnswersByItself) {
  EnsureSdlVideo();
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY"}) ::unsetenv(name);
  // The low digit, 6, chooses Cancel, Try Again and Continue, and 0x100 makes the second the
  // default. The answer is therefore 10, Try Again.
  EXPECT_EQ(User("MessageBoxA", 0, "", "", 0x106), 10u);
  EXPECT_EQ(User("MessageBoxA", 0, "", "", 0x30F), 1u);
}

TEST_F(Answers, StringsCompareByTheirUnits) {
  // The answers are 1 for less, 2 for equal and 3 for greater. The flag 1 ignores case.
  EXPECT_EQ(guest.Kernel("CompareStringA", 0, 1, "abc", -1, "ABC", -1), 2u);
  EXPECT_EQ(guest.Kernel("CompareStringA", 0, 0, "abc", -1, "ABC", -1), 3u);
  // Case is folded upwards: A is 0x41 and sorts before the underscore at 0x5F, while a small a,
  // 0x61, would sort after it. The next line shows that accented letters are not folded.
  EXPECT_EQ(guest.Kernel("CompareStringA", 0, 1, "a", -1, "_", -1), 1u);
  EXPECT_EQ(guest.Kernel("CompareStringA", 0, 1, "\xE9", -1, "\xC9", -1), 3u);
  // A length of 3 takes in the terminating zero, so that text is longer than the two units found
  // with -1.
  EXPECT_EQ(guest.Kernel("CompareStringW", 0, 0, u"ab", 3, u"ab", -1), 3u);
  EXPECT_EQ(guest.Kernel("CompareStringW", 0, 0, u"z", 0, u"a", 1), 1u);
}

TEST_F(Answers, FoldersExistWhenTheyAreNamed) {
  // 0x1A is the application data folder, and 0x8000 asks for it to be created.
  EXPECT_EQ(guest.Call("shfolder.dll", "SHGetFolderPathA", 0, 0x801A, 0, 0, out), 0u);
  const std::string folder = GStr(out);
  EXPECT_EQ(folder, R"(C:\Documents and Settings\Player\Application Data)");
  EXPECT_EQ(guest.Call("shfolder.dll", "SHGetFolderPathW", 0, 0x14, 0, 0, out), 0x80070057);
  const uint32_t saved_games = guest.Words({0x4C5C32FF, 0x43B0BB9D, 0x722DB4B5, 0xA4AA4EE5});
  EXPECT_EQ(guest.Call("shell32.dll", "SHGetKnownFolderPath", saved_games, 0, 0, out), 0u);
  EXPECT_EQ(GWStr(Rd32(out)), uR"(C:\Users\Player\Saved Games)");

  // Opening a file does not make its folder, so the rows about it below hold only if
  // SHGetFolderPathA made the folder.
  std::ofstream(HostPath(folder + "\\file", PathAccess::kWrite)) << "x";
  // The rows run in order: the fourth finds the folder that the third made, under another case and
  // the other slash. A relative path is 161, a file in the way 80, and a file used as a parent 3.
  const std::pair<std::string, uint32_t> made[] = {
      {"a\\b", 161},           {folder, 183},
      {folder + "/a/b", 0},    {folder + "\\A\\B", 183},
      {folder + "\\file", 80}, {folder + "\\file\\a", 3}};
  for (const auto& [path, error] : made) {
    EXPECT_EQ(guest.Call("shell32.dll", "SHCreateDirectoryExA", 0, path, 0), error) << path;
  }
}

// As programs quote an argument for Windows.
std::u16string Quoted(const std::u16string& argument) {
  std::u16string quoted = u"\"";
  size_t backslashes = 0;
  for (const char16_t unit : argument) {
    // Backslashes in front of a quote are doubled and one more escapes the quote. For one
    // backslash and a quote, one is already written and two are added, which makes three.
    if (unit == u'"') quoted.append(backslashes + 1, u'\\');
    backslashes = unit == u'\\' ? backslashes + 1 : 0;
    quoted += unit;
  }
  // The run at the end is doubled, or its last backslash would escape the closing quote.
  return quoted.append(backslashes, u'\\') + u'"';
}

TEST_F(Answers, CommandLinesAreSplitAsTheyWereJoined) {
  using Arguments = std::vector<std::u16string>;
  EXPECT_EQ(win32::SplitCommandLine(u""), Arguments{u""});
  // In the program's name a backslash does not escape, so the name ends at the second quote and c
  // starts a new argument. Later backslashes with no quote after them stay as they are, a doubled
  // quote inside quotes gives one quote, and an unclosed quote runs to the end.
  EXPECT_EQ(win32::SplitCommandLine(uR"("a b\"c d\\e "f""g"h "i)"),
            (Arguments{u"a b\\", u"c", u"d\\\\e", u"f\"gh", u"i"}));
  // A fixed seed gives the same lines on each run, so a failure can be repeated.
  std::mt19937 random(5);
  for (int round = 0; round < 1000; ++round) {
    Arguments arguments{u"game"};
    std::u16string line = u"game";
    // Stops one time in four, so a line may have no arguments at all; the loop inside may likewise
    // leave an argument empty.
    while (random() % 4) {
      std::u16string& argument = arguments.emplace_back();
      while (random() % 6) argument += u"a \t\\\""[random() % 5];
      line += u" " + Quoted(argument);
    }
    ASSERT_EQ(win32::SplitCommandLine(line), arguments);
  }
  const uint32_t list = guest.Call("shell32.dll", "CommandLineToArgvW", u"a bc", out);
  EXPECT_EQ(Rd32(out), 2u);
  EXPECT_EQ(GWStr(Rd32(list + 4)), u"bc");
  // The list ends with a null pointer after its last argument.
  EXPECT_EQ(Rd32(list + 8), 0u);
}

TEST_F(Answers, TheOldWinsockKnowsOnlyThisHost) {
  const auto call = [&](const char* ordinal, auto... args) {
    return guest.Call("wsock32.dll", ordinal, args...);
  };
  EXPECT_EQ(call("#115", 0x202, out), 0u);
  // Version 2.2 was asked for. The low half answers 1.1 as the version in use, and the high half
  // 2.2 as the highest.
  EXPECT_EQ(Rd32(out), 0x02020101u);
  EXPECT_EQ(GStr(out + 261), "Running");
  EXPECT_EQ(Rd32(out + 390), 0xFFBB7FFF);
  // The host's name has nine characters, so ten bytes are the least that hold it. It stays at
  // `out` for the lookup below.
  EXPECT_EQ(call("#57", out, 9), 0xFFFFFFFF);
  EXPECT_EQ(call("#57", out, 10), 0u);
  // Offset 12 of the answer is the list of addresses; its first entry points to the address
  // itself.
  const uint32_t address = Rd32(Rd32(Rd32(call("#52", out) + 12)));
  EXPECT_EQ(GStr(call("#11", address)), "127.0.0.1");
  EXPECT_EQ(call("#10", "127.0.0.1"), address);
  // Only numbers are converted here; a name gives -1.
  EXPECT_EQ(call("#10", "localhost"), 0xFFFFFFFF);
  // The 16-bit form swaps only the low half, 0x5678, and drops the rest.
  EXPECT_EQ(call("#9", 0x12345678), 0x7856u);
  EXPECT_EQ(call("#14", 0x12345678), 0x78563412u);
}

}  // namespace
}  // namespace recomp::hle::user32
