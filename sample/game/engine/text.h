// Texts, the log, and whole files.
#pragma once

#include "crt/user32.h"
#include "game/engine/fixed.h"

enum { kMaxText = 1024 };  // the most that Print writes

#define Print wsprintfA
#define Log(...)               \
  do {                         \
    char line_[kMaxText];      \
    Print(line_, __VA_ARGS__); \
    LogLine(line_);            \
  } while (0)
#define Fail(...)     \
  do {                \
    Log(__VA_ARGS__); \
    ExitProcess(1);   \
  } while (0)
void LogLine(const char* line);

int Length(const char* text);
BOOL StartsWith(const char* text, const char* start);  // in any letter case, like the next two
BOOL EndsWith(const char* text, const char* end);
BOOL Equal(const char* a, const char* b);

typedef struct String {
  DWORD unused;
  char* text;
  DWORD size;
  DWORD capacity;
} String;

String* METHOD Assign(String* string, const char* text, DWORD size);
void METHOD Tidy(String* string, BOOL release);

typedef struct Bytes {
  BYTE* data;  // null for none; else the caller's to free
  DWORD size;
} Bytes;

Bytes ReadWhole(const char* path);
BOOL WriteWhole(const char* path, const void* data, DWORD size);

// A gzip member without a name or other extras.
Bytes Gunzip(const BYTE* data, DWORD size);

static inline DWORD U16(const BYTE* p) {
  return p[0] | p[1] << 8;
}
static inline DWORD U32(const BYTE* p) {
  return U16(p) | U16(p + 2) << 16;
}
