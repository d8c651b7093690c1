/*
 * Feeds raw bytes to FrameReader and checks the frames that come out and the lengths it refuses.
 * Both tests pass bytes in with Add and then ask Next for frames.
 */
#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "lan/connection.h"

namespace recomp::lan {
namespace {

TEST(FrameReader, FindsTheSameFramesWhereverTheStreamIsSplit) {
  // The length counts the type byte along with the payload: 3 covers type 6 and two letters, and 1
  // is a frame with an empty payload.
  const Bytes stream{3, 0, 0, 0, 6, 'a', 'b', 1, 0, 0, 0, 1, 2, 0, 0, 0, 200, 'c'};
  const std::vector<std::pair<int, Bytes>> wanted{{6, {'a', 'b'}}, {1, {}}, {200, {'c'}}};
  const ByteView all(stream);
  for (size_t first = 0; first <= all.size(); ++first) {
    for (size_t second = first; second <= all.size(); ++second) {
      FrameReader reader;
      std::vector<std::pair<int, Bytes>> frames;
      for (ByteView part :
           {all.first(first), all.subspan(first, second - first), all.subspan(second)}) {
        reader.Add(part);
        while (const auto frame = reader.Next()) frames.emplace_back(frame->type, frame->payload);
      }
      EXPECT_EQ(frames, wanted) << "split at " << first << " and " << second;
    }
  }
}

TEST(FrameReader, BreaksAtAnImpossibleLength) {
  for (const auto& [length, broken] :
       {std::pair{0u, true}, {33'554'428u, false}, {33'554'429u, true}, {0xFFFFFFFFu, true}}) {
    FrameReader reader;
    reader.Add(IdPayload(length));
    reader.Add(Bytes{F_DATA});
    // Nothing follows the type byte, so even the permitted length yields no frame yet, and only
    // broken() tells the cases apart.
    EXPECT_FALSE(reader.Next());
    EXPECT_EQ(reader.broken(), broken) << length;
  }
}

}  // namespace
}  // namespace recomp::lan
