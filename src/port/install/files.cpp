/*
 * Hashes a file, read through File in pieces of 128 KiB.
 */
#include "port/install/files.h"

#include <vector>

#include "base/digests.h"

namespace qv::install {

std::string Sha256OfFile(const std::string& path) {
  std::error_code error;
  const File file(path, {.read = true}, error);
  Sha256 digest;
  std::vector<char> piece(1 << 17);
  // A failed open skips the loop and a failed read leaves it, so a part of a file gives no digest.
  for (size_t count = 0; !error;) {
    error = recomp::platform::Read(file.fd(), piece.data(), piece.size(), count);
    if (error) break;
    if (count == 0) return digest.HexDigest();
    digest.Update(piece.data(), count);
  }
  return {};
}

}  // namespace qv::install
