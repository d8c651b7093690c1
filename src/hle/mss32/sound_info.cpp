// The calls that measure and convert sound data without playing it.
#include "hle/mss32/sound_info.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "hle/mss32/calls.h"
#include "runtime/process/log.h"

namespace recomp::hle::miles {
namespace {

// The header holds a block's first sample, which is why a block yields one frame more than its
// packed samples make.
constexpr uint32_t kAdpcmHeaderSize = 4;  // for each channel
// A minimum buffer therefore holds a tenth of a second.
constexpr int32_t kBuffersPerSecond = 10;

// By whole blocks; those of ADPCM hold several frames each, and the last one may be shorter.
uint32_t FramesInBlocks(const SoundInfo& info) {
  // Both the division below and the remainder at the end need a block size other than 0.
  if (info.block_size == 0) return 0;
  const uint32_t blocks = info.length / info.block_size;
  // A negative channel count becomes at least 2^31 here, so its headers outgrow any 32-bit block
  // size and the check below falls back to counting blocks.
  const uint64_t channels = static_cast<uint32_t>(info.channels);
  const uint64_t headers = kAdpcmHeaderSize * channels;
  // A block of PCM is one frame, so the number of blocks is the answer. The same exit keeps a
  // channel count of 0 away from the division in `frames_in`.
  if (!info.adpcm() || channels == 0 || info.block_size <= headers) return blocks;
  // Each byte behind the headers packs two 4-bit samples, and the headers add one frame. A stereo
  // block of 1024 bytes gives (1024 - 8) * 2 / 2 + 1 = 1017 frames. With 2600 bytes of data there
  // are two such blocks and 552 bytes left, so 2034 + 545 = 2579 frames. A rest no longer than the
  // headers counts as nothing.
  const auto frames_in = [&](uint64_t bytes) {
    return bytes > headers ? (bytes - headers) * 2 / channels + 1 : 0;
  };
  return static_cast<uint32_t>(blocks * frames_in(info.block_size) +
                               frames_in(info.length % info.block_size));
}

// PCM is measured by channels and bits, not by the block size that the game filled in: 16-bit
// stereo has 4 bytes a frame. A frame size of 0 or less gives no frames instead of a division by
// zero.
uint32_t SourceFrames(const SoundInfo& info) {
  if (info.adpcm()) return FramesInBlocks(info);
  const int64_t frame_size = int64_t{info.channels} * info.bits / 8;
  return frame_size > 0 ? static_cast<uint32_t>(info.length / frame_size) : 0;
}

// Rounded up.
uint64_t ConvertedFrames(uint64_t frames, uint32_t from_rate, uint32_t to_rate) {
  // `from_rate` must not be 0, which OneSource sees to. Three frames from 44100 to 22050 Hz make
  // 1.5, so 2 frames; no frames stay none.
  return (frames * to_rate + from_rate - 1) / from_rate;
}

// The real library mixes several sources.
std::optional<SoundInfo> OneSource(uint32_t count, gaddr sources) {
  // With several sources the first one is still used, after the warning; with none there is
  // nothing to read.
  if (count != 1) {
    WarnF("mss32: %s with %u sources: only one is supported\n", CalledFunction().c_str(), count);
  }
  if (count == 0) return std::nullopt;
  const auto info = Rd<SoundInfo>(sources);
  // A rate above 0 is what lets the callers divide by it.
  return info.decodable() && info.rate > 0 ? std::optional(info) : std::nullopt;
}

// Clamping comes first so that loud input cannot wrap around in the narrow integer. Samples of 8
// bits are unsigned with silence at 128: -1 becomes 1, 0 becomes 128 and 1 becomes 255.
void PutValue(gaddr at, int32_t bits, float value) {
  const float level = std::clamp(value, -1.0f, 1.0f);
  if (bits == 16) {
    Wr(at, static_cast<int16_t>(std::lround(level * INT16_MAX)));
  } else {
    Wr8(at, static_cast<uint8_t>(std::lround(level * INT8_MAX) - INT8_MIN));
  }
}

// `step` is in input frames for each output frame.
void Resample(const std::vector<float>& input, int32_t channels, double step, SampleFormat format,
              uint64_t frames, gaddr out) {
  // Needs at least one input frame, or the subtraction wraps around. The caller returns early when
  // there is none.
  const size_t last = input.size() / channels - 1;
  for (uint64_t frame = 0; frame < frames; ++frame) {
    // Worked out anew from the frame number, so rounding errors do not add up over a long sound.
    const double position = step * static_cast<double>(frame);
    // The last output frames can lie behind the last input frame. Doubling the rate of 2 frames
    // gives 4, and the fourth lies at 1.5: `before` and `after` are then both 1, and the last
    // value is held.
    const size_t before = std::min(static_cast<size_t>(position), last);
    const size_t after = std::min(before + 1, last);
    const auto t = static_cast<float>(position - static_cast<double>(before));
    const auto value_of = [&](int32_t channel) {
      const float x0 = input[before * channels + channel];
      return (input[after * channels + channel] - x0) * t + x0;
    };
    for (int32_t channel = 0; channel < format.channels(); ++channel, out += format.bits() / 8) {
      // Stereo to mono takes the mean of the first two channels. Mono to stereo repeats the one
      // channel, as the index is held at `channels - 1`.
      PutValue(out, format.bits(),
               channels > format.channels() ? (value_of(0) + value_of(1)) / 2
                                            : value_of(std::min(channel, channels - 1)));
    }
  }
}

uint64_t hle_AIL_WAV_info(Ctx& c) {
  const uint32_t image = Arg32(c, 0);
  const gaddr out = Arg32(c, 1);
  const auto wav = WavInfoOf(c, image);
  if (!wav) return 0;
  // The data is not copied: both addresses point into the game's own image of the file.
  SoundInfo info{.format = wav->format,
                 .data = image + wav->data_offset,
                 .length = wav->data_len,
                 .rate = static_cast<int32_t>(wav->rate),
                 .bits = wav->bits,
                 .channels = wav->channels,
                 .frames = 0,
                 .block_size = wav->block_align,
                 .initial_data = image + wav->data_offset};
  // Counted from the fields just filled in, so it has to follow them.
  info.frames = FramesInBlocks(info);
  Wr(out, info);
  return 1;
}
const Export r_AIL_WAV_info("_AIL_WAV_info@8", hle_AIL_WAV_info);

uint64_t hle_AIL_minimum_sample_buffer_size(Ctx& c) {
  const int32_t rate = ArgInt(c, 1);
  const SampleFormat format{Arg32(c, 2)};
  // Dividing first keeps the size a whole number of frames: 44100 Hz in 16-bit stereo gives 4410 *
  // 4 = 17640 bytes.
  return std::max(rate, 1) / kBuffersPerSecond * format.bytes_per_frame();
}
const Export r_AIL_minimum_sample_buffer_size("_AIL_minimum_sample_buffer_size@12",
                                              hle_AIL_minimum_sample_buffer_size);

uint64_t hle_AIL_size_processed_digital_audio(Ctx& c) {
  const uint32_t rate = Arg32(c, 0);
  const SampleFormat format{Arg32(c, 1)};
  const uint32_t count = Arg32(c, 2);
  const gaddr sources = Arg32(c, 3);
  const auto info = OneSource(count, sources);
  if (!info) return 0;
  // Uses the same rounding up as hle_AIL_process_digital_audio, so that the last partial frame has
  // room.
  const uint64_t frames = ConvertedFrames(SourceFrames(*info), info->rate, rate);
  return static_cast<uint32_t>(frames * format.bytes_per_frame());
}
const Export r_AIL_size_processed_digital_audio("_AIL_size_processed_digital_audio@16",
                                                hle_AIL_size_processed_digital_audio);

uint64_t hle_AIL_process_digital_audio(Ctx& c) {
  const gaddr out = Arg32(c, 0);
  const uint32_t out_size = Arg32(c, 1);
  const uint32_t rate = Arg32(c, 2);
  const SampleFormat format{Arg32(c, 3)};
  const uint32_t count = Arg32(c, 4);
  const gaddr sources = Arg32(c, 5);

  const auto info = OneSource(count, sources);
  const auto data = info ? ReadableBytes(c, info->data, info->length) : std::nullopt;
  // This text stays when decoding is not even tried, because there is no usable source or its data
  // cannot be read.
  std::string error = "source not handled";
  std::vector<float> input;
  if (!data || !audio::DecodeRaw(data->data(), data->size(), info->raw(), &input, &error)) {
    WarnF("mss32: AIL_process_digital_audio: %s\n", error.c_str());
    return 0;
  }
  // Only whole frames are written: 1002 bytes of room hold 250 frames of 16-bit stereo.
  const uint64_t frames =
      std::min<uint64_t>(ConvertedFrames(input.size() / info->channels, info->rate, rate),
                         out_size / format.bytes_per_frame());
  // ConvertedFrames gives 0 for empty input and for an output rate of 0, so this also guards
  // Resample's first subtraction and the division by `rate` below.
  if (frames == 0) return 0;
  Resample(input, info->channels, static_cast<double>(info->rate) / rate, format, frames, out);
  return frames * format.bytes_per_frame();
}
const Export r_AIL_process_digital_audio("_AIL_process_digital_audio@24",
                                         hle_AIL_process_digital_audio);

}  // namespace
}  // namespace recomp::hle::miles
