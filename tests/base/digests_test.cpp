/*
 * Checks the two digests against the tools md5sum and sha256sum. A shared template writes prefixes
 * of a pseudo-random string to files, runs the tool once over them, and compares its lines with
 * digests of the same bytes fed in pieces.
 */
#include "base/digests.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

#include "file_contents.h"
#include "run_command.h"
#include "temp_folder.h"

namespace qv::install {
namespace {

// Every length around the blocks' ends, fed whole and in pieces.
template <class Kind>
void CompareWith(const std::string& tool) {
  constexpr size_t kLongest = 200;
  std::mt19937 random(1);
  std::string bytes(kLongest, 0);
  std::ranges::generate(bytes, [&] { return static_cast<char>(random()); });
  const recomp::test::TempFolder folder;
  std::string command = "cd '" + folder.path().string() + "' && " + tool;
  for (size_t size = 0; size <= kLongest; ++size) {
    recomp::test::PutContents(folder / std::to_string(size), bytes.substr(0, size));
    // The names go in ascending order and the tool prints a line for each in that order, so the
    // loop below can pair lines with sizes.
    command.append(" ").append(std::to_string(size));
  }

  std::istringstream lines(recomp::test::RunCommand(command).output);
  for (size_t size = 0; size <= kLongest; ++size) {
    std::string expected, name;
    lines >> expected >> name;
    // A block has 64 bytes and the padding needs 9: a tail of 55 still fits, one of 56 takes
    // another block.
    for (const size_t piece : {1, 55, 56, 63, 64, 65, 200}) {
      Kind digest;
      digest.Update(nullptr, 0);
      for (size_t i = 0; i < size; i += piece) digest.Update(&bytes[i], std::min(piece, size - i));
      ASSERT_EQ(digest.HexDigest(), expected) << size << " bytes in pieces of " << piece;
    }
  }
}

TEST(Digests, EqualThoseOfMd5sum) {
  CompareWith<Md5>("md5sum");
  EXPECT_EQ(Md5Hex("abc", 3), "900150983cd24fb0d6963f7d28e17f72");
}

TEST(Digests, EqualThoseOfSha256sum) {
  CompareWith<Sha256>("sha256sum");
}

}  // namespace
}  // namespace qv::install
