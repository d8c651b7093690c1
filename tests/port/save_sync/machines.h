// Machines that share a folder, and files of a chosen age.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "file_contents.h"
#include "port/save_sync/folder_pass.h"
#include "temp_folder.h"

namespace qv::test {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using namespace recomp::test;

// The tests' clock stands still.
inline const fs::file_time_type kNow = fs::file_time_type::clock::now();

inline void Put(const fs::path& file, const std::string& contents, std::chrono::nanoseconds age) {
  PutContents(file, contents);
  fs::last_write_time(file, kNow - age);
}

// The same half a second from now, while a pass is running.
inline std::jthread PutSoon(const fs::path& file, const std::string& contents,
                            std::chrono::nanoseconds age) {
  return std::jthread([=] {
    std::this_thread::sleep_for(500ms);
    Put(file, contents, age);
  });
}

// Those directly in the folder, with their contents.
using Files = std::map<std::string, std::string>;
inline Files FilesIn(const fs::path& folder) {
  Files files;
  std::error_code missing;
  for (const auto& entry : fs::directory_iterator(folder, missing)) {
    if (entry.is_regular_file()) files[entry.path().filename()] = Contents(entry);
  }
  return files;
}

// In memory: these tests make thousands of durable copies.
struct Folder : TempFolder {
  Folder() : TempFolder("/dev/shm") {}
};

struct Machine {
  const Folder data;
  const fs::path install = data / "install", games = install / "games";

  // As if the game had changed nothing lately.
  void Rest() const {
    std::error_code none;
    fs::last_write_time(GamesFolder(data.path()), kNow - 1h, none);
  }

  // The status, from its first count on.
  std::string Pass(const fs::path& shared, std::chrono::seconds later = 0s) const {
    Rest();
    const std::string status = SyncFolderPass(data.path(), shared, nullptr, nullptr, kNow + later);
    return status.substr(status.rfind(", ", status.find(" sent")) + 2);
  }
};

// For trials that wait for seconds: they all do so at once.
template <class Case, size_t kCount>
void TryAtOnce(const Case (&cases)[kCount], const std::function<void(const Case&)>& trial) {
  std::vector<std::jthread> trials;
  for (const Case& c : cases) {
    trials.emplace_back([&] {
      SCOPED_TRACE(&c - cases);
      trial(c);
    });
  }
}

}  // namespace qv::test
