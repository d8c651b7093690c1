/*
 * Reads and writes the pack format: an index of archives, each followed by its data, and behind it
 * a section of loose files. Both sections are read through Fields, which checks each field against
 * the stream's end. Reading keeps only the offsets of the data, and ForEachPiece fetches the bytes
 * later. ReadFiles has to follow ReadIndex on the same stream, because its section begins where
 * the index ends.
 */
#include "port/language/pack.h"

#include <algorithm>
#include <utility>

#include "base/little_endian.h"

namespace qv::translation {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view kIndexMagic = "QVP1";
constexpr std::string_view kFilesMagic = "QVPF";
// Counts and lengths from a pack are held against these limits before memory is set aside for
// them.
constexpr uint32_t kMostArchives = 64;
constexpr uint32_t kMostEntries = 100'000;
constexpr uint32_t kMostFiles = 100'000;
constexpr size_t kLongestName = 64;
constexpr size_t kLongestPath = 1024;
constexpr size_t kPieceSize = 1 << 20;

// The fields of a pack. Each operation is false when the field is cut short or out of bounds.
class Fields {
 public:
  explicit Fields(std::istream& io) : io_(io) {
    // The position is put back, as a section may begin in the middle of the stream. If the file
    // did not open, end_ becomes a huge number, but reading the magic fails before it is used.
    const auto start = io.tellg();
    end_ = static_cast<uint64_t>(io.seekg(0, std::ios::end).tellg());
    io.seekg(start);
  }

  bool Magic(std::string_view magic) {
    std::string found(magic.size(), 0);
    return Bytes(found) && found == magic;
  }

  template <class Unsigned>
  bool Number(Unsigned& number) {
    std::array<char, sizeof number> bytes;
    if (!Bytes(bytes)) return false;
    number = 0;
    // The lowest byte comes first in the file, so the loop runs from the last: the bytes 34 12
    // (hex) give 12, then 1234.
    for (size_t i = bytes.size(); i-- > 0;) {
      number = static_cast<Unsigned>(number << 8 | static_cast<uint8_t>(bytes[i]));
    }
    return true;
  }

  bool Text(std::string& text, size_t longest) {
    uint16_t length = 0;
    if (!Number(length) || length == 0 || length > longest) return false;
    text.resize(length);
    return Bytes(text);
  }

  template <class Buffer>
  bool Bytes(Buffer& buffer) {
    return !io_.read(buffer.data(), static_cast<std::streamsize>(buffer.size())).fail();
  }

  bool Skip(uint64_t size, uint64_t& from) {
    from = static_cast<uint64_t>(io_.tellg());
    // Written as a subtraction because from + size could wrap around: 100 plus the largest 64-bit
    // number would be 99 and seem to fit. A failed tellg gives a huge from, which the first
    // comparison refuses.
    return from <= end_ && size <= end_ - from &&
           io_.seekg(static_cast<std::streamoff>(from + size));
  }

 private:
  std::istream& io_;
  uint64_t end_;
};

// A name that stays in its folder on any system. The system would take a zero byte for its end.
bool SafePart(std::string_view part) {
  // The sv suffix keeps the zero byte in the set; a plain literal would end before it.
  return !part.empty() && part != ".." && part.find_first_of("/\\:\0"sv) == part.npos;
}

bool SafePath(std::string_view path) {
  // Each part is checked by itself: "a/../b" fails at its second part, "/a" at an empty first one
  // and "a/" at an empty last one.
  for (size_t slash; (slash = path.find('/')) != path.npos; path.remove_prefix(slash + 1)) {
    if (!SafePart(path.substr(0, slash))) return false;
  }
  return SafePart(path);
}

bool ReadArchive(Fields& in, Archive& archive) {
  uint32_t count = 0;
  if (!in.Text(archive.name, kLongestName) || !SafePart(archive.name) || archive.name == "." ||
      !in.Number(archive.size) || !in.Number(archive.appended) || !in.Number(count) ||
      count > kMostEntries) {
    return false;
  }
  while (archive.entries.size() < count) {
    Entry& entry = archive.entries.emplace_back();
    if (!in.Number(entry.pos) || !in.Bytes(entry.en) || !in.Bytes(entry.tr)) return false;
  }
  // The data follows the entries directly. Skipping it leaves the stream at the next archive or,
  // after the last one, at the loose files.
  return in.Skip(archive.appended, archive.data_at);
}

bool ReadLooseFile(Fields& in, File& file) {
  return in.Text(file.path, kLongestPath) && SafePath(file.path) && in.Number(file.size) &&
         in.Skip(file.size, file.data_at);
}

template <class Record>
bool ReadSection(std::istream& io, std::string_view magic, uint32_t most,
                 bool (*read)(Fields&, Record&), std::vector<Record>* out) {
  Fields in(io);
  uint32_t count = 0;
  if (!in.Magic(magic) || !in.Number(count) || count > most) return false;
  // Collected apart, so that a failure halfway leaves the caller's vector as it was.
  std::vector<Record> records;
  while (records.size() < count) {
    if (!read(in, records.emplace_back())) return false;
  }
  *out = std::move(records);
  return true;
}

}  // namespace

bool ReadIndex(std::istream& io, std::vector<Archive>* out) {
  return ReadSection(io, kIndexMagic, kMostArchives, ReadArchive, out);
}

bool ReadFiles(std::istream& io, std::vector<File>* out) {
  return ReadSection(io, kFilesMagic, kMostFiles, ReadLooseFile, out);
}

std::string WriteIndex(const std::vector<Archive>& archives, const std::vector<std::string>& data) {
  std::vector<uint8_t> out(kIndexMagic.begin(), kIndexMagic.end());
  const auto bytes = [&out](const auto& more) { out.insert(out.end(), more.begin(), more.end()); };
  const auto u32 = [&out](uint64_t number) { le::Append(out, static_cast<uint32_t>(number), 4); };
  u32(archives.size());
  for (size_t i = 0; i < archives.size(); ++i) {
    le::AppendString(out, archives[i].name);
    // data[i] belongs to archives[i], so both vectors need the same order. The second size comes
    // from the data itself, not from the archive's appended field. Each goes out low half first,
    // as Number reads it.
    for (const uint64_t size : {archives[i].size, uint64_t{data[i].size()}}) {
      u32(size);
      u32(size >> 32);
    }
    u32(archives[i].entries.size());
    for (const Entry& entry : archives[i].entries) {
      u32(entry.pos);
      bytes(entry.en);
      bytes(entry.tr);
    }
    bytes(data[i]);
  }
  return {out.begin(), out.end()};
}

bool Pack::ForEachPiece(uint64_t at, uint64_t size, const Take& take) {
  std::string piece;
  for (uint64_t done = 0; done < size; done += piece.size()) {
    // 2.5 MiB arrive as pieces of 1, 1 and 0.5 MiB. For a size of 0 take is not called and the
    // result is true.
    piece.resize(std::min<uint64_t>(size - done, kPieceSize));
    // A failed read leaves its flags on the stream, and seekg would then fail as well.
    io.clear();
    io.seekg(static_cast<std::streamoff>(at + done));
    if (!io.read(piece.data(), static_cast<std::streamsize>(piece.size()))) return false;
    if (!take(done, piece)) return false;
  }
  return true;
}

bool LoadPack(const std::string& path, Pack* pack) {
  pack->path = path;
  pack->io = std::ifstream(path, std::ios::binary);
  // A file that cannot be opened fails here too, at the magic.
  return ReadIndex(pack->io, &pack->archives);
}

}  // namespace qv::translation
