// What the MP3 source and the movies share of FFmpeg: owners of its objects, and its audio frames
// as ours.
#pragma once

#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace recomp::audio {

// For FFmpeg's functions that free an object through the address of its pointer.
template <auto kFree>
struct FreeAndClear {
  template <class T>
  void operator()(T* object) const {
    kFree(&object);
  }
};
using AvDecoder = std::unique_ptr<AVCodecContext, FreeAndClear<avcodec_free_context>>;
using AvPacket = std::unique_ptr<AVPacket, FreeAndClear<av_packet_free>>;
using AvFrame = std::unique_ptr<AVFrame, FreeAndClear<av_frame_free>>;

// Writes the frame's `nb_samples` frames with that many channels: mono is doubled, further channels
// are dropped. Samples that are neither floats nor 16-bit become silence.
void ConvertFrame(const AVFrame& frame, int channels, float* out);

}  // namespace recomp::audio
