// What our guest programs call of the sound and the movie library: declare here, and list in the
// library's .def file, what a program starts to use.
#pragma once

#include "win32.h"

// Single bits, as AIL_sample_status returns them.
enum { SMP_FREE = 1, SMP_DONE = 2, SMP_PLAYING = 4, SMP_STOPPED = 8 };
// This and the following three are types of functions, not of pointers, so the parameters that
// take them add the star. WINAPI belongs to the type: a callback without it would leave the stack
// unbalanced.
typedef void WINAPI AILCALLBACK(HANDLE sound);
typedef DWORD WINAPI AILFILEOPEN(const char* name, HANDLE* file);
typedef void WINAPI AILFILECLOSE(HANDLE file);
typedef DWORD WINAPI AILFILEREAD(HANDLE file, void* buffer, DWORD size);

// Comes before the other AIL calls, and AIL_shutdown after them.
IMPORT int WINAPI AIL_startup(void);
IMPORT void WINAPI AIL_shutdown(void);
IMPORT HANDLE WINAPI AIL_open_digital_driver(DWORD rate, int bits, int channels, DWORD flags);
// The library then reads files through these functions, so they must be set before a stream is
// opened by name. The seek function is untyped here, and the compiler can't check it.
IMPORT void WINAPI AIL_set_file_callbacks(AILFILEOPEN* open, AILFILECLOSE* close, void* seek,
                                          AILFILEREAD* read);

IMPORT HANDLE WINAPI AIL_allocate_sample_handle(HANDLE driver);
IMPORT void WINAPI AIL_release_sample_handle(HANDLE sample);
IMPORT void WINAPI AIL_init_sample(HANDLE sample);
IMPORT int WINAPI AIL_set_sample_file(HANDLE sample, const void* file, int block);
IMPORT void WINAPI AIL_set_sample_address(HANDLE sample, const void* data, DWORD size);
// Takes the two floats by value, while the getter below writes them through pointers.
IMPORT void WINAPI AIL_set_sample_volume_pan(HANDLE sample, float volume, float pan);
IMPORT void WINAPI AIL_sample_volume_pan(HANDLE sample, float* volume, float* pan);
IMPORT void* WINAPI AIL_register_EOS_callback(HANDLE sample, AILCALLBACK* callback);
IMPORT void WINAPI AIL_start_sample(HANDLE sample);
IMPORT DWORD WINAPI AIL_sample_status(HANDLE sample);

IMPORT HANDLE WINAPI AIL_open_stream(HANDLE driver, const char* name, int memory);
IMPORT void* WINAPI AIL_register_stream_callback(HANDLE stream, AILCALLBACK* callback);
IMPORT void WINAPI AIL_set_stream_loop_count(HANDLE stream, int count);
IMPORT void WINAPI AIL_start_stream(HANDLE stream);
IMPORT void WINAPI AIL_close_stream(HANDLE stream);

// Formats for the flags of BinkCopyToBuffer: 4 bytes a pixel, or 2 with 5, 6 and 5 bits.
enum { BINKSURFACE32 = 3, BINKSURFACE565 = 10 };
// The first fields of a larger structure that BinkOpen allocates, so use it through the pointer
// alone and never copy or create one.
typedef struct BINK {
  DWORD Width;
  DWORD Height;
  DWORD Frames;
  DWORD FrameNum;
} BINK;
typedef void* WINAPI BINKSOUNDSYSTEM(DWORD parameter);

// Declares a function by its type. It is not called directly but handed to BinkSetSoundSystem with
// the sound driver, before BinkOpen.
IMPORT BINKSOUNDSYSTEM BinkOpenMiles;
IMPORT int WINAPI BinkSetSoundSystem(BINKSOUNDSYSTEM* open, HANDLE driver);
IMPORT BINK* WINAPI BinkOpen(const char* name, DWORD flags);
IMPORT void WINAPI BinkSetVolume(BINK* movie, int volume);
// Nonzero while the next frame is not due yet. Once it is zero, the order is BinkDoFrame,
// BinkCopyToBuffer, BinkNextFrame.
IMPORT int WINAPI BinkWait(BINK* movie);
IMPORT int WINAPI BinkDoFrame(BINK* movie);
// The pitch counts bytes, while height, x and y count pixels of the target.
IMPORT int WINAPI BinkCopyToBuffer(BINK* movie, void* to, int pitch, DWORD height, DWORD x, DWORD y,
                                   DWORD flags);
IMPORT void WINAPI BinkNextFrame(BINK* movie);
IMPORT void WINAPI BinkClose(BINK* movie);
