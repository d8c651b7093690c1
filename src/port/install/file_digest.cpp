/*
 * Hashes a file in pieces of 128 KiB, so that a large one takes no more memory than a small one.
 */
#include "port/install/file_digest.h"

#include <vector>

#include "base/digests.h"
#include "platform/fd.h"

namespace qv::install {

std::string Sha256OfFile(const std::string& path) {
  const recomp::platform::Fd file(path, {.read = true});
  Sha256 digest;
  std::vector<char> piece(1 << 17);
  for (size_t count = 0; !recomp::platform::Read(file.get(), piece.data(), piece.size(), count);) {
    // Nothing read, and no error: the end of the file.
    if (count == 0) return digest.HexDigest();
    digest.Update(piece.data(), count);
  }
  return {};
}

}  // namespace qv::install
