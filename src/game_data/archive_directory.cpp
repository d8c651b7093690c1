/*
 * Walks the directory of an archive through a caller's read function, so the file need not be in
 * memory. PlaceOfDirectory checks the head and gives the offset at which ReadDirectory starts a
 * Reader, which buffers from there on and feeds the entries one by one to `take`. Entries handed
 * over before a fault stay handed over, so a caller must look at the returned text before relying
 * on them.
 */
#include "game_data/archive_directory.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/little_endian.h"

namespace qv::random_map {
namespace {

constexpr std::string_view kMagic = "QVR\5";
constexpr size_t kHeadSize = 8;

// Reads the file piece by piece. Each operation returns false, and leaves the position, when the
// file ends too early.
class Reader {
 public:
  // `at` must not lie past `file_size`, or the unsigned difference wraps; ReadDirectory has ruled
  // that out.
  Reader(uint64_t at, uint64_t file_size, const ReadAt& read_at)
      : read_at_(read_at), begin_(at), left_(file_size - at) {}

  uint64_t at() const { return begin_ + pos_; }

  bool U32(uint32_t& value) {
    if (!Need(4)) return false;
    value = le::ReadU32(Next());
    pos_ += 4;
    return true;
  }

  bool String(std::string& value) {
    if (!Need(2)) return false;
    // Copied out before the next Need, which may move the buffer that Next points into.
    const size_t length = le::ReadU16(Next());
    // Counts the length again because the position moves only once both length and text are there.
    if (!Need(2 + length)) return false;
    value = data_.substr(pos_ + 2, length);
    pos_ += 2 + length;
    return true;
  }

  bool Skip(size_t count) {
    if (!Need(count)) return false;
    pos_ += count;
    return true;
  }

 private:
  const uint8_t* Next() const { return recomp::AsBytes(data_).data() + pos_; }

  bool Need(size_t count) {
    const size_t have = data_.size() - pos_;
    if (have >= count) return true;
    const size_t missing = count - have;
    if (missing > left_) return false;
    // Reads ahead 65536 bytes where the file has them, so that small fields don't each cost a
    // read.
    const size_t more = std::min<uint64_t>(left_, std::max(missing, size_t{65536}));
    const std::string piece = read_at_(begin_ + data_.size(), more);
    data_ += piece;
    left_ -= more;
    return piece.size() == more;
  }

  const ReadAt& read_at_;
  const uint64_t begin_;
  uint64_t left_;  // bytes that are still in the file alone
  std::string data_;
  size_t pos_ = 0;
};

}  // namespace

std::string_view ReadDirectory(uint64_t file_size, const ReadAt& read_at,
                               const std::function<void(ArchiveEntry)>& take) {
  const std::optional<uint32_t> place = PlaceOfDirectory(read_at);
  if (!place) return " is not a Varnholt archive";
  if (*place >= file_size) return ": no directory";

  Reader in(*place, file_size, read_at);
  uint32_t count = 0;
  if (!in.U32(count)) return ": unreadable directory";
  for (uint32_t i = 0; i < count; ++i) {
    ArchiveEntry entry = {.begin = in.at()};
    std::string unused;
    const bool whole = in.U32(entry.offset) && in.U32(entry.packed) && in.Skip(8) &&
                       in.String(entry.name) && in.String(unused) && in.String(entry.alias);
    if (!whole) return ": bad directory";
    entry.end = in.at();
    take(std::move(entry));
    in.Skip(kEntryTrailer);
  }
  return {};
}

std::optional<uint32_t> PlaceOfDirectory(const ReadAt& read_at) {
  const std::string head = read_at(0, kHeadSize);
  if (head.size() != kHeadSize || !head.starts_with(kMagic)) return std::nullopt;
  return le::ReadU32(recomp::AsBytes(head).data() + kMagic.size());
}

std::string NameInEntry(uint64_t begin, const ReadAt& read_at) {
  // Past the offset and the size, 4 bytes each, and the 8 bytes that ReadDirectory skips.
  constexpr uint64_t kName = 16;
  const std::string length = read_at(begin + kName, 2);
  if (length.size() != 2) return {};
  return read_at(begin + kName + 2, le::ReadU16(recomp::AsBytes(length).data()));
}

}  // namespace qv::random_map
