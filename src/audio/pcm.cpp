// WAVE files, and headerless PCM and IMA ADPCM.
#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

#include "audio/decoders.h"
#include "audio/numbers.h"
#include "base/format.h"
#include "base/little_endian.h"

namespace recomp::audio {
namespace {

// A chunk begins with a four-byte id and a little-endian 32-bit size, which does not count these
// eight bytes.
constexpr size_t kChunkIdSize = 4;
constexpr size_t kChunkHeaderSize = 8;

// The body of a "fmt " chunk.
constexpr size_t kFmtTag = 0;
constexpr size_t kFmtChannels = 2;
constexpr size_t kFmtRate = 4;
constexpr size_t kFmtBlockAlign = 12;
constexpr size_t kFmtBits = 14;
constexpr size_t kFmtSize = 16;

// Unsigned bytes are centred on this before they are scaled, so 0 becomes -1, 128 silence and 255
// about 0.992.
constexpr float kFullScale8 = 128;

// A block has a header for each channel, then groups of nibbles for the channels in turn.
constexpr size_t kImaHeaderSize = 4;
// Bytes 0 and 1 of a channel's header hold the first sample, and byte 2 the starting index into
// kImaStep.
constexpr size_t kImaHeaderIndex = 2;
constexpr size_t kImaGroupSize = 4;
constexpr std::array<int32_t, 89> kImaStep = {
    7,     8,     9,     10,    11,    12,    13,    14,    16,    17,    19,   21,    23,
    25,    28,    31,    34,    37,    41,    45,    50,    55,    60,    66,   73,    80,
    88,    97,    107,   118,   130,   143,   157,   173,   190,   209,   230,  253,   279,
    307,   337,   371,   408,   449,   494,   544,   598,   658,   724,   796,  876,   963,
    1060,  1166,  1282,  1411,  1552,  1707,  1878,  2066,  2272,  2499,  2749, 3024,  3327,
    3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845,  8630,  9493, 10442, 11487,
    12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
// Looked up by the low three bits of a nibble: small differences shrink the step by one place,
// large ones widen it by up to eight.
constexpr std::array<int32_t, 8> kImaIndex = {-1, -1, -1, -1, 2, 4, 6, 8};
constexpr int32_t kImaLastIndex = kImaStep.size() - 1;

// Compares exactly four bytes, so `bytes` must have that many to read and `id` must be four
// characters long, as in "fmt " with its space.
bool HasId(const uint8_t* bytes, std::string_view id) {
  return std::memcmp(bytes, id.data(), kChunkIdSize) == 0;
}

// The decoder of one channel within a block. `index` has to start between 0 and kImaLastIndex,
// since Take uses it before it clamps it.
struct ImaState {
  int32_t pred = 0;
  int32_t index = 0;

  // The shifts lose their low bits one by one, which a product with the nibble would not.
  void Take(uint8_t nibble) {
    // From index 0 the step is 7, and nibble 7 adds 0 + 1 + 3 + 7 = 11, where a product would give
    // 13. The index then goes to 8.
    const int32_t step = kImaStep[index];
    int32_t diff = step >> 3;
    if (nibble & 1) diff += step >> 2;
    if (nibble & 2) diff += step >> 1;
    if (nibble & 4) diff += step;
    // Bit 3 is the sign. A sum beyond 16 bits stays at the limit, where wrapping would turn a peak
    // into a loud click.
    pred = std::clamp(nibble & 8 ? pred - diff : pred + diff, INT16_MIN, INT16_MAX);
    index = std::clamp(index + kImaIndex[nibble & 7], 0, kImaLastIndex);
  }
  float value() const { return static_cast<float>(pred) / kFullScale16; }
};

// In a block that was cut within a group, samples whose nibbles are missing stay silent.
void AppendImaBlock(std::span<const uint8_t> block, size_t channels, std::vector<float>& out) {
  // Without a full set of headers there is no state to start from, so such a block adds no frames.
  if (block.size() < kImaHeaderSize * channels) return;
  const auto nibbles = block.subspan(kImaHeaderSize * channels);
  // Counted for each channel. A stereo block of 36 bytes has 28 after its headers, which makes 28
  // samples and, with the one in the header, 29 frames.
  const size_t samples = 2 * nibbles.size() / channels;
  const size_t first = out.size();
  // The new values start as zeros, which is the silence left where the loop below breaks off.
  out.resize(first + (samples + 1) * channels);
  for (size_t channel = 0; channel < channels; ++channel) {
    const uint8_t* header = &block[kImaHeaderSize * channel];
    // The index byte comes from the data and may exceed the table, so it is capped before the
    // first lookup.
    ImaState state{static_cast<int16_t>(le::ReadU16(header)),
                   std::min<int32_t>(header[kImaHeaderIndex], kImaLastIndex)};
    out[first + channel] = state.value();
    for (size_t i = 0; i < samples; ++i) {
      // For channel 1 of two and i = 9, the byte is number 4 of that channel, hence in its second
      // group: group 3, byte 12.
      const size_t group = i / 2 / kImaGroupSize * channels + channel;
      const size_t at = group * kImaGroupSize + i / 2 % kImaGroupSize;
      if (at >= nibbles.size()) break;
      // The low nibble of a byte is the earlier sample.
      state.Take(i % 2 ? nibbles[at] >> 4 : nibbles[at] & 15);
      out[first + (i + 1) * channels + channel] = state.value();
    }
  }
}

// A cursor over a sound that is there as a whole.
class CompleteSource : public Source {
 public:
  // Gives fewer frames than asked for near the end, and 0 once the end is reached. `out` must have
  // room for `frames` times the channel count.
  int Read(float* out, int frames) override {
    const int64_t count = std::min<int64_t>(frames, frames_ - pos_);
    Copy(pos_, {out, static_cast<size_t>(count * channels_)});
    pos_ += count;
    return static_cast<int>(count);
  }
  bool Seek(int64_t frame) override {
    // A target outside the sound moves to the nearest end and still counts as success. At
    // `frames_` the next Read gives 0.
    pos_ = std::clamp<int64_t>(frame, 0, frames_);
    return true;
  }
  int64_t Length() const override { return frames_; }

 protected:
  CompleteSource(int32_t channels, int32_t rate, int64_t frames)
      : Source(channels, rate), frames_(frames) {}

 private:
  // Fills `out` with whole frames from `first_frame` on. Read has already cut the request to what
  // is left, so overrides do no checks of their own.
  virtual void Copy(int64_t first_frame, std::span<float> out) const = 0;

  const int64_t frames_;
  int64_t pos_ = 0;
};

class WavSource final : public CompleteSource {
 public:
  // The division drops an incomplete last frame. It relies on MakeWavSource having refused a
  // block_align of 0.
  WavSource(Bytes data, const WavInfo& w)
      : CompleteSource(w.channels, static_cast<int32_t>(w.rate), w.data_len / w.block_align),
        data_(std::move(data)),
        w_(w) {}

  int bytes_per_frame() const override { return w_.block_align; }

 private:
  void Copy(int64_t first_frame, std::span<float> out) const override {
    // The `false` is for 8-bit samples, which are unsigned in WAVE files; for 16 bits it has no
    // effect.
    ConvertPcm(data_->data() + w_.data_offset + first_frame * w_.block_align, w_.bits, false, out);
  }

  const Bytes data_;
  const WavInfo w_;
};

class FloatSource final : public CompleteSource {
 public:
  // The base is initialised first, so the size is taken before the vector is moved from.
  FloatSource(std::vector<float> values, int32_t channels, int32_t rate)
      : CompleteSource(channels, rate, std::ssize(values) / channels), f_(std::move(values)) {}

 private:
  void Copy(int64_t first_frame, std::span<float> out) const override {
    std::copy_n(f_.data() + first_frame * channels_, out.size(), out.data());
  }

  const std::vector<float> f_;
};

}  // namespace

// The size of `out` decides how much is read: two bytes a value for 16 bits, one for any other
// depth. Callers have to check the depth and the length first.
void ConvertPcm(const uint8_t* bytes, int32_t bits, bool pcm_signed, std::span<float> out) {
  if (bits == 16) {
    for (size_t i = 0; i < out.size(); ++i) {
      out[i] = static_cast<int16_t>(le::ReadU16(bytes + 2 * i)) / kFullScale16;
    }
  } else {
    for (size_t i = 0; i < out.size(); ++i) {
      out[i] = (pcm_signed ? static_cast<int8_t>(bytes[i]) : bytes[i] - kFullScale8) / kFullScale8;
    }
  }
}

// The stored size leaves out the id and the size field itself, so those eight bytes are added.
// Needs eight readable bytes.
uint32_t RiffSize(const uint8_t* bytes) {
  if (!HasId(bytes, "RIFF")) return 0;
  return le::ReadU32(bytes + kChunkIdSize) + uint32_t{kChunkHeaderSize};
}

// Walks the chunks up to the first "data". After a failure `info` may be partly filled in.
bool ParseWav(const uint8_t* bytes, size_t size, WavInfo* info) {
  if (size < kRiffHeaderSize || !HasId(bytes, "RIFF") || !HasId(bytes + kChunkHeaderSize, "WAVE")) {
    return false;
  }
  bool has_format = false;
  for (size_t chunk = kRiffHeaderSize; chunk + kChunkHeaderSize <= size;) {
    const size_t body = chunk + kChunkHeaderSize;
    const size_t claimed = le::ReadU32(bytes + chunk + kChunkIdSize);
    // A file that was cut short keeps the samples that it does have.
    const size_t present = std::min(claimed, size - body);
    if (HasId(bytes + chunk, "data")) {
      info->data_offset = static_cast<uint32_t>(body);
      info->data_len = static_cast<uint32_t>(present);
      // The format has to come before the samples; otherwise the file is refused.
      return has_format;
    }
    if (HasId(bytes + chunk, "fmt ") && present >= kFmtSize) {
      info->format = le::ReadU16(bytes + body + kFmtTag);
      info->channels = le::ReadU16(bytes + body + kFmtChannels);
      info->rate = le::ReadU32(bytes + body + kFmtRate);
      info->block_align = le::ReadU16(bytes + body + kFmtBlockAlign);
      info->bits = le::ReadU16(bytes + body + kFmtBits);
      has_format = true;
    }
    // Chunks are padded to an even length, so one of 5 bytes takes 6. Going by the claimed size
    // ends the walk when a chunk reaches past the file.
    chunk = body + claimed + claimed % 2;
  }
  return false;
}

std::unique_ptr<Source> MakeWavSource(Bytes data, std::string* err) {
  WavInfo w;
  if (!ParseWav(data->data(), data->size(), &w)) {
    *err = "malformed WAV";
    return nullptr;
  }
  // Stereo at 16 bits must have a block_align of 4. Together the conditions keep it from being 0,
  // and the cast refuses rates of 2^31 and above.
  const bool playable = w.format == kWavePcm && (w.bits == 8 || w.bits == 16) &&
                        (w.channels == 1 || w.channels == 2) &&
                        w.block_align == w.channels * w.bits / 8 &&
                        static_cast<int32_t>(w.rate) > 0;
  if (!playable) {
    *err = FormatText("unsupported WAV format %d (%d ch, %d bit)", w.format, w.channels, w.bits);
    return nullptr;
  }
  return std::make_unique<WavSource>(std::move(data), w);
}

std::unique_ptr<Source> MakeSource(Bytes data, std::string* err) {
  // The size is checked first because RiffSize reads without a check. Data that is not RIFF goes
  // to the MP3 decoder.
  const bool riff = data->size() >= kRiffHeaderSize && RiffSize(data->data()) != 0;
  return riff ? MakeWavSource(std::move(data), err) : MakeMp3Source(std::move(data), err);
}

bool DecodeRaw(const uint8_t* bytes, size_t size, const RawFormat& format, std::vector<float>* out,
               std::string* err) {
  // Cleared before the checks, so that a refused format leaves no old samples behind.
  out->clear();
  if ((format.channels != 1 && format.channels != 2) || format.rate <= 0) {
    *err = "bad channel count or rate";
    return false;
  }
  const size_t channels = format.channels;
  if (format.adpcm) {
    // This also keeps the block size from being 0, with which the loop below would never advance.
    if (format.block_size < kImaHeaderSize * channels) {
      *err = "IMA ADPCM without a block size";
      return false;
    }
    for (size_t at = 0; at < size; at += format.block_size) {
      AppendImaBlock({bytes + at, std::min<size_t>(format.block_size, size - at)}, channels, *out);
    }
    return true;
  }
  if (format.bits != 8 && format.bits != 16) {
    *err = FormatText("unsupported PCM bit depth %d", format.bits);
    return false;
  }
  // Whole frames only: 10 bytes of 16-bit stereo make 2 frames, or 4 values, and the last 2 bytes
  // are dropped.
  out->resize(size / (channels * format.bits / 8) * channels);
  ConvertPcm(bytes, format.bits, format.pcm_signed, *out);
  return true;
}

std::unique_ptr<Source> MakeRawSource(const uint8_t* bytes, size_t size, const RawFormat& format,
                                      std::string* err) {
  std::vector<float> values;
  if (!DecodeRaw(bytes, size, format, &values, err)) return nullptr;
  return std::make_unique<FloatSource>(std::move(values), format.channels, format.rate);
}

}  // namespace recomp::audio
