/*
 * Finds resources by name across several archives and unpacks them. Open fills archives_ in the
 * order of kOrder, and lookups go through it front to back, so an earlier archive hides a resource
 * of the same name in a later one. Read follows aliases, has ReadStored fetch the bytes and passes
 * them to Gunzip if they begin like gzip. Names are matched through lower-case keys, while each
 * entry keeps its own spelling. ReadTable stands apart and splits bytes already read into rows of
 * cells.
 */
#include "game_data/resources.h"

#include <zlib.h>

#include <algorithm>
#include <map>
#include <utility>

#include "base/ascii.h"
#include "base/bytes.h"
#include "base/little_endian.h"
#include "game_data/archive_directory.h"
#include "platform/fd.h"
#include "platform/files.h"

namespace qv::random_map {
namespace {

// The game's archives, the one that counts most first. The expansions' are often missing.
constexpr std::string_view kOrder[] = {"new.qvr",
                                       "x2_updates.qvr",
                                       "x2_override.qvr",
                                       "brenlow_updates.qvr",
                                       "brenlow_override.qvr",
                                       "updates.qvr",
                                       "text.qvr",
                                       "music.qvr",
                                       "movies.qvr",
                                       "x2.qvr",
                                       "brenlow.qvr",
                                       "varnholt.qvr"};

bool IsGzip(const uint8_t* in, size_t size) {
  return size >= 2 && in[0] == 0x1F && in[1] == 0x8B;
}

}  // namespace

struct Resources::Archive {
  using Entry = ArchiveEntry;

  explicit Archive(const std::string& path)
      : file(path, {.read = true}), size(file.Size().value_or(0)) {}

  // Stands before size, which is initialized from it: members are set up in the order of
  // declaration.
  const recomp::platform::Fd file;
  const uint64_t size;
  std::map<std::string, Entry, std::less<>> entries;  // By lower-case name.

  // Returns what is wrong with the archive; nothing when it could be read.
  std::string_view Read();
  bool ReadStored(const Entry& entry, size_t count, std::vector<uint8_t>& out) const;
};

std::string_view Resources::Archive::Read() {
  const auto read_at = [this](uint64_t at, size_t count) { return file.Read(at, count); };
  return ReadDirectory(size, read_at, [this](Entry entry) {
    // Of names that differ only in case, the first entry in the directory is kept, since
    // try_emplace leaves an existing key alone.
    std::string key = ascii::Lower(entry.name);
    entries.try_emplace(std::move(key), std::move(entry));
  });
}

bool Resources::Archive::ReadStored(const Entry& entry, size_t count,
                                    std::vector<uint8_t>& out) const {
  // Checked before the bytes are allocated: a damaged directory may ask for gigabytes.
  if (count != 0 && uint64_t{entry.offset} + count > size) return false;
  const std::string bytes = file.Read(entry.offset, count);
  out.assign(bytes.begin(), bytes.end());
  return out.size() == count;
}

Resources::Resources() = default;
Resources::~Resources() = default;

// Drops what was open before. On a fault the archives read until then stay in archives_, although
// the result is false.
bool Resources::Open(const PathOf& path_of, std::string* error) {
  const auto fail = [error](std::string message) {
    if (error) *error = std::move(message);
    return false;
  };
  archives_.clear();
  for (const std::string_view name : kOrder) {
    auto archive = std::make_unique<Archive>(path_of("data/" + std::string(name)));
    // An archive whose file reports an error is passed over, but one that opens and is damaged
    // ends everything.
    if (archive->file.error()) continue;
    const std::string_view fault = archive->Read();
    if (!fault.empty()) return fail(std::string(name) + std::string(fault));
    archives_.push_back(std::move(archive));
  }
  if (archives_.empty()) return fail("no game archives in " + path_of("data/"));
  return true;
}

bool Resources::Open(const std::string& data_dir, std::string* error) {
  const auto path_of = [&](const std::string& path) {
    return recomp::platform::PathIn(data_dir, path.substr(path.find('/') + 1)).string();
  };
  return Open(path_of, error);
}

// A limit of 0 means the whole resource; otherwise uncompressed data is cut to it, while unpacked
// data may run past it.
bool Resources::Read(std::string_view name, std::vector<uint8_t>& out, size_t limit) const {
  std::string key = ascii::Lower(name);
  // An alias may lead to another one, and a damaged archive's may lead in a circle.
  for (int lookup = 0; lookup < 8; ++lookup) {
    const Archive* archive = nullptr;
    const Archive::Entry* entry = nullptr;
    for (const auto& candidate : archives_) {
      if (const auto it = candidate->entries.find(key); it != candidate->entries.end()) {
        archive = candidate.get();
        entry = &it->second;
        break;
      }
    }
    if (!entry) return false;
    if (!entry->alias.empty()) {
      key = ascii::Lower(entry->alias);
      continue;
    }
    // A little more than the limit, so that the start of a compressed resource usually suffices.
    size_t count = entry->packed;
    // A limit of 100 on a resource of 50000 bytes reads 4196.
    if (limit != 0 && limit < count) count = std::min(count, limit + 4096);
    std::vector<uint8_t> stored;
    if (!archive->ReadStored(*entry, count, stored)) return false;
    if (IsGzip(stored.data(), stored.size())) {
      if (Gunzip(stored.data(), stored.size(), out, limit)) return true;
      // The part may have ended before it gave enough output, so this tries once more with all the
      // bytes, unless they were all there already.
      return count < entry->packed && archive->ReadStored(*entry, entry->packed, stored) &&
             Gunzip(stored.data(), stored.size(), out, limit);
    }
    if (limit != 0 && stored.size() > limit) stored.resize(limit);
    out = std::move(stored);
    return true;
  }
  return false;
}

std::vector<std::string> Resources::Names(std::string_view prefix) const {
  std::vector<std::string> names;
  for (const auto& archive : archives_) {
    // Keys are sorted, so those with the prefix lie side by side from here on. The prefix must be
    // in lower case, as they are.
    for (auto it = archive->entries.lower_bound(prefix);
         it != archive->entries.end() && it->first.starts_with(prefix); ++it) {
      names.push_back(it->first);
    }
  }
  std::sort(names.begin(), names.end());
  names.erase(std::unique(names.begin(), names.end()), names.end());
  return names;
}

std::string Resources::Spelling(std::string_view lower_name) const {
  for (const auto& archive : archives_) {
    const auto it = archive->entries.find(lower_name);
    if (it != archive->entries.end()) return it->second.name;
  }
  return {};
}

// Unpacks gzip members that follow each other into one output. Empty input succeeds with nothing.
// The limit is tested after a whole step, so a limit of 100 can give 32768 bytes.
bool Gunzip(const uint8_t* in, size_t size, std::vector<uint8_t>& out, size_t limit) {
  constexpr size_t kStep = 32768;
  constexpr int kGzipOnly = 15 + 16;
  out.clear();
  size_t pos = 0;
  while (pos < size) {
    z_stream stream{};
    if (inflateInit2(&stream, kGzipOnly) != Z_OK) return false;
    // Releases zlib's state on every way out of this round, the early returns too.
    const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&stream, inflateEnd);
    stream.next_in = const_cast<uint8_t*>(in + pos);
    stream.avail_in = static_cast<uInt>(size - pos);
    int result = Z_OK;
    while (result != Z_STREAM_END) {
      uint8_t step[kStep];
      stream.next_out = step;
      stream.avail_out = kStep;
      result = inflate(&stream, Z_NO_FLUSH);
      if (result != Z_OK && result != Z_STREAM_END) return false;
      out.insert(out.end(), step, step + (kStep - stream.avail_out));
      if (limit != 0 && out.size() >= limit) return true;
      // No input left and room in the output: the stream is cut short. After a full step more
      // output may still wait, so the loop goes on.
      if (result == Z_OK && stream.avail_in == 0 && stream.avail_out != 0) return false;
    }
    // What zlib left unread begins the next member, or is trailing data to ignore.
    pos = size - stream.avail_in;
    if (!IsGzip(in + pos, size - pos)) break;
  }
  return true;
}

// Expects a 32-bit row count, then for each row a 16-bit cell count and cells with a 16-bit
// length. A table that ends early gives what was read, so its last row may be short.
std::vector<std::vector<std::string>> ReadTable(const std::vector<uint8_t>& d) {
  std::vector<std::vector<std::string>> rows;
  if (d.size() < 4) return rows;
  size_t pos = 4;
  for (uint32_t row_count = le::ReadU32(d.data()); row_count > 0; --row_count) {
    if (d.size() - pos < 2) return rows;
    const size_t cell_count = le::ReadU16(&d[pos]);
    pos += 2;
    auto& row = rows.emplace_back();
    for (size_t i = 0; i < cell_count; ++i) {
      if (d.size() - pos < 2) break;
      const size_t length = le::ReadU16(&d[pos]);
      pos += 2;
      if (d.size() - pos < length) return rows;
      row.emplace_back(recomp::AsText({d.data() + pos, length}));
      pos += length;
    }
  }
  return rows;
}

}  // namespace qv::random_map
