// Frames over one TCP connection. It never waits for the other side, and holds only so much for it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>

#include "lan/wire.h"
#include "platform/sockets.h"

namespace recomp::lan {

inline constexpr int kMaxConnections = 16;
inline constexpr int kNoConnection = net_player::kNoConnection;

// One machine's part of what all have to share: of a welcome, and of the queue for another machine.
inline constexpr size_t kFairShare = kMaxPayload / (kMaxConnections + 1);

struct Frame {
  FrameType type;  // or any other value
  Bytes payload;
};

// Makes frames of a stream's bytes, however those were split or joined.
class FrameReader {
 public:
  void Add(ByteView bytes);
  std::optional<Frame> Next();
  size_t NextSize() const;  // of that frame with its head; 0 while there is none

  // A length was impossible: where the next frame starts is unknown.
  bool broken() const { return broken_; }

 private:
  Bytes bytes_;
  size_t taken_ = 0;
  bool broken_ = false;
};

class Connection {
 public:
  static constexpr size_t kReceiveSize = 4096;

  explicit Connection(platform::Socket socket);

  // `source` is the connection on whose behalf the host sends it.
  void send_frame(FrameType type, ByteView payload, int source = kNoConnection);
  // What the other machine has no room for stays here. The system would take a machine that is full
  // for one that is gone, if it had more to send to it.
  void flush_output();
  // Before the end, until nothing is left: also what the other machine has no room for is given to
  // the system, and what comes from there is dropped. Tells how much is not confirmed yet.
  size_t Finish();

  // A full queue ends its connection, so without a limit a fast sender could throw a slow reader
  // out. A frame beyond its source's share of this queue is a reason to let the source wait until
  // the queue is empty. The better reasons come last.
  enum class Lag { kNone, kForTooLong, kStandsStill, kReads };
  Lag LagBehind(int source, size_t size);
  // Its place belongs to another machine now.
  void ForgetSource(int source) { backlog_.bytes_from[source] = 0; }
  // Asked of the source, with the best reason that it has. All readers that stand still, or nearly
  // so, get one wait together; after that it waits only for those that will soon have caught up.
  bool WaitsFor(Lag lag);

  // Reads once into `in`; false when nothing came.
  bool Receive();
  FrameReader in;

  // Whoever polls drops a failed connection. Until then it swallows what is sent to it. One that
  // can only send no more does that too, but fails when all that has arrived is read.
  bool failed() const { return failed_ || in.broken(); }
  void Fail();

  const platform::Socket& socket() const { return socket_; }

 private:
  bool HasRoomFor(ByteView payload) const;
  void Queue(FrameType type, ByteView payload);
  void SendQueue();

  platform::Socket socket_;
  std::deque<Bytes> out_;  // in pieces, so that a long queue is never moved
  size_t out_offset_ = 0;  // what is sent of the first piece
  size_t out_size_ = 0;    // what is not sent yet
  size_t peer_room_ = 0;   // what the other machine surely has room for
  bool mute_ = false;
  bool failed_ = false;

  // Since the queue was last empty.
  struct Backlog {
    std::array<size_t, kMaxConnections> bytes_from{};
    std::optional<uint64_t> lags_since;
    size_t taken = 0;  // while it lags
  } backlog_;

  std::optional<uint64_t> waits_since_;  // or has waited, for nothing
};

}  // namespace recomp::lan
