// From the transport's events to the game's message handler.
#include <algorithm>
#include <utility>

#include "base/format.h"
#include "base/scope_exit.h"
#include "hle/dpnet/objects.h"
#include "hle/dpnet/peer.h"
#include "hle/dpnet/turn.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::hle::dpnet {
namespace {

using enum MessageType;
using lan::net_player;

// A message's guest block: the structure, then what is attached to it, and room to spare.
constexpr uint32_t kAttachmentOffset = 64;
// 64 + 1024. The largest structure, IndicateConnectMessage, takes 4 + 32 = 36 bytes and so ends
// before the attachment at 64. With 100 bytes of connect data the block has 1188 bytes, and 1024
// of them stay spare behind the data.
constexpr size_t kBlockBaseSize = 1088;

constexpr size_t kQueueRoom = 32 << 20;

// On the host, a newcomer is first put to the handler as kIndicateConnect. kCreatePlayer waits
// behind it, so that a refusal can still take it back in TurnDown.
void ev_player_new(const net_player& player, bool existing) {
  if (lan::net_is_host() && !existing) {
    const ByteView data = peer_data(player.data).connect;
    post({.type = kIndicateConnect, .subject = player.id, .data = {data.begin(), data.end()}});
  }
  post({kCreatePlayer, player.id});
}

void ev_player_gone(const net_player& player) {
  if (player.local) post({.type = kTerminateSession, .result = kHostEndedSession});
  PostDestroyPlayer(player.id, player.local ? kReasonRemovedByHost : kReasonConnectionLost);
}

void ev_player_data(const net_player& player) {
  post({kPeerInfo, player.id});
}

void ev_receive(uint32_t from, uint32_t, ByteView data) {
  ++Peer().n_received;
  post({.type = kReceive, .subject = from, .data = {data.begin(), data.end()}});
}

void ev_session_lost() {
  PostSessionEnd(kConnectionLost);
}

void ev_session_changed(const lan::net_session&) {
  post({kApplicationDesc});
}

// Connect polls for seconds without a delivery.
bool QueueHasRoom() {
  return !Peer().ended && Peer().queue_bytes < Peer().queue_limit;
}

// For these the subject is a handle, by which the game knows its operation. ForgetSession
// therefore leaves them in the queue even when the session around them is forgotten.
bool EndsOperation(MessageType type) {
  return type == kAsyncComplete || type == kConnectComplete || type == kSendComplete;
}

template <class Condition>
void TakeBack(Condition condition) {
  // The predicate has a side effect: erase_if calls it once for each message, which keeps
  // queue_bytes equal to the sum of the sizes that remain.
  std::erase_if(Peer().queue, [&](const dmsg& message) {
    const bool taken = condition(message);
    if (taken) Peer().queue_bytes -= message.size;
    return taken;
  });
}

// The game hears no more of the player.
void TurnDown(const dmsg& message, uint32_t result) {
  const uint32_t id = message.subject;
  WarnF("[dpnet] the game turned down player %#x (0x%08x)\n", id, result);
  // By now, another thread may have entered a session where somebody else has the id.
  if (lan::net_player_record(id) == message.player) lan::net_destroy_player(id);
  // Compares records and not ids, since an id can be given again. It comes after the destruction,
  // so that whatever that posts for this record goes too.
  TakeBack([&](const dmsg& later) { return later.player == message.player; });
}

dmsg TakeFirst() {
  PeerState& peer = Peer();
  // Moved out before the handler runs, which may post, or call Close and so clear the queue. The
  // queue must not be empty here.
  dmsg message = std::move(peer.queue.front());
  peer.queue.pop_front();
  peer.queue_bytes -= message.size;
  return message;
}

// One message on its way through the game's handler.
struct Delivery {
  Ctx& ctx;
  const dmsg& message;
  uint32_t block;

  uint32_t attachment() const { return block + kAttachmentOffset; }
  uint32_t data_size() const { return static_cast<uint32_t>(message.data.size()); }
  uint32_t player_context() const { return message.player ? message.player->context : 0; }

  // Gives the handler's result.
  template <class... Fields>
  uint32_t Call(const Fields&... fields) const {
    // The game sees the size of the whole: 4 + 8 = 12 for a PlayerMessage, 4 for a message without
    // fields. Each structure is written at the same offset, so a call takes one at most.
    Wr32(block, (kSizeField + ... + sizeof fields));
    (Wr(block + kSizeField, fields), ...);
    const auto type = static_cast<uint32_t>(message.type);
    // Read while the turn is still held. The handler then runs without it, and the peer's state
    // may be different when it returns.
    const uint32_t handler = Peer().handler, user = Peer().user;
    const uint32_t result = OutOfTurn([&] {
      return static_cast<uint32_t>(CallGuest(ctx, handler, {user, type, block}));
    });
    if (g_trace) {
      WarnF("[dpnet] message 0x%08x (%#x, %u bytes%s) -> 0x%08x\n", type, message.subject,
            data_size(), TraceBytes(message.data).c_str(), result);
    }
    return result;
  }

  // As the handler has left them.
  template <class Fields>
  Fields Read() const {
    return Rd<Fields>(block + kSizeField);
  }
};

// The addresses in a message. A game that keeps one takes a reference of its own.
struct LentAddresses {
  explicit LentAddresses(const Address& contents) : remote(addr_new(contents)) {}
  LentAddresses(const LentAddresses&) = delete;
  ~LentAddresses() {
    addr_release(remote);
    addr_release(device);
  }

  const uint32_t remote;
  const uint32_t device = addr_for("0.0.0.0", 0);
};

void WarnDropped(const dmsg& message) {
  WarnF("[dpnet] no guest memory for message 0x%08x; it is dropped\n",
        static_cast<uint32_t>(message.type));
}

void DeliverHostAnswer(const Delivery& delivery) {
  const lan::net_session& session = delivery.message.session;
  // Where the transport names no host for the instance, the loopback address stands in.
  const auto host = lan::net_session_host(session.instance).value_or(platform::kLoopback);
  Address sender = TcpIpAddress(host.ip_text(), host.port);
  sender.comp_set(kInstanceComponent, T_BINARY, session.instance);
  const LentAddresses addresses(sender);
  put_app_desc(delivery.attachment(), session);
  delivery.Call(HostAnswerMessage{.sender = addresses.remote,
                                  .device = addresses.device,
                                  .description = delivery.attachment(),
                                  .context = delivery.message.context});
}

void DeliverIndicateConnect(const Delivery& delivery) {
  const dmsg& message = delivery.message;
  const LentAddresses addresses(TcpIpAddress(lan::net_player_ip(message.subject), 0));
  PutBytes(delivery.attachment(), message.data);
  const uint32_t result =
      delivery.Call(IndicateConnectMessage{.data = delivery.data_size() ? delivery.attachment() : 0,
                                           .data_size = delivery.data_size(),
                                           .address = addresses.remote,
                                           .device = addresses.device});
  const auto answer = delivery.Read<IndicateConnectMessage>();
  // Any other result refuses the player, even a success code such as kPending. On kS_OK, the
  // context that the handler left in the structure sticks to the player, so kCreatePlayer and
  // later messages carry it.
  if (result == kS_OK) {
    message.player->context = answer.context;
  } else {
    TurnDown(message, result);
  }
  if (g_trace) WarnF("[dpnet] connect reply: %#x, %u bytes\n", answer.reply, answer.reply_size);
}

void DeliverReceive(const Delivery& delivery) {
  const dmsg& message = delivery.message;
  const uint32_t size = delivery.data_size();
  // Apart from the message's block, because the game may keep the data after the handler has
  // returned. The minimum of 1 byte gives an empty message a real address, so that 0 means that
  // there is no memory.
  const auto data = static_cast<uint32_t>(HeapAllocProcess(std::max(size, 1u), false));
  if (data == 0) return WarnDropped(message);
  PutBytes(data, message.data);
  uint32_t result = kS_OK;
  const ScopeExit free_data([&] {
    if (result != kPending) HeapFreeProcess(data);  // else the game does it, with ReturnBuffer
  });
  result =
      delivery.Call(ReceiveMessage{message.subject, delivery.player_context(), data, size, data});
}

void deliver_one(Ctx& ctx, const dmsg& message) {
  const size_t attached = message.type == kHostAnswer        ? desc_size(message.session)
                          : message.type == kIndicateConnect ? message.data.size()
                                                             : 0;
  const auto block = static_cast<uint32_t>(HeapAllocProcess(kBlockBaseSize + attached, true));
  if (block == 0) return WarnDropped(message);
  const ScopedHeapBlock owner(block);
  const Delivery delivery{ctx, message, block};
  const uint32_t subject = message.subject;
  switch (message.type) {
    case kApplicationDesc:
      delivery.Call();
      break;
    case kAsyncComplete:
      delivery.Call(AsyncCompleteMessage{subject, message.context, message.result});
      break;
    case kConnectComplete:
      delivery.Call(ConnectCompleteMessage{subject, message.context, message.result});
      break;
    case kSendComplete:
      delivery.Call(SendCompleteMessage{subject, message.context, message.result});
      break;
    case kCreatePlayer:
      delivery.Call(PlayerMessage{subject, delivery.player_context()});
      // The handler may put a value of its own in the structure: if it writes 0x1234, later
      // messages about this player bring 0x1234.
      message.player->context = delivery.Read<PlayerMessage>().context;
      break;
    case kDestroyPlayer:
      delivery.Call(DestroyPlayerMessage{subject, delivery.player_context(), message.result});
      break;
    case kPeerInfo:
      delivery.Call(PlayerMessage{subject, delivery.player_context()});
      break;
    case kTerminateSession:
      delivery.Call(TerminateMessage{message.result});
      break;
    case kHostAnswer:
      return DeliverHostAnswer(delivery);
    case kIndicateConnect:
      return DeliverIndicateConnect(delivery);
    case kReceive:
      return DeliverReceive(delivery);
  }
}

// Unless no message gets through: the handler may itself be waiting for the calling thread.
void AwaitOtherDelivery() {
  constexpr uint32_t kPatienceMs = 500;
  const PeerState& peer = Peer();
  uint32_t n_heard = peer.n_heard;
  for (uint64_t since = lan::net_ms(); peer.deliverer && lan::net_ms() - since < kPatienceMs;) {
    Rest();
    // Each message heard restarts the patience. With 7 noted and 9 heard by now, exchange gives 7
    // and stores 9; they differ, and another 500 ms begin.
    if (std::exchange(n_heard, peer.n_heard) != peer.n_heard) since = lan::net_ms();
  }
}

}  // namespace

// A player must still be on the transport's books when its kDestroyPlayer is posted, since part of
// the size is taken from its record.
void post(dmsg message) {
  const bool of_operation = EndsOperation(message.type) || message.type == kHostAnswer;
  // An operation's handle could be equal to some player's id, so no record is looked up for it.
  if (!of_operation) message.player = lan::net_player_record(message.subject);
  message.size = sizeof message + message.data.size();
  // The last message keeps the record.
  if (message.type == kDestroyPlayer) message.size += message.player->data.size();
  message.number = ++Peer().n_posted;
  Peer().queue_bytes += message.size;
  Peer().queue.push_back(std::move(message));
}

void PostDestroyPlayer(uint32_t id, DestroyReason reason) {
  if (Peer().ended) return;  // this one has gone with all the others
  post({.type = kDestroyPlayer, .subject = id, .result = reason});
}

void PostDestroyAll(DestroyReason reason) {
  for (const net_player* player : lan::net_players()) PostDestroyPlayer(player->id, reason);
  // The flag comes last, as PostDestroyPlayer drops everything once it is set. A second call thus
  // adds nothing.
  Peer().ended = true;
}

void PostSessionEnd(uint32_t result) {
  post({.type = kTerminateSession, .result = result});
  PostDestroyAll(kReasonSessionTerminated);
}

// With `n_before` = 10, the messages numbered 11 and up go, save those that end an operation.
void ForgetSession(uint32_t n_before) {
  TakeBack([n_before](const dmsg& message) {
    return message.number > n_before && !EndsOperation(message.type);
  });
}

// Asks the transport first, then the queue: a waiting kDestroyPlayer holds the record for a game
// that still believes in the player.
std::shared_ptr<const net_player> KnownPlayer(uint32_t id) {
  if (auto player = lan::net_player_record(id)) return player;
  const auto& queue = Peer().queue;
  const auto end = std::ranges::find_if(queue, [id](const dmsg& message) {
    return message.type == kDestroyPlayer && message.subject == id;
  });
  return end == queue.end() ? nullptr : end->player;
}

void ListenToTransport() {
  // Undoes what PostDestroyAll has set; otherwise QueueHasRoom would refuse everything in the next
  // session.
  Peer().ended = false;
  // Beside what still waits: no session may keep the next one from starting.
  Peer().queue_limit = Peer().queue_bytes + kQueueRoom;
  lan::net_set_events({ev_player_new, ev_player_gone, ev_player_data, ev_receive, ev_session_lost,
                       ev_session_changed, QueueHasRoom, OutOfTurn});
}

void deliver(Ctx& ctx) {
  PeerState& peer = Peer();
  // The handler has called a method that delivers. The loop further out goes on with the queue.
  if (peer.deliverer == &ctx) return;
  AwaitOtherDelivery();
  // Takes the delivery over even from a thread that is stuck in the handler. That thread finds
  // another deliverer when it comes back, leaves its loop and does not reset the field.
  peer.deliverer = &ctx;
  const auto delivers = [&] { return peer.deliverer == &ctx; };
  const ScopeExit end([&] {
    if (delivers()) peer.deliverer = nullptr;
  });
  // All of this is tested each time: the handler may call Close, and another thread may go on here.
  while (delivers() && peer.handler != 0 && !peer.joining && !peer.queue.empty()) {
    deliver_one(ctx, TakeFirst());
    // This is the sign of life that AwaitOtherDelivery looks for.
    ++peer.n_heard;
  }
}

std::string TraceBytes(ByteView data) {
  constexpr size_t kShown = 32;
  std::string text;
  for (const uint8_t byte : data.first(std::min(data.size(), kShown))) {
    text += FormatText(" %02x", byte);
  }
  return text;
}

}  // namespace recomp::hle::dpnet
