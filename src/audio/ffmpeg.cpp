/*
 * Reads decoded audio, planar or interleaved, into interleaved floats. ConvertFrame finds the
 * plane and index of each sample, and SampleAt reads it by the format's packed twin, so both
 * layouts share one path.
 */
#include "audio/ffmpeg.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>

#include "audio/numbers.h"

namespace recomp::audio {
namespace {

float SampleAt(const uint8_t* plane, AVSampleFormat packed_format, size_t index) {
  if (packed_format == AV_SAMPLE_FMT_S16) {
    return reinterpret_cast<const int16_t*>(plane)[index] / kFullScale16;
  }
  if (packed_format != AV_SAMPLE_FMT_FLT) return 0;
  // A damaged movie can hold any float, and one that is no number would stay in the mixer's
  // filters.
  const float value = reinterpret_cast<const float*>(plane)[index];
  return std::isfinite(value) ? value : 0;
}

}  // namespace

void ConvertFrame(const AVFrame& frame, int channels, float* out) {
  const auto format = static_cast<AVSampleFormat>(frame.format);
  const AVSampleFormat packed_format = av_get_packed_sample_fmt(format);
  const bool planar = av_sample_fmt_is_planar(format);
  const int own_channels = frame.ch_layout.nb_channels;
  for (int channel = 0; channel < channels; ++channel) {
    // For two output channels, a mono frame gives 0 twice and a six-channel frame gives 0 and 1.
    // Interleaved data lies in plane 0, where the right sample of stereo frame 3 has index 3 * 2 +
    // 1 = 7.
    const int from = std::min(channel, own_channels - 1);
    const uint8_t* plane = frame.extended_data[planar ? from : 0];
    for (size_t i = 0; i < static_cast<size_t>(frame.nb_samples); ++i) {
      out[i * channels + channel] =
          SampleAt(plane, packed_format, planar ? i : i * own_channels + from);
    }
  }
}

}  // namespace recomp::audio
