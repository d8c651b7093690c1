/*
 * Runs CopyGame on a small made-up game in a temporary folder and checks the text it returns,
 * which is empty on success. The fixture lays out the source and resets the shared list of
 * accepted digests, so that a test can bend one thing, copy, and then compare both trees or look
 * for leftovers. A refusal is judged by how its message starts and by the storage folder, where
 * nothing but the lock file may stay.
 */
#include "port/install/copy_game.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <future>

#include "base/digests.h"
#include "file_contents.h"
#include "held_file.h"
#include "platform/files.h"
#include "port/build_settings.h"
#include "run_command.h"
#include "temp_folder.h"

namespace qv::install {
namespace {

using namespace recomp::test;
namespace fs = std::filesystem;

class CopyGameTest : public testing::Test {
 protected:
  CopyGameTest() {
    PutContents(source + "/Varnholt.EXE", "MZ");
    PutContents(source + "/Data/a.qvr", std::string(700'000, 'a') + "end");
    PutContents(source + "/Data/Карты/empty", "");
    // The digest that fits stands second, so a copy passes only if the list is searched past its
    // first entry. It is set anew here because Build() outlives a test and one of them clears the
    // list.
    Build().game_digests = {std::string(64, '0'), Sha256Hex("MZ", 2)};
  }

  std::string Copy() {
    Task own;
    return CopyGame(source, storage, "en", own);
  }
  // diff follows links, so a link in the source equals the plain file made from it, while an empty
  // folder missing from the copy still counts as a difference.
  bool Installed() const {
    return RunCommand("diff -r '" + source + "' '" + storage + "/game'").exit_code == 0;
  }

  void ExpectRefusal(const std::string& why, const std::string& start) const {
    EXPECT_TRUE(why.starts_with(start)) << why;
    for (const std::string& name : recomp::platform::NamesIn(storage))
      EXPECT_EQ(name, "install.lock");
  }

  const TempFolder folder;
  std::string source = folder / "Varnholt", storage = folder / "share/Kestrune";
};

TEST_F(CopyGameTest, CopiesEverythingAndKeepsWhatWasInTheWay) {
  fs::permissions(source + "/Data/a.qvr", fs::perms::owner_read);
  fs::create_symlink("Data/a.qvr", source + "/link");
  fs::create_directories(source + "/games/none yet");
  // The leftover in game.part must not end up in the game. The folder game is moved aside, to
  // game.old2 because game.old1 is taken.
  PutContents(storage + "/game.part/of a killed run", "");
  PutContents(storage + "/game/notes", "mine");
  PutContents(storage + "/game.old1/notes", "older");

  Task task;
  EXPECT_EQ(CopyGame(source, storage, "en", task), "");
  EXPECT_TRUE(Installed());
  // The executable has 2 bytes and a.qvr 700,003, which count twice because the link is copied as
  // a file: 2 + 2 * 700,003.
  EXPECT_EQ(task.total, 1'400'008u);
  EXPECT_EQ(task.done, task.total);
  EXPECT_FALSE(fs::is_symlink(storage + "/game/link"));
  EXPECT_NE(fs::status(storage + "/game/Data/a.qvr").permissions() & fs::perms::owner_write,
            fs::perms::none);
  EXPECT_EQ(Contents(storage + "/game.old1/notes"), "older");
  EXPECT_EQ(Contents(storage + "/game.old2/notes"), "mine");
}

TEST_F(CopyGameTest, CopiesToAnotherKindOfFileSystem) {
  const TempFolder memory("/dev/shm");
  storage = memory / "Kestrune";
  EXPECT_EQ(Copy(), "");
  EXPECT_TRUE(Installed());
}

TEST_F(CopyGameTest, TakesOnlyAnAcceptedExecutableUnlessNoneIsListed) {
  PutContents(source + "/Varnholt.EXE", "MZ patched");
  ExpectRefusal(Copy(), "This varnholt.exe is not the version");
  Build().game_digests.clear();
  EXPECT_EQ(Copy(), "");
}

TEST_F(CopyGameTest, RefusesWhatWouldBeHalfAGame) {
  // The link leads to the folder that holds the source itself, so following it would go round
  // without end.
  fs::create_directory_symlink(folder.path(), source + "/Movies");
  ExpectRefusal(Copy(), "Movies is a link to a folder.");
  fs::remove(source + "/Movies");
  fs::create_symlink("loop", source + "/Data/loop");  // which not even root can read
  ExpectRefusal(Copy(), "Data/loop cannot be read.");
  source += "/Data";
  ExpectRefusal(Copy(), "This folder does not hold varnholt.exe.");
}

TEST_F(CopyGameTest, NeverWritesIntoTheSource) {
  storage = source + "/Kestrune";
  ExpectRefusal(Copy(), "Kestrune keeps its own files in");
  EXPECT_FALSE(fs::exists(storage));

  // Here the source bears the name that a copy uses for its unfinished folder, with a slash at the
  // end to make the comparison harder. Clearing that folder for a new copy would delete the
  // player's game.
  storage = folder.path();
  fs::rename(source, folder / "game.part");
  source = folder / "game.part/";
  EXPECT_TRUE(Copy().starts_with("Kestrune keeps its own files in"));
  EXPECT_EQ(Contents(source + "Varnholt.EXE"), "MZ");
}

TEST_F(CopyGameTest, SaysHowMuchRoomItNeeds) {
  const uint64_t megabytes = fs::space(folder.path()).capacity / 1'000'000 + 1;
  // The executable's 2 bytes make this a whole number of megabytes, just above what the entire
  // disk can hold.
  fs::resize_file(source + "/Data/a.qvr", megabytes * 1'000'000 - 2);  // a hole
  ExpectRefusal(Copy(), "The game needs " + std::to_string(megabytes) + " MB in " + storage);
}

TEST_F(CopyGameTest, AWriteThatFailsLeavesNothing) {
  ::signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  ::getrlimit(RLIMIT_FSIZE, &before);
  // a.qvr is longer than this limit. As the signal is ignored, the write returns an error and does
  // not end the process.
  const rlimit small = {500'000, before.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &small);
  const std::string why = Copy();
  ::setrlimit(RLIMIT_FSIZE, &before);
  ExpectRefusal(why, "Kestrune cannot write to " + storage);
}

TEST_F(CopyGameTest, CancelLeavesNothingAndASecondInstallerWaitsItsTurn) {
  const HeldFile held(source + "/Data/a.qvr");
  Task task;
  auto copy = std::async(std::launch::async, [&] { return CopyGame(source, storage, "en", task); });
  EXPECT_TRUE(held.WaitForReader());
  EXPECT_TRUE(Copy().starts_with("Another Kestrune is installing"));
  // Set while the copy is still stuck on the held file, so that it cannot finish before it sees
  // the request.
  task.cancel = true;
  held.Release();
  ExpectRefusal(copy.get(), kCancelled);
}

}  // namespace
}  // namespace qv::install
