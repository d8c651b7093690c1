/*
 * Plays a looping music stream and a click through the Miles library, and hands the same driver to
 * Bink for the sound of movies. StartSound comes first: PlayClick and PlayMusic test what it set
 * up, and return at once without it.
 */
#include "game/engine/sound.h"

#include "crt/media.h"
#include "game/engine/text.h"

static HANDLE driver, click, music;
static Bytes click_file;

static DWORD WINAPI OpenFile(const char* name, HANDLE* file) {
  *file = CreateFileA(name, GENERIC_READ, 0, NULL, OPEN_EXISTING, 0, NULL);
  return *file != INVALID_HANDLE_VALUE;
}

static DWORD WINAPI ReadSome(HANDLE file, void* buffer, DWORD size) {
  DWORD read = 0;
  ReadFile(file, buffer, size, &read, NULL);
  return read;
}

static void WINAPI CloseFile(HANDLE file) {
  CloseHandle(file);
}

void StartSound(void) {
  AIL_startup();
  AIL_set_file_callbacks(OpenFile, CloseFile, NULL, ReadSome);
  driver = AIL_open_digital_driver(44100, 16, 2, 0);
  if (!driver) return;
  BinkSetSoundSystem(BinkOpenMiles, driver);
  click = AIL_allocate_sample_handle(driver);
  click_file = ReadWhole("sounds\\click.wav");
}

void WINAPI PlayClickItself(void) {
  if (!click || !click_file.data) return;
  AIL_init_sample(click);
  AIL_set_sample_file(click, click_file.data, 0);
  AIL_start_sample(click);
}

void PlayMusic(void) {
  enum { kForEver = 0 };
  /* Asking again while the stream is open lets it play on, instead of opening a second one over
     it. */
  if (!driver || music) return;
  music = AIL_open_stream(driver, "sounds\\menu.mp3", 0);
  if (!music) return;
  AIL_set_stream_loop_count(music, kForEver);
  AIL_start_stream(music);
  Log("music");
}

void StopMusic(void) {
  if (music) AIL_close_stream(music);
  music = NULL;
}
