// An open movie, with no guest in sight. It decodes only when it is asked to, and the sound that
// it meets on the way goes to the mixer. Frames count from 1. Not safe for several threads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "audio/ffmpeg.h"
#include "hle/binkw32/demuxer.h"
#include "hle/binkw32/frame_clock.h"
#include "hle/binkw32/header.h"
#include "hle/binkw32/pixels.h"
#include "hle/binkw32/track.h"

struct SwsContext;

namespace recomp::hle::bink {

class Movie {
 public:
  // Null when it cannot be played; `*err` then says why, unless the file has not even a header.
  static std::unique_ptr<Movie> Open(std::vector<uint8_t> file, std::string* err);

  const Header& header() const { return header_; }
  const char* PixelFormatName() const;

  // Before the first frame is decoded. An id that no track has adds nothing.
  void PlayTracks(std::span<const uint32_t> ids, bool dsound);
  size_t tracks_playing() const { return tracks_.size(); }
  void SetVolume(uint32_t track_id, float volume);

  uint32_t frame_num() const { return frame_num_; }
  bool FrameIsDue();
  // Decodes up to the current frame. Where the file is damaged, the last picture stays.
  void DecodeFrame();
  // The last frame stays the current one, which is how a game sees the end.
  void NextFrame();
  // Makes the nearest frame that there is the current one, decoded and due. False when the movie
  // cannot be rewound.
  bool Goto(uint32_t frame);
  void SetPaused(bool paused);

  bool has_picture() const { return bgra_->data[0] != nullptr; }
  const Bgra* Row(uint32_t y) const;

 private:
  struct FreeScaler {
    void operator()(SwsContext* scaler) const;
  };

  Movie(Header header, std::unique_ptr<Demuxer> demuxer);
  bool DecodeNextFrame();
  void FeedPacket();
  void ConvertVideo();
  bool Rewind();

  const Header header_;
  const std::unique_ptr<Demuxer> demuxer_;
  const int vs_;  // the video stream
  const audio::AvDecoder vdec_;
  std::deque<Track> tracks_;
  const audio::AvPacket pkt_{av_packet_alloc()};
  const audio::AvFrame frame_{av_frame_alloc()};
  std::unique_ptr<SwsContext, FreeScaler> sws_;
  const audio::AvFrame bgra_{av_frame_alloc()};

  FrameClock clock_;
  uint32_t frame_num_ = 1;
  uint32_t decoded_ = 0;    // since the start or the last rewind
  bool video_eof_ = false;  // the video decoder knows that no more packets come
};

}  // namespace recomp::hle::bink
