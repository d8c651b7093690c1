/*
 * Checks the readers of WAVE, raw PCM, IMA ADPCM and MP3 data, the queue that is filled while it
 * plays, and the conversion of ffmpeg's frames. Test files are mostly encoded on the spot and
 * decoded a second time by ffmpeg for the expected samples; small cases have theirs written out.
 * Open, Read and ReadAll take a file to a source and its values, interleaved by channel. Decoding
 * has to be repeatable, so several tests seek to the start and read everything again.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <memory>
#include <numeric>
#include <string>
#include <vector>

#include "audio/decoders.h"
#include "audio/ffmpeg.h"
#include "media.h"

namespace recomp::audio {
namespace {

using namespace test;
using Values = std::vector<float>;

std::unique_ptr<Source> Open(const File& file, std::string* err = nullptr) {
  std::string ignored;
  return MakeSource(std::make_shared<const File>(file), err ? err : &ignored);
}

// The buffer starts out full of 9s, beyond the range of sound, so a frame that is counted but not
// written shows up. It is then cut to the frames that the source says it gave.
Values Read(Source& source, int frames) {
  Values values(static_cast<size_t>(frames) * source.channels(), 9);
  values.resize(static_cast<size_t>(source.Read(values.data(), frames)) * source.channels());
  return values;
}

// In pieces that fit no block of any format.
Values ReadAll(Source& source) {
  Values all;
  // Stops at the first empty read, so it must not be given a queue that has not been finished:
  // that one answers with silence forever.
  for (Values piece; !(piece = Read(source, 777)).empty();) {
    all.insert(all.end(), piece.begin(), piece.end());
  }
  return all;
}

TEST(Sources, GiveTheSamplesThatFfmpegGives) {
  const struct {
    std::string options;
    int channels, rate;
  } cases[] = {{"-f wav -c pcm_s16le", 2, 44100},
               {"-f wav -c pcm_u8 -ac 1 -ar 11025", 1, 11025},
               {kPlainMp3, 2, 44100},
               {kPlainMp3 + std::string(" -ac 1 -ar 22050 -q 4"), 1, 22050}};
  for (const auto& [options, channels, rate] : cases) {
    SCOPED_TRACE(options);
    const File file = Encode(options);
    const Values expected = DecodeSound(file);
    const auto source = Open(file);
    ASSERT_TRUE(source);
    EXPECT_EQ(source->channels(), channels);
    EXPECT_EQ(source->rate(), rate);
    EXPECT_TRUE(ReadAll(*source) == expected);
    EXPECT_TRUE(source->Seek(0));
    // The second pass must match to the last sample, so Seek may leave nothing of the old decoder
    // state behind.
    EXPECT_TRUE(ReadAll(*source) == expected);
  }
}

// Here ffmpeg rounds as the standard does. The file is one run of nibbles, the high ones first.
TEST(Sources, DecodeAdpcmNibblesExactlyAsFfmpegDoes) {
  constexpr size_t kFileHeader = 14;
  const File file = Encode("-f kvag -c adpcm_ima_ssi -ac 1 -af 'volume=8*t*t:eval=frame'");
  // Four zero bytes serve as the block header that the decoder expects: a first sample of 0 and a
  // step index of 0.
  File block(4);
  // Swaps the halves of each byte, 0x87 to 0x78, as the decoder takes the low nibble first.
  for (size_t i = kFileHeader; i < file.size(); ++i) block.push_back(std::rotl(file[i], 4));
  Values values;
  std::string err;
  ASSERT_TRUE(
      DecodeRaw(block.data(), block.size(), {.adpcm = true, .block_size = 1 << 20}, &values, &err));
  // The header's own sample comes out as the first value, and ffmpeg's output has no counterpart
  // for it.
  values.erase(values.begin());
  EXPECT_TRUE(values == DecodeSound(file));
}

// In WAVE files it rounds in another way, so the samples drift a little within each block.
TEST(Sources, DecodeAdpcmBlocksAsFfmpegDoes) {
  for (const int channels : {1, 2}) {
    const File file = Encode("-f wav -c adpcm_ima_wav -ac " + std::to_string(channels));
    WavInfo w;
    ASSERT_TRUE(ParseWav(file.data(), file.size(), &w));
    Values values;
    std::string err;
    ASSERT_TRUE(DecodeRaw(&file[w.data_offset], w.data_len,
                          {.channels = channels, .adpcm = true, .block_size = w.block_align},
                          &values, &err));
    const Values expected = DecodeSound(file);
    ASSERT_EQ(values.size(), expected.size());
    float worst = 0;
    for (size_t i = 0; i < values.size(); ++i) {
      // In 16-bit steps, so the limit of 200 below is about 0.6 percent of full scale.
      worst = std::max(worst, std::abs(values[i] - expected[i]) * 32768);
    }
    EXPECT_LT(worst, 200);
  }
}

// Bytes that fill no whole frame are dropped, like the fifth byte of the first case. In the last
// case two bytes hold four nibbles, enough for two frames of two channels: the left goes 1, 1 + 7
// = 8, 8 + 10 = 18, and the right, after its header sample, gives 0.
TEST(Sources, DecodeRawData) {
  const RawFormat adpcm{.adpcm = true, .block_size = 8};
  const struct {
    RawFormat format;
    File bytes;
    Values expected;  // in 16-bit steps
  } cases[] = {
      {{}, {0x00, 0x80, 0xFF, 0x7F, 0x55}, {-32768, 32767}},
      {{.channels = 2, .bits = 8}, {0x80, 0x00, 0xFF}, {0, -32768}},
      {{.bits = 8, .pcm_signed = true}, {0x80, 0x01}, {-32768, 256}},
      // A step of 7 gives 0 + 1 + 3 + 7, the next one of 16 gives 2.
      {adpcm, {100, 0, 0, 0, 0x87}, {100, 111, 109}},
      // An index above the last, the limits, and a last block without a whole header.
      {adpcm,
       {0, 0, 200, 0, 0x77, 0xFF, 0xFF, 0xFF, 1, 2, 3},
       {0, 32767, 32767, -28669, -32768, -32768, -32768, -32768, -32768}},
      // The right channel's nibbles are cut off.
      {{.channels = 2, .adpcm = true, .block_size = 16},
       {1, 0, 0, 0, 2, 0, 0, 0, 0x44, 0x44},
       {1, 2, 8, 0, 18, 0}},
  };
  for (const auto& [format, bytes, expected] : cases) {
    // The old content must be replaced, not added to.
    Values values = {5};
    std::string err;
    ASSERT_TRUE(DecodeRaw(bytes.data(), bytes.size(), format, &values, &err)) << err;
    for (float& value : values) value *= 32768;
    EXPECT_EQ(values, expected);
  }
}

// Callers show these messages or log them, so the exact text counts. Data that is not taken for a
// WAVE file is tried as MPEG audio, which is why an empty file is said to lack MPEG frames.
TEST(Sources, SayWhatIsWrong) {
  const File data = Chunk("data", File(12));
  const std::pair<File, std::string> files[] = {
      {Riff({data, FormatChunk(1, 8000, 8)}), "malformed WAV"},
      {Riff({Chunk("fmt ", File(14)), data}), "malformed WAV"},
      {Chunk("RIFF", File(20)), "malformed WAV"},
      {Riff({FormatChunk(2, 8000, 24), data}), "unsupported WAV format 1 (2 ch, 24 bit)"},
      {Riff({FormatChunk(1, 8000, 4, 17), data}), "unsupported WAV format 17 (1 ch, 4 bit)"},
      {Riff({FormatChunk(1, 0, 8), data}), "unsupported WAV format 1 (1 ch, 8 bit)"},
      {{}, "no decodable MPEG audio frames"},
      {{'R', 'I', 'F', 'F', 0xF8, 0xFF, 0xFF, 0xFF, 'W', 'A', 'V', 'E'},
       "no decodable MPEG audio frames"}};
  std::string err;
  for (const auto& [file, message] : files) {
    EXPECT_FALSE(Open(file, &err));
    // The same string serves every file, so each failure has to overwrite the message before it.
    EXPECT_EQ(err, message);
  }
  // Two channels of ADPCM need 8 bytes for their headers alone, so a block of 7 cannot be right.
  const std::pair<RawFormat, std::string> formats[] = {
      {{.channels = 3}, "bad channel count or rate"},
      {{.rate = 0}, "bad channel count or rate"},
      {{.bits = 12}, "unsupported PCM bit depth 12"},
      {{.channels = 2, .adpcm = true, .block_size = 7}, "IMA ADPCM without a block size"}};
  for (const auto& [format, message] : formats) {
    EXPECT_FALSE(MakeRawSource(data.data(), data.size(), format, &err));
    EXPECT_EQ(err, message);
  }
}

TEST(Sources, PlayWhatACutWaveFileHolds) {
  // An unknown chunk of odd length comes first, and WAVE chunks begin at even offsets, so the
  // parser has to skip it with its padding to find the format.
  File file = Riff({Chunk("odd ", File(3)), FormatChunk(1, 8000, 16),
                    Chunk("data", Pcm16({8192, 16384, -8192, 1, 1}))});
  // Leaves 7 of the 10 bytes of sound: three whole frames and half of one, which is not played.
  // The header still claims all 10.
  file.resize(file.size() - 3);
  const auto source = Open(file);
  ASSERT_TRUE(source);
  EXPECT_EQ(source->Length(), 3);
  EXPECT_EQ(source->bytes_per_frame(), 2);
  source->Seek(1);
  EXPECT_EQ(Read(*source, 9), (Values{0.5, -0.25}));
  // A place before the start means the start, and one past the end means the end, where reads give
  // nothing.
  source->Seek(-4);
  EXPECT_EQ(Read(*source, 1), Values{0.25});
  source->Seek(99);
  EXPECT_EQ(Read(*source, 1), Values{});
}

TEST(Sources, Mp3GoesOnPastTagsAndSeeksOnlyToItsStart) {
  const File tagged = Encode("-f mp3 -metadata title=Tone -write_id3v1 1");
  const Values plain = DecodeSound(Encode(kPlainMp3));
  const auto source = Open(tagged);
  ASSERT_TRUE(source);
  // -1 stands for a length that is not known.
  EXPECT_EQ(source->Length(), -1);
  Values values = Read(*source, 3000);
  // The refused seek must not move the source: the samples read before and after it are joined,
  // and the whole tone has to be found in them without a gap.
  EXPECT_FALSE(source->Seek(5));
  for (const float value : ReadAll(*source)) values.push_back(value);
  EXPECT_FALSE(std::ranges::search(values, plain).empty());
}

TEST(Sources, Mp3LosesNoFrameToATagAndPlaysNothingFromWithinOne) {
  const File plain = Encode(kPlainMp3);
  // With a footer, and a body of 2 * 128 * 128 + 3 bytes that looks like sound of another rate.
  File decoy = {'I', 'D', '3', 4, 0, 0x10, 0, 2, 0, 3};
  std::ranges::copy(Encode(kPlainMp3 + std::string(" -ar 8000")), std::back_inserter(decoy));
  // 10 bytes of header, the 32771 that the header announces, and 10 of footer. A reader that
  // looked for frames inside the tag would find those at 8000 Hz.
  decoy.resize(10 + 32771 + 10, 'x');
  // Without the Xing frame, the first frame after the tag is already sound, so a reader that loses
  // it is caught.
  const File tagged = Encode("-f mp3 -write_xing 0 -metadata title=Tone -write_id3v1 1");
  std::ranges::copy(tagged, std::back_inserter(decoy));

  const Values expected = DecodeSound(plain);
  for (const File& file : {tagged, decoy}) {
    const auto source = Open(file);
    ASSERT_TRUE(source);
    // Equality, where the test above only searches: no sample may be missing or extra at either
    // end.
    EXPECT_TRUE(ReadAll(*source) == expected);
    EXPECT_TRUE(source->Seek(0));
    EXPECT_TRUE(ReadAll(*source) == expected);
  }
}

TEST(Sources, Mp3PlaysUpToDamageAndKeepsItOutOfTheLog) {
  File file = Encode(kPlainMp3);
  const size_t whole = DecodeSound(file).size();
  file.insert(file.begin() + std::ssize(file) / 2, 1000, 'x');
  // Starts after the file has been encoded and measured, so only what the source itself writes is
  // caught.
  testing::internal::CaptureStderr();
  const size_t played = ReadAll(*Open(file)).size();
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  // The damage sits halfway; two fifths leaves room for the frames lost around it.
  EXPECT_GT(played, whole * 2 / 5);
}

TEST(Sources, QueueIsSilentWhileDryAndEndsWhenFinished) {
  QueueSource queue(2, 8000);
  const Values two_frames = {1, 2, 3, 4};
  queue.Push(two_frames.data(), 2);
  // The missing third frame is filled with silence and still counts as read, so a voice on the
  // queue does not end.
  EXPECT_EQ(Read(queue, 3), (Values{1, 2, 3, 4, 0, 0}));
  queue.Push(two_frames.data(), 2);
  queue.Clear();
  EXPECT_EQ(Read(queue, 1), (Values{0, 0}));
  // Only frames that were pushed and then read count, neither the silence nor what Clear threw
  // away.
  EXPECT_EQ(queue.Consumed(), 2);

  // Enough for the queue to move its contents to the front.
  Values many(100000);
  // Each value is its own index, so the last frame has to be 99998 and 99999.
  std::iota(many.begin(), many.end(), 0.0f);
  queue.Push(many.data(), 50000);
  // Leaves a single frame unread. It must survive the move to the front and come out before the
  // frame pushed next.
  Read(queue, 49999);
  queue.Push(two_frames.data(), 1);
  queue.Finish();
  // After Finish the read is short instead of padded, and the empty one that follows marks the
  // end.
  EXPECT_EQ(Read(queue, 16), (Values{99998, 99999, 1, 2}));
  EXPECT_EQ(Read(queue, 16), Values{});
}

// Of three channels the first two are kept, a single one goes to both sides, and NAN becomes 0. A
// sample format that is not handled gives silence, not stale memory.
TEST(Sources, ConvertFramesOfAnyLayout) {
  int16_t packed[] = {8192, 16384, 1, -8192, -16384, 1};
  float plane[] = {0.5f, NAN};
  const struct {
    AVSampleFormat format;
    int channels;
    void* data;
    Values expected;
  } cases[] = {{AV_SAMPLE_FMT_S16, 3, packed, {0.25, 0.5, -0.25, -0.5}},
               {AV_SAMPLE_FMT_FLTP, 1, plane, {0.5, 0.5, 0, 0}},
               {AV_SAMPLE_FMT_U8, 2, packed, {0, 0, 0, 0}}};
  for (const auto& [format, channels, data, expected] : cases) {
    const AvFrame frame(av_frame_alloc());
    frame->format = format;
    frame->nb_samples = 2;
    av_channel_layout_default(&frame->ch_layout, channels);
    // Points into the arrays above; the frame holds no buffer reference to them, so freeing it
    // leaves them alone.
    frame->data[0] = static_cast<uint8_t*>(data);
    Values values(4, 9);
    ConvertFrame(*frame, 2, values.data());
    EXPECT_EQ(values, expected);
  }
}

}  // namespace
}  // namespace recomp::audio
