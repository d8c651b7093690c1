// The guest's side of the tests: runs the one that the host asks for.
#include "guest_test.h"

// The linker sorts the parts of a section by what follows the $, so the records of the tests lie
// between $a and $z and can be walked like an array. Both ends have no function to run, by which
// the host recognizes and drops them.
__attribute__((section(".tests$a"), used)) static const Test first = {"", "", 0, NULL};
__attribute__((section(".tests$z"), used)) static const Test last = {"", "", 0, NULL};

static int failures;

// Writes no terminating zero and returns the position after the text, so that calls can be nested.
// The outermost caller adds the zero.
static char* Put(char* to, const char* text) {
  while (*text) *to++ = *text++;
  return to;
}

static char* PutHex(char* to, u32 value) {
  to = Put(to, "0x");
  for (int shift = 28; shift >= 0; shift -= 4) *to++ = "0123456789ABCDEF"[value >> shift & 15];
  return to;
}

// Writes the higher digits first by recursion: 42 calls itself with 4, then appends the 2.
static char* PutDecimal(char* to, u32 value) {
  if (value >= 10) to = PutDecimal(to, value / 10);
  *to = (char)('0' + value % 10);
  return to + 1;
}

void Show(const char* what, u32 value) {
  char line[512];
  *PutHex(Put(Put(line, what), " = "), value) = 0;
  Say(line);
}

void Show64(const char* what, u64 value) {
  char line[512];
  char* const high = PutHex(Put(Put(line, what), " = "), (u32)(value >> 32));
  *PutHex(Put(high, ":"), (u32)value) = 0;
  Say(line);
}

void ShowDouble(const char* what, double value) {
  // Shows the bits, not a rounded number, so that even the last bit or the sign of a zero makes a
  // difference.
  union {
    double value;
    u64 bits;
  } image = {value};
  Show64(what, image.bits);
}

// Says nothing on success. A failure is reported and counted, and the test goes on; start turns
// the count into the exit code.
void Expect(const char* file, int line, const char* what, u32 value, u32 expected) {
  if (value == expected) return;
  char text[512];
  char* to = Put(PutDecimal(Put(Put(text, file), ":"), (u32)line), ": ");
  to = PutHex(Put(Put(to, what), " is "), value);
  *PutHex(Put(to, ", not "), expected) = 0;
  Say(text);
  ++failures;
}

static int Equal(const char* a, const char* b) {
  while (*a && *a == *b) ++a, ++b;
  return *a == *b;
}

int start(void) {
  for (const Test* test = &first + 1; test < &last; ++test) {
    if (!Equal(test->name, TestName())) continue;
    test->run();
    return failures != 0;
  }
  Say("no such test");
  return 1;
}
