// The movie library. The game drives a movie itself: it waits until a frame is due, has it decoded,
// copies it to a surface of its own and steps on.
#include <algorithm>
#include <cstddef>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "audio/mixer.h"
#include "hle/binkw32/movie.h"
#include "hle/binkw32/movie_file.h"
#include "hle/binkw32/records.h"
#include "hle/mss32/driver.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"

namespace recomp::hle::bink {
namespace {

constexpr const char* kDll = "binkw32.dll";
constexpr const char* kOpenDirectSound = "_BinkOpenDirectSound@4";

constexpr uint32_t kBinkSndTrack = 0x4000;  // open flag: play the tracks that the game has chosen
constexpr uint32_t kNoSound = 0xFFFFFFFF;   // as a track id
constexpr uint32_t kSurfaceTypeMask = 15;
constexpr uint32_t kUnitVolume = 32768;
constexpr uint32_t kMaxVolume = 65536;

enum class SoundSystem { None, Miles, DirectSound };

// Guards all below. It comes before the audio lock, and is free while guest code runs.
std::mutex g_mu;
std::map<uint32_t, std::unique_ptr<Movie>> g_movies;
SoundSystem g_sound_system = SoundSystem::None;
uint32_t g_sound_track = 0;
std::vector<uint32_t> g_track_ids;

// The movie that a call's first argument names, and the lock for the length of the call.
class LockedMovie {
 public:
  explicit LockedMovie(const Ctx& c) : handle_(Arg32(c, 0)) {
    if (const auto found = g_movies.find(handle_); found != g_movies.end()) {
      movie_ = found->second.get();
    } else {
      WarnF("binkw32: %s: unknown BINK %08X\n", CalledFunction().c_str(), handle_);
    }
  }

  explicit operator bool() const { return movie_ != nullptr; }
  Movie* operator->() const { return movie_; }
  Movie& operator*() const { return *movie_; }
  uint32_t handle() const { return handle_; }

 private:
  const std::lock_guard<std::mutex> lock_{g_mu};
  const uint32_t handle_;
  Movie* movie_ = nullptr;
};

void SyncGuest(gaddr record, const Movie& movie) {
  Wr32(record + offsetof(MovieRecord, frame_num), movie.frame_num());
  Wr32(record + offsetof(MovieRecord, last_frame_num), movie.frame_num() - 1);
}

// Sound

uint64_t hle_BinkSetSoundSystem(Ctx& c) {
  const uint32_t open_function = Arg32(c, 0);
  const bool direct_sound = open_function == ThunkFor(kDll, kOpenDirectSound);
  const std::lock_guard lock(g_mu);
  g_sound_system = open_function == 0 ? SoundSystem::None
                   : direct_sound     ? SoundSystem::DirectSound
                                      : SoundSystem::Miles;
  return 1;
}
const Registrar r_BinkSetSoundSystem(kDll, "_BinkSetSoundSystem@8", 2, hle_BinkSetSoundSystem);

// The game only passes on the addresses of these two.
uint64_t hle_BinkOpenMiles(Ctx&) {
  FatalF("binkw32: BinkOpenMiles called directly");
}
const Registrar r_BinkOpenMiles(kDll, "_BinkOpenMiles@4", 1, hle_BinkOpenMiles);

uint64_t hle_BinkOpenDirectSound(Ctx&) {
  FatalF("binkw32: BinkOpenDirectSound called directly");
}
const Registrar r_BinkOpenDirectSound(kDll, kOpenDirectSound, 1, hle_BinkOpenDirectSound);

uint64_t hle_BinkSetSoundTrack(Ctx& c) {
  const uint32_t id = Arg32(c, 0);
  const std::lock_guard lock(g_mu);
  g_sound_track = id;
  g_track_ids = {id};
  return 0;
}
const Registrar r_BinkSetSoundTrack(kDll, "_BinkSetSoundTrack@4", 1, hle_BinkSetSoundTrack);

uint64_t hle_BinkSetSoundTrack8(Ctx& c) {
  const gaddr ids = Arg32(c, 1);
  const size_t count = ids ? std::min<size_t>(Arg32(c, 0), kMaxTracks) : 0;
  const std::lock_guard lock(g_mu);
  g_track_ids.resize(count);
  for (size_t i = 0; i < count; ++i) g_track_ids[i] = Rd32(ids + i * sizeof(uint32_t));
  return 0;
}
const Registrar r_BinkSetSoundTrack8(kDll, "_BinkSetSoundTrack@8", 2, hle_BinkSetSoundTrack8);

float LinearVolume(uint32_t volume) {
  return static_cast<float>(std::min(volume, kMaxVolume)) / kUnitVolume;
}

uint64_t hle_BinkSetVolume(Ctx& c) {
  const uint32_t track_id = Arg32(c, 1);
  const uint32_t volume = Arg32(c, 2);
  const LockedMovie movie(c);
  if (movie) movie->SetVolume(track_id, LinearVolume(volume));
  return 0;
}
const Registrar r_BinkSetVolume(kDll, "_BinkSetVolume@12", 3, hle_BinkSetVolume);

uint64_t hle_QV_BinkSetVolume8(Ctx& c) {
  const uint32_t volume = Arg32(c, 1);
  const LockedMovie movie(c);
  if (movie) movie->SetVolume(movie->header().first_track_id(), LinearVolume(volume));
  return 0;
}
const Registrar r_QV_BinkSetVolume8(kDll, "_BinkSetVolume@8", 2, hle_QV_BinkSetVolume8, false,
                                    kPortPriority);

// Opening and closing

void ChooseTracks(Movie& movie, uint32_t flags) {
  std::unique_lock lock(g_mu);
  const bool dsound = g_sound_system == SoundSystem::DirectSound;
  const bool available = dsound ? audio::GetMixer().is_open()
                                : g_sound_system == SoundSystem::Miles && MilesDriverOpen();
  if (!available || g_sound_track == kNoSound) return;
  const std::vector<uint32_t> ids =
      flags & kBinkSndTrack ? g_track_ids : std::vector{movie.header().first_track_id()};
  lock.unlock();
  movie.PlayTracks(ids, dsound);
}

// 0 when the heap is full. The record outlives its movie, so that no handle is used twice.
uint32_t NewRecord(const Movie& movie, uint32_t flags, uint32_t file_size) {
  const auto address = static_cast<uint32_t>(HeapAllocProcess(kBinkStructSize, true));
  if (address == 0) return 0;
  const Header& header = movie.header();
  MovieRecord record{.width = header.width,
                     .height = header.height,
                     .frames = header.frames,
                     .rate_numerator = header.rate_numerator,
                     .rate_divisor = header.rate_divisor,
                     .open_flags = flags,
                     .file_size = file_size,
                     .track_count = static_cast<uint32_t>(header.track_ids.size()),
                     .track_ids_address = address + uint32_t{offsetof(MovieRecord, track_ids)}};
  std::ranges::copy(header.track_ids, record.track_ids.begin());
  Wr(address, record);
  SyncGuest(address, movie);
  return address;
}

uint64_t hle_BinkOpen(Ctx& c) {
  const uint32_t source = Arg32(c, 0);
  const uint32_t flags = Arg32(c, 1);
  std::optional<MovieFile> file = ReadMovieFile(c, source, flags);
  if (!file) return 0;
  const auto file_size = static_cast<uint32_t>(file->bytes.size());
  std::string error;
  std::unique_ptr<Movie> movie = Movie::Open(std::move(file->bytes), &error);
  if (!movie) {
    if (!error.empty()) WarnF("binkw32: BinkOpen(%s): %s\n", file->name.c_str(), error.c_str());
    return 0;
  }
  ChooseTracks(*movie, flags);
  const uint32_t handle = NewRecord(*movie, flags, file_size);
  if (handle == 0) return 0;

  const Header& header = movie->header();
  WarnF(
      "binkw32: BinkOpen(%s, %08X): %ux%u %s, %u frames at %.3f fps, %zu audio tracks, %zu "
      "playing\n",
      file->name.c_str(), flags, header.width, header.height, movie->PixelFormatName(),
      header.frames, header.fps(), header.track_ids.size(), movie->tracks_playing());
  const std::lock_guard lock(g_mu);
  g_movies[handle] = std::move(movie);
  return handle;
}
const Registrar r_BinkOpen(kDll, "_BinkOpen@8", 2, hle_BinkOpen);

uint64_t hle_BinkClose(Ctx& c) {
  std::unique_lock lock(g_mu);
  const auto entry = g_movies.extract(Arg32(c, 0));
  lock.unlock();
  if (entry) {
    const Movie& movie = *entry.mapped();
    WarnF("binkw32: BinkClose at frame %u/%u (from %08llX)\n", movie.frame_num(),
          movie.header().frames, Printable(ReturnAddress(c)));
  }
  return 0;
}
const Registrar r_BinkClose(kDll, "_BinkClose@4", 1, hle_BinkClose);

// Playing

uint64_t hle_BinkWait(Ctx& c) {
  const LockedMovie movie(c);
  return movie && !movie->FrameIsDue();
}
const Registrar r_BinkWait(kDll, "_BinkWait@4", 1, hle_BinkWait);

uint64_t hle_BinkDoFrame(Ctx& c) {
  if (const LockedMovie movie{c}) movie->DecodeFrame();
  return 0;
}
const Registrar r_BinkDoFrame(kDll, "_BinkDoFrame@4", 1, hle_BinkDoFrame);

uint64_t hle_BinkNextFrame(Ctx& c) {
  const LockedMovie movie(c);
  if (!movie) return 0;
  movie->NextFrame();
  SyncGuest(movie.handle(), *movie);
  return 0;
}
const Registrar r_BinkNextFrame(kDll, "_BinkNextFrame@4", 1, hle_BinkNextFrame);

uint64_t hle_BinkPause(Ctx& c) {
  const bool pause = Arg32(c, 1) != 0;
  const LockedMovie movie(c);
  if (!movie) return 0;
  movie->SetPaused(pause);
  return pause;
}
const Registrar r_BinkPause(kDll, "_BinkPause@8", 2, hle_BinkPause);

uint64_t hle_BinkGoto(Ctx& c) {
  const uint32_t frame = Arg32(c, 1);
  const LockedMovie movie(c);
  if (!movie) return 0;
  if (!movie->Goto(frame)) {
    FatalF("binkw32: BinkGoto(%u): cannot rewind the movie", movie->frame_num());
  }
  SyncGuest(movie.handle(), *movie);
  return 0;
}
const Registrar r_BinkGoto(kDll, "_BinkGoto@12", 3, hle_BinkGoto);

// Pictures

// Both copy calls begin with these. The game does not tell the width.
struct Destination {
  explicit Destination(const Ctx& c)
      : address(Arg32(c, 1)),
        pitch(Arg32(c, 2)),
        height(Arg32(c, 3)),
        x(Arg32(c, 4)),
        y(Arg32(c, 5)) {}

  uint32_t address, pitch, height, x, y;
};

void CopyFrame(const Movie& movie, const Destination& to, const FrameRect& from, uint32_t flags) {
  if (!movie.has_picture()) return;
  const uint32_t surface_type = flags & kSurfaceTypeMask;
  const PixelLayout* layout = FindLayout(surface_type);
  if (!layout) FatalF("binkw32: BinkCopyToBuffer: surface type %u not implemented", surface_type);
  if (to.y >= to.height) return;

  const Header& header = movie.header();
  const uint32_t left = std::min(from.left, header.width);
  const uint32_t top = std::min(from.top, header.height);
  const uint32_t columns = std::min(from.width, header.width - left);
  const uint32_t rows = std::min({to.height - to.y, from.height, header.height - top});
  for (uint32_t row = 0; row < rows; ++row) {
    // In 32 bits, so that a negative pitch goes upwards.
    const uint32_t address = to.address + (to.y + row) * to.pitch + to.x * layout->bytes_per_pixel;
    layout->convert_row(movie.Row(top + row) + left, columns, GPtr(address));
  }
}

uint64_t hle_BinkCopyToBuffer(Ctx& c) {
  const uint32_t flags = Arg32(c, 6);
  const LockedMovie movie(c);
  if (!movie) return 0;
  const Header& header = movie->header();
  CopyFrame(*movie, Destination(c), {0, 0, header.width, header.height}, flags);
  return 0;
}
const Registrar r_BinkCopyToBuffer(kDll, "_BinkCopyToBuffer@28", 7, hle_BinkCopyToBuffer);

uint64_t hle_BinkCopyToBufferRect(Ctx& c) {
  const FrameRect from{Arg32(c, 6), Arg32(c, 7), Arg32(c, 8), Arg32(c, 9)};
  const uint32_t flags = Arg32(c, 10);
  const LockedMovie movie(c);
  if (movie) CopyFrame(*movie, Destination(c), from, flags);
  return 0;
}
const Registrar r_BinkCopyToBufferRect(kDll, "_BinkCopyToBufferRect@44", 11,
                                       hle_BinkCopyToBufferRect);

// Every frame counts as changed in whole.
uint64_t hle_QV_BinkGetRects(Ctx& c) {
  const gaddr handle = Arg32(c, 0);
  const auto record = Rd<MovieRecord>(handle);
  Wr(handle + offsetof(MovieRecord, rects), FrameRect{0, 0, record.width, record.height});
  Wr32(handle + offsetof(MovieRecord, rect_count), 1);
  return 1;
}
const Registrar r_QV_BinkGetRects(kDll, "_BinkGetRects@8", 2, hle_QV_BinkGetRects, false,
                                  kPortPriority);

// Statistics

uint64_t hle_BinkGetRealtime(Ctx& c) {
  const gaddr out = Arg32(c, 1);
  const uint32_t frames = Arg32(c, 2);
  const LockedMovie movie(c);
  if (!movie || out == 0) return 0;
  const auto record = Rd<MovieRecord>(movie.handle());
  Wr(out, RealtimeRecord{movie->frame_num(), record.rate_numerator, record.rate_divisor, frames});
  return 0;
}
const Registrar r_BinkGetRealtime(kDll, "_BinkGetRealtime@12", 3, hle_BinkGetRealtime);

uint64_t hle_QV_BinkGetSummary(Ctx& c) {
  const auto record = Rd<MovieRecord>(Arg32(c, 0));
  const gaddr out = Arg32(c, 1);
  Wr(out, SummaryRecord{.width = record.width,
                        .height = record.height,
                        .file_rate_numerator = record.rate_numerator,
                        .file_rate_divisor = record.rate_divisor,
                        .rate_numerator = std::max(record.rate_numerator, 1u),
                        .rate_divisor = record.rate_divisor,
                        .frames = record.frames});
  return 0;
}
const Registrar r_QV_BinkGetSummary(kDll, "_BinkGetSummary@8", 2, hle_QV_BinkGetSummary, false,
                                    kPortPriority);

}  // namespace
}  // namespace recomp::hle::bink
