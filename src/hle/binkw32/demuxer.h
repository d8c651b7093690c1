// A Bink file in memory, taken apart into streams and packets by FFmpeg.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "audio/ffmpeg.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace recomp::hle::bink {

class Demuxer {
 public:
  // Null when FFmpeg cannot parse the file.
  static std::unique_ptr<Demuxer> Open(std::vector<uint8_t> file);

  int VideoStream() const;  // negative when there is none
  std::vector<int> AudioStreams() const;
  audio::AvDecoder OpenDecoder(int stream) const;  // null when it does not open

  bool ReadPacket(AVPacket& packet);  // false at the end
  bool Rewind(int stream);

 private:
  struct FreeIo {
    void operator()(AVIOContext* io) const;
  };

  explicit Demuxer(std::vector<uint8_t> file);
  static int ReadCb(void* self, uint8_t* buffer, int size);
  static int64_t SeekCb(void* self, int64_t offset, int whence);

  const std::vector<uint8_t> data_;
  int64_t pos_ = 0;
  std::unique_ptr<AVIOContext, FreeIo> io_;
  std::unique_ptr<AVFormatContext, audio::FreeAndClear<avformat_close_input>> fmt_;
};

}  // namespace recomp::hle::bink
