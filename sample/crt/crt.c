// What the compiler calls by itself.
typedef unsigned int u32;
typedef unsigned long long u64;
typedef long long i64;

// The compiler refers to this symbol in code that uses floating point, so it must exist for
// linking; its value is not read here.
int _fltused;

void* memset(void* to, int value, u32 size) {
  void* const start = to;
  // The instruction advances the pointer and counts the size down, hence the "+" constraints and
  // the copy in start.
  __asm__ volatile("rep stosb" : "+D"(to), "+c"(size) : "a"(value) : "memory");
  return start;
}

void* memcpy(void* to, const void* from, u32 size) {
  void* const start = to;
  __asm__ volatile("rep movsb" : "+D"(to), "+S"(from), "+c"(size) : : "memory");
  return start;
}

void* memmove(void* to, const void* from, u32 size) {
  char* const target = to;
  const char* const source = from;
  // Copying upwards is right for an overlap when the target lies lower, and this memcpy does go
  // upwards. Otherwise the loop copies from the end, before source bytes are overwritten.
  if (target <= source) return memcpy(to, from, size);
  while (size-- > 0) target[size] = source[size];
  return to;
}

// Long division in binary: brings down one bit of a at a time and subtracts b where it fits. For 7
// / 2 the rest goes 1, 3 - 2 = 1, 3 - 2 = 1, which gives quotient 3 and remainder 1.
static u64 Divide(u64 a, u64 b, u64* remainder) {
  u64 quotient = 0, rest = 0;
  for (int bit = 63; bit >= 0; --bit) {
    rest = rest << 1 | (a >> bit & 1);
    if (rest >= b) {
      rest -= b;
      quotient |= 1ull << bit;
    }
  }
  *remainder = rest;
  return quotient;
}

static u64 Magnitude(i64 a) {
  // Negates as unsigned, since the lowest i64 has no positive counterpart.
  return a < 0 ? 0 - (u64)a : (u64)a;
}

// 32-bit code calls the helpers by these fixed names for 64-bit division, so the labels must stay.
u64 __stdcall UnsignedQuotient(u64 a, u64 b) __asm__("__aulldiv");
u64 __stdcall UnsignedQuotient(u64 a, u64 b) {
  u64 rest;
  return Divide(a, b, &rest);
}

u64 __stdcall UnsignedRemainder(u64 a, u64 b) __asm__("__aullrem");
u64 __stdcall UnsignedRemainder(u64 a, u64 b) {
  u64 rest;
  Divide(a, b, &rest);
  return rest;
}

i64 __stdcall Quotient(i64 a, i64 b) __asm__("__alldiv");
i64 __stdcall Quotient(i64 a, i64 b) {
  u64 rest;
  const u64 quotient = Divide(Magnitude(a), Magnitude(b), &rest);
  return (i64)((a < 0) != (b < 0) ? 0 - quotient : quotient);
}

i64 __stdcall Remainder(i64 a, i64 b) __asm__("__allrem");
i64 __stdcall Remainder(i64 a, i64 b) {
  u64 rest;
  Divide(Magnitude(a), Magnitude(b), &rest);
  // The remainder takes the sign of the dividend: -7 and 2 give -1, which fits the quotient -3.
  return (i64)(a < 0 ? 0 - rest : rest);
}
