/*
 * Checks movies without a guest: pictures and sound against what ffmpeg decodes, the pixel
 * layouts, and the clock that says when a frame is due. Sound is pulled by hand from the shared
 * mixer, which each listening test first opens offline at 22050 Hz. A test thereby decides how
 * many samples the device takes between two pictures, and lateness becomes a count of samples. The
 * clock gets its times as arguments, so no test has to wait.
 */
#include "hle/binkw32/movie.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <span>

#include "media.h"

namespace recomp::hle::bink {
namespace {

using namespace std::chrono_literals;
using test::File;

// Throws with the error text, so that a test ends there instead of going on with a null movie.
std::unique_ptr<Movie> Open(const File& file) {
  std::string err;
  auto movie = Movie::Open(file, &err);
  if (!movie) throw std::runtime_error(err);
  return movie;
}

void AppendPicture(const Movie& movie, File& pictures) {
  for (uint32_t y = 0; y < movie.header().height; ++y) {
    const auto* row = reinterpret_cast<const uint8_t*>(movie.Row(y));
    pictures.insert(pictures.end(), row, row + 4 * movie.header().width);
  }
}

// Mixes one stereo frame at a time and keeps its left half. Each call takes that much sound out of
// the mixer for good, so two calls in a row hear successive stretches.
std::vector<float> Left(int frames) {
  std::vector<float> left;
  for (std::array<float, 2> frame; frames > 0; --frames) {
    audio::GetMixer().Mix(frame.data(), 1);
    left.push_back(frame[0]);
  }
  return left;
}

TEST(Movies, ShowThePixelsThatFfmpegShows) {
  // Both ranges of levels, and rows that end within a group of pixels.
  for (const char* arguments : {"64 48 6 15 1", "64 48 3 15 1 --pattern",
                                "100 70 3 15 1 4 --pattern", "37 21 2 15 1 --pattern"}) {
    const File file = test::MakeMovie(arguments);
    const auto movie = Open(file);
    File pictures;
    for (uint32_t i = 0; i < movie->header().frames; ++i, movie->NextFrame()) {
      movie->DecodeFrame();
      AppendPicture(*movie, pictures);
    }
    EXPECT_TRUE(pictures == test::Decode(file, "-sws_flags neighbor -pix_fmt bgra -f rawvideo"))
        << arguments;
  }
}

TEST(Movies, AreRewoundFromFarBehindWhatFfmpegBuffers) {
  const File file = test::MakeMovie("128 128 8 15 1 7 --pattern");
  // With more than five times 32768 bytes, the way back from frame 8 to frame 1 leads to data that
  // has left ffmpeg's buffer.
  ASSERT_GT(file.size(), 5 * 32768u);
  const File all = test::Decode(file, "-sws_flags neighbor -pix_fmt bgra -f rawvideo");
  const size_t size = all.size() / 8;
  const auto movie = Open(file);
  for (const uint32_t frame : {8, 1, 6, 2, 8}) {
    ASSERT_TRUE(movie->Goto(frame));
    File shown;
    AppendPicture(*movie, shown);
    EXPECT_TRUE(std::ranges::equal(shown, std::span(all).subspan((frame - 1) * size, size)))
        << frame;
  }
}

TEST(Movies, SoundAsFfmpegDecodesThem) {
  audio::GetMixer().OpenOffline(22050);
  const File file = test::MakeMovie("16 16 3 15 1 7 9");
  // ffmpeg counts tracks from 0, so a:1 is the second, whose id is 9. The ten zeros added below
  // stand for the silence after its end.
  std::vector<float> expected = test::DecodeSound(file, "-map 0:a:1");
  expected.resize(expected.size() + 10);
  const auto movie = Open(file);
  movie->PlayTracks(std::array{9u}, false);
  // Going forwards, back and forwards again must leave the sound in the mixer once, from its
  // beginning, and nothing of the first pass.
  movie->Goto(3);
  movie->Goto(1);
  movie->Goto(3);
  EXPECT_EQ(Left(static_cast<int>(expected.size())), expected);
}

// How many of the next frames have the first track's sound.
auto Heard(int frames) {
  // The track with id 7 has a level of 0.5, so 0.49 tells its sound from silence.
  return std::ranges::count_if(Left(frames), [](float value) { return value > 0.49f; });
}

// A block of sound lasts as long as a picture at 22050 / 960 a second.
std::unique_ptr<Movie> OpenWithEqualBlocks() {
  auto movie = Open(test::MakeMovie("16 16 200 22050 960 7"));
  movie->PlayTracks(std::array{7u}, false);
  return movie;
}

TEST(Movies, SoundCatchesUpWithThePicture) {
  audio::GetMixer().OpenOffline(22050);
  const auto movie = OpenWithEqualBlocks();
  // Shows pictures while the device takes `heard_of_each` samples for each. With 0 the device
  // stands still and the sound falls behind by 960 samples, or 43.5 ms, with every picture.
  const auto play_on = [&](int pictures, int heard_of_each = 0) {
    for (; pictures > 0; --pictures, movie->NextFrame()) {
      movie->DecodeFrame();
      Left(heard_of_each);
    }
  };
  // The most that may still be heard: for 150 ms it is 3307 + 960 + 1024 = 5291 samples, the
  // allowed lateness, one block and what the mixer holds.
  const auto late = [](int ms) { return 22050 * ms / 1000 + 960 + 1024; };  // the mixer reads ahead
  play_on(2);
  EXPECT_EQ(Heard(1920), 1920) << "in time";
  play_on(9);
  EXPECT_GT(Heard(9 * 960), 9 * 960 - 1024) << "390 ms late for a moment";
  play_on(9);
  play_on(12, 960);
  EXPECT_LE(Heard(22050), late(150)) << "390 ms late for half a second";
  play_on(60);
  EXPECT_LE(Heard(22050), late(500)) << "the device stood still for 60 pictures";
  ASSERT_TRUE(movie->Goto(150));
  EXPECT_LE(Heard(22050), late(150)) << "of what was left out";
  ASSERT_TRUE(movie->Goto(100));
  EXPECT_LE(Heard(22050), late(150)) << "of what comes before";
}

TEST(Movies, SoundWholeOnDevicesThatTakeMuchAtOnce) {
  audio::GetMixer().OpenOffline(22050);
  constexpr int kPictures = 50;
  for (const int at_once_ms : {20, 120, 170, 250, 400}) {
    const auto movie = OpenWithEqualBlocks();
    const int at_once = 22050 * at_once_ms / 1000;
    int64_t heard = 0;
    for (int picture = 1, taken = 0; picture <= kPictures; ++picture, movie->NextFrame()) {
      movie->DecodeFrame();
      // The device takes a large piece as soon as the pictures shown cover it. At 120 ms a piece
      // has 2646 samples, and the first goes after picture 3, at 2880.
      for (; taken + at_once <= picture * 960; taken += at_once) heard += Heard(at_once);
    }
    // The last second collects what no whole piece covered. All 48000 samples must have been
    // heard, so none was dropped as late.
    EXPECT_EQ(heard + Heard(22050), kPictures * 960) << at_once_ms;
  }
}

TEST(Movies, WithLessSoundThanPictureAreHeardToTheEnd) {
  audio::GetMixer().OpenOffline(22050);
  const auto movie = Open(test::MakeMovie("16 16 30 15 1 7"));
  movie->PlayTracks(std::array{7u}, false);
  int64_t heard = 0;
  for (int frame = 1; frame <= 30; ++frame, movie->NextFrame()) {
    movie->DecodeFrame();
    // A picture lasts 1470 samples but brings only 960 of sound, so the mixer runs dry between
    // pictures.
    heard += Heard(22050 / 15);
  }
  EXPECT_GT(heard, 29 * 960);
}

TEST(Movies, SoundGoesOnAfterADamagedPacket) {
  audio::GetMixer().OpenOffline(22050);
  File file = test::MakeMovie("16 16 4 23 1 7");
  // In the index, where the second frame begins. Its sound follows two lengths.
  const uint32_t second = le::ReadU32(&file[64]);
  std::fill_n(&file[second + 8], 112, 0xFF);
  const auto movie = Open(file);
  movie->PlayTracks(std::array{7u}, false);
  movie->Goto(4);
  // One block of four is spoilt, so the other three make 2880 samples, and the last of these must
  // be back at full level.
  EXPECT_NEAR(Left(3 * 960).back(), 0.5, 1e-6);
}

TEST(Movies, KeepTheLastPictureOfACutFile) {
  File file = test::MakeMovie("16 16 4 15 1 --pattern");
  const auto whole = Open(file);
  whole->Goto(3);
  // The cut reaches into the fourth frame. Goto still succeeds and counts it, but the picture
  // stays that of frame 3.
  file.resize(file.size() - 400);
  const auto cut = Open(file);
  EXPECT_TRUE(cut->Goto(4));
  EXPECT_EQ(cut->frame_num(), 4u);
  File expected, shown;
  AppendPicture(*whole, expected);
  AppendPicture(*cut, shown);
  EXPECT_EQ(shown, expected);
}

TEST(Movies, ComeInTenPixelLayouts) {
  const std::array<Bgra, 2> pixels = {{{0, 0, 0, 0}, {0x1F, 0x6C, 0xC9, 0xA7}}};
  // Types 7 to 10 have two bytes, the low one first. Type 10 cuts red C9 to 25, green 6C to 27 and
  // blue 1F to 3, which together make 0xCB63.
  const File expected[] = {{0x1F, 0x6C, 0xC9},
                           {0xC9, 0x6C, 0x1F},
                           {0x1F, 0x6C, 0xC9, 0xFF},
                           {0xC9, 0x6C, 0x1F, 0xFF},
                           {0x1F, 0x6C, 0xC9, 0xA7},
                           {0xC9, 0x6C, 0x1F, 0xA7},
                           {0x61, 0xAC},
                           {0xA3, 0xE5},
                           {0xA3, 0x65},
                           {0x63, 0xCB}};
  for (uint32_t type = 1; type <= 10; ++type) {
    const PixelLayout& layout = *FindLayout(type);
    File row(2 * layout.bytes_per_pixel);
    layout.convert_row(pixels.data(), 2, row.data());
    // Only the second pixel is compared, which also shows that the layout steps by its own pixel
    // size.
    EXPECT_EQ(File(row.begin() + layout.bytes_per_pixel, row.end()), expected[type - 1]) << type;
  }
  EXPECT_FALSE(FindLayout(0));
  EXPECT_FALSE(FindLayout(11));
}

TEST(Movies, ClockStartsWithTheFirstQuestionAndStandsDuringAPause) {
  const FrameClock::Time t0{100s};
  // True if the frame is not due a nanosecond before `time` but is due at it.
  const auto due_exactly_at = [&](FrameClock& clock, uint32_t frame, auto time) {
    return !clock.IsDue(frame, t0 + time - 1ns) && clock.IsDue(frame, t0 + time);
  };
  // At 8 frames a second each lasts 125 ms, so frame 3 comes 250 ms after frame 1.
  FrameClock clock(8);
  EXPECT_TRUE(clock.IsDue(1, t0));
  EXPECT_TRUE(due_exactly_at(clock, 3, 250ms));
  clock.SetPaused(true, t0 + 1s);
  // A second pause does not move the start of the first. The clock stands from 1 s to 4 s, and
  // frame 17, due at 2 s, comes at 5 s.
  clock.SetPaused(true, t0 + 2s);
  EXPECT_FALSE(clock.IsDue(1, t0 + 3s));
  clock.SetPaused(false, t0 + 4s);
  EXPECT_TRUE(due_exactly_at(clock, 17, 5s));
  clock.JumpTo(81, t0 + 6s);
  EXPECT_TRUE(due_exactly_at(clock, 82, 6125ms));

  clock.SetPaused(true, t0 + 7s);
  // A jump during a pause takes effect when the pause ends, so frame 9 is due right at 9 s.
  clock.JumpTo(9, t0 + 8s);
  clock.SetPaused(false, t0 + 9s);
  EXPECT_TRUE(due_exactly_at(clock, 9, 9s));
  FrameClock not_started(8);
  // A jump does not start the clock. The question at 1 s does, and frame 82 follows 125 ms after
  // that.
  not_started.JumpTo(81, t0);
  EXPECT_TRUE(not_started.IsDue(81, t0 + 1s));
  EXPECT_TRUE(due_exactly_at(not_started, 82, 1125ms));
}

}  // namespace
}  // namespace recomp::hle::bink
