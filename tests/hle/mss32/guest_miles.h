// A game with an open Miles driver and no sound card: the test runs the mixer itself.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "audio/mixer.h"
#include "log_of.h"
#include "media.h"
#include "runtime/guest_process.h"

namespace recomp::test {

inline constexpr uint32_t kFree = 1, kDone = 2, kPlaying = 4, kStopped = 8;
inline constexpr uint32_t kFast2D = 0x3D0001, kEax1 = 0x3D0002, kEax2 = 0x3D0003, kEax3 = 0x3D0004;

class GuestMiles : public GuestProcess {
 public:
  static constexpr uint32_t kRate = 16000;

  // `library` is what the game's own mss32.dll holds.
  explicit GuestMiles(const std::string& library = "Version 6.1c") {
    PutContents(game_dir() / "MSS32.DLL", library);
    audio::GetMixer().OpenOffline(kRate);
    Ail("startup");
    driver = Ail("open_digital_driver", kRate, 16, 2, 0);
  }
  // Shutting down alone would leave the listener and the environment to the next test.
  ~GuestMiles() {
    if (const uint32_t listener = Ail("open_3D_listener", kFast2D)) {
      Ail("set_3D_position", listener, 0.0f, 0.0f, 0.0f);
    }
    for (const uint32_t provider : {kEax1, kEax2, kEax3}) Ail("close_3D_provider", provider);
    Ail("shutdown");
  }

  // Calls AIL_`name`, on any guest thread.
  template <class... Args>
  uint32_t Ail(const std::string& name, const Args&... args) {
    const std::string import = "_AIL_" + name + "@" + std::to_string(4 * sizeof...(args));
    return Call("mss32.dll", import.c_str(), args...);
  }

  uint32_t Bytes(const File& bytes) {
    const uint32_t address = Alloc(bytes.size() + 1);
    std::ranges::copy(bytes, GPtr(address));
    return address;
  }

  // Half of full scale throughout.
  static File Steady(size_t frames) { return Wave(std::vector<int16_t>(frames, 16384), kRate); }

  uint32_t Sample(const File& wave) {
    const uint32_t sample = Ail("allocate_sample_handle", driver);
    EXPECT_EQ(Ail("set_sample_file", sample, Bytes(wave), 0), 1u);
    return sample;
  }

  // Opens a stream on file callbacks that serve these bytes.
  uint32_t Stream(const File& file) {
    size_t position = 0;
    bool open = false;
    const gaddr on_open = Function(2, [&](Ctx& c) {
      Wr32(hle::Arg32(c, 1), 77);
      return open = Ail("get_preference", 1) && GStr(hle::Arg32(c, 0)) == "music";
    });
    const gaddr on_close = Function(1, [&](Ctx& c) { return open = hle::Arg32(c, 0) != 77; });
    const gaddr on_read = Function(3, [&](Ctx& c) {
      const size_t count = std::min<size_t>(hle::Arg32(c, 2), file.size() - position);
      std::copy_n(file.data() + position, count, GPtr(hle::Arg32(c, 1)));
      position += count;
      return hle::Arg32(c, 0) == 77 ? static_cast<uint32_t>(count) : 0;
    });
    Ail("set_file_callbacks", on_open, on_close, 0, on_read);
    const uint32_t stream = Ail("open_stream", driver, "music", 0);
    Ail("set_file_callbacks", 0, 0, 0, 0);
    EXPECT_FALSE(open);
    return stream;
  }

  // Left and right values in turn.
  static std::vector<float> Mix(int frames) {
    std::vector<float> out(2 * static_cast<size_t>(frames));
    for (int done = 0; done < frames; done += audio::kChunk) {
      audio::GetMixer().Mix(&out[2 * done], std::min(frames - done, audio::kChunk));
    }
    return out;
  }
  static std::vector<float> Left(int frames) {
    const std::vector<float> both = Mix(frames);
    std::vector<float> left;
    for (size_t i = 0; i < both.size(); i += 2) left.push_back(both[i]);
    return left;
  }
  // The frame that is heard once ramps are over.
  static audio::Stereo Heard() {
    Mix(64);
    const std::vector<float> out = Mix(64);
    return {out[126], out[127]};
  }

  std::string LastError() { return GStr(Ail("last_error")); }

  uint32_t driver = 0;
  const uint32_t out = Alloc(128);  // for results
  float OutFloat(int index) const { return Rd<float>(out + 4 * index); }
};

}  // namespace recomp::test
