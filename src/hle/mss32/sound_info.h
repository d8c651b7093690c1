// Sound data as the game and the library describe it to each other.
#pragma once

#include <cstdint>

#include "audio/decoders.h"

namespace recomp::hle::miles {

// The format number of a sample, and of converted data.
struct SampleFormat {
  uint32_t number;

  int32_t bits() const { return number & 1 ? 16 : 8; }  // of PCM
  int32_t channels() const { return number & 2 ? 2 : 1; }
  bool adpcm() const { return number & 4; }
  uint32_t bytes_per_frame() const { return channels() * bits() / 8; }
};

// As it lies in guest memory.
struct SoundInfo {
  uint32_t format;  // of WAVE files
  uint32_t data;
  uint32_t length;  // in bytes
  int32_t rate;
  int32_t bits;
  int32_t channels;
  uint32_t frames;
  uint32_t block_size;
  uint32_t initial_data;

  bool adpcm() const { return format == audio::kWaveImaAdpcm; }
  bool decodable() const { return format == audio::kWavePcm || adpcm(); }
  audio::RawFormat raw() const {
    return {.channels = channels,
            .bits = bits,
            .rate = rate,
            .adpcm = adpcm(),
            .block_size = block_size};
  }
};

}  // namespace recomp::hle::miles
