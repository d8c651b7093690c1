#include "platform/user_folders.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace recomp::platform {
namespace {

TEST(UserFolders, StayWhereTheyAreWhenTheDataHomeMoves) {
  ::setenv("HOME", "/home/u", 1);
  ::unsetenv("XDG_DATA_HOME");
  LocalDataFolder();
  ::setenv("XDG_DATA_HOME", "/elsewhere", 1);
  EXPECT_EQ(LocalDataFolder(), "/home/u/.local/share");
}

}  // namespace
}  // namespace recomp::platform
