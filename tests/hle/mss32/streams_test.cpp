/*
 * Plays whole sound files through the stream calls of mss32 and compares the mix, position and
 * status with values worked out from the file. The tests build a sound in memory, hand it to
 * `game.Stream` for a handle, and step the mixer by hand, so every position is exact. The second
 * half goes below the streams: Mp3Provider asks the RIB for the MP3 decoder's functions and calls
 * them directly, feeding them from a guest callback.
 */
#include <array>

#include "hle/mss32/guest_miles.h"

namespace recomp::test {
namespace {

TEST(MilesStreams, PlayAnMp3AsFfmpegDecodesIt) {
  GuestMiles game;
  // The mixer runs at 16000 Hz too, so the decoded samples can be compared exactly, with no
  // resampling between.
  const File file = Encode(kPlainMp3 + std::string(" -ar 16000"));
  std::vector<float> expected = DecodeSound(file);
  const uint32_t stream = game.Stream(file);
  EXPECT_EQ(game.Ail("stream_status", stream), kStopped);
  game.Ail("start_stream", stream);
  game.Mix(1600);
  // The first word is the total length, which is 0 for this MP3, and the second the position: 1600
  // frames at 16000 Hz are 100 ms.
  game.Ail("stream_ms_position", stream, game.out, game.out + 4);
  EXPECT_EQ((Rd<std::array<uint32_t, 2>>(game.out)), (std::array{0u, 100u}));
  // The seek to 200 ms only warns and goes back to the start, so the mix below must match the file
  // from its first sample.
  EXPECT_EQ(LogOf([&] { game.Ail("set_stream_ms_position", stream, 200); }),
            "warning: mss32: AIL_set_stream_ms_position(200): this stream can only restart\n");
  // Twenty zeros are ten stereo frames of silence, which check that nothing follows the end of the
  // file.
  expected.resize(expected.size() + 20);
  EXPECT_TRUE(game.Mix(static_cast<int>(expected.size() / 2)) == expected);
  // Resuming a stream that has ended does not start it again.
  game.Ail("pause_stream", stream, 0);
  EXPECT_EQ(game.Ail("stream_status", stream), kDone);
}

TEST(MilesStreams, ReadALongFileAndSeekInIt) {
  GuestMiles game;
  // The header takes 44 bytes and the frames 65514 * 2 = 131028, together 131072, which is twice
  // 65536. The file ends just where a read does.
  const uint32_t stream = game.Stream(game.Steady(65536 - 22));  // two whole reads
  game.Ail("set_stream_ms_position", stream, 3000);
  game.Ail("set_stream_volume", stream, 64);
  // A pause of 0 sets the stream going, even though start_stream was not called. It plays from the
  // position set before.
  game.Ail("pause_stream", stream, 0);
  // The wave's 0.5 times a volume of 64 / 127.
  EXPECT_FLOAT_EQ(game.Heard()[1], 32 / 127.0f);
  game.Ail("pause_stream", stream, 1);
  EXPECT_EQ(game.Heard()[1], 0);
  game.Ail("stream_ms_position", stream, game.out, game.out + 4);
  // 65514 frames at 16000 Hz are 4094 whole ms. The position has moved 8 ms past the seek, by what
  // the first `Heard` mixed; the second, during the pause, added nothing.
  EXPECT_EQ((Rd<std::array<uint32_t, 2>>(game.out)), (std::array{4094u, 3008u}));
  EXPECT_EQ(game.Ail("stream_volume", stream), 64u);
  EXPECT_EQ(game.Ail("stream_playback_rate", stream), game.kRate);
  game.Ail("close_stream", stream);
  EXPECT_EQ(game.Ail("stream_status", stream), kFree);
}

TEST(MilesStreams, FollowTheirLevelsRateAndLoopCount) {
  GuestMiles game;
  const uint32_t stream = game.Stream(game.Steady(1000));
  // Three passes of 1000 frames at twice the rate last 1500 mixed frames. `Heard` takes the first
  // of them, 1300 more leave the stream playing, and the last 100 reach its end.
  game.Ail("set_stream_loop_count", stream, 3);
  game.Ail("set_stream_playback_rate", stream, 2 * game.kRate);
  game.Ail("set_stream_volume_pan", stream, 0.5f, 0.0f);
  game.Ail("set_stream_reverb_levels", stream, 0.5f, 0.0f);
  game.Ail("start_stream", stream);
  // The wave's 0.5, the volume of 0.5 and the dry level of 0.5 multiply to 0.125. A pan of 0 puts
  // it all on the left.
  EXPECT_EQ(game.Heard(), (audio::Stereo{0.125f, 0}));
  game.Ail("stream_volume_pan", stream, game.out, game.out + 4);
  EXPECT_FLOAT_EQ(game.OutFloat(0), 0.5f);
  EXPECT_EQ(game.OutFloat(1), 0);
  game.Mix(1300);
  EXPECT_EQ(game.Ail("stream_status", stream), kPlaying);
  game.Mix(100);
  EXPECT_EQ(game.Ail("stream_status", stream), kDone);
}

TEST(MilesStreams, LeaveTheReasonOfAFailure) {
  GuestMiles game;
  EXPECT_EQ(game.Stream(Riff({})), 0u);
  EXPECT_EQ(game.LastError(), "Unsupported stream format: malformed WAV");
  // The message has 20 characters before the name, so the cut at 255 leaves 235 of the 300.
  const std::string name(300, 'n');
  EXPECT_EQ(game.Ail("open_stream", game.driver, name, 0), 0u);
  EXPECT_EQ(game.LastError(), ("Unable to open file " + name).substr(0, 255));
  // Serves as both the open and the read callback. As a read it claims 65537 bytes, one more than
  // a whole read of 65536, and the stream must not open.
  const gaddr too_much = game.Function(2, [](Ctx&) { return 65537; });
  game.Ail("set_file_callbacks", too_much, 0, 0, too_much);
  EXPECT_EQ(game.Ail("open_stream", game.driver, "a", 0), 0u);
  EXPECT_EQ(game.LastError(), "Unable to open file a");
}

// Reaches the MP3 decoder as a provider of RIB interfaces, without a Miles stream around it.
class Mp3Provider : public testing::Test {
 protected:
  static constexpr uint32_t kProvider = 0x5A510001;

  // Asks for two entries in one call and returns what was written for the second. An entry is four
  // words, of which the first three are its type, its name and the address for the answer. The
  // "Layer" entry goes to `out + 4`, so a mix-up of the two would show.
  uint32_t Request(uint32_t type, const char* name) {
    const uint32_t entries = game.Words({1, game.Text("Layer"), game.out + 4, 0,  //
                                         type, game.Text(name), game.out, 0});
    EXPECT_EQ(game.Call("mss32.dll", "RIB_request_interface", kProvider, "", 2, entries), 0u);
    return Rd32(game.out);
  }

  // The callback claims `excess` bytes more than it was asked for.
  uint32_t Open(const File& file, uint32_t total, uint32_t excess = 0) {
    size_t position = 0;
    asked.clear();
    const gaddr fetch = game.Function(4, [&](Ctx& c) {
      EXPECT_EQ(hle::Arg32(c, 0), 42u);
      // The last argument is an offset to seek to, and -1 means to read on from the current place.
      EXPECT_EQ(hle::Arg32(c, 3), 0xFFFFFFFF);
      asked.push_back(hle::Arg32(c, 2));
      // Copies no more than the file still holds, whatever `excess` makes the callback claim
      // afterwards.
      const size_t count = std::min<size_t>(asked.back(), file.size() - position);
      std::copy_n(file.data() + position, count, GPtr(hle::Arg32(c, 1)));
      position += count;
      return static_cast<uint32_t>(count) + excess;
    });
    return game.Call(Request(0, "ASI_stream_open"), 42, fetch, total);
  }

  GuestMiles game;
  std::vector<uint32_t> asked;
};

TEST_F(Mp3Provider, IsFoundForItsSuffix) {
  // The suffix is taken from its dot and matched without regard to case, so "a.MP3" is found and
  // "mp3" is not. The interface name has to match as well.
  const auto find = [&](const char* interface, const auto& suffix) {
    return game.Call("mss32.dll", "_RIB_find_files_provider@20", interface, 0, suffix, 0, 0);
  };
  EXPECT_EQ(find("ASI codec", "a.MP3"), kProvider);
  EXPECT_EQ(find("ASI codec", "mp3"), 0u);
  EXPECT_EQ(find("ASI codec", nullptr), 0u);
  EXPECT_EQ(find("ASI stream", ".mp3"), 0u);
  EXPECT_EQ(game.Call("mss32.dll", "RIB_request_interface", 5, "", 1, 0), 1u);
  EXPECT_EQ(Request(2, "Raw source channels"), 4u);
  EXPECT_EQ(Request(1, "Bit rate"), 0u);
  EXPECT_EQ(GStr(game.Call(Request(0, "ASI_error"))), "");
}

TEST_F(Mp3Provider, GivesFfmpegsSamplesCutTowardZero) {
  // Loud enough for the decoder to overshoot.
  const File file = Encode(kPlainMp3 + std::string(" -af volume=2 -b:a 320k"), 2.6);
  std::vector<int16_t> samples;
  for (const float value : DecodeSound(file)) {
    // The cast drops the fraction, so 0.5 becomes 16383.5 and then 16383, and -0.5 becomes -16383.
    // Clamping first keeps the overshoot from overflowing 16 bits.
    samples.push_back(static_cast<int16_t>(std::clamp(value, -1.0f, 1.0f) * 32767));
  }
  const uint32_t stream = Open(file, 0);
  // With a total of 0 the decoder asks for 65536 bytes at a time until an answer comes short.
  EXPECT_EQ(asked, (std::vector{65536u, 65536u}));
  const uint32_t process = Request(0, "ASI_stream_process"), seek = Request(0, "ASI_stream_seek");
  const uint32_t buffer = game.Alloc(30000);
  // The size is cut to a multiple of 4, the bytes in a 16-bit stereo frame: 4098 gives 4096.
  EXPECT_EQ(game.Call(process, stream, buffer, 4098), 4096u);
  // A seek to 0 starts again from the beginning, so the 4096 bytes already taken are decoded once
  // more.
  game.Call(seek, stream, 0);
  File decoded;
  while (const uint32_t size = game.Call(process, stream, buffer, 29999)) {
    decoded.insert(decoded.end(), GPtr(buffer), GPtr(buffer) + size);
    // A seek to anywhere else changes nothing, or the joined pieces would not equal the whole
    // sound.
    game.Call(seek, stream, 1000);
  }
  EXPECT_TRUE(decoded == Pcm16(samples));

  // The callback claims 2^30 bytes too many, yet the second request is 100000 - 65536 = 34464. The
  // count has to be limited to what was asked for.
  EXPECT_EQ(Open(file, 100000, 1 << 30), stream + 16);
  EXPECT_EQ(asked, (std::vector{65536u, 34464u}));
  game.Call(Request(0, "ASI_stream_close"), stream + 16);
  // A closed stream gives no samples, and a hundred zero bytes below do not open as an MP3.
  EXPECT_EQ(game.Call(process, stream + 16, buffer, 400), 0u);
  EXPECT_EQ(Open(File(100), 0), 0u);
}

}  // namespace
}  // namespace recomp::test
