/*
 * Unpacks the loose files of a pack into a folder, unless the folder's stamp matches the pack. New
 * files are first gathered in a work folder beside it, which gets its stamp last and is then moved
 * into place. A stop on the way therefore leaves no half-filled folder with a matching stamp.
 */
#include "port/language/loose_files.h"

#include <cstdio>
#include <filesystem>
#include <vector>

#include "base/format.h"
#include "port/language/pack.h"
#include "port/small_files.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace qv {
namespace {

namespace fs = std::filesystem;
using namespace translation;

constexpr char kStampFile[] = "/.pack";

uint64_t Fnv1a(std::string_view text) {
  uint64_t hash = 14695981039346656037u;
  for (const uint8_t byte : text) hash = (hash ^ byte) * 1099511628211u;
  return hash;
}

std::string Stamp(const fs::path& pack, const std::vector<File>& files) {
  std::error_code ignored;
  // Made from names and sizes, so the check need not read the files' contents. Packs named after
  // their digest get a new stamp with each release.
  std::string text = pack.filename().string() + " " + std::to_string(fs::file_size(pack, ignored));
  for (const File& file : files) text += file.path + " " + std::to_string(file.size) + "\n";
  return recomp::FormatText("%016llx", recomp::Printable(Fnv1a(text)));
}

bool Unpack(Pack& pack, const File& file, const std::string& target, Disk& disk) {
  recomp::MakeDirs(fs::path(target).parent_path().string());
  const Fd out(target, {.write = true, .create = true, .truncate = true});
  const auto write = [&](uint64_t done, std::string_view piece) {
    return disk.Write(out, done, piece);
  };
  // Flushed file by file, so the data is written out before the stamp vouches for it.
  return !out.error() && pack.ForEachPiece(file.data_at, file.size, write) && disk.Flush(out);
}

// The stamp first: what a stop leaves of the folder must not pass for all of it.
void RemoveFolder(const std::string& dir, Disk& disk) {
  disk.Remove(dir + kStampFile);
  disk.Remove(dir);
}

}  // namespace

std::string TranslationFiles(const std::string& pack, const std::string& dir, Disk& disk) {
  Pack source;
  std::vector<File> files;
  // The order matters: ReadFiles goes on where LoadPack left the stream, behind the last archive's
  // data.
  if (!LoadPack(pack, &source) || !ReadFiles(source.io, &files) || files.empty()) {
    RemoveFolder(dir, disk);
    return {};
  }
  const std::string stamp = Stamp(pack, files);
  if (ReadFile(dir + kStampFile) == stamp) return dir;

  const std::string work = dir + ".tmp";
  disk.Remove(work);
  for (const File& file : files) {
    const std::string target = work + "/" + file.path;
    if (!Unpack(source, file, target, disk)) {
      std::printf("qv: language: cannot write %s\n", target.c_str());
      disk.Remove(work);
      return {};
    }
  }
  disk.Replace(work + kStampFile, stamp);  // without it the next start unpacks again
  // The old folder goes only once the new one is complete. If the move then fails, the next call
  // finds no stamp and unpacks again.
  RemoveFolder(dir, disk);
  if (!disk.Move(work, dir)) return {};
  std::printf("qv: language: %zu files of %s in %s\n", files.size(), pack.c_str(), dir.c_str());
  return dir;
}

}  // namespace qv
