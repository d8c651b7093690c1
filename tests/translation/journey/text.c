/*
 * Formats a line by itself, without the C library, and hands it to the debugger's output.
 */
#include "journey/text.h"

#include "crt/win32.h"

static char* PutNumber(char* to, int number) {
  if (number < 0) {
    *to++ = '-';
    number = -number;
  }
  /* The higher digits are written first: 121 goes down to 12 and 1, then puts 1, 2, 1. */
  if (number >= 10) to = PutNumber(to, number / 10);
  *to = (char)('0' + number % 10);
  return to + 1;
}

void Log(const char* text, ...) {
  char line[256], *to = line;
  __builtin_va_list numbers;
  __builtin_va_start(numbers, text);
  for (; *text; ++text) {
    if (text[0] == '%' && text[1] == 'd') {
      to = PutNumber(to, __builtin_va_arg(numbers, int));
      ++text;
    } else {
      *to++ = *text;
    }
  }
  __builtin_va_end(numbers);
  *to = 0;
  OutputDebugStringA(line);
}
