/*
 * Checks the way from the browser to a stored token: finding the login code in copied text,
 * waiting for it on the clipboard, and saving the token so that it can be read back but is not
 * legible in its file. The tests share one player folder, because its place is settled once in a
 * process; it is emptied whenever a test asks for it.
 */
#include "port/install/sign_in.h"

#include <SDL3/SDL_init.h>
#include <gtest/gtest.h>

#include "display.h"
#include "fake_program.h"
#include "port/folders.h"

namespace qv::install {
namespace {

using namespace recomp::test;
namespace fs = std::filesystem;

// The storage folder is worked out once in a process.
const std::string& OwnPlayerFolder() {
  // Static, because the folder must exist as long as the process uses its path. The variable has
  // to be set before the first call of PlayerFolder, and the comparison comes before the deletion,
  // so that a path settled earlier is not wiped.
  static const TempFolder home;
  recomp::platform::SetVariable("XDG_DATA_HOME", home.path());
  static const std::string player = home / "Kestrune/player";
  if (PlayerFolder() != player) throw std::logic_error("this would touch a real player's folder");
  fs::remove_all(player);
  return player;
}

TEST(SignIn, FindsTheCodeOnlyInTheAddressOfSuccess) {
  // The code runs from the first "code=" to the next & or to #, wherever the word of success
  // stands. The search does not look at what comes before, so zipcode=1 gives 1.
  const std::pair<const char*, const char*> cases[] = {
      {"https://a/on_login_success?origin=client&code=aB-3", "aB-3"},
      {"https://a/on_login_success?code=x&origin=client", "x"},
      {"code=x#on_login_success", "x"},
      {"https://a/on_login_success?zipcode=1&code=2", "1"},
      {"https://a/on_login_success?code=", ""},
      {"https://a/on_login_success", ""},
      {"https://a/shop?code=x", ""},
  };
  for (const auto& [text, code] : cases) EXPECT_EQ(CodeIn(text), code) << text;
}

TEST(SignIn, OpensTheBrowserAndWatchesTheClipboard) {
  const fs::path data_home = fs::path(OwnPlayerFolder()).parent_path().parent_path();
  // Moves the variable after the storage folder is settled. The browser must still get the old
  // value, which its script writes down.
  recomp::platform::SetVariable("XDG_DATA_HOME", "/moved");
  Display display;
  display.StartWindowManager();
  const TempFolder folder;
  const FakeProgram browser("xdg-open", "echo $XDG_DATA_HOME >'" + folder / "data home" + "'");
  recomp::platform::SetVariable("SDL_VIDEO_DRIVER", "x11");
  ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO));

  const auto sign_in = [&](const std::string& copied, std::chrono::milliseconds patience) {
    PutContents(folder / "copied", copied);
    const Child owner("xclip -quiet -selection clipboard '" + folder / "copied" + "' 2>/dev/null");
    // Not from a thread: SDL forks for its message box, and would take that thread's pipes along.
    const Child player("sh -c 'while xdotool key Return; do sleep 0.05; done' 2>/dev/null");
    return GogLoginCode("https://kestrune.invalid/?a=1;b", patience);
  };
  // This address lacks the word of success, so the wait lasts until the 300 ms are over.
  EXPECT_EQ(sign_in("https://a/shop?code=1", std::chrono::milliseconds(300)), "");
  EXPECT_EQ(sign_in("https://a/on_login_success?code=2", std::chrono::minutes(1)), "2");
  SDL_Quit();
  EXPECT_TRUE(
      WaitUntil([&] { return Contents(folder / "data home") == data_home.string() + "\n"; }));
  EXPECT_TRUE(browser.Calls().starts_with("https://kestrune.invalid/?a=1;b\n"));
}

TEST(Token, IsStoredForThisUserAloneAndNeverInTheClear) {
  const std::string player = OwnPlayerFolder(), file = player + "/gog.token";
  EXPECT_EQ(LoadToken(), "");
  // The long token comes first, so the shorter one has to replace it without a remainder.
  for (const std::string& token : {std::string(5000, 't'), std::string("a-refresh-token")}) {
    SaveToken(token);
    EXPECT_EQ(LoadToken(), token);
    EXPECT_EQ(Contents(file).find(token.substr(0, 8)), std::string::npos);
  }
  // The folder itself, then gog.token and token.key.
  EXPECT_EQ(RunCommand("cd '" + player + "' && stat -c %a . *").output, "700\n600\n600\n");

  SaveToken("");
  EXPECT_EQ(fs::file_size(file), 0u);
  EXPECT_EQ(LoadToken(), "");
}

TEST(Token, APlainOneIsReadAndADamagedOneSignsOut) {
  const std::string player = OwnPlayerFolder(), file = player + "/gog.token";
  PutContents(file, "plain\n");
  EXPECT_EQ(LoadToken(), "plain\n");
  PutContents(file, std::string(5000, 'p'));
  // A plain token is cut at 4,096 characters, unlike a sealed one, which came back with 5,000
  // above.
  EXPECT_EQ(LoadToken(), std::string(4096, 'p'));

  SaveToken("token");
  const std::string sealed = Contents(file);
  // Flips one bit of byte i, then cuts the file to its first i bytes: either way no part of the
  // token may come back. Byte 0 is left out, so nothing is promised for a change there.
  for (size_t i = 1; i < sealed.size(); ++i) {
    std::string changed = sealed;
    changed[i] ^= 1;
    for (const std::string& damaged : {changed, sealed.substr(0, i)}) {
      PutContents(file, damaged);
      EXPECT_EQ(LoadToken(), "") << i;
    }
  }
  PutContents(file, sealed);
  fs::remove(player + "/token.key");
  EXPECT_EQ(LoadToken(), "");
}

TEST(Token, SigningOutRemovesAFileThatCannotBeWritten) {
  const std::string file = OwnPlayerFolder() + "/gog.token";
  SaveToken("token");
  // The folder can still be written, and that is enough to remove the file.
  fs::permissions(file, fs::perms::owner_read);
  SaveToken("");
  EXPECT_EQ(LoadToken(), "");
}

}  // namespace
}  // namespace qv::install
