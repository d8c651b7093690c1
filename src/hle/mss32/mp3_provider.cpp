// The library's MP3 codec, which the game drives itself: it looks up the provider, asks for the
// addresses of its functions and then pulls 16-bit samples from streams that it feeds.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "base/format.h"
#include "base/scope_exit.h"
#include "hle/answer.h"
#include "hle/mss32/calls.h"
#include "runtime/memory/guest_block.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::hle::miles {
namespace {

// Given out by the search below and the one handle that RIB_request_interface accepts.
constexpr uint32_t kProvider = 0x5A510001;
constexpr uint32_t kStreamHandleBase = 0x5A520000;
// The counter moves on before it is used, so the first stream gets 0x5A520010 and the base itself
// is never a handle.
constexpr uint32_t kStreamHandleStep = 16;
constexpr uint32_t kFetchSize = 65536;
constexpr uint32_t kFetchOn = 0xFFFFFFFF;  // as an offset: where the last fetch ended
// Bounds the float buffer of a decoding step: 8192 values for stereo, however much the game asks
// for.
constexpr uint32_t kPieceFrames = 4096;
constexpr uint32_t kErrorTextSize = 4096;
constexpr size_t kTracedBytes = 16;

// One thing that the game asks of a provider.
struct InterfaceEntry {
  // The four 32-bit fields in this order are the guest's layout, 16 bytes an entry, and are read
  // straight from its memory. None may be moved or dropped. A type of 0 asks for a function;
  // anything else is taken as an attribute.
  uint32_t type;
  // Guest address of the text.
  uint32_t name;
  uint32_t answer;  // where it goes
  // Not read, but it keeps the distance between entries at 16 bytes.
  uint32_t unused;
};
constexpr uint32_t kFunctionEntry = 0;

// Their tokens count from 1.
constexpr std::array<std::string_view, 4> kAttributes = {
    "Layer", "Raw source sample rate", "Raw source sample width", "Raw source channels"};

std::mutex g_mu;  // guards all below; free while the game is asked for data
// Owns the decoders by handle; erasing an entry destroys its decoder.
std::map<uint32_t, std::unique_ptr<audio::Source>> g_streams;
uint32_t g_next_stream = kStreamHandleBase;

uint64_t hle_QV_RIB_find_files_provider(Ctx& c) {
  const std::string interface_name = GStr(Arg32(c, 0));
  // Lowered so that ".MP3" is found as well. The interface name, in contrast, must match exactly.
  const std::string suffix = ascii::Lower(GStr(Arg32(c, 2)));
  return interface_name == "ASI codec" && suffix.ends_with(".mp3") ? kProvider : 0;
}
const Export r_QV_RIB_find_files_provider("_RIB_find_files_provider@20",
                                          hle_QV_RIB_find_files_provider, kPortPriority);

// Turns a name into a function's address or an attribute's token. "ASI_stream_open" becomes the
// thunk for "ASI::ASI_stream_open", so the registrations below must keep that prefix. "Raw source
// sample rate" stands at index 1 and gets token 2. Tokens are never 0, which is left to mean
// unknown.
uint32_t AnswerTo(const InterfaceEntry& entry) {
  const std::string name = GStr(entry.name);
  if (entry.type == kFunctionEntry) return static_cast<uint32_t>(ThunkFor(kDll, "ASI::" + name));
  const auto found = std::ranges::find(kAttributes, name);
  if (found != kAttributes.end()) return static_cast<uint32_t>(found - kAttributes.begin() + 1);
  WarnF("qv: ASI attribute '%s' unknown\n", name.c_str());
  return 0;
}

uint64_t hle_RIB_request_interface(Ctx& c) {
  const uint32_t provider = Arg32(c, 0);
  const int32_t count = ArgInt(c, 2);
  const gaddr entries = Arg32(c, 3);
  // Another provider is refused before anything is written.
  if (provider != kProvider) return 1;
  for (int32_t i = 0; i < count; ++i) {
    const auto entry = Rd<InterfaceEntry>(entries + i * sizeof(InterfaceEntry));
    // The answer goes to the address that the entry holds, not into the entry.
    Wr32(entry.answer, AnswerTo(entry));
  }
  return 0;
}
const Registrar r_RIB_request_interface(kDll, "RIB_request_interface", 4, hle_RIB_request_interface,
                                        false, kPortPriority);

// All of a stream's data; `total` is 0 when the game does not know how much there is.
std::vector<uint8_t> FetchAll(Ctx& c, gaddr fetch, uint32_t user, uint32_t total) {
  // The game's function writes to guest addresses, so it needs a block there; the bytes are then
  // copied out. The guard frees the block however the function is left.
  const uint32_t scratch = GuestBlock(kFetchSize);
  const ScopeExit free_scratch([scratch] { FreeGuestBlock(scratch); });
  std::vector<uint8_t> bytes;
  while (total == 0 || bytes.size() < total) {
    // With a total of 70000 the first request is for 65536 bytes and the second for 4464. Without
    // a total each request is for a full block.
    const size_t wanted = total ? std::min<size_t>(total - bytes.size(), kFetchSize) : kFetchSize;
    const auto given = static_cast<int32_t>(CallGuest(c, fetch, {user, scratch, wanted, kFetchOn}));
    // A negative answer counts as 0, and one above the request is cut to it, so the copy stays
    // within the scratch block.
    const size_t count = std::min<size_t>(std::max(given, 0), wanted);
    bytes.insert(bytes.end(), GPtr(scratch), GPtr(scratch) + count);
    // A short answer means the end of the data, even if the announced total is not reached.
    if (count < wanted) break;
  }
  return bytes;
}

void TraceStart(const std::vector<uint8_t>& bytes) {
  std::string start;
  for (size_t i = 0; i < std::min(bytes.size(), kTracedBytes); ++i) {
    start += FormatText("%02X ", bytes[i]);
  }
  TraceF("  ASI_stream_open: %zu bytes: %s\n", bytes.size(), start.c_str());
}

uint64_t hle_QV_ASI_stream_open(Ctx& c) {
  const uint32_t user = Arg32(c, 0);
  const gaddr fetch = Arg32(c, 1);
  const uint32_t total = Arg32(c, 2);
  // The whole stream is fetched here, so decoding and seeking later need no call into the game.
  // This must stay ahead of the lock, because the game's function may itself call into this codec.
  const auto bytes = std::make_shared<const std::vector<uint8_t>>(FetchAll(c, fetch, user, total));
  if (g_trace) TraceStart(*bytes);
  std::string error;
  auto source = audio::MakeMp3Source(bytes, &error);
  if (!source) {
    WarnF("qv: ASI_stream_open: %s (%zu bytes)\n", error.c_str(), bytes->size());
    // No stream has the handle 0, so it can stand for failure.
    return 0;
  }
  if (g_trace)
    TraceF("  ASI_stream_open: %d Hz, %d channels\n", source->rate(), source->channels());
  const std::lock_guard lock(g_mu);
  g_next_stream += kStreamHandleStep;
  g_streams[g_next_stream] = std::move(source);
  return g_next_stream;
}
const Registrar r_QV_ASI_stream_open(kDll, "ASI::ASI_stream_open", 3, hle_QV_ASI_stream_open, false,
                                     kPortPriority);

// Fewer frames only at the end. The samples are cut toward zero, not rounded.
std::vector<int16_t> Decode(audio::Source& source, uint32_t frames) {
  std::vector<int16_t> samples;
  std::vector<float> piece;
  while (frames > 0) {
    // A request for 10000 frames is decoded as 4096, 4096 and 1808.
    const int wanted = static_cast<int>(std::min(frames, kPieceFrames));
    piece.resize(static_cast<size_t>(wanted) * source.channels());
    const int count = source.Read(piece.data(), wanted);
    for (const float value :
         std::span(piece).first(static_cast<size_t>(count) * source.channels())) {
      // Clamped first, as a value beyond the range of int16_t could not be converted. 1.5 becomes
      // 32767, -1 becomes -32767 and 0.5 becomes 16383.
      samples.push_back(static_cast<int16_t>(std::clamp(value, -1.0f, 1.0f) * INT16_MAX));
    }
    // A short piece ends the loop; otherwise the decoder would be asked again after its end.
    frames = count < wanted ? 0 : frames - count;
  }
  return samples;
}

void TraceLevel(const std::vector<int16_t>& samples) {
  double squares = 0;
  // The square of a 16-bit sample fits an int: 32768 squared is 1073741824. The caller skips empty
  // output, which would mean a division by zero below.
  for (const int sample : samples) squares += sample * sample;
  TraceF("  ASI_stream_process: %zu samples, rms %.0f\n", samples.size(),
         std::sqrt(squares / static_cast<double>(samples.size())));
}

uint64_t hle_QV_ASI_stream_process(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const gaddr buffer = Arg32(c, 1);
  const uint32_t size = Arg32(c, 2);
  // Held while decoding, so that another thread cannot close the stream and destroy its decoder
  // meanwhile.
  const std::lock_guard lock(g_mu);
  const auto stream = g_streams.find(handle);
  if (stream == g_streams.end()) return 0;
  audio::Source& source = *stream->second;
  // From bytes to frames: 4608 bytes of stereo are 2304 samples or 1152 frames. Both divisions
  // round down, so the output does not exceed the game's buffer.
  const std::vector<int16_t> samples = Decode(source, size / sizeof(int16_t) / source.channels());
  const auto bytes = std::as_bytes(std::span(samples));
  std::ranges::copy(bytes, reinterpret_cast<std::byte*>(GPtr(buffer)));
  if (g_trace && !samples.empty()) TraceLevel(samples);
  // Bytes, not samples. An unknown handle and the end of the stream both give 0.
  return bytes.size();
}
const Registrar r_QV_ASI_stream_process(kDll, "ASI::ASI_stream_process", 3,
                                        hle_QV_ASI_stream_process, false, kPortPriority);

// Only back to the start.
uint64_t hle_QV_ASI_stream_seek(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const uint32_t position = Arg32(c, 1);
  const std::lock_guard lock(g_mu);
  const auto stream = g_streams.find(handle);
  // A request for another position is ignored and decoding goes on where it was.
  if (stream != g_streams.end() && position == 0) stream->second->Seek(0);
  return 0;
}
const Registrar r_QV_ASI_stream_seek(kDll, "ASI::ASI_stream_seek", 2, hle_QV_ASI_stream_seek, false,
                                     kPortPriority);

uint64_t hle_QV_ASI_stream_close(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  const std::lock_guard lock(g_mu);
  // An unknown handle erases nothing.
  g_streams.erase(handle);
  return 0;
}
const Registrar r_QV_ASI_stream_close(kDll, "ASI::ASI_stream_close", 1, hle_QV_ASI_stream_close,
                                      false, kPortPriority);

const Registrar r_QV_ASI_stream_set_preference(kDll, "ASI::ASI_stream_set_preference", 3, Answer<0>,
                                               false, kPortPriority);

// Answers 0 for each token, including those that AnswerTo gives out.
const Registrar r_QV_ASI_stream_attribute(kDll, "ASI::ASI_stream_attribute", 2, Answer<0>, false,
                                          kPortPriority);

uint64_t hle_QV_ASI_error(Ctx&) {
  // Allocated at the first call, once even if several threads arrive together, and the same
  // address is given from then on.
  static const uint32_t empty_text = GuestBlock(kErrorTextSize);
  return empty_text;
}
const Registrar r_QV_ASI_error(kDll, "ASI::ASI_error", 0, hle_QV_ASI_error, false, kPortPriority);

}  // namespace
}  // namespace recomp::hle::miles
