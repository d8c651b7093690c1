// A copy of the game that make_packs.py writes, and a disk on which things go wrong.
#pragma once

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/little_endian.h"
#include "file_contents.h"
#include "game_data/resource_maker.h"
#include "game_data/resources.h"
#include "port/language/disk.h"
#include "temp_folder.h"

namespace qv::test {

using recomp::test::Contents;
using recomp::test::PutContents;
using recomp::test::TempFolder;

inline std::string PackOf(const std::string& release) {
  return TEST_PACKS "/" + release + ".qvp";
}

// The contents of all files below a folder, by their paths from there.
inline std::map<std::string, std::string> FilesIn(const std::filesystem::path& folder) {
  std::map<std::string, std::string> files;
  std::error_code missing;
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder, missing)) {
    if (file.is_regular_file()) files[file.path().lexically_relative(folder)] = Contents(file);
  }
  return files;
}

// Where the directory of an archive begins, and where it ends.
inline std::pair<size_t, size_t> DirectoryOf(const std::string& archive) {
  const uint8_t* bytes = recomp::AsBytes(archive).data();
  const size_t begin = le::ReadU32(bytes + 4);
  size_t end = begin + 4;
  for (uint32_t left = le::ReadU32(bytes + begin); left > 0; --left) {
    end += 16;
    for (int text = 0; text < 3; ++text) end += 2 + le::ReadU16(bytes + end);
    end += 4;
  }
  return {begin, end};
}

// An archive as a modding tool leaves it: at `place` follow another resource, and a new directory
// with all that was in the old one.
inline std::string WithAddition(std::string archive, const std::string& name,
                                const std::string& contents, size_t place) {
  using recomp::test::Counted, recomp::test::Number;
  const auto [begin, end] = DirectoryOf(archive);
  const size_t count = le::ReadU32(recomp::AsBytes(archive).data() + begin);
  const std::string addition = contents + Number(count + 1, 4) +
                               archive.substr(begin + 4, end - begin - 4) + Number(place, 4) +
                               Number(contents.size(), 4) + std::string(8, 0) + Counted(name) +
                               Counted("") + Counted("") + std::string(4, 0);
  archive.replace(4, 4, Number(place + contents.size(), 4));
  return archive.replace(place, addition.size(), addition);
}

class TestGame : public TempFolder {
 public:
  TestGame() {
    std::filesystem::copy(TEST_PACKS "/game", path(), std::filesystem::copy_options::recursive);
  }

  // Whether every resource reads as one of these releases has it.
  testing::AssertionResult Reads(const std::vector<std::string>& releases,
                                 const std::string& data = "Data") const {
    random_map::Resources resources;
    if (!resources.Open(*this / data, nullptr)) return testing::AssertionFailure() << "no archives";
    for (const auto& [name, english] : FilesIn(TEST_PACKS "/en")) {
      std::vector<uint8_t> bytes;
      if (!resources.Read(name, bytes)) return testing::AssertionFailure() << name << " is lost";
      const std::string text(bytes.begin(), bytes.end());
      const auto has_it = [&text, file = "/" + name](const std::string& release) {
        return text == Contents(TEST_PACKS "/" + release + file);
      };
      if (std::ranges::none_of(releases, has_it)) {
        return testing::AssertionFailure() << name << " reads " << text.substr(0, 20);
      }
    }
    return testing::AssertionSuccess();
  }

  std::string Resource(const std::string& name) const {
    random_map::Resources resources;
    std::vector<uint8_t> bytes;
    resources.Open(*this / "Data", nullptr);
    resources.Read(name, bytes);
    return {bytes.begin(), bytes.end()};
  }

  // Whether the archives begin with every byte of the English ones.
  bool IsRestored() const {
    return std::ranges::all_of(FilesIn(TEST_PACKS "/game"), [this](const auto& file) {
      return Contents(*this / file.first).starts_with(file.second);
    });
  }
};

struct Stopped {};

// Never waits for the real disk. Instead it objects to every order of changes in which a loss of
// power could leave an entry without its data.
class TestDisk : public translation::Disk {
 public:
  using Fd = translation::Fd;

  int stop_after = 0;          // that many changes, with Stopped
  bool lose_power = false;     // then, so that data reads as zeros unless it was flushed
  int fail_at = 0;             // the change of that number
  uint64_t room = UINT64_MAX;  // for files to grow
  int changes = 0;
  uint64_t written = 0;

  bool Write(const Fd& file, uint64_t at, std::string_view bytes) override {
    const bool entry = bytes.size() == 12;
    EXPECT_FALSE((entry ? unflushed_data_ : unflushed_entries_).contains(PathOf(file)));
    (entry ? unflushed_entries_ : unflushed_data_).try_emplace(PathOf(file), at);
    const uint64_t size = *file.Size();
    const bool fits = at + bytes.size() <= size || at + bytes.size() - size <= room;
    if (!fits) bytes = bytes.substr(0, size + room - at);
    // Data may stop anywhere.
    if (!entry &&
        !Change([&] { return Disk::Write(file, at, bytes.substr(0, bytes.size() / 2)); })) {
      return false;
    }
    written += bytes.size();
    const bool done = Change([&] { return Disk::Write(file, at, bytes); });
    room -= *file.Size() - size;
    return done && fits;
  }
  bool Cut(const Fd& file, uint64_t size) override {
    EXPECT_FALSE(unflushed_entries_.contains(PathOf(file)));
    unflushed_data_.erase(PathOf(file));
    return Change([&] { return Disk::Cut(file, size); });
  }
  bool Flush(const Fd& file) override {
    return Change([&] {
      unflushed_data_.erase(PathOf(file));
      unflushed_entries_.erase(PathOf(file));
      return true;
    });
  }
  bool Replace(const std::string& path, std::string_view contents) override {
    return contents.size() <= room && Change([&] {
             room -= contents.size();
             PutContents(path, contents);
             return true;
           });
  }
  bool Move(const std::string& from, const std::string& to) override {
    return Change([&] { return std::rename(from.c_str(), to.c_str()) == 0; });
  }
  // File by file, the hidden ones last.
  void Remove(const std::string& path) override {
    const auto files = FilesIn(path);
    for (auto file = files.rbegin(); file != files.rend(); ++file) {
      Change([&] { return std::filesystem::remove(path + "/" + file->first); });
    }
    Disk::Remove(path);
  }

 private:
  template <class Action>
  bool Change(Action action) {
    if (++changes == fail_at) return false;
    const bool done = action();
    if (changes == stop_after) {
      if (lose_power) LoseData();
      throw Stopped();
    }
    return done;
  }

  static std::string PathOf(const Fd& file) {
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file.get()));
  }

  void LoseData() {
    for (const auto& [path, at] : unflushed_data_) {
      std::string contents = Contents(path);
      std::fill(contents.begin() + static_cast<std::ptrdiff_t>(at), contents.end(), 0);
      PutContents(path, contents);
    }
    unflushed_data_.clear();
    unflushed_entries_.clear();
  }

  // By path: the next run of the program may get the same disk. Where they begin.
  std::map<std::string, uint64_t> unflushed_data_, unflushed_entries_;
};

// Nobody can write into the folder as long as this lives, not even root on this thread.
class ReadOnlyFolder {
 public:
  explicit ReadOnlyFolder(const std::filesystem::path& folder) : folder_(folder) {
    Permit(std::filesystem::perm_options::remove);
    ::syscall(SYS_capget, &header_, kept_);
    __user_cap_data_struct fewer[] = {kept_[0], kept_[1]};
    fewer[0].effective &= ~(1u << CAP_DAC_OVERRIDE);
    ::syscall(SYS_capset, &header_, fewer);
  }
  ~ReadOnlyFolder() {
    ::syscall(SYS_capset, &header_, kept_);
    Permit(std::filesystem::perm_options::add);
  }

 private:
  void Permit(std::filesystem::perm_options change) const {
    constexpr auto kWrite = std::filesystem::perms::owner_write;
    std::filesystem::permissions(folder_, kWrite, change);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_)) {
      std::filesystem::permissions(entry, kWrite, change);
    }
  }

  const std::filesystem::path folder_;
  __user_cap_header_struct header_ = {_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct kept_[2] = {};
};

}  // namespace qv::test
