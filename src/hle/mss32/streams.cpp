// The calls for streams. The real library reads a file while it plays; here it is read at once,
// through the game's own file functions, and only decoded on the way.
#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "hle/mss32/calls.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::hle::miles {
namespace {

// A scratch block begins with the place for the game's file handle.
constexpr uint32_t kBufferOffset = 16;
// A read that fills less than this marks the end of the file.
constexpr uint32_t kBufferSize = 65536;

uint64_t hle_AIL_set_file_callbacks(Ctx& c) {
  // The third argument is passed over, because ReadThroughCallbacks goes through a file once from
  // front to back.
  LockedState()->file = {.open = Arg32(c, 0), .close = Arg32(c, 1), .read = Arg32(c, 3)};
  return 0;
}
const Export r_AIL_set_file_callbacks("_AIL_set_file_callbacks@16", hle_AIL_set_file_callbacks);

// Empty when the file cannot be read.
std::vector<uint8_t> ReadThroughCallbacks(Ctx& c, gaddr name) {
  // Copied, so that the lock ends with this statement: the calls below run guest code.
  const State::FileCallbacks callbacks = LockedState()->file;
  // The close callback may be missing, but without the other two nothing can be read.
  if (!callbacks.open || !callbacks.read) return {};
  const gaddr scratch = HeapAllocProcess(kBufferOffset + kBufferSize, true);
  const ScopedHeapBlock owner(scratch);
  // The open callback gets the name and the address where it leaves its file handle. A result of 0
  // means that it failed.
  if (!scratch || !CallGuest(c, callbacks.open, {name, scratch})) return {};

  const uint32_t file = Rd32(scratch);
  const gaddr buffer = scratch + kBufferOffset;
  std::vector<uint8_t> bytes;
  // A file of 150000 bytes takes three reads, of 65536, 65536 and 18928 bytes. One of exactly
  // 65536 bytes takes a second read, which returns 0 and ends the loop.
  for (uint32_t count = kBufferSize; count == kBufferSize;) {
    count = static_cast<uint32_t>(CallGuest(c, callbacks.read, {file, buffer, kBufferSize}));
    // A count larger than the buffer, such as -1 from a failed read, adds no bytes and also ends
    // the loop. What was read before it is kept.
    if (count <= kBufferSize) bytes.insert(bytes.end(), GPtr(buffer), GPtr(buffer) + count);
  }
  if (callbacks.close) CallGuest(c, callbacks.close, {file});
  return bytes;
}

// None, with a warning and the library's error text, when the file cannot be played.
std::unique_ptr<audio::Source> LoadFile(Ctx& c, gaddr name_address, const std::string& name) {
  auto bytes = std::make_shared<const std::vector<uint8_t>>(ReadThroughCallbacks(c, name_address));
  // An empty file looks the same as one that could not be opened, and is refused with the same
  // text.
  if (bytes->empty()) {
    WarnF("mss32: AIL_open_stream(%s): cannot read the file\n", name.c_str());
    LockedState()->last_error = "Unable to open file " + name;
    return nullptr;
  }
  std::string error;
  auto source = audio::MakeSource(std::move(bytes), &error);
  if (!source) {
    WarnF("mss32: AIL_open_stream(%s): %s\n", name.c_str(), error.c_str());
    LockedState()->last_error = "Unsupported stream format: " + error;
  }
  return source;
}

uint64_t hle_AIL_open_stream(Ctx& c) {
  const uint32_t driver = Arg32(c, 0);
  const gaddr name_address = Arg32(c, 1);
  const std::string name = GStr(name_address);
  // The lock is let go at the end of this statement. LoadFile calls the game's functions and takes
  // the same lock for its error text, and a std::mutex cannot be taken twice by one thread.
  if (!LockedState()->IsDriver(driver)) return 0;
  auto source = LoadFile(c, name_address, name);
  if (!source) return 0;

  // No guest callbacks follow, so the lock is held from here to the end and other threads do not
  // see a half-made stream.
  const LockedState s;
  // Taken after the file has been loaded, so a file that cannot be played uses up no handle.
  const uint32_t handle = s->NewBlock();
  if (handle == 0) return 0;
  if (g_trace) {
    TraceF("  AIL_open_stream(%s) -> %08X (%d Hz, %d ch)\n", name.c_str(), handle, source->rate(),
           source->channels());
  }
  // Creates the entry. It owns the source from here on.
  Stream& stream = s->streams[handle];
  stream.seq = s->NextSeq();  // it may play without ever being started
  stream.v.src = std::move(source);
  // An opened stream stays silent until the game starts it, or continues it with
  // hle_AIL_pause_stream.
  stream.v.state = Voice::State::Paused;
  stream.v.miles = s->MilesOf();
  stream.ApplyVolume();
  return handle;
}
const Export r_AIL_open_stream("_AIL_open_stream@12", hle_AIL_open_stream);

// Playing

uint64_t hle_AIL_start_stream(Ctx& c) {
  // An unknown handle makes the LockedStream false, and the call then does nothing. The lock lasts
  // as long as the `if`.
  if (const LockedStream stream{c}) stream->Start(0);
  return 0;
}
const Export r_AIL_start_stream("_AIL_start_stream@4", hle_AIL_start_stream);

uint64_t hle_AIL_pause_stream(Ctx& c) {
  const bool pause = Arg32(c, 1) != 0;
  // The one call serves both ways: 0 continues the stream and anything else pauses it.
  if (const LockedStream stream{c}) pause ? stream->Pause() : stream->Continue();
  return 0;
}
const Export r_AIL_pause_stream("_AIL_pause_stream@8", hle_AIL_pause_stream);

uint64_t hle_AIL_stream_status(Ctx& c) {
  const uint32_t handle = Arg32(c, 0);
  return StatusIn(LockedState()->streams, handle);
}
const Export r_AIL_stream_status("_AIL_stream_status@4", hle_AIL_stream_status);

// Levels

uint64_t hle_AIL_stream_volume(Ctx& c) {
  const LockedStream stream(c);
  return stream ? VolumeOf(stream->vol) : 0;
}
const Export r_AIL_stream_volume("_AIL_stream_volume@4", hle_AIL_stream_volume);

// Rate, loops and position

uint64_t hle_AIL_set_stream_ms_position(Ctx& c) {
  const int32_t ms = ArgInt(c, 1);
  const LockedStream stream(c);
  if (!stream) return 0;
  // The game counts in milliseconds, sources and voices in frames.
  const int64_t frame = stream->FrameAt(ms);
  // The source is asked first, because its answer decides where the voice goes: to the wanted
  // frame, or to frame 0 when the source cannot get there.
  const bool seeks = stream->v.src->Seek(frame);
  if (!seeks) WarnF("mss32: AIL_set_stream_ms_position(%d): this stream can only restart\n", ms);
  stream->v.Seek(seeks ? frame : 0);
  return 0;
}
const Export r_AIL_set_stream_ms_position("_AIL_set_stream_ms_position@8",
                                          hle_AIL_set_stream_ms_position);

uint64_t hle_AIL_stream_ms_position(Ctx& c) {
  const gaddr total_out = Arg32(c, 1);
  const gaddr current_out = Arg32(c, 2);
  const LockedStream stream(c);
  // A negative length is reported as 0. For an unknown handle both values are written as 0, so the
  // game does not go on with stale numbers.
  PutIfAsked(total_out, stream ? stream->MsAt(std::max<int64_t>(stream->v.src->Length(), 0)) : 0);
  PutIfAsked(current_out, stream ? stream->MsAt(stream->v.Position()) : 0);
  return 0;
}
const Export r_AIL_stream_ms_position("_AIL_stream_ms_position@12", hle_AIL_stream_ms_position);

}  // namespace
}  // namespace recomp::hle::miles
