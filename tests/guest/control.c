// Calls, branches and jump tables.
#include "guest_test.h"

// Keeps the function a real call; inlined, there would be no call or jump left to test.
#define NOINLINE __attribute__((noinline))

static NOINLINE int Fibonacci(int n) {
  return n < 2 ? n : Fibonacci(n - 1) + Fibonacci(n - 2);
}

TEST(calls_itself) {
  EXPECT(Fibonacci(Opaque(15)), 610);
}

static NOINLINE int Pick(int which, int value) {
  // The cases lie close together with a gap at 6 and 7, which suits a jump table whose gaps lead
  // to the default.
  switch (which) {
    case 1:
      return value * 3;
    case 2:
      return value - 100;
    case 3:
      return Fibonacci(value);
    case 4:
      // With 9 this gives 0x5C, or 92, and the shift makes it 1472; case 5 alone gives 144.
      value ^= 0x55;  // fall through
    case 5:
      return value << 4;
    case 8:
      return -value;
    default:
      return which;
  }
}

TEST(switches_through_a_table) {
  // Runs from below the first case, through the gap, to beyond the last.
  for (int which = -1; which < 11; ++which) SHOW(Pick(which, Opaque(9)));
}

// The callee takes its arguments off the stack here, while Sum leaves that to its caller.
static int __stdcall Removes(int a, int b) {
  return a * 10 + b;
}
// The first two arguments come in registers and the third on the stack, so each gets its own
// decimal place in the result.
static int __fastcall InRegisters(int a, int b, int c) {
  return a * 100 + b * 10 + c;
}
static int __thiscall Method(int* self, int b) {
  return *self += b;
}
static int Sum(int count, ...) {
  __builtin_va_list list;
  __builtin_va_start(list, count);
  int sum = 0;
  while (count-- > 0) sum += __builtin_va_arg(list, int);
  __builtin_va_end(list);
  return sum;
}

TEST(keeps_every_calling_convention) {
  // Reading the pointers from volatile variables keeps the calls indirect, so the compiler cannot
  // replace them with the results.
  int(__stdcall* volatile removes)(int, int) = Removes;
  int(__fastcall* volatile in_registers)(int, int, int) = InRegisters;
  int(__thiscall* volatile method)(int*, int) = Method;
  int (*volatile sum)(int, ...) = Sum;
  int self = 5;
  EXPECT(removes(4, 2) + removes(1, 1), 53);
  EXPECT(in_registers(1, 2, 3), 123);
  EXPECT(method(&self, 7), 12);
  EXPECT(self, 12);
  EXPECT(sum(4, 1, 2, 3, 4), 10);
}

typedef struct Shape Shape;
struct Shape {
  // An object begins with a pointer to its table of methods, the layout of a COM interface.
  const struct {
    int(__stdcall* Area)(Shape*);
    int(__stdcall* Grow)(Shape*, int);
  } * methods;
  int width, height;
};
static int __stdcall Area(Shape* shape) {
  return shape->width * shape->height;
}
static int __stdcall Grow(Shape* shape, int by) {
  shape->width += by;
  shape->height += by;
  return shape->methods->Area(shape);  // a jump to the other method
}

TEST(calls_through_interfaces) {
  // The table's structure has no name, so its type is taken from the member. The null pointer is
  // not read, as __typeof__ does not evaluate it.
  static const __typeof__(*((Shape*)0)->methods) methods = {Area, Grow};
  Shape shape = {&methods, 3, 4};
  Shape* volatile hidden = &shape;
  EXPECT(hidden->methods->Area(hidden), 12);
  // The sides grow from 3 and 4 to 5 and 6.
  EXPECT(hidden->methods->Grow(hidden, 2), 30);
}

// Two functions that jump to each other must not use up the stack.
static int (*volatile next)(int, int);
static NOINLINE int Odd(int n, int steps) {
  if (n == 0) return steps;
  // Goes through a volatile pointer, so this is an indirect jump, while Even reaches Odd by a
  // direct one.
  __attribute__((musttail)) return next(n - 1, steps + 1);
}
static NOINLINE int Even(int n, int steps) {
  if (n == 0) return steps;
  __attribute__((musttail)) return Odd(n - 1, steps + 1);
}

TEST(jumps_to_other_functions_without_end) {
  // Has to be set before the first call, since the pointer starts out null.
  next = Even;
  EXPECT(Even(Opaque(3000000), 0), 3000000);
}

typedef struct Large {
  int words[40];
} Large;
// A structure of 160 bytes is too large for registers, so the caller passes the address of the
// space for it.
static NOINLINE Large Make(int seed) {
  Large large;
  for (int i = 0; i < 40; ++i) large.words[i] = seed * i;
  return large;
}

TEST(returns_structures) {
  const Large large = Make(Opaque(3)), copy = large;
  EXPECT(copy.words[39], 117);
}

// The size has to be a multiple of 1000 from 1000 to 20000, or the byte returned is one the loop
// did not write. For 20000 it is byte 19000, which holds 19000 modulo 256 = 56.
static NOINLINE u32 Touch(int size) {
  // The array spans several pages, and volatile keeps the writes to it.
  volatile char bytes[20000];
  for (int i = 0; i < size; i += 1000) bytes[i] = (char)i;
  return (u32)bytes[size - 1000];
}

TEST(has_large_locals) {
  SHOW(Touch(Opaque(20000)));
}
