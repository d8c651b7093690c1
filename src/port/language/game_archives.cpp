#include "port/language/game_archives.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <stdexcept>
#include <utility>

#include "base/ascii.h"
#include "base/digests.h"
#include "game_data/archive_directory.h"
#include "platform/files.h"
#include "port/language/pack.h"
#include "port/small_files.h"

namespace qv::translation {
namespace {

using random_map::ArchiveEntry, random_map::kEntryTrailer, random_map::ReadDirectory;

// So many bytes behind the English end tell whose data lies there.
constexpr uint64_t kHeadSize = 4096;

constexpr size_t kSectorSize = 512;  // of a disk, which writes each as a whole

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

// The language that is in a game works also where the game can only be read.
struct OpenArchive {
  explicit OpenArchive(const std::string& path)
      : writable(!Fd(path, {.read = true, .write = true}).error()),
        file(path, {.read = true, .write = writable}) {}
  const bool writable;
  const Fd file;
};

// One of the game's archives, seen through what one pack changes in it.
class Target {
 public:
  Target(const OpenArchive& open, Pack& pack, const Archive& archive, Disk& disk)
      : file_(open.file), writable_(open.writable), pack_(pack), archive_(archive), disk_(disk) {}

  const Archive& archive() const { return archive_; }
  bool exists() const { return file_.Size().has_value(); }
  bool writable() const { return writable_; }

  bool Any(State state) const {
    return std::ranges::any_of(archive_.entries, [&](const Entry& entry) {
      return StateOf(entry, Found(entry)) == state;
    });
  }

  bool LooksTranslated() const {
    return HasFullSize() && std::ranges::all_of(archive_.entries, [&](const Entry& entry) {
             return Found(entry) == View(entry.tr);
           });
  }

  // Refuses an archive that the pack was not made for, or that cannot take it. One that an earlier
  // try left half done fits.
  void Check() const {
    if (!exists()) throw Refusal("cannot open Data/" + archive_.name);
    if (Size() < archive_.size || Size() - archive_.size > archive_.appended) throw Foreign();
    const bool full = HasFullSize();
    for (const Entry& entry : archive_.entries) {
      const State state = StateOf(entry, Found(entry));
      if (state == State::kForeign) throw Foreign();
      if (state == State::kTranslated && !full) {
        throw Refusal("Data/" + archive_.name + " is damaged (translated without its data)");
      }
    }
    if (!writable_) throw CannotWrite(archive_);
  }

  // The same for what AppendData would overwrite. The entries must be English.
  void CheckEnd() const {
    if (Size() != archive_.size && !IsFreeBehindEnd()) throw Foreign();
  }

  // The size alone does not tell: another release may be just as long.
  bool HasAllData() const { return HasFullSize() && HasData(archive_.appended, false); }
  bool HasSomeData() const {
    return archive_.appended != 0 && Size() > archive_.size &&
           HasData(std::min({Size() - archive_.size, archive_.appended, kHeadSize}), true);
  }

  // Whether the archive's own directory neither lies nor points behind the English end, where a
  // modding tool may have added something. The entries must be English.
  bool IsFreeBehindEnd() const {
    uint64_t data_end = 0, directory_end = 0;
    const auto take = [&](const ArchiveEntry& entry) {
      directory_end = entry.end;
      const uint64_t bytes = entry.alias.empty() ? entry.packed : 0;
      // What would begin behind the end of the file is not there.
      if (bytes > 0 && entry.offset < Size()) data_end = std::max(data_end, entry.offset + bytes);
    };
    if (!ReadDirectory(Size(), Reader(), take).empty()) return false;
    // The last entry may lack its trailer, and only known data tells where that is so.
    if (!HasSomeData() || Size() - archive_.size <= kEntryTrailer) directory_end += kEntryTrailer;
    return directory_end <= archive_.size && (data_end <= archive_.size || HasOnlyOurData());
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

  // Whoever wrote it may have been stopped before.
  void FlushData() const {
    if (!disk_.Flush(file_)) throw CannotWrite(archive_);
  }

  void TranslateEntries() const { Switch(archive_.entries, &Entry::tr); }
  void RestoreEntries() const {
    Switch(archive_.entries, &Entry::en);
    const std::vector<Entry> copies = CopiedEntries();
    if (!copies.empty()) Switch(copies, &Entry::en);
  }

 private:
  Refusal Foreign() const {
    return Refusal("Data/" + archive_.name + " is not the GOG version the translation is for");
  }

  uint64_t Size() const { return file_.Size().value_or(0); }
  bool HasFullSize() const {
    return Size() >= archive_.size && Size() - archive_.size == archive_.appended;
  }

  std::string Found(const Entry& entry) const { return file_.Read(entry.pos, entry.en.size()); }

  // Where the bytes lie in two sectors, a loss of power may have kept only one part of a change.
  static State StateOf(const Entry& entry, std::string_view found) {
    const size_t head = std::min(kSectorSize - entry.pos % kSectorSize, found.size());
    const auto is_mix = [&](std::string_view first, std::string_view then) {
      return found.substr(0, head) == first.substr(0, head) &&
             found.substr(head) == then.substr(head);
    };
    const std::string_view en = View(entry.en), tr = View(entry.tr);
    if (found == en) return State::kEnglish;
    const bool ours = found == tr || is_mix(tr, en) || is_mix(en, tr);
    return ours ? State::kTranslated : State::kForeign;
  }

  // A loss of power leaves zeros where data was not on the disk yet.
  bool HasData(uint64_t size, bool or_zeros) const {
    const auto fits = [](char found, char wanted) { return found == wanted || found == 0; };
    return pack_.ForEachPiece(archive_.data_at, size, [&](uint64_t done, std::string_view piece) {
      const std::string found = file_.Read(archive_.size + done, piece.size());
      return found == piece || (or_zeros && std::ranges::equal(found, piece, fits));
    });
  }

  // Then an entry that points there did so when nothing lay there yet.
  bool HasOnlyOurData() const {
    const uint64_t left = Size() - archive_.size, known = std::min(left, archive_.appended);
    return (left == known || left == archive_.left_out + known) && HasData(known, false);
  }

  random_map::ReadAt Reader() const {
    return [this](uint64_t at, size_t size) { return file_.Read(at, size); };
  }

  // Our entries as a modding tool has taken them over into a new directory, behind all the rest.
  std::vector<Entry> CopiedEntries() const {
    if (random_map::PlaceOfDirectory(Reader()).value_or(0) < archive_.size) return {};
    std::map<std::string, uint64_t> places;
    const auto take = [&](const ArchiveEntry& entry) {
      places.try_emplace(entry.name, entry.begin);
    };
    ReadDirectory(Size(), Reader(), take);
    std::vector<Entry> copies;
    for (Entry entry : archive_.entries) {
      const auto copy = places.find(random_map::NameInEntry(entry.pos, Reader()));
      if (copy == places.end()) continue;
      entry.pos = static_cast<uint32_t>(copy->second);
      copies.push_back(entry);
    }
    return copies;
  }

  // Flushes also when there was nothing to switch: an earlier run may have ended before it did.
  void Switch(const std::vector<Entry>& entries, Entry::Bytes Entry::*to) const {
    for (const Entry& entry : entries) {
      const std::string found = Found(entry);
      if (found == View(entry.*to) || StateOf(entry, found) == State::kForeign) continue;
      if (!disk_.Write(file_, entry.pos, View(entry.*to))) throw CannotWrite(archive_);
    }
    if (writable_ && !disk_.Flush(file_)) throw CannotWrite(archive_);
  }

  const Fd& file_;
  const bool writable_;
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

  Undo(Pack& pack, const LanguageChange& change) {
    std::vector<std::string> heads;
    std::string left_out;
    for (const Archive& archive : pack.archives) {
      const uint64_t head = std::min(archive.appended, kHeadSize);
      heads.push_back(DataOf(pack, archive.data_at, head));
      left_out += std::to_string(archive.appended - head) + "\n";
    }
    changes = WriteIndex(pack.archives, heads) + change.code + "\n" + left_out;
    std::error_code ignored;
    const auto written = std::filesystem::last_write_time(pack.path, ignored).time_since_epoch();
    source = pack.path + "\n" + std::to_string(written.count()) + "\n" + change.game_dir + "\n";
  }

  std::string Text() const { return changes + source + DigestLine(changes + source); }

  static std::string DigestLine(std::string_view text) {
    return install::Sha256Hex(text.data(), text.size()) + "\n";
  }
};

// Empty when there is none, or a damaged one.
std::string ReadUndo(const std::string& game_dir) {
  std::string saved = ReadFile(game_dir + kUndoFile);
  const size_t line = std::min(saved.size(), Undo::DigestLine("").size());
  const std::string_view text = std::string_view(saved).substr(0, saved.size() - line);
  return saved.ends_with(Undo::DigestLine(text)) ? saved : "";
}

// Gives the translation's language.
std::optional<std::string> LoadUndo(const std::string& game_dir, Pack* undo) {
  if (ReadUndo(game_dir).empty() || !LoadPack(game_dir + kUndoFile, undo)) return std::nullopt;
  std::string code;
  std::getline(undo->io, code);
  for (Archive& archive : undo->archives) undo->io >> archive.left_out;
  return code;
}

class Changer {
 public:
  Changer(const LanguageChange& change, Disk& disk) : change_(change), disk_(disk) {}

  // Goes on after a failure, so that as little as possible stays translated.
  void ToEnglish() {
    std::vector<std::string> paths = change_.others;
    paths.push_back(change_.patch);
    std::vector<Pack> packs = Load(paths, true);
    std::optional<Refusal> failure;
    for (const Target& target : TargetsOf(packs) | std::views::values) {
      try {
        target.RestoreEntries();
      } catch (const Refusal& refusal) {
        failure = refusal;
      }
    }
    if (failure) throw *failure;
  }

  void ToTranslation() {
    Pack chosen;
    if (!LoadPack(change_.patch, &chosen)) {
      TakeOut(OtherPacks(true));
      throw Refusal(kDamagedPack);
    }
    const Undo undo(chosen, change_);
    const std::string saved = ReadUndo(change_.game_dir);
    const bool recorded = saved.starts_with(undo.changes + undo.source);

    std::vector<Target> targets;
    for (const Target& target : TargetsOf(chosen)) {
      // What cannot be written has to do as it is.
      if ((recorded || !target.writable()) && target.LooksTranslated()) {
        finished_.insert(ascii::Lower(target.archive().name));
      } else {
        targets.push_back(target);
      }
    }

    std::vector<Pack> others = OtherPacks(!saved.starts_with(undo.changes));
    if (!targets.empty()) std::erase_if(others, [&](Pack& pack) { return SamePack(chosen, pack); });
    TakeOut(std::move(others));

    for (const Target& target : targets) target.Check();
    std::vector<Target> without_data;
    for (const Target& target : targets) {
      if (target.HasAllData()) {
        target.FlushData();
      } else {
        without_data.push_back(target);
      }
    }
    for (const Target& target : without_data) target.RestoreEntries();
    for (const Target& target : without_data) target.CheckEnd();
    // Where no data is missing, that of another player's copy of the pack serves as well.
    const bool has_undo = without_data.empty() && saved.starts_with(undo.changes);
    const std::string undo_file = change_.game_dir + kUndoFile;
    if (!recorded && !targets.empty() && !disk_.Replace(undo_file, undo.Text()) && !has_undo) {
      throw Refusal("cannot write " + undo_file + " (no space?)");
    }
    for (const Target& target : without_data) target.AppendData();
    for (const Target& target : targets) target.TranslateEntries();
  }

  std::string Language() {
    Pack undo;
    const std::optional<std::string> code = LoadUndo(change_.game_dir, &undo);
    if (!code) return "en";
    const auto is_in = [](const Target& target) { return target.Any(State::kTranslated); };
    return std::ranges::any_of(TargetsOf(undo), is_in) ? *code : "en";
  }

 private:
  // The undo file comes first: what it calls English was found in the archives.
  std::vector<Pack> Load(const std::vector<std::string>& paths, bool with_undo_file) const {
    std::vector<Pack> packs;
    if (Pack undo; with_undo_file && LoadUndo(change_.game_dir, &undo)) {
      packs.push_back(std::move(undo));
    }
    for (const std::string& path : paths) {
      if (Pack pack; LoadPack(path, &pack)) packs.push_back(std::move(pack));
    }
    return packs;
  }

  std::vector<Pack> OtherPacks(bool with_undo_file) const {
    std::vector<std::string> paths = change_.others;
    std::erase(paths, change_.patch);
    return Load(paths, with_undo_file);
  }

  std::vector<Target> TargetsOf(Pack& pack) {
    using recomp::platform::PathIn;
    std::vector<Target> targets;
    for (const Archive& archive : pack.archives) {
      const std::string key = ascii::Lower(archive.name);
      if (finished_.contains(key)) continue;
      const std::string path = PathIn(PathIn(change_.game_dir, "Data"), archive.name).string();
      targets.emplace_back(files_.try_emplace(key, path).first->second, pack, archive, disk_);
    }
    return targets;
  }

  // By English size, the largest first: a pack that was made for a translated game lies on top of
  // that translation. Archives that are not there are left out.
  using Targets = std::multimap<uint64_t, Target, std::greater<>>;
  Targets TargetsOf(std::vector<Pack>& packs) {
    Targets targets;
    for (Pack& pack : packs) {
      for (const Target& target : TargetsOf(pack)) {
        if (target.exists()) targets.emplace(target.archive().size, target);
      }
    }
    return targets;
  }

  // Two releases of a translation may begin with the same data, so that the head of what an archive
  // carries seems to be the older one's while entries of the newer one point behind it. Hence
  // nothing is cut before all packs' entries are English.
  void TakeOut(std::vector<Pack> packs) {
    const Targets targets = TargetsOf(packs);
    for (const Target& target : targets | std::views::values) target.RestoreEntries();
    for (const Target& target : targets | std::views::values) {
      const bool english = !target.Any(State::kForeign);
      if (english && target.writable() && target.HasSomeData() && target.IsFreeBehindEnd()) {
        target.CutData();
      }
    }
  }

  const LanguageChange& change_;
  Disk& disk_;
  std::map<std::string, OpenArchive> files_;  // by name in lower case
  std::set<std::string> finished_;            // those that carry the chosen pack already
};

}  // namespace
}  // namespace qv::translation

bool qv::SetGameLanguage(const LanguageChange& change, std::string* error,
                         translation::Disk& disk) {
  const auto refusal = [&](bool to_english) -> std::string {
    try {
      translation::Changer changer(change, disk);
      to_english ? changer.ToEnglish() : changer.ToTranslation();
      return {};
    } catch (const translation::Refusal& why) {
      return why.what();
    }
  };
  const bool english = change.code == "en";
  const std::string why = refusal(english);
  if (why.empty()) return true;
  if (!english) refusal(true);
  *error = why;
  return false;
}

std::string qv::LanguageInArchives(const std::string& game_dir) {
  return translation::Changer({.game_dir = game_dir}, translation::RealDisk()).Language();
}
