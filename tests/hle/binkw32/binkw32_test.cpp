/*
 * Calls the exports of binkw32.dll as a game would and checks pictures, records, log lines,
 * timing, sound levels and clipping. The fixture builds the decorated name of each import, and its
 * GuestMiles supplies guest memory, files and the sound driver. Open returns the guest address of
 * a movie's record, which the tests read directly and pass to the later calls. Pictures come out
 * through CopyToBuffer, sound through the mixer that Heard reads.
 */
#include <array>
#include <chrono>

#include "hle/mss32/guest_miles.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

constexpr uint32_t kFromMemory = 0x04000000, kFileHandle = 0x00800000, kSndTrack = 0x4000;
constexpr uint32_t kBgra = 5;

class Bink : public testing::Test {
 protected:
  // Each argument has to fill one 4-byte stack slot, since the suffix is counted from their
  // number: Open with two becomes _BinkOpen@8. SetVolume and SetSoundTrack thus reach different
  // exports depending on how many arguments a test gives.
  template <class... Args>
  uint32_t Call(const std::string& name, const Args&... args) {
    const std::string import = "_Bink" + name + "@" + std::to_string(4 * sizeof...(args));
    return game.Call("binkw32.dll", import.c_str(), args...);
  }
  uint32_t Open(const File& file, uint32_t flags = 0) {
    return Call("Open", game.Bytes(file), kFromMemory | flags);
  }
  void UseSoundSystem(const char* open_function) {
    Call("SetSoundSystem", hle::ThunkFor("binkw32.dll", open_function), 0);
  }

  // Takes the size from the first two words of the record and copies the picture without gaps
  // between rows: 24 x 16 pixels have a pitch of 96 and fill 1536 bytes.
  File Picture(uint32_t movie) {
    const uint32_t pitch = 4 * Rd32(movie), height = Rd32(movie + 4);
    const uint32_t to = game.Alloc(pitch * height);
    Call("CopyToBuffer", movie, to, pitch, height, 0, 0, 0x80000000 | kBgra);
    return {GPtr(to), GPtr(to) + pitch * height};
  }

  template <size_t kCount>
  static std::array<uint32_t, kCount> Words(gaddr address) {
    return Rd<std::array<uint32_t, kCount>>(address);
  }

  GuestMiles game;
};

TEST_F(Bink, OpensFromMemoryAHandleOrAPath) {
  const File file = MakeMovie("160 120 3 15 1 --pattern");  // longer than one read
  const std::string bytes(file.begin(), file.end());
  PutContents(game.game_dir() / "Movies/Intro.bik", bytes);
  PutContents(game.game_dir() / "all.dat", "before" + bytes + "after");
  const uint32_t archive = game.Kernel("CreateFileA", "all.dat", 0x80000000, 0, 0, 3, 0, 0);
  // The handle still stands at "before", where no movie starts. The next line moves it those 6
  // bytes further, and then the same call succeeds.
  EXPECT_EQ(Call("Open", archive, kFileHandle), 0u);
  game.Kernel("SetFilePointer", archive, 6, 0, 0);

  // ffmpeg counts frames from 0, so n = 2 is the last of the three.
  const File last =
      Decode(file, "-vf 'select=eq(n\\,2)' -vsync 0 -sws_flags neighbor -pix_fmt bgra -f rawvideo");
  for (const uint32_t movie :
       {Open(file), Call("Open", archive, kFileHandle), Call("Open", "movies\\INTRO.BIK", 0)}) {
    ASSERT_NE(movie, 0u);
    // Until a frame is decoded the picture is all zero bytes. Frame 99 then lies past the end and
    // shows the last one.
    EXPECT_EQ(Picture(movie), File(last.size()));
    Call("Goto", movie, 99, 0);
    EXPECT_TRUE(Picture(movie) == last);
    Call("Close", movie);
  }
  // A move by 0 from the current position only asks for it. The handle was left right behind the
  // movie, at "after".
  EXPECT_EQ(game.Kernel("SetFilePointer", archive, 0, 0, 1), 6 + file.size());
}

TEST_F(Bink, SaysWhyAMovieDoesNotOpen) {
  PutContents(game.game_dir() / "short", "BIK");
  PutContents(game.game_dir() / "text", std::string(100, 'x'));
  const struct {
    uint32_t source, flags;
    std::string message;
  } cases[] = {{16, kFromMemory, "BinkOpen: no Bink header at 00000010\n"},
               {game.Text("BIKi\xFF\xFF\xFF\xFF"), kFromMemory, "cannot page in"},
               {0xAB, kFileHandle, "BinkOpen(handle AB): no Bink movie at the file position\n"},
               {game.Text("gone"), 0, "BinkOpen(gone): cannot open\n"},
               {game.Text("text"), 0, "BinkOpen(text): ffmpeg cannot parse the movie\n"}};
  for (const auto& each : cases) {
    const std::string log = LogOf([&] { EXPECT_EQ(Call("Open", each.source, each.flags), 0u); });
    EXPECT_NE(log.find(each.message), std::string::npos) << log;
  }
  // Compares the whole log: neither the three-byte file nor closing an unknown movie adds a line,
  // only Wait does.
  EXPECT_EQ(LogOf([&] {
              EXPECT_EQ(Call("Open", "short", 0), 0u);
              Call("Close", 16);
              EXPECT_EQ(Call("Wait", 16), 0u);
            }),
            "warning: binkw32: BinkWait: unknown BINK 00000010\n");
}

TEST_F(Bink, FillsTheRecordsThatTheGameReads) {
  const File file = MakeMovie("24 16 5 30 2 7 9");
  const uint32_t movie = Open(file);
  Call("NextFrame", movie);
  EXPECT_EQ(Call("GetRects", movie, 0), 1u);
  // Words that are not listed must be zero. The indices are byte offsets divided by 4, and the
  // word at 592 points back into the record, to offset 768, where the track ids 7 and 9 lie.
  std::array<uint32_t, 256> record = {
      24, 16, 5, 2, 1,  30, 2, 0, kFromMemory, 0, static_cast<uint32_t>(file.size()),
      0,  0,  0, 0, 24, 16};
  record[180 / 4] = 1;
  record[208 / 4] = 2;
  record[592 / 4] = movie + 768;
  record[768 / 4] = 7;
  record[772 / 4] = 9;
  EXPECT_EQ(Words<256>(movie), record);

  // The bytes set to 1 show where a call stops writing: the summary is 22 words long, so byte 88
  // must still be 1.
  std::fill_n(GPtr(game.out), 128, 1);
  Call("GetRealtime", movie, game.out, 11);
  EXPECT_EQ(Words<14>(game.out), (std::array<uint32_t, 14>{2, 30, 2, 11}));
  Call("GetSummary", movie, game.out);
  EXPECT_EQ(Words<22>(game.out), (std::array<uint32_t, 22>{24, 16, 0, 30, 2, 30, 2, 0, 5}));
  EXPECT_EQ(Rd8(game.out + 88), 1);
}

TEST_F(Bink, PlaysToTheEndWithoutASoundCardOrAFrameRate) {
  game.Ail("shutdown");
  UseSoundSystem("_BinkOpenDirectSound@4");
  uint32_t movie = 0;
  EXPECT_EQ(LogOf([&] { movie = Open(MakeMovie("16 16 4 0 0 7")); }),
            "warning: binkw32: BinkOpen(memory, 04000000): 16x16 yuv420p, 4 frames at 15.000 fps, "
            "1 audio tracks, 0 playing\n");
  Call("GetSummary", movie, game.out);
  EXPECT_EQ(Words<4>(game.out + 12), (std::array{0u, 0u, 1u, 0u}));

  const auto start = std::chrono::steady_clock::now();
  File before;
  for (uint32_t frame = 1; frame <= 4; ++frame, Call("NextFrame", movie)) {
    EXPECT_EQ(Rd32(movie + 12), frame);
    ASSERT_TRUE(WaitUntil([&] { return Call("Wait", movie) == 0; }));
    Call("DoFrame", movie);
    EXPECT_NE(Picture(movie), before);
    before = Picture(movie);
  }
  // NextFrame on the last frame stays there, so four calls from frame 1 end at 4.
  EXPECT_EQ(Rd32(movie + 12), 4u);
  // Three intervals of a fifteenth of a second lie between the first frame and the fourth, 200 ms
  // in all.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200));
  Call("Goto", movie, 0, 0);
  EXPECT_EQ(Words<2>(movie + 12), (std::array{1u, 0u}));
}

TEST_F(Bink, PlaysTheChosenTracks) {
  const File file = MakeMovie("16 16 2 15 1 7 9 3");
  const auto heard = [&](uint32_t flags) {
    const uint32_t movie = Open(file, flags);
    Call("DoFrame", movie);
    const float level = game.Heard()[0];
    Call("Close", movie);
    return level;
  };
  Call("SetSoundSystem", 0, 0);
  EXPECT_EQ(heard(0), 0);
  UseSoundSystem("_BinkOpenMiles@4");
  // A lone argument is a track id, and it counts only for movies opened with kSndTrack. Without
  // the flag the first track plays, 7 at 0.5.
  Call("SetSoundTrack", 3);
  EXPECT_FLOAT_EQ(heard(0), 0.5);
  EXPECT_FLOAT_EQ(heard(kSndTrack), 0.125);
  // With a list, 3 is its length. Tracks 9 and 3 sound together as 0.25 + 0.125, and the 5 that
  // the movie lacks is passed over.
  Call("SetSoundTrack", 3, game.Words({9, 5, 3}));
  EXPECT_FLOAT_EQ(heard(kSndTrack), 0.375);
  Call("SetSoundTrack", 0, 0);
  EXPECT_EQ(heard(kSndTrack), 0);
  Call("SetSoundTrack", 0xFFFFFFFF);
  EXPECT_EQ(heard(0), 0);
  Call("SetSoundTrack", 0);
}

TEST_F(Bink, SetsVolumesAndPauses) {
  UseSoundSystem("_BinkOpenDirectSound@4");
  const uint32_t movie = Open(MakeMovie("16 16 2 15 1 7"));
  // 16384 halves the 0.5 of track 7 to the 0.25 expected below. The call for track 0 in between
  // matches no track and changes nothing.
  Call("SetVolume", movie, 16384);
  EXPECT_EQ(Call("Pause", movie, 5), 1u);
  Call("DoFrame", movie);
  EXPECT_EQ(Call("Wait", movie), 1u);
  EXPECT_EQ(game.Heard()[1], 0);
  EXPECT_EQ(Call("Pause", movie, 0), 0u);
  Call("SetVolume", movie, 0, 0);
  EXPECT_FLOAT_EQ(game.Heard()[1], 0.25);
  game.Ail("set_digital_master_volume", game.driver, 32);
  // 100000 would raise 0.5 about threefold, but the result stops at full scale, of which the
  // master volume leaves 32 / 127.
  Call("SetVolume", movie, 7, 100000);
  EXPECT_FLOAT_EQ(game.Heard()[1], 32 / 127.0f);
  game.Ail("set_digital_master_volume", game.driver, 127);
  Call("Close", movie);
}

TEST_F(Bink, ClipsWhatItCopies) {
  const uint32_t movie = Open(MakeMovie("16 8 1 15 1 --pattern"));
  Call("DoFrame", movie);
  const File picture = Picture(movie);
  constexpr uint32_t kPitch = 100, kHeight = 10;
  const struct {
    uint32_t x, y, left, top, width, height;
    uint32_t columns, rows;
  } cases[] = {{2, 1, 3, 4, 5, 2, 5, 2},  {0, 7, 0, 0, 16, 8, 16, 3}, {1, 0, 12, 6, 99, 99, 4, 2},
               {0, 10, 0, 0, 4, 4, 0, 0}, {0, 0, 17, 0, 4, 4, 0, 0},  {0, 0, 0, 9, 4, 4, 0, 0}};
  for (const auto& [x, y, left, top, width, height, columns, rows] : cases) {
    // Twice the height that the call is told, so that rows written below the buffer would show. In
    // the second case 8 rows from y = 7 are cut to 3 by the height of 10; in the third, 99 x 99
    // from (12, 6) is cut to the 4 x 2 that the movie has left.
    File expected(2 * kPitch * kHeight);
    for (uint32_t row = 0; row < rows; ++row) {
      std::copy_n(&picture[4 * (16 * (top + row) + left)], 4 * columns,
                  &expected[kPitch * (y + row) + 4 * x]);
    }
    const uint32_t to = game.Alloc(expected.size());
    Call("CopyToBufferRect", movie, to, kPitch, kHeight, x, y, left, top, width, height, kBgra);
    EXPECT_EQ(File(GPtr(to), GPtr(to) + expected.size()), expected);
  }
  EXPECT_EXIT(Call("CopyToBuffer", movie, game.out, 0, 1, 0, 0, 11), testing::ExitedWithCode(3),
              "surface type 11 not implemented");
}

}  // namespace
}  // namespace recomp::test
