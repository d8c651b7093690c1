// Tests that run as guest code, as a game's would:
//
//   TEST(divides) { EXPECT(-7 / Opaque(2), -3); }
//
// Each runs twice, translated in our runtime and as it is on a processor that qemu-i386 plays, and
// must say the same both times. SHOW(value) says a value that no expectation names.
//
//   WINDOWS_TEST(name)           runs in our runtime only, because it calls what that provides.
//   FATAL_TEST(name, "message")  likewise, and ends the program with this text in its report.
#pragma once

#include "crt/win32.h"

typedef unsigned int u32;
typedef unsigned long long u64;

enum { kOnProcessorToo, kInRuntimeOnly };

// The host program finds these records in the file.
typedef struct Test {
  char name[64];
  char ends_with[180];
  u32 where;
  void (*run)(void);
} Test;

#define GUEST_TEST_IN(place, test, message)                                                     \
  static void test(void);                                                                       \
  __attribute__((section(".tests$m"), used)) static const Test test##_record = {#test, message, \
                                                                                place, test};   \
  static void test(void)
#define TEST(test) GUEST_TEST_IN(kOnProcessorToo, test, "")
#define WINDOWS_TEST(test) GUEST_TEST_IN(kInRuntimeOnly, test, "")
#define FATAL_TEST(test, message) GUEST_TEST_IN(kInRuntimeOnly, test, message)

#define EXPECT(value, expected) Expect(__FILE__, __LINE__, #value, (u32)(value), (u32)(expected))
#define SHOW(value) Show(#value, (u32)(value))
#define SHOW64(value) Show64(#value, (u64)(value))
#define SHOW_DOUBLE(value) ShowDouble(#value, (value))

void Expect(const char* file, int line, const char* what, u32 value, u32 expected);
void Show(const char* what, u32 value);
void Show64(const char* what, u64 value);
void ShowDouble(const char* what, double value);

// Keeps the compiler from computing the test itself.
static inline int Opaque(int value) {
  __asm__ volatile("" : "+r"(value));
  return value;
}

IMPORT void WINAPI Say(const char* line);
IMPORT const char* WINAPI TestName(void);
IMPORT void WINAPI SayRegisters(void);  // all but esp, as the call finds them
