/*
 * Drives the file picker with a fake zenity, a script that stands for what the player does in the
 * dialog. A pick is begun, then polled until the dialog has ended, and its files are compared as a
 * set, so their order does not matter. The result is kept by the picker itself and outlives a
 * test, which is why the fixture ends with a cancelled pick.
 */
#include "port/install/picker.h"

#include <gtest/gtest.h>

#include <set>

#include "fake_program.h"
#include "wait_until.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace qv::install {
namespace {

using namespace recomp::test;
using Names = std::set<std::string>;

class PickerTest : public testing::Test {
 protected:
  PickerTest() {
    recomp::platform::SetVariable("SDL_FILE_DIALOG_DRIVER", "zenity");
    recomp::platform::SetVariable("QV_LANG", "en");
  }
  // What has been picked stays until the next time.
  ~PickerTest() override { Pick(false, "exit 1"); }

  // Each as "path=name".
  Names Result() const {
    std::vector<PickedFile> files;
    EXPECT_TRUE(WaitUntil([&] { return PickedFiles(&files); }));
    Names names;
    for (const PickedFile& file : files) names.insert(file.path + "=" + file.name);
    return names;
  }

  Names Pick(bool of_folder, const std::string& player) const {
    dialog.Become(player);
    BeginPickFiles(of_folder);
    return Result();
  }

  const FakeProgram dialog{"zenity", ""};
  const TempFolder folder;
#ifdef __SANITIZE_ADDRESS__
  // A member, so that leaks are ignored from here until the fixture is gone, the test's body
  // included.
  __lsan::ScopedDisabler sdl_never_frees_a_dialogs_thread;
#endif
};

TEST_F(PickerTest, AFolderGivesEveryFileBelowIt) {
  const std::string choose = "echo '" + folder.path().string() + "'";
  std::filesystem::create_directory(folder / "Empty");
  // An empty folder is given as itself, with an empty name.
  EXPECT_EQ(Pick(true, choose), Names{folder.path().string() + "="});
  EXPECT_NE(dialog.Calls().find("--directory"), std::string::npos);
  EXPECT_NE(dialog.Calls().find("Choose the installed Varnholt folder"), std::string::npos);

  PutContents(folder / "Data/a.qvr", "");
  std::filesystem::create_symlink("Data/a.qvr", folder / "b");
  std::filesystem::create_symlink("loop", folder / "loop");
  std::filesystem::create_symlink("nowhere", folder / "dangling");
  std::filesystem::create_directory_symlink("Data", folder / "Again");
  // A link to a file counts as a file. The link to itself and the dangling one are left out, and
  // the linked folder is not entered, or Again/a.qvr would be here too.
  const Names files = {folder / "Data/a.qvr=Data/a.qvr", folder / "b=b"};
  EXPECT_EQ(Pick(true, choose), files);
  EXPECT_EQ(Result(), files);
}

TEST_F(PickerTest, FilesComeOnceTheDialogHasEnded) {
  EXPECT_EQ(Result(), Names());
  // The script waits for a file named go, which keeps the dialog open for as long as the test
  // needs to look at the unfinished state.
  dialog.Become("until [ -e '" + folder / "go" +
                "' ]; do sleep 0.01; done; printf '/a/b.exe\\n/a/b-1.bin\\n'");
  BeginPickFiles(false);
  std::vector<PickedFile> untouched(3);
  EXPECT_FALSE(PickedFiles(&untouched));
  EXPECT_EQ(untouched.size(), 3u);
  PutContents(folder / "go", "");
  EXPECT_EQ(Result(), (Names{"/a/b.exe=b.exe", "/a/b-1.bin=b-1.bin"}));
  EXPECT_NE(dialog.Calls().find("--multiple"), std::string::npos);

  EXPECT_EQ(Pick(true, "exit 1"), Names());  // Cancel
  EXPECT_FALSE(PickerFailed());
}

TEST_F(PickerTest, TellsWhenThereIsNoDialog) {
  // The only folder searched for programs is now an empty one, so no dialog can start. That is
  // told apart from Cancel, which gives no files either.
  recomp::platform::SetVariable("PATH", folder.path());
  EXPECT_EQ(Pick(true, ""), Names());
  EXPECT_TRUE(PickerFailed());
}

}  // namespace
}  // namespace qv::install
