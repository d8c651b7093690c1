// Sources from sound files and from headerless data. All of it may be damaged: a function that
// fails gives no source and says why in `*err`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "audio/source.h"

namespace recomp::audio {

// A whole sound file, which every source made from it keeps alive.
using Bytes = std::shared_ptr<const std::vector<uint8_t>>;

// A WAVE source for RIFF data, else an MPEG one.
std::unique_ptr<Source> MakeSource(Bytes data, std::string* err);
// 8- or 16-bit PCM, converted as it is read.
std::unique_ptr<Source> MakeWavSource(Bytes data, std::string* err);
// Decoded as it is read. It does not know its length, and seeks only to its start.
std::unique_ptr<Source> MakeMp3Source(Bytes data, std::string* err);

// "RIFF", the size of the rest, "WAVE".
inline constexpr size_t kRiffHeaderSize = 12;

// The size of the file that begins with these 8 bytes; 0 unless it is a RIFF file.
uint32_t RiffSize(const uint8_t* bytes);

inline constexpr uint16_t kWavePcm = 1;
inline constexpr uint16_t kWaveImaAdpcm = 17;

struct WavInfo {
  uint16_t format = 0;
  uint16_t channels = 0;
  uint16_t bits = 0;
  uint16_t block_align = 0;  // bytes of a frame, or of an ADPCM block
  uint32_t rate = 0;
  uint32_t data_offset = 0;
  uint32_t data_len = 0;  // never more than the file holds
};
bool ParseWav(const uint8_t* bytes, size_t size, WavInfo* info);

// Fills `out` from samples of 8 or 16 bits. `pcm_signed` is about those of 8.
void ConvertPcm(const uint8_t* bytes, int32_t bits, bool pcm_signed, std::span<float> out);

struct RawFormat {
  int32_t channels = 1;
  int32_t bits = 16;
  int32_t rate = 22050;
  bool adpcm = false;       // IMA ADPCM in blocks, not PCM
  bool pcm_signed = false;  // of 8-bit PCM
  uint32_t block_size = 0;
};
bool DecodeRaw(const uint8_t* bytes, size_t size, const RawFormat& format, std::vector<float>* out,
               std::string* err);
// Decodes everything at once; the caller keeps its bytes.
std::unique_ptr<Source> MakeRawSource(const uint8_t* bytes, size_t size, const RawFormat& format,
                                      std::string* err);

}  // namespace recomp::audio
