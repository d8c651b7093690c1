// Frames over one TCP connection. It never waits for the other side, and holds only so much for it.
#pragma once

#include <cstddef>
#include <deque>
#include <optional>

#include "lan/wire.h"
#include "platform/sockets.h"

namespace recomp::lan {

struct Frame {
  FrameType type;  // or any other value
  Bytes payload;
};

// Makes frames of a stream's bytes, however those were split or joined.
class FrameReader {
 public:
  void Add(ByteView bytes);
  std::optional<Frame> Next();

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

  void send_frame(FrameType type, ByteView payload);
  void flush_output();

  // Reads once into `in`; false when nothing came.
  bool Receive();
  FrameReader in;

  // Whoever polls drops a failed connection. Until then it swallows what is sent to it.
  bool failed() const { return failed_ || in.broken(); }
  void Fail();

  const platform::Socket& socket() const { return socket_; }

 private:
  void Queue(FrameType type, ByteView payload);

  platform::Socket socket_;
  std::deque<Bytes> out_;  // in pieces, so that a long queue is never moved
  size_t out_offset_ = 0;  // what is sent of the first piece
  size_t out_size_ = 0;    // what is not sent yet
  bool failed_ = false;
};

}  // namespace recomp::lan
