/*
 * Brings a movie's bytes into host memory from the place that BinkOpen's flags select.
 * ReadMovieFile tests the flag for guest memory first, then the one for a file handle, and with
 * neither set takes the source as the address of a path string. Memory and handle are read in two
 * steps: kLeadSize bytes, from which MovieSize tells the full length, then the rest. A path is
 * read to its end without a look at the header.
 */
#include "hle/binkw32/movie_file.h"

#include <algorithm>
#include <array>
#include <fstream>

#include "base/format.h"
#include "hle/binkw32/header.h"
#include "hle/buffers.h"
#include "hle/kernel32/paths.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::hle::bink {
namespace {

constexpr uint32_t kBinkFromMemory = 0x04000000;
constexpr uint32_t kBinkFileHandle = 0x00800000;

constexpr uint32_t kPieceSize = 65536;

std::optional<MovieFile> FromMemory(Ctx& c, uint32_t address) {
  // The lead must be paged in before MovieSize looks at it. Size 0 covers both an unreadable
  // address and a missing header.
  const uint64_t size = EnsureReadable(c, address, kLeadSize) ? MovieSize(GPtr(address)) : 0;
  if (size == 0) {
    WarnF("binkw32: BinkOpen: no Bink header at %08X\n", address);
    return std::nullopt;
  }
  if (!EnsureReadable(c, address, size)) {
    WarnF("binkw32: BinkOpen: cannot page in %llu bytes at %08X\n", Printable(size), address);
    return std::nullopt;
  }
  // The bytes are copied, so the result does not depend on what the guest does with its memory
  // later.
  return MovieFile{"memory", {GPtr(address), GPtr(address) + size}};
}

// The movie may lie within an archive: the handle's position is its start, and afterwards its end.
std::optional<MovieFile> FromHandle(Ctx& c, uint32_t handle) {
  // ReadFile is called as the guest would call it, so its buffer and its count must have guest
  // addresses. The count lies right behind the piece.
  const gaddr scratch = HeapAllocProcess(kPieceSize + sizeof(uint64_t), false);
  const ScopedHeapBlock owner(scratch);
  const gaddr count = scratch + kPieceSize;
  const gaddr read_file = ThunkFor("kernel32.dll", "ReadFile");

  MovieFile file{FormatText("handle %X", handle), {}};
  // The total counts from the movie's start, so the second call goes on behind the lead. Nothing
  // past the total is read, which leaves the handle at the movie's end. From empty, 150000 bytes
  // take pieces of 65536, 65536 and 18928.
  const auto read_up_to = [&](uint64_t total) {
    while (file.bytes.size() < total) {
      const uint64_t size = std::min<uint64_t>(total - file.bytes.size(), kPieceSize);
      Wr32(count, 0);
      // A short read is a failure too, since the loop would otherwise spin at the end of the file.
      if (!CallGuest(c, read_file, {handle, scratch, size, count, 0}) || Rd32(count) != size) {
        return false;
      }
      file.bytes.insert(file.bytes.end(), GPtr(scratch), GPtr(scratch) + size);
    }
    return true;
  };
  const uint64_t size = scratch && read_up_to(kLeadSize) ? MovieSize(file.bytes.data()) : 0;
  if (size != 0 && read_up_to(size)) return file;
  WarnF("binkw32: BinkOpen(%s): no Bink movie at the file position\n", file.name.c_str());
  return std::nullopt;
}

std::optional<MovieFile> FromPath(const std::string& guest_path) {
  std::ifstream in(HostPath(guest_path, PathAccess::kRead), std::ios::binary);
  if (!in) {
    WarnF("binkw32: BinkOpen(%s): cannot open\n", guest_path.c_str());
    return std::nullopt;
  }
  MovieFile file{guest_path, {}};
  std::array<char, kPieceSize> piece;
  // The last, partial piece already puts the stream in a failed state, so the loop goes by gcount
  // and not by the stream. The read after it gets 0 bytes and ends the loop.
  while (in.read(piece.data(), piece.size()).gcount() > 0) {
    file.bytes.insert(file.bytes.end(), piece.begin(), piece.begin() + in.gcount());
  }
  return file;
}

}  // namespace

std::optional<MovieFile> ReadMovieFile(Ctx& c, uint32_t source, uint32_t flags) {
  if (flags & kBinkFromMemory) return FromMemory(c, source);
  if (flags & kBinkFileHandle) return FromHandle(c, source);
  return FromPath(GStr(source));
}

}  // namespace recomp::hle::bink
