/*
 * Checks samples and sound conversion through exact values: it loads small waves, mixes a few
 * frames by hand and compares them with the input divided by 32768. Guest calls between the mixes
 * change position, rate, format or buffers, so each expectation depends on how many frames were
 * mixed before it. Positions and lengths are in bytes, while the mixer counts frames. The
 * conversion tests need no playback: they fill or build a sound description in guest memory and
 * let the library measure or convert it.
 */
#include <array>

#include "hle/mss32/guest_miles.h"

namespace recomp::test {
namespace {

using Values = std::vector<float>;
// Heard as 0.125, 0.25, 0.375 and 0.5, so a value tells which frame was played.
const std::vector<int16_t> kSteps = {4096, 8192, 12288, 16384};

TEST(MilesSamples, StartStopResumeAndLoop) {
  GuestMiles game;
  const uint32_t sample = game.Sample(Wave(kSteps, game.kRate));
  EXPECT_EQ(game.Ail("sample_status", sample), kDone);
  game.Ail("set_sample_loop_count", sample, 2);
  game.Ail("set_sample_position", sample, 3);
  // A frame has 2 bytes, so position 3 is rounded down to 2, the second frame. Starting keeps this
  // position.
  EXPECT_EQ(game.Ail("sample_position", sample), 2u);
  game.Ail("start_sample", sample);
  EXPECT_EQ(game.Left(2), (Values{0.25, 0.375}));

  game.Ail("stop_sample", sample);
  EXPECT_EQ(game.Ail("sample_status", sample), kStopped);
  EXPECT_EQ(game.Left(2), (Values{0, 0}));
  // Three frames are behind it. The silence mixed since the stop did not move it.
  EXPECT_EQ(game.Ail("sample_position", sample), 6u);
  game.Ail("resume_sample", sample);
  EXPECT_EQ(game.Ail("sample_status", sample), kPlaying);
  // The rest of the first pass, the whole second pass, then silence: a loop count of 2 means two
  // passes in all.
  EXPECT_EQ(game.Left(6), (Values{0.5, 0.125, 0.25, 0.375, 0.5, 0}));
  EXPECT_EQ(game.Ail("sample_status", sample), kDone);
  EXPECT_EQ(game.Ail("sample_position", sample), 8u);

  game.Ail("set_sample_playback_rate", sample, 2 * game.kRate);
  game.Ail("start_sample", sample);
  // At twice the rate every other frame is skipped. Starting again after the end begins at the
  // first frame.
  EXPECT_EQ(game.Left(2), (Values{0.125, 0.375}));
  game.Ail("end_sample", sample);
  EXPECT_EQ(game.Left(1), Values{0});
  EXPECT_EQ(game.Ail("sample_playback_rate", sample), 2 * game.kRate);
}

TEST(MilesSamples, CountInMilliseconds) {
  GuestMiles game;
  const uint32_t sample = game.Sample(game.Steady(8015));
  game.Ail("start_sample", sample);
  game.Ail("set_sample_ms_position", sample, 100);
  game.Mix(170);
  game.Ail("sample_ms_position", sample, game.out, game.out + 4);
  // Both times are rounded down: 8015 frames at 16000 Hz are 500.9 ms, and 1600 + 170 frames are
  // 110.6 ms.
  EXPECT_EQ(Rd32(game.out), 500u);
  EXPECT_EQ(Rd32(game.out + 4), 110u);
}

TEST(MilesSamples, TakeVolumeAndPan) {
  GuestMiles game;
  const uint32_t sample = game.Sample(game.Steady(999));
  game.Ail("start_sample", sample);
  game.Ail("set_sample_volume_pan", sample, 0.5f, 1.0f);
  EXPECT_EQ(game.Heard(), (audio::Stereo{0, 0.25}));
  game.Ail("sample_volume_pan", sample, game.out, game.out + 4);
  EXPECT_FLOAT_EQ(game.OutFloat(0), 0.5f);
  EXPECT_EQ(game.OutFloat(1), 1);
  game.Ail("set_sample_volume", sample, 300);
  // A volume of 300 counts as full, and the pan to the right stays.
  EXPECT_EQ(game.Heard(), (audio::Stereo{0, 0.5}));

  // Takes away the data, so the start below is over at once, and resets volume and pan, as the
  // equal levels at the end show.
  game.Ail("init_sample", sample);
  game.Ail("start_sample", sample);
  EXPECT_EQ(game.Ail("sample_status", sample), kDone);
  game.Ail("set_sample_file", sample, game.Bytes(game.Steady(999)), 0);
  game.Ail("start_sample", sample);
  EXPECT_EQ(game.Heard(), (audio::Stereo{0.5, 0.5}));
}

TEST(MilesSamples, PlayRawDataInTheFormatToldAfterwards) {
  GuestMiles game;
  const uint32_t sample = game.Ail("allocate_sample_handle", game.driver);
  const uint32_t data = game.Bytes({32, 0xC0, 64, 0});
  game.Ail("set_sample_address", sample, data, 4);
  // Clearing the guest's bytes changes nothing that is heard, so the data was copied when the
  // address was set.
  Wr32(data, 0);
  game.Ail("set_sample_type", sample, 2, 1);
  game.Ail("set_sample_playback_rate", sample, game.kRate);
  game.Ail("start_sample", sample);
  // Signed 8-bit stereo: 32, -64, 64 and 0 are divided by 128, and the third frame is past the
  // end.
  EXPECT_EQ(game.Mix(3), (Values{0.25, -0.5, 0.5, 0, 0, 0}));

  game.Ail("set_sample_type", sample, 5, 0);
  EXPECT_NE(LogOf([&] { game.Ail("start_sample", sample); }).find("without a block size"),
            std::string::npos);
  game.Ail("set_sample_adpcm_block_size", sample, 4);
  game.Ail("start_sample", sample);
  // The 4 bytes are now just the header of an ADPCM block, whose first two bytes, 0xC020 or
  // -0x3FE0, are its only frame.
  EXPECT_EQ(game.Left(2), (Values{-0x3FE0 / 32768.0f, 0}));

  game.Ail("set_sample_type", sample, 1, 0);
  game.Ail("set_sample_file", sample, game.Bytes(Wave(kSteps, game.kRate)), 0);
  game.Ail("start_sample", sample);
  EXPECT_EQ(game.Left(1), Values{0.125});
}

TEST(MilesSamples, PlayTwoBuffersInTurn) {
  GuestMiles game;
  const uint32_t sample = game.Sample(game.Steady(9999));
  game.Ail("start_sample", sample);
  game.Ail("set_sample_playback_rate", sample, game.kRate);
  const uint32_t quarter = game.Bytes(Pcm16(std::vector<int16_t>(1500, 8192)));
  // The answer is the number of the buffer to fill next, or -1 when both are taken.
  EXPECT_EQ(game.Ail("sample_buffer_ready", sample), 0u);
  game.Ail("load_sample_buffer", sample, 0, quarter, 3000);
  EXPECT_EQ(game.Ail("sample_buffer_ready", sample), 1u);
  game.Ail("load_sample_buffer", sample, 1, quarter, 3000);
  EXPECT_EQ(game.Left(1000), Values(1000, 0.25));
  EXPECT_EQ(game.Ail("sample_buffer_ready", sample), 0xFFFFFFFF);
  EXPECT_EQ(game.Left(1000), Values(1000, 0.25));
  EXPECT_EQ(game.Ail("sample_buffer_ready", sample), 0u);
  // Counted in bytes from the start of the second buffer. 2048 frames are used up though 2000 were
  // asked for, which is 548 frames, or 1096 bytes, into it.
  EXPECT_EQ(game.Ail("sample_position", sample), 2 * (2048u - 1500));

  EXPECT_EQ(game.Left(2000).back(), 0);
  // Running dry gives silence but no end, so a buffer loaded later plays without another start.
  EXPECT_EQ(game.Ail("sample_status", sample), kPlaying);
  game.Ail("set_sample_type", sample, 3, 0);
  game.Ail("load_sample_buffer", sample, 0, game.Bytes(Pcm16(kSteps)), 8);
  // The new type makes two stereo frames of the four values.
  EXPECT_EQ(game.Mix(3), (Values{0.125, 0.25, 0.375, 0.5, 0, 0}));
}

TEST(MilesSamples, WarnOfWhatTheyCannotUse) {
  GuestMiles game;
  const uint32_t sample = game.Sample(game.Steady(9));
  File huge = game.Steady(9);
  // Raises the top byte of the RIFF size: 0x70000000 + 54, plus the 8 bytes of the chunk header,
  // gives the 1879048254 in the warning.
  huge[7] = 0x70;
  const std::pair<uint32_t, std::string> images[] = {
      {0, "unreadable file image 00000000"},
      {game.Text("not a sound file"), "is not a RIFF WAVE"},
      {game.Bytes(huge), "cannot page in 1879048254 bytes"},
      {game.Bytes(Riff({})), "AIL_set_sample_file: malformed WAV"}};
  for (const auto& image : images) {
    const std::string log =
        LogOf([&] { EXPECT_EQ(game.Ail("set_sample_file", sample, image.first, 0), 0u); });
    EXPECT_NE(log.find(image.second), std::string::npos) << log;
  }
  // Unknown handles are reported and otherwise ignored. Asking for a status is the exception: it
  // adds no line to the log.
  EXPECT_EQ(LogOf([&] {
              game.Ail("set_sample_address", sample, 16, 4);
              game.Ail("start_sample", 0x10);
              game.Ail("sample_status", 0x10);
              game.Ail("end_3D_sample", 0x20);
              game.Ail("close_stream", 0x30);
            }),
            "warning: mss32: AIL_set_sample_address: unreadable data 00000010+4\n"
            "warning: mss32: AIL_start_sample: unknown sample handle 00000010\n"
            "warning: mss32: AIL_end_3D_sample: unknown 3D sample handle 00000020\n"
            "warning: mss32: AIL_close_stream: unknown stream handle 00000030\n");
}

TEST(MilesSoundInfo, DescribesAndConvertsAdpcm) {
  GuestMiles game;
  const File file = Encode("-f wav -c adpcm_ima_wav -block_size 2048");
  const auto frames = static_cast<uint32_t>(DecodeSound(file).size() / 2);
  const uint32_t image = game.Bytes(file);
  ASSERT_EQ(game.Ail("WAV_info", image, game.out), 1u);
  // A stereo block of 2048 bytes has 8 bytes of header and 2040 of data, which make 2041 frames
  // with the one in the header.
  const uint32_t length = frames / 2041 * 2048;
  const uint32_t data = image + static_cast<uint32_t>(file.size()) - length;
  EXPECT_EQ((Rd<std::array<uint32_t, 9>>(game.out)),
            (std::array<uint32_t, 9>{17, data, length, 44100, 4, 2, frames, 2048, data}));

  Wr32(game.out + 8, length - 8);
  const uint32_t size = game.Ail("size_processed_digital_audio", 44100, 3, 1, game.out);
  // The 8 bytes cut off held 8 stereo frames at 4 bits a value. The output has 4 bytes a frame.
  EXPECT_EQ(size, 4 * (frames - 8));
  EXPECT_EQ(
      game.Ail("process_digital_audio", game.Alloc(2 * size), 2 * size, 44100, 3, 1, game.out),
      size);
  // Sets the channel count to 0, which must give no output and no division by zero.
  Wr32(game.out + 20, 0);
  game.Ail("size_processed_digital_audio", 44100, 3, 1, game.out);
  EXPECT_EQ(game.Ail("process_digital_audio", 0, size, 44100, 3, 1, game.out), 0u);
}

TEST(MilesSoundInfo, MeasuresConvertedPcm) {
  GuestMiles game;
  // The first case is 1000 frames at 22050 Hz, so 2000 at 44100 Hz with 4 bytes each. A part of a
  // frame is dropped on input but rounded up on output, so 9.2 frames become 10. No source, no
  // bits, no rate or an unknown tag gives 0.
  const struct {
    uint32_t tag, length, rate, bits, channels, sources, expected;
  } cases[] = {
      {1, 2000, 22050, 16, 1, 1, 8000}, {1, 2003, 22050, 16, 2, 1, 4000},  // whole frames only
      {1, 10, 48000, 8, 1, 1, 40},                                         // 9.2 frames
      {1, 2000, 22050, 16, 1, 2, 8000},                                    // the first source alone
      {1, 2000, 22050, 16, 1, 0, 0},    {1, 2000, 22050, 0, 1, 1, 0},
      {1, 2000, 0, 16, 1, 1, 0},        {2, 2000, 22050, 16, 1, 1, 0}};
  for (const auto& [tag, length, rate, bits, channels, sources, expected] : cases) {
    const uint32_t info = game.Words({tag, 0, length, rate, bits, channels, 0, 0, 0});
    EXPECT_EQ(game.Ail("size_processed_digital_audio", 44100, 3, sources, info), expected);
  }
}

TEST(MilesSoundInfo, ResamplesAndMixesDown) {
  GuestMiles game;
  // A tenth of a second: 2205 frames of 4 bytes.
  EXPECT_EQ(game.Ail("minimum_sample_buffer_size", 0, 22050, 3), 8820u);
  const File stereo = Wave({16384, -16384, 32767, 0, -32768, -32768}, 1000, 2);
  const File mono = Wave({0, 16384}, 1000);
  // Mixing down averages the channels, so 16384 and -16384 become silence, 128 in 8 bits. The
  // lowest input ends at -32767, or 1 in 8 bits. Halving the rate takes frames 0 and 2; doubling
  // it puts 8192 between 0 and 16384 and repeats the last frame. With room for 5 bytes only two
  // whole frames of 2 bytes are written.
  const struct {
    File wave;
    uint32_t rate, format, room;
    File expected;
  } cases[] = {{stereo, 1000, 0, 99, {128, 191, 1}},
               {stereo, 500, 3, 99, Pcm16({16384, -16384, -32767, -32767})},
               {mono, 2000, 3, 99, Pcm16({0, 0, 8192, 8192, 16384, 16384, 16384, 16384})},
               {mono, 2000, 1, 5, Pcm16({0, 8192})}};
  for (const auto& [wave, rate, format, room, expected] : cases) {
    game.Ail("WAV_info", game.Bytes(wave), game.out);
    const uint32_t to = game.Alloc(room);
    const uint32_t size = game.Ail("process_digital_audio", to, room, rate, format, 1, game.out);
    EXPECT_EQ(File(GPtr(to), GPtr(to) + size), expected);
  }
}

}  // namespace
}  // namespace recomp::test
