/*
 * Downloads a pack from a local HTTPS server and checks what lands at the target, what stays in
 * the .part file beside it and which byte ranges were asked for. The pack is 100 bytes longer than
 * one piece of 4,000,000, so a full download takes two requests, and cutting or stalling the
 * second shows what is kept of the first. The target may change only once the size and the digest
 * are right; until then an older file there stays as it was.
 */
#include "port/install/download.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <functional>
#include <future>
#include <random>

#include "base/digests.h"
#include "display.h"
#include "full_disk.h"
#include "https_server.h"

namespace {

bool g_disk_has_no_size = false;

}  // namespace

// In place of the C library's, because simple file systems say that they have no size.
extern "C" int statvfs(const char* path, struct statvfs* disk) noexcept {
  // The program's own statvfs is found before the C library's, so the real one has to be reached
  // by its other name. The cast relies on both structures having the same layout, as they do on
  // 64-bit Linux.
  if (!g_disk_has_no_size) return ::statvfs64(path, reinterpret_cast<struct statvfs64*>(disk));
  *disk = {};
  return 0;
}

namespace qv::install {
namespace {

using namespace recomp::test;
using Ranges = std::vector<std::string>;

class DownloadTest : public testing::Test {
 protected:
  // The generator starts from its default seed, so the bytes are the same in each run, yet varied
  // enough for a misplaced piece to change the digest.
  static std::string Noise() {
    std::string bytes(4'000'100, 0);
    std::ranges::generate(
        bytes, [random = std::minstd_rand()]() mutable { return static_cast<char>(random()); });
    return bytes;
  }

  std::string Fetch(const std::string& url) {
    return Download(url, pack.size(), digest, target, task);
  }
  bool Arrived() const { return Contents(target) == pack && !std::filesystem::exists(part); }

  // Since the last call.
  Ranges Asked() {
    Ranges ranges;
    // `seen` carries over from call to call. The range is what follows the last '=' of a logged
    // request; if there is no '=', npos + 1 is 0 and the whole line is given.
    for (const auto requests = server.Requests(); seen < requests.size(); ++seen) {
      ranges.push_back(requests[seen].substr(requests[seen].rfind('=') + 1));
    }
    return ranges;
  }

  const HttpsServer server;
  const TempFolder folder;
  const std::string target = folder / "packs/uk.qvp", part = target + ".part";
  const std::string pack = Noise(), digest = Sha256Hex(pack.data(), pack.size());
  const std::string first = "0-3999999", second = "4000000-4000099";
  Task task;
  size_t seen = 0;
};

TEST_F(DownloadTest, GoesOnWhereItWasCutOff) {
  // The cut comes 50 bytes into the second piece. Those 50 bytes are not built upon: the same
  // range is asked for three times in all before the download gives up.
  EXPECT_EQ(Fetch(server.Serve("/p", pack, {.cut_at = 4'000'050})), "network error");
  EXPECT_EQ(Asked(), (Ranges{first, second, second, second}));
  EXPECT_FALSE(std::filesystem::exists(target));

  EXPECT_EQ(Fetch(server.Serve("/moved", "", {.redirect = server.Serve("/p", pack)})), "");
  // The first piece is still in the .part file, so just the last 100 bytes are asked for, once at
  // the address that redirects and once at the one it leads to.
  EXPECT_EQ(Asked(), (Ranges{second, second}));
  EXPECT_TRUE(Arrived());
  EXPECT_EQ(task.done, pack.size());
}

TEST_F(DownloadTest, ArrivesWhileTheGameRuns) {
  DownloadInBackground(server.Serve("/p", pack), pack.size(), digest, target);
  EXPECT_TRUE(WaitUntil([&] { return Arrived(); }));
}

TEST_F(DownloadTest, MakesTheBestOfWhatLiesThere) {
  struct Case {
    std::string left;
    bool ranges;
    Ranges asked;
  };
  // A complete file needs no request, and one that is too long is started over. After 100 wrong
  // bytes the download goes on at 100, fails the digest and starts over; but if the server ignores
  // ranges, its answer is the whole pack and one request is enough.
  const Case cases[] = {
      {pack, true, {}},
      {pack + "x", true, {first, second}},
      {std::string(100, 'x'), true, {"100-4000099", first, second}},
      {std::string(100, 'x'), false, {"100-4000099"}},
  };
  for (const Case& c : cases) {
    PutContents(target, "an older release");
    PutContents(part, c.left);
    EXPECT_EQ(Fetch(server.Serve("/p", pack, {.ranges = c.ranges})), "");
    EXPECT_EQ(Asked(), c.asked);
    EXPECT_TRUE(Arrived());
  }
}

TEST_F(DownloadTest, WritesToNoFileThatOnlyBearsThePartsName) {
  const std::string other = folder / "other", pipe = folder / "pipe";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  // A link, a second name of the same file, a link to nothing and a pipe: opening any of them for
  // writing would change a foreign file, create one, or wait for a reader. The pipe is moved and
  // not copied, so its case can run just once.
  const std::function<void()> traps[] = {
      [&] { std::filesystem::create_symlink(other, part); },
      [&] { std::filesystem::create_hard_link(other, part); },
      [&] { std::filesystem::create_symlink(folder / "missing", part); },
      [&] { std::filesystem::rename(pipe, part); },
  };
  PutContents(target, "an older release");
  for (const auto& set : traps) {
    SCOPED_TRACE(&set - traps);
    PutContents(other, "the player's");
    set();
    EXPECT_EQ(Fetch(server.Serve("/p", pack)), "");
    EXPECT_TRUE(Arrived());
    EXPECT_TRUE(Contents(other) == "the player's");
    EXPECT_FALSE(std::filesystem::exists(folder / "missing"));
  }
}

TEST_F(DownloadTest, PutsNothingElseIntoPlace) {
  const std::string wrong_size = "the file on the server has another size";
  const std::pair<std::string, std::string> cases[] = {
      {server.Url("/missing"), "HTTP 404"},
      {server.Serve("/short", "x"), wrong_size},
      {server.Serve("/long", pack + pack, {.ranges = false}), wrong_size},
      {server.Serve("/other", pack.substr(1) + "x"), "the file is damaged (wrong SHA-256 digest)"},
  };
  PutContents(target, "an older release");
  for (const auto& [url, why] : cases) {
    EXPECT_EQ(Fetch(url), why);
    EXPECT_EQ(Contents(target), "an older release");
    // Bytes left here would be continued by the next download and spoil it.
    EXPECT_EQ(Contents(part).size(), 0u);
  }
}

TEST_F(DownloadTest, LeavesAFullDiskToTheSavedGames) {
  const std::string url = server.Serve("/p", pack);
  // The limit is lower than the first piece, so the write fails midway, and the room already taken
  // has to be given back.
  const FullDisk disk(1'000'000);
  EXPECT_EQ(Fetch(url), "File too large");
  EXPECT_EQ(std::filesystem::file_size(part), 0u);
}

TEST_F(DownloadTest, FetchesNothingThatTheDiskHasNoRoomFor) {
  const std::string url = server.Serve("/p", pack);
  PutContents(part, pack.substr(0, 100));
  // The 100 bytes already there are taken off what is needed, which leaves the capacity plus 1:
  // too much even for an empty disk.
  const uint64_t too_much = std::filesystem::space(folder.path()).capacity + 101;
  EXPECT_EQ(Download(url, too_much, digest, target, task), "No space left on device");
  EXPECT_EQ(Asked(), Ranges());
  EXPECT_EQ(std::filesystem::file_size(part), 0u);
}

TEST_F(DownloadTest, ArrivesWhereTheRoomCannotBeTold) {
  g_disk_has_no_size = true;
  EXPECT_EQ(Fetch(server.Serve("/p", pack)), "");
  g_disk_has_no_size = false;
  EXPECT_TRUE(Arrived());
}

TEST_F(DownloadTest, WindowShowsItAndEscapeCancelsAStalledOne) {
  Display display;
  display.StartWindowManager();
  const std::string url = server.Serve("/p", pack, {.stall_at = 4'000'050});
  auto player = std::async(std::launch::async, [&] {
    // Two requests mean that the first piece is complete and the second one hangs, so the target
    // is surely in use when the other download tries it.
    WaitUntil([&] { return server.Requests().size() == 2; });
    Task other;
    EXPECT_EQ(Download(url, pack.size(), digest, target, other),
              "another Kestrune is downloading the same file");
    RunCommand(
        "xdotool search --sync --onlyvisible --name Kestrune windowactivate --sync; xdotool key "
        "Escape");
  });
  EXPECT_EQ(DownloadWithProgress("Ukrainian translation", url, pack.size(), digest, target),
            "cancelled");
  player.get();
  EXPECT_EQ(Contents(part).size(), 4'000'000u);

  EXPECT_EQ(DownloadWithProgress("Again", server.Serve("/p", pack), pack.size(), digest, target),
            "");
  EXPECT_TRUE(Arrived());
}

TEST(DownloadWithProgress, NeedsADisplay) {
  for (const char* name :
       {"DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR", "SDL_VIDEO_DRIVER", "SDL_VIDEODRIVER"})
    ::unsetenv(name);
  EXPECT_EQ(DownloadWithProgress("", "https://kestrune.invalid/", 1, "", TempFolder() / "a"),
            "no video");
}

}  // namespace
}  // namespace qv::install
