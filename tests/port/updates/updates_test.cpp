/*
 * Checks how releases are compared, described, looked up and downloaded. Version order, plain
 * notes and wrapping are tested as plain functions. The rest asks a local server and follows the
 * program's path: a check yields an update, which is handed to the download, and the list of
 * releases is fetched apart from both. That work goes on in the background and leaves its result
 * in a current state, so the fixture starts it, waits for the state to settle and returns a copy.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/files.h"
#include "port/menu/release_notes.h"
#include "port/updates/releases.h"
#include "port/updates/update.h"
#include "port/updates/version.h"
#include "test_repository.h"

namespace qv {
namespace {

using namespace recomp::test;
using Names = std::vector<std::string>;

// Every pair is compared both ways, so versions of one list must not be newer than each other
// either. Parts count as numbers, which puts 0.5.10 after 0.5.9; what is no number counts as zero,
// so 1..1 comes after 1. The 20 digits at the end must not wrap round to something small.
TEST(Versions, AreOrderedByTheirNumbers) {
  // From old to new; those in one list are the same version.
  const std::vector<Names> order = {{"", "v", "beta", "0.-3", "0. 7"},
                                    {"0.5.6", "v0.5.6", "0.5.6.0", "0.5.6."},
                                    {"0.5.9"},
                                    {"0.5.10"},
                                    {"0.5.99"},
                                    {"0.6"},
                                    {"1.0-beta", "1"},
                                    {"1..1"},
                                    {"99999999999999999999"}};
  for (size_t i = 0; i < order.size(); ++i) {
    for (size_t k = 0; k < order.size(); ++k) {
      for (const std::string& a : order[i]) {
        for (const std::string& b : order[k]) EXPECT_EQ(Newer(a, b), i > k) << a << " " << b;
      }
    }
  }
}

TEST(ReleaseNotes, LoseTheirMarkdown) {
  // Bullets need a space after the sign, and table rows a bar in the first column. Runs of blank
  // lines shrink to one and vanish at both ends. Double asterisks go before backticks: "**-
  // item**" still becomes a bullet, while the asterisks that meet once a backtick is gone stay.
  const std::pair<const char*, const char*> cases[] = {
      {"- one\r\n  - two\n* three\n-four", "• one\n    – two\n* three\n-four"},
      {"a **bold** `word`", "a bold word"},
      {"\n \n\na\n\n  \n\nb\n\n\n", "a\n\nb"},
      {"a\n| x | y |\n|---|\n |b", "a\n |b"},
      {"**- item**\n``\n*`*", "• item\n\n**"},
      {"", ""}};
  for (const auto& [markdown, plain] : cases) EXPECT_EQ(PlainNotes(markdown), plain);
}

TEST(ReleaseNotes, HangBehindTheirBullets) {
  const app_ui::Writer writer(16, "en", false, nullptr);
  const auto wrap = [&](const char* line, const char* widest) {
    return menu::WrapNote(writer, line, writer.Width(widest));
  };
  // The second argument is a text whose width is the limit. Continued lines are indented by four
  // spaces behind a bullet and by eight behind a nested one. A word wider than the limit gets a
  // line of its own and sticks out.
  EXPECT_EQ(wrap("aa bb cc", "aa bb"), (Names{"aa bb", "cc"}));
  EXPECT_EQ(wrap("• aa bb cc", "• aa bb"), (Names{"• aa bb", "    cc"}));
  EXPECT_EQ(wrap("  – aa bb", "  – aa"), (Names{"  – aa", "        bb"}));
  EXPECT_EQ(wrap("• endless word", "• en"), (Names{"•", "    endless", "    word"}));
  EXPECT_EQ(wrap("", "a"), Names{""});
}

class UpdatesTest : public testing::Test, protected TestRepository {
 protected:
  // Relies on the state having left its old value by the time the starting call returns; otherwise
  // the previous result would be taken for the new one.
  static Update Outcome() {
    EXPECT_TRUE(WaitUntil([] {
      const Upd state = CurrentUpdate()->state;
      return state != Upd::kChecking && state != Upd::kDownloading;
    }));
    return *CurrentUpdate();
  }
  static Update Check() { return CheckForUpdates(), Outcome(); }
  // Checks first, since the download takes the file's address, size and digest from the update
  // found.
  static Update Download() { return DownloadUpdate(Check()), Outcome(); }
  static ReleaseList List() {
    FetchReleases();
    EXPECT_TRUE(WaitUntil([] { return CurrentReleases()->state != kWnLoading; }));
    return *CurrentReleases();
  }
  Names Downloads() const {
    Names names = recomp::platform::NamesIn(home / "Downloads");
    // Sorted, so that comparisons do not hang on the order in which the folder is listed.
    std::ranges::sort(names);
    return names;
  }
};

TEST_F(UpdatesTest, CheckFailsOnAnythingButARelease) {
  // Nothing is served yet, so the request itself finds no release.
  EXPECT_EQ(Check().state, Upd::kFailed);
  const std::string sound = R"({"tag_name": "v0.5.6"})";
  const std::pair<std::string, Answer> answers[] = {{sound, {.status = 403}},
                                                    {sound, {.cut_at = 5}},
                                                    {sound + "x", {}},
                                                    {R"({"tag_name": ""})", {}},
                                                    {"[]", {}}};
  for (const auto& [body, answer] : answers) {
    server.Serve(kLatest, body, answer);
    EXPECT_EQ(Check().state, Upd::kFailed) << body;
  }
  // The same body now passes, which shows that the status, the cut and the added letter were what
  // failed above.
  server.Serve(kLatest, sound);
  EXPECT_EQ(Check().state, Upd::kLatest);
}

TEST_F(UpdatesTest, CheckPicksTheLastFileForThisPlatformAndNoStrangePage) {
  // Both name prefixes are accepted, and the later match wins. The last two entries fail by
  // platform and by prefix. A page that is a file address gives way to the repository's own list
  // of releases.
  server.Serve(kLatest, R"({"tag_name": "v0.5.10", "html_url": "file:///bin/sh", "assets": [
      {"name": "kestrune-1-linux-x86_64.tar.gz", "browser_download_url": "first"},
      {"name": "Varnholt-1-linux-x86_64.tar.gz", "browser_download_url": "second"},
      {"name": "kestrune-1-windows-x86_64.zip", "browser_download_url": "platform"},
      {"name": "other-1-linux-x86_64.tar.gz", "browser_download_url": "prefix"}]})");
  const Update update = Check();
  EXPECT_EQ(update.state, Upd::kNewer);
  EXPECT_EQ(update.file.url, "second");
  EXPECT_EQ(update.page, Build().repository_url + "/releases");
}

TEST_F(UpdatesTest, DownloadNeverReplacesAFile) {
  // The digest is in capitals and must match all the same. The saved name comes from the end of
  // the address, not from the asset's name.
  Publish(server.Serve("/get/new.tar.gz", "abc"), R"(, "size": 3, "digest":
      "sha256:BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD")");
  EXPECT_EQ(Download().saved_as, "new.tar.gz");
  // The number 2 is taken by a file that the program did not write, so the next free number is
  // used.
  PutContents(home / "Downloads/new 2.tar.gz", "mine");
  EXPECT_EQ(Download().saved_as, "new 3.tar.gz");
  EXPECT_EQ(Downloads(), (Names{"new 2.tar.gz", "new 3.tar.gz", "new.tar.gz"}));
  EXPECT_EQ(Contents(home / "Downloads/new 2.tar.gz"), "mine");
  EXPECT_EQ(Contents(home / "Downloads/new 3.tar.gz"), "abc");
}

TEST_F(UpdatesTest, DownloadStaysInItsFolder) {
  // The address ends in a slash and offers no name, so one is built from the tag. Slashes, the
  // backslash and the colon become underscores, and the dots lose their meaning as a path.
  DownloadUpdate({.tag = "/../..\\a:b", .file = {server.Serve("/get/", "abc")}});
  EXPECT_EQ(Outcome().state, Upd::kDone);
  EXPECT_EQ(Downloads(), Names{"kestrune-_.._.._a_b-linux-x86_64.tar.gz"});
}

TEST_F(UpdatesTest, BadDownloadLeavesNothing) {
  const HttpsServer plain(HttpsServer::kPlainHttp);
  const std::string sound = server.Serve("/sound", "abc"), open = plain.Serve("/open", "abc");
  // Unencrypted addresses are refused both directly and behind a redirect. The body has three
  // bytes, so the sizes 2 and 4 miss it on either side.
  const std::pair<std::string, std::string> files[] = {
      {open, ""},
      {server.Serve("/moved", "", {.redirect = open}), ""},
      {server.Url("/missing"), ""},
      {server.Serve("/empty", ""), ""},
      {server.Serve("/cut", "abc", {.cut_at = 2}), ""},
      {sound, R"(, "size": 2)"},
      {sound, R"(, "size": 4)"},
      {sound, R"(, "digest": "sha256:00")"}};
  for (const auto& [url, more] : files) {
    Publish(url, more);
    EXPECT_EQ(Download().state, Upd::kFailed) << url << more;
  }
  EXPECT_EQ(Downloads(), Names{});
  // Plain addresses are turned down before a request is sent, not after the answer.
  EXPECT_EQ(plain.Requests(), Names{});

  // A plain file now stands where the folder should be. The download itself is sound, so the
  // outcome is kNotSaved, with the folder and a reason to show.
  PutContents(home / "Downloads", "no folder");
  Publish();
  const Update unsaved = Download();
  EXPECT_EQ(unsaved.state, Upd::kNotSaved);
  EXPECT_EQ(unsaved.folder, home / "Downloads");
  EXPECT_NE(unsaved.error, "");
}

TEST_F(UpdatesTest, ListIsFetchedUntilItIsThere) {
  server.Serve(kList, "{}");
  EXPECT_EQ(List().state, kWnFailed);
  // Drafts and prereleases are passed over, but the entry without members takes a place. The five
  // are therefore v0.5.6, v0.4, the empty one, v0.3 and v0.2, and v0.1 no longer fits.
  server.Serve(kList, R"([{"tag_name": "v8", "draft": true}, {"tag_name": "v7", "prerelease": true},
      {"tag_name": "v0.5.6", "body": "- `a`", "published_at": "2026-12-01T10:00:00Z"},
      {"tag_name": "v0.4"}, {}, {"tag_name": "v0.3"}, {"tag_name": "v0.2"}, {"tag_name": "v0.1"}])");
  const ReleaseList list = List();
  ASSERT_EQ(list.recent.size(), 5u);
  EXPECT_EQ(list.recent[0].tag + list.recent[0].text + list.recent[0].date, "v0.5.6• a2026-12-01");
  EXPECT_EQ(list.recent[4].tag, "v0.2");
  EXPECT_FALSE(list.has_newer);
  // A failed list is asked for again, but one that has arrived is kept: this third call sends
  // nothing.
  List();
  EXPECT_EQ(server.Requests().size(), 2u);
}

TEST_F(UpdatesTest, ListIsJudgedByAPretendedVersion) {
  recomp::platform::SetVariable("QV_TEST_VERSION", "0.1");
  server.Serve(kList, R"([{"tag_name": "v0.2"}, {"tag_name": "v0.1"}])");
  EXPECT_TRUE(List().has_newer);
}

}  // namespace
}  // namespace qv
