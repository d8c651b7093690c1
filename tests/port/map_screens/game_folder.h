// A guest whose game folder holds the stand-in for the game's data, and what a test adds to it.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <vector>

#include "file_contents.h"
#include "game_data/resource_maker.h"
#include "port/game_art/game_art.h"
#include "port/game_art/loader.h"
#include "runtime/guest_process.h"
#include "test_look.h"
#include "wait_until.h"

namespace qv {

// Install comes first and Load after it, since the loader reads what is in the folder by then.
class GameFolderTest : public testing::Test {
 protected:
  void Install(std::vector<recomp::test::Entry> art, bool with_catalog = true) {
    if (with_catalog) {
      std::filesystem::copy(SYNTHETIC_GAME, guest.game_dir(),
                            std::filesystem::copy_options::recursive);
    }
    recomp::test::PutContents(guest.game_dir() / "Data/new.qvr", Archive(art));
  }
  static recomp::test::Entry FontOf(int size) {
    return {"font.prose." + std::to_string(size) + ".qvd", random_map::BlockFontResource()};
  }
  static LoadState Load() {
    StartLoading();
    // kFailed also ends the wait, which rests on the order of the states: the finished ones are
    // not below kAllRead.
    recomp::test::WaitUntil([] { return GameDataState() >= LoadState::kAllRead; });
    return GameDataState();
  }

  // Must stay above `overlay`, whose initializer asks the guest for its folder.
  recomp::GuestProcess guest;
  const std::filesystem::path overlay = guest.data_dir() / "install";
};

}  // namespace qv
