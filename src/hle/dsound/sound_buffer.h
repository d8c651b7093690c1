// A DirectSound buffer below its handlers. A secondary buffer is a ring of sound that a voice of
// the mixer plays; the primary one has no sound, and stands for the master volume and the listener.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "audio/voice.h"
#include "hle/dsound/interface.h"

namespace recomp::hle::dsound {

struct Format {
  uint16_t channels = 2, bits = 16;
  uint16_t block = 4;  // bytes in a frame
  uint32_t rate = 22050;
};

// None for address 0, and for all but PCM of 8 or 16 bits in mono or stereo.
std::optional<Format> ReadFormat(uint32_t address);
// As much of a WAVEFORMATEX as fits. Gives the size of the whole.
uint32_t WriteFormat(const Format& format, uint32_t address, uint32_t capacity);

// A sound, which a buffer shares with its duplicates. The game writes the guest's copy and the
// mixer reads the host's, so that the audio thread never touches guest memory.
struct Data {
  // Silence, cut to whole frames. None when the guest's heap has no room.
  static std::shared_ptr<Data> Make(const Format& format, uint32_t size);
  Data() = default;
  Data(const Data&) = delete;
  ~Data();

  uint32_t size() const { return static_cast<uint32_t>(bytes.size()); }
  int64_t frames() const { return size() / fmt.block; }
  // Copies a part of the guest's copy to the host's. False if it is not one. Takes the audio lock.
  bool Refresh(uint32_t address, uint32_t count);

  Format fmt;
  std::vector<uint8_t> bytes;
  uint32_t mem = 0;
};

class RingSource;

// Its operations, but for Apply3D, take the audio lock themselves.
struct SoundBuffer : com::Object {
  // Without data, the primary buffer.
  SoundBuffer(uint32_t flags, std::shared_ptr<Data> data);
  ~SoundBuffer() override;
  // The same sound and settings, stopped at the start.
  std::shared_ptr<SoundBuffer> Duplicate() const;

  const bool primary;
  const uint32_t flags;  // DSBCAPS_
  const std::shared_ptr<Data> data;
  Format primary_format;  // only kept: the mixer has its own

  void Play(bool looping);
  void Stop();
  uint32_t Status();  // DSBSTATUS_

  // Byte offsets in a secondary buffer. What lies from `play` to `write` the mixer has read
  // already.
  struct Cursors {
    uint32_t play, write;
  };
  Cursors Position();
  void SetPosition(uint32_t offset);
  // Where a lock "from the write cursor" begins.
  uint32_t LockCursor() const;

  // In DirectSound's units. They are heard after ApplyVoice.
  int32_t volume = 0, pan = 0;
  uint32_t frequency = 0;  // 0: the format's
  void ApplyVoice();

  // As heard, and as last set. Whoever changes them holds the lock of deferred.h.
  Params3D p3d, pending3d;
  // Makes `pending3d` heard. Once the buffer is published, the caller holds the audio lock.
  void Apply3D();

  // The guest's pointer to its IDirectSound3DBuffer or IDirectSound3DListener, while there is one.
  uint32_t buffer3d = 0, listener = 0;

 private:
  // With the audio lock held.
  int64_t PlayFrame() const;
  uint32_t WriteCursor() const;
  void SettleIfDone();

  audio::Voice voice_;
  RingSource* src_ = nullptr;  // the voice's
  bool playing_ = false;       // as far as the game has been told
};

}  // namespace recomp::hle::dsound
