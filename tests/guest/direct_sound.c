// DirectSound as a game uses it. sound_card_test.cpp listens to the same run.
#include "guest_test.h"

// Methods by their place in the vtable. All their arguments are words.
typedef struct {
  // A COM object starts with the address of its method table, so a slot number is enough to find a
  // method.
  void** methods;
} Object;
enum { kRelease = 2, kCreateSoundBuffer = 3, kSetCooperativeLevel = 6 };
enum { kGetCurrentPosition = 4, kLock = 11, kPlay = 12, kSetPan = 16, kStop = 18, kUnlock = 19 };
// Only looks the method up, under the argument types given. The caller passes the object again as
// the first argument.
#define METHOD(object, slot, ...) ((u32(WINAPI*)(__VA_ARGS__))(object)->methods[slot])

IMPORT u32 WINAPI DirectSoundCreate(const void* device, Object** out, void* outer);

enum { kRate = 22050, kFrames = 1250, kBytes = 2 * kFrames, kPasses = 8 };

// 441 Hz, so 25 whole cycles, by turning a point on a circle.
static void FillWithTone(short* samples) {
  // Cosine and sine of 7.2 degrees: 22050 / 441 makes 50 samples a cycle, and 360 / 50 is the turn
  // for each.
  const double cos_step = 0.9921147013144779, sin_step = 0.12533323356430426;
  double x = 16384, y = 0;
  for (int i = 0; i < kFrames; ++i) {
    samples[i] = (short)y;
    // Both new coordinates need the old x, so it stays until y is done.
    const double turned = x * cos_step - y * sin_step;
    y = x * sin_step + y * cos_step;
    x = turned;
  }
}

WINDOWS_TEST(loops_a_tone_through_direct_sound) {
  Object *device, *buffer;
  EXPECT(DirectSoundCreate(NULL, &device, NULL), 0);
  EXPECT(METHOD(device, kSetCooperativeLevel, Object*, u32, u32)(device, 0, 2), 0);
  const struct {
    WORD tag, channels;
    DWORD rate, bytes_per_second;
    WORD block, bits, extra;
  } format = {1, 1, kRate, 2 * kRate, 2, 16, 0};
  const u32 description[5] = {sizeof description, 0x40, kBytes, 0, (u32)&format};
  EXPECT(METHOD(device, kCreateSoundBuffer, Object*, const u32*, Object**, u32)(device, description,
                                                                                &buffer, 0),
         0);

  short* samples;
  u32 bytes;
  // The lock spans the buffer from its start, so there is no second stretch to ask for.
  EXPECT(METHOD(buffer, kLock, Object*, u32, u32, short**, u32*, u32, u32, u32)(
             buffer, 0, kBytes, &samples, &bytes, 0, 0, 0),
         0);
  FillWithTone(samples);
  EXPECT(METHOD(buffer, kUnlock, Object*, short*, u32, u32, u32)(buffer, samples, bytes, 0, 0), 0);
  EXPECT(METHOD(buffer, kSetPan, Object*, int)(buffer, -2000), 0);
  EXPECT(METHOD(buffer, kPlay, Object*, u32, u32, u32)(buffer, 0, 0, 1), 0);

  // A position below the last one means that playing has wrapped. One pass lasts 1250 / 22050 s,
  // about 57 ms, so looks 2 ms apart normally catch each wrap.
  for (u32 passes = 0, before = 0, now; passes < kPasses; before = now) {
    Sleep(2);
    METHOD(buffer, kGetCurrentPosition, Object*, u32*, u32*)(buffer, &now, NULL);
    passes += now < before;
  }
  EXPECT(METHOD(buffer, kStop, Object*)(buffer), 0);
  EXPECT(METHOD(buffer, kRelease, Object*)(buffer), 0);
  EXPECT(METHOD(device, kRelease, Object*)(device), 0);
}
