// A sound that the game plays from its memory, 2-D or 3-D: a WAVE file, headerless data, or two
// buffers that it fills in turn. Every use is under the audio lock.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "audio/decoders.h"
#include "audio/eax.h"
#include "hle/mss32/sound.h"

namespace recomp::hle::miles {

// The kinds of 3-D provider. That of an EAX provider is its EAX version.
enum class Prov : int32_t { kFast2D = 0, kEax1 = 1, kEax2 = 2, kEax3 = 3 };

inline constexpr uint32_t kNoBufferFree = 0xFFFFFFFF;

class Sample : public Sound {
 public:
  Sample(uint32_t handle, bool is3d, Prov prov);

  const uint32_t handle;
  const bool is3d;
  const Prov prov;
  // Forgets the data, the levels and the callback.
  void ResetSample();

  // Puts it at the start of another source, or of none. Levels, loop count and callback stay.
  void SetSource(std::unique_ptr<audio::Source> source);
  uint32_t ByteLength() const;

  // Headerless data. It is decoded when it is next needed, so that the game may tell the format
  // before or after.
  void SetRawData(std::span<const uint8_t> data);
  audio::RawFormat& ChangeRawFormat();
  // The same with its format known, decoded at once.
  bool SetRawSource(std::span<const uint8_t> data, const audio::RawFormat& format,
                    std::string* err);

  // Double buffering. Such a sample starts by itself and never ends; when it runs dry it is silent.
  bool LoadBuffer(uint32_t number, std::span<const uint8_t> data, std::string* err);
  uint32_t ReadyBuffer();  // the one to fill next, or kNoBufferFree

  void Play();  // from the position that was set before, else from the start
  void PlayFromStart();
  void Resume();
  void End();  // without a callback

  void SetBytePosition(uint32_t offset);
  uint32_t PositionOf();
  void SetMsPosition(int32_t ms);
  uint32_t MsPosition();
  uint32_t MsLength();

  // A 3-D sample's direct and reverb levels, from its provider, its properties and its distance.
  audio::eax::Source eax;
  void ApplyEax();

 private:
  struct Buffers {
    audio::QueueSource* queue;           // the voice's source
    std::deque<int64_t> pending_ends{};  // of those not yet played out, in frames queued
    int64_t retired_end = 0;
    int64_t queued = 0;
  };

  void ReplaceSource(std::unique_ptr<audio::Source> source);
  void DropSource();
  void Rewind(int32_t bytes_per_frame);
  bool DecodeRawData(std::string* err);
  void EnsureSource();
  int32_t RawRate() const;
  void MakeQueue();
  void RetireBuffers();
  void SetPosition(int64_t frame);
  int64_t Position() const;

  int32_t bytes_per_frame_ = 0;  // 0 for ADPCM
  int64_t length_ = 0;
  std::optional<int64_t> start_pos_;  // set while it did not play

  audio::RawFormat raw_;
  std::vector<uint8_t> raw_data_;
  bool raw_dirty_ = false;

  std::optional<Buffers> buffers_;
  uint32_t next_buffer_ = 0;
};

}  // namespace recomp::hle::miles
