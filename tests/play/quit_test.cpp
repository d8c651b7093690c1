// The window is closed in the middle of something: the program ends at once and loses nothing.
// language_test.cpp does the same to a download.
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "file_contents.h"
#include "held_file.h"
#include "play/title.h"
#include "private_lan.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using namespace title;

// Takes connections and never says a word.
class SilentProxy {
 public:
  SilentProxy() {
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    if (::bind(listener_, any, size) != 0 || ::getsockname(listener_, any, &size) != 0 ||
        ::listen(listener_, SOMAXCONN) != 0) {
      throw std::runtime_error("no free port");
    }
    url_ = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
  }
  ~SilentProxy() {
    for (const int caller : callers_) ::close(caller);
    ::close(listener_);
  }

  const std::string& url() const { return url_; }
  size_t Callers() {
    const int caller = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    if (caller >= 0) callers_.push_back(caller);
    return callers_.size();
  }

 private:
  const int listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  std::vector<int> callers_;
  std::string url_;
};

// The title returns from its entry point here. The other tests end through ExitProcess.
class Quitting : public testing::Test {
 protected:
  Quitting() {
    game.title_arguments = "return";
    game.variables["QV_LAYOUT"] = "800";
  }

  Session game{800, 600};
};

TEST_F(Quitting, DuringTheIntro) {
  // Its driver has threads and exit handlers of its own, and Mesa's leaks a few bytes.
  game.variables["QV_GFX"] = "gpu";
  game.variables["ASAN_OPTIONS"] += ":detect_leaks=0";
  game.Start();
  ASSERT_TRUE(game.Logs("title: intro"));
  ExpectCleanEnd(game);
  EXPECT_TRUE(game.Logs("title: the end"));
  EXPECT_EQ(game.Log().find("ExitProcess"), std::string::npos);
}

TEST_F(Quitting, WhileServersHang) {
  for (const char* panel : {"update", "whatsnew"}) {
    SCOPED_TRACE(panel);
    SilentProxy proxy;
    game.variables["https_proxy"] = proxy.url();
    game.variables["QV_TEST_SETTINGS"] = panel;
    game.Start();
    game.SkipIntro();
    // The list of translations is asked for at every start.
    ASSERT_TRUE(WaitUntil([&] { return proxy.Callers() >= 2; }));
    ExpectCleanEnd(game);
  }
}

TEST_F(Quitting, RightAfterSavingWithAGuestInTheGame) {
  const PrivateLan lan;
  game.variables["QV_TEST_LAN_PORT"] = std::to_string(lan.port());
  Session guest;
  game.Start();
  game.NewGame();
  game.Key("h");
  guest.Start(Session::Kind::kBare);
  guest.SkipIntro();
  guest.Key("j");
  ASSERT_TRUE(game.Logs("another player has come"));
  ASSERT_TRUE(guest.Logs("another player has come"));

  const std::string saved = game.Save("a");
  game.Key("F2 b Return");
  ExpectCleanEnd(game);
  EXPECT_EQ(Contents(game.overlay() + "/games/a.qvs"), saved);
  EXPECT_EQ(Contents(game.overlay() + "/games/b.qvs").size(), saved.size());
  EXPECT_TRUE(guest.Logs("the other player has gone"));

  game.Start();
  game.SkipIntro();
  game.Key("F3 b Return");
  EXPECT_TRUE(game.Logs("loaded games\\b.qvs"));
}

// Our screens are not among the title's windows, so their places are told here.
class QuittingTheMapPanel : public Quitting {
 protected:
  static constexpr Point kNewMap = {30, 575}, kEditMap = {280, 575};
  static constexpr Point kPanelBorder = {400, 91};
  static constexpr Point kSmall = {105, 150}, kMedium = {163, 150}, kExtraLarge = {290, 150};

  void OpenList() {
    game.Start();
    game.SkipIntro();
    game.Key("n");
    ASSERT_TRUE(game.Logs("the scenario list (data: read)"));
  }

  void Make(Point button, Point size) {
    ASSERT_TRUE(game.Shows(button, kButton));
    game.Click(button);
    ASSERT_TRUE(game.Shows(kPanelBorder, kBorder));
    game.Click(size);
    ASSERT_TRUE(game.Shows(kMedium, kButton));
    game.Key("7 Return");
  }
};

TEST_F(QuittingTheMapPanel, WhileTheLargestMapIsMadeAsAnUpdateAndAnew) {
  OpenList();
  Make(kNewMap, kSmall);
  ASSERT_TRUE(game.Logs("players: made"));
  ASSERT_TRUE(game.Logs("attempts) "));
  const std::string file = game.RestOfLine(), earlier = Contents(file);
  ASSERT_FALSE(earlier.empty());
  ASSERT_TRUE(game.Logs("has 3 entries, selected: rm_"));
  game.Key("Return");

  {
    // The update gets as far as writing.
    PutContents(file + ".part", "half a map");
    const HeldFile part(file + ".part");
    Make(kEditMap, kExtraLarge);
    ASSERT_TRUE(part.WaitForReader());
    ExpectCleanEnd(game);
  }
  EXPECT_TRUE(Contents(file) == earlier);

  OpenList();
  Make(kNewMap, kExtraLarge);
  // The choices are dimmed once it has begun.
  ASSERT_TRUE(WaitUntil([&] { return !Near(game.display().Rgb(kMedium.x, kMedium.y), kButton); }));
  ExpectCleanEnd(game);
  EXPECT_TRUE(Contents(file) == earlier);

  // A quick machine may have finished that one. Whichever is the newest has to be whole.
  OpenList();
  game.Key("Return");
  ASSERT_TRUE(game.Logs("RandomMaps\\ has "));
  game.Key("Down Down Return");
  EXPECT_TRUE(game.Logs("RandomMaps\\rm_"));
  EXPECT_TRUE(game.Logs("title: adventure screen"));
}

}  // namespace
}  // namespace recomp::test
