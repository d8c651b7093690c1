#include "port/language/game_archives.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <map>
#include <set>
#include <stdexcept>
#include <utility>

#include "base/ascii.h"
#include "platform/files.h"
#include "port/language/pack.h"
#include "port/small_files.h"

namespace qv::translation {
namespace {

// So many bytes behind the English end tell whose data lies there.
constexpr uint64_t kHeadSize = 4096;

constexpr char kDamagedPack[] = "the translation file is damaged";

// Ends the change, with the sentence for the player.
struct Refusal : std::runtime_error {
  using runtime_error::runtime_error;
};

Refusal CannotWrite(const Archive& archive, const char* hint = "") {
  return Refusal("cannot write Data/" + archive.name + hint);
}

// What an archive holds at an entry's place. Where a pack changes nothing, that is English.
enum class State { kEnglish, kTranslated, kForeign };

std::string_view View(const Entry::Bytes& bytes) {
  return {bytes.data(), bytes.size()};
}

// One of the game's archives, seen through what one pack changes in it.
class Target {
 public:
  Target(const Fd& file, Pack& pack, const Archive& archive, Disk& disk)
      : file_(file), pack_(pack), archive_(archive), disk_(disk) {}

  const Archive& archive() const { return archive_; }
  bool exists() const { return file_.Size().has_value(); }

  bool Any(State state) const {
    return std::ranges::any_of(archive_.entries,
                               [&](const Entry& entry) { return StateOf(entry) == state; });
  }

  bool LooksTranslated() const {
    return HasFullSize() && std::ranges::all_of(archive_.entries, [&](const Entry& entry) {
             return file_.Read(entry.pos, entry.tr.size()) == View(entry.tr);
           });
  }

  // Refuses an archive that the pack was not made for. One that an earlier try left half done fits.
  void Check() const {
    const std::string name = "Data/" + archive_.name;
    if (!exists()) throw Refusal("cannot open " + name);
    const Refusal foreign(name + " is not the GOG version the translation is for");
    if (Size() < archive_.size || Size() - archive_.size > archive_.appended) throw foreign;
    const bool full = HasFullSize();
    for (const Entry& entry : archive_.entries) {
      const State state = StateOf(entry);
      if (state == State::kForeign) throw foreign;
      if (state == State::kTranslated && !full) {
        throw Refusal(name + " is damaged (translated without its data)");
      }
    }
  }

  // The size alone does not tell: another release may be just as long.
  bool HasAllData() const { return HasFullSize() && HasData(archive_.appended); }
  bool HasSomeData() const {
    return archive_.appended != 0 && Size() > archive_.size &&
           HasData(std::min({Size() - archive_.size, archive_.appended, kHeadSize}));
  }

  // For these two, no entry may point at the data.
  void AppendData() const {
    const auto write = [&](uint64_t done, std::string_view piece) {
      return disk_.Write(file_, archive_.size + done, piece);
    };
    if (!pack_.ForEachPiece(archive_.data_at, archive_.appended, write) || !disk_.Flush(file_)) {
      disk_.Cut(file_, archive_.size);
      throw CannotWrite(archive_, " (no space?)");
    }
  }
  void CutData() const {
    if (!disk_.Cut(file_, archive_.size)) throw CannotWrite(archive_);
    std::printf("qv: language: %s taken out of Data/%s\n", pack_.path.c_str(),
                archive_.name.c_str());
    disk_.Flush(file_);
  }

  void TranslateEntries() const { Switch(State::kEnglish, &Entry::tr); }
  void RestoreEntries() const { Switch(State::kTranslated, &Entry::en); }

 private:
  uint64_t Size() const { return file_.Size().value_or(0); }
  bool HasFullSize() const {
    return Size() >= archive_.size && Size() - archive_.size == archive_.appended;
  }

  State StateOf(const Entry& entry) const {
    const std::string bytes = file_.Read(entry.pos, entry.en.size());
    if (bytes == View(entry.en)) return State::kEnglish;
    return bytes == View(entry.tr) ? State::kTranslated : State::kForeign;
  }

  bool HasData(uint64_t size) const {
    return pack_.ForEachPiece(archive_.data_at, size, [&](uint64_t done, std::string_view piece) {
      return file_.Read(archive_.size + done, piece.size()) == piece;
    });
  }

  // Flushes also when there was nothing to switch: an earlier run may have ended before it did.
  void Switch(State from, Entry::Bytes Entry::*to) const {
    for (const Entry& entry : archive_.entries) {
      if (entry.en == entry.tr || StateOf(entry) != from) continue;
      if (!disk_.Write(file_, entry.pos, View(entry.*to))) throw CannotWrite(archive_);
    }
    if (!disk_.Flush(file_)) throw CannotWrite(archive_);
  }

  const Fd& file_;
  Pack& pack_;
  const Archive& archive_;
  Disk& disk_;
};

bool SameChanges(const Archive& a, const Archive& b) {
  return a.name == b.name && a.size == b.size && a.appended == b.appended &&
         std::ranges::equal(a.entries, b.entries, [](const Entry& x, const Entry& y) {
           return x.pos == y.pos && x.tr == y.tr;
         });
}

std::string DataOf(Pack& pack, uint64_t at, uint64_t size) {
  std::string data;
  pack.ForEachPiece(at, size, [&](uint64_t, std::string_view piece) {
    data += piece;
    return true;
  });
  return data;
}

bool SamePack(Pack& a, Pack& b) {
  if (!std::ranges::equal(a.archives, b.archives, SameChanges)) return false;
  return std::ranges::equal(a.archives, b.archives, [&](const Archive& x, const Archive& y) {
    return a.ForEachPiece(x.data_at, x.appended, [&](uint64_t done, std::string_view piece) {
      return DataOf(b, y.data_at + done, piece.size()) == piece;
    });
  });
}

// The contents of the undo file. It is a pack itself, with only the heads of the data, which is all
// that taking a pack out looks at. It is written at a moment when no archive carries foreign data
// under the pack's entries; so as long as it names the same pack file, entries that are all
// translated vouch for the data, and a start need not read that.
struct Undo {
  std::string changes;  // the same for every copy of the pack
  std::string source;   // which copy, in which game

  Undo(Pack& pack, const std::string& game_dir) {
    std::vector<std::string> heads;
    std::string lengths;
    for (const Archive& archive : pack.archives) {
      heads.push_back(DataOf(pack, archive.data_at, std::min(archive.appended, kHeadSize)));
      lengths += std::to_string(archive.appended) + "\n";
    }
    changes = WriteIndex(pack.archives, heads) + lengths;
    std::error_code ignored;
    const auto written = std::filesystem::last_write_time(pack.path, ignored).time_since_epoch();
    source = pack.path + "\n" + std::to_string(written.count()) + "\n" + game_dir + "\n";
  }
};

class Changer {
 public:
  Changer(const LanguageChange& change, Disk& disk) : change_(change), disk_(disk) {}

  void ToEnglish() {
    std::vector<std::string> paths = change_.others;
    paths.insert(paths.end(), {change_.patch, change_.undo_file});
    for (Pack& pack : Load(paths)) {
      for (const Target& target : TargetsOf(pack)) {
        if (target.exists()) target.RestoreEntries();
      }
    }
  }

  void ToTranslation() {
    Pack chosen;
    if (!LoadPack(change_.patch, &chosen)) {
      TakeOut(OtherPacks(true), {});
      throw Refusal(kDamagedPack);
    }
    const Undo undo(chosen, change_.game_dir);
    const std::string saved = ReadFile(change_.undo_file);
    const bool recorded = saved == undo.changes + undo.source;

    std::vector<Target> targets;
    for (const Target& target : TargetsOf(chosen)) {
      if (recorded && target.LooksTranslated()) {
        finished_.insert(ascii::Lower(target.archive().name));
      } else {
        targets.push_back(target);
      }
    }

    std::vector<Pack> others = OtherPacks(!saved.starts_with(undo.changes));
    if (!targets.empty()) std::erase_if(others, [&](Pack& pack) { return SamePack(chosen, pack); });
    TakeOut(std::move(others), targets);

    for (const Target& target : targets) target.Check();
    std::vector<Target> without_data;
    for (const Target& target : targets) {
      if (!target.HasAllData()) without_data.push_back(target);
    }
    for (const Target& target : without_data) target.RestoreEntries();
    if (!recorded && !disk_.Replace(change_.undo_file, undo.changes + undo.source)) {
      throw Refusal("cannot write " + change_.undo_file + " (no space?)");
    }
    for (const Target& target : without_data) target.AppendData();
    for (const Target& target : targets) target.TranslateEntries();
  }

 private:
  static std::vector<Pack> Load(const std::vector<std::string>& paths) {
    std::vector<Pack> packs;
    for (const std::string& path : paths) {
      if (Pack pack; LoadPack(path, &pack)) packs.push_back(std::move(pack));
    }
    return packs;
  }

  std::vector<Pack> OtherPacks(bool with_undo_file) const {
    std::vector<std::string> paths = change_.others;
    std::erase(paths, change_.patch);
    if (with_undo_file) paths.push_back(change_.undo_file);
    return Load(paths);
  }

  std::vector<Target> TargetsOf(Pack& pack) {
    using recomp::platform::PathIn;
    std::vector<Target> targets;
    for (const Archive& archive : pack.archives) {
      const std::string key = ascii::Lower(archive.name);
      if (finished_.contains(key)) continue;
      const std::string path = PathIn(PathIn(change_.game_dir, "Data"), archive.name).string();
      const recomp::platform::OpenMode mode = {.read = true, .write = true};
      targets.emplace_back(files_.try_emplace(key, path, mode).first->second, pack, archive, disk_);
    }
    return targets;
  }

  // Two releases of a translation may begin with the same data, so that the head of what an archive
  // carries seems to be the older one's while entries of the newer one point behind it. Hence
  // nothing is cut before all packs' entries are English, nor under entries of the chosen one.
  void TakeOut(std::vector<Pack> packs, const std::vector<Target>& chosen) {
    std::vector<Target> targets;
    for (Pack& pack : packs) {
      for (const Target& target : TargetsOf(pack)) {
        if (target.exists()) targets.push_back(target);
      }
    }
    for (const Target& target : targets) target.RestoreEntries();
    for (const Target& target : targets) {
      const bool in_use = std::ranges::any_of(chosen, [&](const Target& other) {
        return ascii::EqualNoCase(other.archive().name, target.archive().name) &&
               other.Any(State::kTranslated);
      });
      if (!in_use && target.HasSomeData() && !target.Any(State::kForeign)) target.CutData();
    }
  }

  const LanguageChange& change_;
  Disk& disk_;
  std::map<std::string, Fd> files_;  // by name in lower case
  std::set<std::string> finished_;   // those that carry the chosen pack already
};

}  // namespace
}  // namespace qv::translation

bool qv::SetGameLanguage(const LanguageChange& change, std::string* error,
                         translation::Disk& disk) {
  try {
    translation::Changer changer(change, disk);
    if (change.code == "en") {
      changer.ToEnglish();
    } else {
      changer.ToTranslation();
    }
    return true;
  } catch (const translation::Refusal& refusal) {
    *error = refusal.what();
    return false;
  }
}
