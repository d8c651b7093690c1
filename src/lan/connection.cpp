/*
 * Turns a TCP byte stream into length-prefixed frames and queues outgoing ones without blocking.
 * Received bytes go through FrameReader::Add and come out of Next as whole frames. On the way out,
 * send_frame checks the room, queues the frame and tries to send at once; flush_output carries on
 * with what is left. The same queue's counters feed LagBehind, whose verdict on this reader is
 * passed to WaitsFor on the sender's connection. A connection that breaks is marked failed or
 * mute, and then drops what it is given.
 */
#include "lan/connection.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <new>
#include <utility>

#include "base/little_endian.h"

namespace recomp::lan {
namespace {

using platform::SocketError;

constexpr size_t kPieceSize = 64 << 10;
constexpr int kMostUnread = 100;         // in pieces
constexpr uint64_t kPausesPerWait = 20;  // a reader may first take nothing for that part of it

}  // namespace

// What Next has handed out is erased here, once for a whole batch of frames, so Next has only to
// move taken_ forward.
void FrameReader::Add(ByteView bytes) {
  bytes_.erase(bytes_.begin(), bytes_.begin() + std::exchange(taken_, 0));
  bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
}

std::optional<Frame> FrameReader::Next() {
  const ByteView rest = ByteView(bytes_).subspan(taken_);
  if (broken_ || rest.size() < kFrameHeadSize) return std::nullopt;
  const uint32_t length = le::ReadU32(rest.data());
  // Judged before the rest of the frame arrives, so an impossible length is never waited for. A
  // length of 0 would also make the subtraction below wrap round, since it counts the type byte.
  // Once set, broken_ stays set.
  broken_ = length == 0 || length > sizeof(FrameType) + kMaxPayload;
  if (broken_ || rest.size() < sizeof length + length) return std::nullopt;
  const ByteView payload = rest.subspan(kFrameHeadSize, length - sizeof(FrameType));
  taken_ += kFrameHeadSize + payload.size();
  return Frame{static_cast<FrameType>(rest[sizeof length]), {payload.begin(), payload.end()}};
}

size_t FrameReader::NextSize() const {
  const size_t waiting = bytes_.size() - taken_;
  if (waiting < kFrameHeadSize) return 0;
  const size_t size = sizeof(uint32_t) + le::ReadU32(&bytes_[taken_]);
  return size <= waiting ? size : 0;
}

Connection::Connection(platform::Socket socket) : socket_(std::move(socket)) {
  socket_.SetNonBlocking(true);
  socket_.SendWithoutDelay();
  socket_.KeepAlive(std::chrono::seconds(g_settings.silence_s),
                    std::chrono::seconds(g_settings.longest_pause_s));
}

void Connection::send_frame(FrameType type, ByteView payload, int source) {
  if (failed() || mute_) return;
  if (!HasRoomFor(payload)) return Fail();
  try {
    Queue(type, payload);
  } catch (const std::bad_alloc&) {
    // The frame may be half queued by now, which would put the reader out of step with the stream,
    // so the connection ends.
    return Fail();
  }
  // Counted before the flush: if that empties the queue, the reset in flush_output clears this
  // count too.
  if (source != kNoConnection) backlog_.bytes_from[source] += kFrameHeadSize + payload.size();
  flush_output();
}

bool Connection::HasRoomFor(ByteView payload) const {
  if (payload.size() > kMaxPayload) return false;
  if (out_size_ <= kMaxPayload) return true;
  // One longest frame is over the limit all by itself, and that is not its reader's fault.
  const size_t behind_first = out_size_ - (out_.front().size() - out_offset_);
  return behind_first + payload.size() <= kFairShare * kMaxConnections;
}

// A reader is in time if the share of the queue it has taken is at least the share of its patience
// that has passed. With a patience of 10,000 ms the first 500 are free; after 5,500 ms, 5,000
// count, so half of the bytes must be gone: with 300 KB taken, at most 300 KB may be left.
Connection::Lag Connection::LagBehind(int source, size_t size) {
  if (out_.empty() || backlog_.bytes_from[source] + size <= kFairShare) return Lag::kNone;
  const uint64_t patience = g_settings.slow_reader_ms;
  const uint64_t now = net_ms();
  if (!backlog_.lags_since) {
    backlog_.lags_since = now;
    backlog_.taken = 0;
  }
  const uint64_t lags = now - *backlog_.lags_since;
  if (lags >= patience) return Lag::kForTooLong;
  const uint64_t reads = lags - std::min(lags, patience / kPausesPerWait);
  const bool in_time = backlog_.taken * patience >= (backlog_.taken + out_size_) * reads;
  return in_time ? Lag::kReads : Lag::kStandsStill;
}

// With a patience of 10,000 ms, a wait for readers that stand still begins at 0, holds until
// 10,000 and is refused until 20,000, when a new one may begin. A source whose lag ends at 12,000
// keeps the old start, so it cannot get a fresh wait early.
bool Connection::WaitsFor(Lag lag) {
  if (lag == Lag::kNone && !waits_since_) return false;
  const uint64_t patience = g_settings.slow_reader_ms;
  const uint64_t now = net_ms();
  const uint64_t waited = now - waits_since_.value_or(now);
  if (lag == Lag::kNone && waited < patience) waits_since_.reset();  // all have caught up in time
  if (lag <= Lag::kForTooLong) return false;
  // After a wait in vain, as much time passes before the next.
  if (!waits_since_ || waited >= 2 * patience) waits_since_ = now;
  return lag == Lag::kReads || now - *waits_since_ < patience;
}

void Connection::Queue(FrameType type, ByteView payload) {
  const size_t size = kFrameHeadSize + payload.size();
  // A frame is never split between pieces. One longer than kPieceSize gets a piece to itself,
  // which HasRoomFor relies on when it leaves out the first piece.
  if (out_.empty() || out_.back().size() + size > kPieceSize) out_.emplace_back().reserve(size);
  Bytes& piece = out_.back();
  le::Append(piece, static_cast<uint32_t>(sizeof type + payload.size()), sizeof(uint32_t));
  piece.push_back(type);
  piece.insert(piece.end(), payload.begin(), payload.end());
  out_size_ += size;
}

void Connection::flush_output() {
  const size_t waiting = out_size_;
  SendQueue();
  if (out_.empty()) {
    backlog_ = {};
  } else {
    backlog_.taken += waiting - out_size_;
  }
}

void Connection::SendQueue() {
  while (!out_.empty()) {
    if (peer_room_ == 0) peer_room_ = socket_.PeerRoom();
    if (peer_room_ == 0) return;
    const ByteView rest = ByteView(out_.front()).subspan(out_offset_);
    const platform::Transfer sent = socket_.Send(rest.first(std::min(rest.size(), peer_room_)));
    if (sent.error == SocketError::kWsaEWouldBlock) return;
    if (sent.size == 0) {
      // Sending is over, but what the other side sent before may still be read. Receive calls Fail
      // once nothing more comes.
      mute_ = true;
      return out_.clear();
    }
    peer_room_ -= sent.size;
    out_size_ -= sent.size;
    out_offset_ += sent.size;
    if (out_offset_ == out_.front().size()) {
      out_.pop_front();
      out_offset_ = 0;
    }
  }
}

size_t Connection::Finish() {
  // Lifts the limit that SendQueue keeps to, so the whole queue is offered to the system.
  peer_room_ = SIZE_MAX;
  flush_output();
  // With anything left unread at the end, the system would drop what it has been given.
  Bytes unread(kPieceSize);
  for (int i = 0; i < kMostUnread && socket_.Receive(unread).size > 0; ++i) continue;
  return mute_ || failed() ? 0 : out_size_ + socket_.Unconfirmed();
}

bool Connection::Receive() {
  std::array<uint8_t, kReceiveSize> buffer;
  const platform::Transfer received = socket_.Receive(buffer);
  if (received.size > 0) {
    in.Add(ByteView(buffer).first(received.size));
  } else if (received.error != SocketError::kWsaEWouldBlock || mute_) {
    Fail();
  }
  return received.size > 0;
}

void Connection::Fail() {
  failed_ = true;
  out_.clear();
}

}  // namespace recomp::lan
