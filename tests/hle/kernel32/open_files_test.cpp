// Random calls through many handles to a few files, beside a plain model of what each handle and
// each name stand for.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "hle/guest_files.h"

namespace recomp {
namespace {

// Shared between the names and the open handles, so contents live on for a handle after its name
// is deleted or given to another file.
struct File {
  std::string bytes;
  bool written_anew = false;  // until it takes the old file's place
};

// What the model expects of one open guest handle. `position` may lie beyond the end of the file.
struct Handle {
  uint32_t value;
  std::shared_ptr<File> file;
  size_t position;
  bool reads;
  bool writes;
  bool finishes;  // when it is closed, the file is no longer `written_anew`
};

class OpenFiles : public testing::Test {
 protected:
  static constexpr const char* kNames[] = {"a.sav", "b.sav", "c.sav"};

  size_t Random(size_t limit) { return random_() % limit; }
  std::string RandomName() { return kNames[Random(std::size(kNames))]; }
  std::string RandomText() {
    return std::string(1 + Random(8), static_cast<char>('a' + Random(26)));
  }

  // Deleting, copying over or moving a file settles it at once, without waiting for a handle to
  // close. The check for the name keeps operator[] from adding an empty entry.
  void Finish(const std::string& name) {
    if (files_.contains(name)) files_[name]->written_anew = false;
  }

  void Open() {
    const std::string name = RandomName();
    const uint32_t access = std::array{kRead, kWrite, kRead | kWrite}[Random(3)];
    // The five dispositions have consecutive values, beginning with kCreateNew.
    const uint32_t disposition = kCreateNew + static_cast<uint32_t>(Random(5));
    const bool writes = access & kWrite;
    const bool empties = disposition == kCreateAlways || disposition == kTruncateExisting;
    const bool exists = files_.contains(name);
    // An existing file can only fail to open as a new one; a missing one fails for the two
    // dispositions that need it to exist.
    const bool opens = exists ? disposition != kCreateNew
                              : disposition != kOpenExisting && disposition != kTruncateExisting;
    const uint32_t value = guest_.Open(name, access, disposition);
    ASSERT_EQ(value != kNoHandle, opens);
    if (!opens) return;

    // A reference into the map, so assigning to it changes what the name stands for. For a new
    // name the entry is null until the next lines fill it.
    std::shared_ptr<File>& file = files_[name];
    if (!exists) {
      file = std::make_shared<File>();
    } else if (empties && file->written_anew) {
      // A file already being written anew is emptied in place, and the handles that share it see
      // that.
      file->bytes.clear();
    } else if (empties) {
      // Who reads the old file may go on; who writes must not do so in vain.
      const auto old = std::exchange(file, std::make_shared<File>(File{"", true}));
      // Handles that only read stay with the old object; those that write are moved to the new one
      // and keep their position.
      for (Handle& handle : handles_) {
        if (handle.file == old && handle.writes) handle.file = file;
      }
    }
    // A handle settles the new file when closed if it can write or was the one that emptied it; a
    // mere reader does not.
    handles_.push_back({value, file, 0, !writes || (access & kRead), writes,
                        file->written_anew && (writes || empties)});
  }

  void Close(size_t index) {
    // A copy, because the entry is erased before the handle's last effect on the file is applied.
    const Handle handle = handles_[index];
    handles_.erase(handles_.begin() + static_cast<ptrdiff_t>(index));
    ASSERT_TRUE(guest_.Close(handle.value));
    if (handle.finishes) handle.file->written_anew = false;
  }

  void Use(Handle& handle) {
    std::string& bytes = handle.file->bytes;
    switch (Random(4)) {
      case 0: {
        const std::string text = RandomText();
        ASSERT_EQ(guest_.Write(handle.value, text), handle.writes);
        if (!handle.writes) break;
        // Growing first fills any gap with zeros: with 3 bytes, position 5 and a text of 2, the
        // size becomes 7 and bytes 3 and 4 are zero.
        bytes.resize(std::max(bytes.size(), handle.position + text.size()));
        bytes.replace(handle.position, text.size(), text);
        handle.position += text.size();
        break;
      }
      case 1: {
        const size_t size = 1 + Random(20);
        // substr throws for a start beyond the end, so the position is limited here. Such a read
        // succeeds with nothing and leaves the position alone.
        const std::string rest = bytes.substr(std::min(handle.position, bytes.size()), size);
        ASSERT_EQ(guest_.Read(handle.value, static_cast<uint32_t>(size)),
                  handle.reads ? rest : "(failed)");
        if (handle.reads) handle.position += rest.size();
        break;
      }
      case 2:
        // Up to 11, which is often beyond the end of these short files; that is allowed and
        // changes nothing until a write.
        handle.position = Random(12);
        ASSERT_EQ(guest_.Kernel("SetFilePointer", handle.value, handle.position, 0, 0),
                  handle.position);
        break;
      case 3:
        ASSERT_EQ(guest_.Kernel("SetEndOfFile", handle.value), handle.writes);
        // This can shorten the file or lengthen it with zeros.
        if (handle.writes) bytes.resize(handle.position);
        break;
    }
  }

  void Delete() {
    const std::string name = RandomName();
    Finish(name);
    // erase returns 1 or 0, the same answer the guest's function must give. Open handles keep
    // their file.
    ASSERT_EQ(guest_.Kernel("DeleteFileA", name), files_.erase(name));
  }

  void Copy() {
    const std::string from = RandomName();
    const std::string to = RandomName();
    const bool copies = files_.contains(from) && from != to;
    ASSERT_EQ(guest_.Kernel("CopyFileA", from, to, 0), copies);
    if (!copies) return;
    Finish(to);
    // The target becomes a new object, so handles open on the old target do not see the copied
    // contents.
    files_[to] = std::make_shared<File>(File{files_[from]->bytes});
  }

  void Move() {
    const std::string from = RandomName();
    const std::string to = RandomName();
    const bool moves = files_.contains(from) && !files_.contains(to);
    ASSERT_EQ(guest_.Kernel("MoveFileA", from, to), moves);
    // Both files are settled even when the move is refused.
    Finish(from);
    Finish(to);
    if (!moves) return;
    // The same object under another name, so open handles follow the move.
    files_[to] = files_[from];
    files_.erase(from);
  }

  void Step() {
    constexpr size_t kMostHandles = 6;
    // Ten of the fifteen numbers use a handle, since that is where positions and contents can
    // drift apart. A handle is closed only when six are open; below that the turn tries to open
    // one.
    switch (Random(15)) {
      case 0:
        return Delete();
      case 1:
        return Copy();
      case 2:
        return Move();
      case 3:
      case 4:
        return handles_.size() < kMostHandles ? Open() : Close(Random(handles_.size()));
      default:
        if (!handles_.empty()) Use(handles_[Random(handles_.size())]);
    }
  }

  // Holds each name's contents and listed size against the model. FindClose succeeds only for a
  // search that found something, so its answer tells whether the file exists.
  void CompareFiles() {
    for (const char* name : kNames) {
      ASSERT_EQ(guest_.Load(name), files_.contains(name) ? files_[name]->bytes : "(none)") << name;
      const uint32_t search = guest_.Kernel("FindFirstFileA", name, found_);
      ASSERT_EQ(guest_.Kernel("FindClose", search), files_.contains(name));
      if (!files_.contains(name)) continue;
      ASSERT_EQ(Rd32(found_ + 32), files_[name]->bytes.size()) << name;
    }
  }

  GuestFiles guest_;
  const uint32_t found_ = guest_.Alloc(320);
  std::mt19937 random_{1};
  std::map<std::string, std::shared_ptr<File>> files_;  // by name
  std::vector<Handle> handles_;
};

TEST_F(OpenFiles, BehaveAsTheirModel) {
  for (int step = 0; step < 3000; ++step) {
    SCOPED_TRACE("step " + std::to_string(step));
    // A failed ASSERT only leaves the function it stands in. Without this wrapper the loop would
    // go on with a model that no longer matches the guest.
    ASSERT_NO_FATAL_FAILURE(Step());
    ASSERT_NO_FATAL_FAILURE(CompareFiles());
  }
}

}  // namespace
}  // namespace recomp
