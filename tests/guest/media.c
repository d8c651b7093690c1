// Sound and movies as a game uses them, on SDL's audio thread. The build makes the two files.
#include "crt/media.h"

#include "guest_test.h"

// An auto-reset event that starts unsignalled. The sample and stream callbacks set it from another
// thread to release the waiting test. Nothing sets it during the movie test, where waiting on it
// for 1 ms is simply a short sleep.
static HANDLE finished;
static u32 ends;

static HANDLE OpenDriver(void) {
  finished = CreateEventA(NULL, 0, 0, NULL);
  EXPECT(AIL_startup(), 1);
  return AIL_open_digital_driver(22050, 16, 2, 0);
}

// Runs at each end of the sample, when the status must already be SMP_DONE. The ends counted 1 and
// 2 start it again and the third releases it, so it plays three times. The release comes before
// SetEvent, because the woken test expects SMP_FREE at once.
static void WINAPI PlayThreeTimes(HANDLE sample) {
  EXPECT(AIL_sample_status(sample), SMP_DONE);
  if (++ends < 3) {
    AIL_start_sample(sample);
  } else {
    AIL_release_sample_handle(sample);
    SetEvent(finished);
  }
}

WINDOWS_TEST(restarts_a_sample_from_its_callback) {
  static short click[200] = {20000};
  const HANDLE sample = AIL_allocate_sample_handle(OpenDriver());
  float pan = 0;
  AIL_set_sample_address(sample, click, sizeof click);
  AIL_set_sample_volume_pan(sample, 0.5f, 0.25f);
  // NULL in place of the volume asks for the pan alone. 0.25 has an exact float value, so the
  // comparison needs no tolerance.
  AIL_sample_volume_pan(sample, NULL, &pan);
  EXPECT(pan == 0.25f, 1);
  AIL_register_EOS_callback(sample, PlayThreeTimes);
  AIL_start_sample(sample);
  // The limit of a minute turns a callback that never comes into a failed test instead of a hang.
  EXPECT(WaitForSingleObject(finished, 60000), WAIT_OBJECT_0);
  EXPECT(ends, 3);
  EXPECT(AIL_sample_status(sample), SMP_FREE);
  AIL_shutdown();
}

static DWORD WINAPI OpenMusic(const char* name, HANDLE* file) {
  *file = CreateFileA(name, GENERIC_READ, 0, NULL, OPEN_EXISTING, 0, NULL);
  return *file != INVALID_HANDLE_VALUE;
}

static void WINAPI CloseMusic(HANDLE file) {
  CloseHandle(file);
}

static DWORD WINAPI ReadMusic(HANDLE file, void* buffer, DWORD size) {
  // The parameter serves twice: ReadFile gets the wanted size by value and then overwrites it with
  // the number of bytes read. A failed read gives 0, just as the end of the file does.
  return ReadFile(file, buffer, size, &size, NULL) ? size : 0;
}

static void WINAPI MusicEnded(HANDLE stream) {
  AIL_close_stream(stream);
  SetEvent(finished);
}

WINDOWS_TEST(streams_music_through_its_own_file_functions) {
  const HANDLE driver = OpenDriver();
  AIL_set_file_callbacks(OpenMusic, CloseMusic, NULL, ReadMusic);
  // OpenMusic returns 0 for a file that does not exist, and the open must pass that on as a NULL
  // stream.
  EXPECT(AIL_open_stream(driver, "missing.mp3", 0), NULL);
  const HANDLE stream = AIL_open_stream(driver, "Music.mp3", 0);
  AIL_register_stream_callback(stream, MusicEnded);
  AIL_start_stream(stream);
  EXPECT(WaitForSingleObject(finished, 60000), WAIT_OBJECT_0);
}

// Each frame is one colour, brighter than the one before.
WINDOWS_TEST(plays_a_movie_to_its_end) {
  static u32 screen[20][40];
  BinkSetSoundSystem(BinkOpenMiles, OpenDriver());
  BINK* const movie = BinkOpen("Intro.bik", 0);
  u32 shown = 0;
  for (u32 green = 0;; BinkNextFrame(movie)) {
    while (BinkWait(movie)) WaitForSingleObject(finished, 1);
    BinkDoFrame(movie);
    // The rows are 160 bytes long and the picture goes to column 4, row 2. The checks below take
    // its corners as [2][4] and [17][35], so it covers 32 by 16 pixels, and the pixels just
    // outside must keep their 0.
    BinkCopyToBuffer(movie, screen, sizeof screen[0], 20, 4, 2, BINKSURFACE32);
    EXPECT(screen[17][35], screen[2][4]);
    EXPECT(screen[18][35] | screen[17][36] | screen[2][3], 0);
    // Strictly greater, so a frame shown twice or out of order fails, as does a first frame
    // without green.
    EXPECT((screen[2][4] >> 8 & 255) > green, 1);
    green = screen[2][4] >> 8 & 255;
    ++shown;
    // Leaves before the loop's BinkNextFrame, so the movie is not advanced beyond its last frame.
    if (movie->FrameNum == movie->Frames) break;
  }
  EXPECT(shown, 5);
  BinkClose(movie);
  AIL_shutdown();
}
