/*
 * Compares texts, fills String objects, writes the log and moves whole files in and out of memory.
 * Assign and ReadWhole allocate what they fill.
 */
#include "game/engine/text.h"

void LogLine(const char* line) {
  char whole[kMaxText];
  Print(whole, "title: %s\n", line);
  OutputDebugStringA(whole);
}

int Length(const char* text) {
  int length = 0;
  while (text[length]) ++length;
  return length;
}

static char Lower(char c) {
  return c >= 'A' && c <= 'Z' ? c + 32 : c;
}

BOOL StartsWith(const char* text, const char* start) {
  while (*start) {
    /* A text shorter than `start` ends the loop here, as its terminator differs from whatever is
       left of `start`; nothing is read past it. */
    if (Lower(*text++) != Lower(*start++)) return 0;
  }
  return 1;
}

BOOL EndsWith(const char* text, const char* end) {
  /* For "game quit" and " quit", 9 - 5 = 4 characters are skipped. A negative count means that the
     end is longer than the text. */
  const int skipped = Length(text) - Length(end);
  return skipped >= 0 && StartsWith(text + skipped, end);
}

BOOL Equal(const char* a, const char* b) {
  return Length(a) == Length(b) && StartsWith(a, b);
}

String* METHOD AssignItself(String* string, const char* text, DWORD size) {
  char* const copy = Allocate(size + 1);
  __builtin_memcpy(copy, text, size);
  /* Only after the copy, as the text may lie in the string's old buffer. */
  Tidy(string, 1);
  *string = (String){.text = copy, .size = size, .capacity = size};
  return string;
}

void METHOD TidyItself(String* string, BOOL release) {
  if (release) Free(string->text);
  *string = (String){0};
}

Bytes ReadWhole(const char* path) {
  const HANDLE file = CreateFileA(path, GENERIC_READ, 0, NULL, OPEN_EXISTING, 0, NULL);
  if (file == INVALID_HANDLE_VALUE) return (Bytes){0};
  const DWORD size = GetFileSize(file, NULL);
  Bytes bytes = {Allocate(size), 0};
  ReadFile(file, bytes.data, size, &bytes.size, NULL);
  CloseHandle(file);
  return bytes;
}

BOOL WriteWhole(const char* path, const void* data, DWORD size) {
  const HANDLE file = CreateFileA(path, GENERIC_WRITE, 0, NULL, CREATE_ALWAYS, 0, NULL);
  if (file == INVALID_HANDLE_VALUE) return 0;
  DWORD written;
  const BOOL whole = WriteFile(file, data, size, &written, NULL);
  /* CloseHandle stands first, so that the file is closed after a failed write too. */
  return CloseHandle(file) && whole;
}
