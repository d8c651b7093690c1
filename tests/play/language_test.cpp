// A translation's whole way: from the web server into the game's archives, onto the screen and out.
#include <gtest/gtest.h>

#include "file_contents.h"
#include "https_server.h"
#include "play/title.h"
#include "run_command.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

// Holds a local HTTPS server that hands out the packs, and the game that fetches them. A test
// calls Publish to write the list of translations into the player's folder, starts the game, and
// then looks at its log, its screen and its files.
class Language : public testing::Test {
 protected:
  Language() {
    game.PlayACopy();
    // Lets the game accept the certificate of the test's server.
    game.variables["SSL_CERT_FILE"] = std::getenv("SSL_CERT_FILE");
  }

  // As if the list of translations had been fetched at an earlier start. Each `release` has a pack
  // of its own; gives where it is downloaded to.
  std::string Publish(const std::string& code, const Answer& answer = {},
                      const std::string& release = "") {
    // The release is text added to the end of the sample pack. It changes the digest, and with it
    // the name of the downloaded file.
    const std::string file = SAMPLE_PACKS "/" + code + ".qvp", pack = Contents(file) + release;
    // Taken over the same bytes that are served. sha256sum prints 64 hex digits and then a file
    // name, which is cut off.
    const std::string digest =
        RunCommand("printf %s '" + release + "' | cat '" + file + "' - | sha256sum")
            .output.substr(0, 64);
    PutContents(game.player_folder() + "/languages.json",
                R"({"languages":[{"code":")" + code + R"(","name":"Name","url":")" +
                    server.Serve("/pack", pack, answer) + R"(","sha256":")" + digest +
                    R"(","size":)" + std::to_string(pack.size()) + "}]}");
    return game.player_folder() + "/packs/" + code + "-" + digest.substr(0, 12) + ".qvp";
  }

  // Starts the game with that saved choice, and gives the width of a button's label in its menu.
  int WidthOfOptionsIn(const std::string& code) {
    PutContents(game.player_folder() + "/language", code);
    game.Start();
    EXPECT_NE(game.Log().find("qv: language " + code + " ("), std::string::npos);
    game.SkipIntro();
    const Box button = game.Window("Options");
    EXPECT_TRUE(game.Shows(title::Face(button), title::kButton));
    // Leaves out the button's edge, so that only the label is measured: a button of 100 by 30 is
    // searched in its inner 80 by 18.
    const Box face = {button.l + 10, button.t + 6, button.r - 10, button.b - 6};
    std::optional<Box> label;
    EXPECT_TRUE(WaitUntil([&] { return (label = game.Find(title::kInk, face)).has_value(); }));
    game.Keep("language-" + code);
    EXPECT_EQ(game.Quit(), 0);
    return label ? label->r - label->l : 0;
  }

  std::string Texts() const { return Contents(game.game_folder() + "/Data/text.qvr"); }

  const HttpsServer server;
  Session game;
};

TEST_F(Language, TheMenuIsTranslatedAndEnglishAgainAfterwards) {
  const std::string original = Texts();
  const int english = WidthOfOptionsIn("en");

  Publish("ru");
  // More than a quarter wider: if the English label had 40 pixels, this one would need at least
  // 51.
  EXPECT_GT(WidthOfOptionsIn("ru"), english * 5 / 4);  // "Настройки"
  EXPECT_FALSE(Texts().starts_with(original));

  EXPECT_EQ(WidthOfOptionsIn("en"), english);
  // Only the beginning is compared, so the file may have grown at its end.
  EXPECT_TRUE(Texts().starts_with(original));
}

TEST_F(Language, ClosingAStalledDownloadEndsTheProgramAndKeepsTheChoice) {
  const std::string original = Texts(), choice = game.player_folder() + "/language";
  Publish("ru", {.stall_at = 100});
  PutContents(choice, "ru");
  game.Launch();
  // The window has to be closed in the middle of the download, so both a request at the server and
  // an active window are waited for.
  ASSERT_TRUE(WaitUntil([&] {
    return !server.Requests().empty() && game.TryXdotool("getactivewindow").exit_code == 0;
  }));
  title::ExpectCleanEnd(game);
  EXPECT_EQ(game.Log().find("title: started"), std::string::npos);
  EXPECT_EQ(Contents(choice), "ru");
  // Compared outside the macro, so that a failure does not print two whole archives.
  EXPECT_TRUE(Texts() == original);

  // Now the pack is served whole, and the choice kept from before is enough to bring up the
  // language.
  Publish("ru");
  game.Start();
  EXPECT_NE(game.Log().find("qv: language ru ("), std::string::npos);
}

TEST_F(Language, ANewReleaseIsDownloadedWhileTheGameIsPlayed) {
  const auto start = [&] {
    game.Start();
    EXPECT_NE(game.Log().find("qv: language ru ("), std::string::npos);
  };
  const std::string first = Publish("ru");
  PutContents(game.player_folder() + "/language", "ru");
  start();
  EXPECT_EQ(game.Quit(), 0);

  // Another release has another digest, so this pack gets a path of its own beside the first.
  const std::string next = Publish("ru", {.stall_at = 100}, "newer"), part = next + ".part";
  start();
  EXPECT_TRUE(WaitUntil([&] { return std::filesystem::exists(part); }));
  title::ExpectCleanEnd(game);

  Publish("ru", {}, "newer");
  start();
  EXPECT_TRUE(WaitUntil([&] { return std::filesystem::exists(next); }));
  // This run started with the old pack, which has to stay until the game is started again.
  EXPECT_TRUE(std::filesystem::exists(first));
  EXPECT_EQ(game.Quit(), 0);

  start();
  EXPECT_FALSE(std::filesystem::exists(first));
}

}  // namespace
}  // namespace recomp::test
