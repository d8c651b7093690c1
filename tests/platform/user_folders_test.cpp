/*
 * Sets the environment variables from which a user's folders are found, and checks the paths that
 * come back. The first test depends on the order of its calls; the second writes a list of folders
 * into a temporary home.
 */
#include "platform/user_folders.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "file_contents.h"
#include "temp_folder.h"

namespace recomp::platform {
namespace {

TEST(UserFolders, StayWhereTheyAreWhenTheDataHomeMoves) {
  ::setenv("HOME", "/home/u", 1);
  ::unsetenv("XDG_DATA_HOME");
  // Asked for once before the variable changes, since the first answer is the one that has to
  // last.
  LocalDataFolder();
  ::setenv("XDG_DATA_HOME", "/elsewhere", 1);
  EXPECT_EQ(LocalDataFolder(), "/home/u/.local/share");
}

TEST(UserFolders, FollowTheDesktopsList) {
  const test::TempFolder home;
  ::setenv("HOME", home.path().c_str(), 1);
  ::unsetenv("XDG_CONFIG_HOME");
  EXPECT_EQ(DownloadsFolder(), home / "Downloads");
  EXPECT_EQ(DocumentsFolder(), home.path());
  test::PutContents(home / ".config/user-dirs.dirs", R"(# XDG_DOWNLOAD_DIR="/old"
XDG_DOWNLOAD_DIR="$HOME/From the \"net\"/"
XDG_DOCUMENTS_DIR="/papers"
XDG_DOCUMENTS_DIR="relative"
)");
  // The commented line is passed over, $HOME is filled in, and the backslashes and the last slash
  // are gone.
  EXPECT_EQ(DownloadsFolder(), home / "From the \"net\"");
  // The relative path comes later in the list, yet the absolute one stands.
  EXPECT_EQ(DocumentsFolder(), "/papers");
}

}  // namespace
}  // namespace recomp::platform
