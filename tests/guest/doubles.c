// Floating point as the compiler of a game used it: on the x87, with doubles and floats in memory.
#include "guest_test.h"

#define NOINLINE __attribute__((noinline))

// Volatile, so that the values are loaded at run time and the compiler cannot work out results
// itself. The last one is too small for a normal double.
static double volatile values[] = {0.0,  -0.0,   1.0,        -1.5,  0.1,
                                   1e10, -3e-10, 123456.789, 1e300, 1e-310};
enum { kValues = sizeof values / sizeof *values };

// The divisor is at least 1, so no input divides by zero. For 1e300 the square fits the exponent
// of an x87 register, though not that of a double in memory.
static NOINLINE double Polynomial(double x) {
  return ((0.3 * x - 1.7) * x + 2.9) * x - 0.01 / (x * x + 1);
}

TEST(computes_with_doubles) {
  for (int i = 0; i < kValues; ++i) {
    SHOW_DOUBLE(Polynomial(values[i]));
    // The divisor's index runs from 7 down to 3 as i goes from 0 to 9, which keeps clear of both
    // zeros.
    SHOW_DOUBLE(values[i] / values[kValues - 3 - i / 2]);
    // As floats, 1e300 becomes infinity and 1e-310 becomes zero.
    SHOW_DOUBLE((float)values[i] * 3.3f);
    // The short wraps from i = 5 on: 38885 turns into -26651.
    SHOW_DOUBLE(values[i] + Opaque(i) - (short)Opaque(i * 7777));
    SHOW_DOUBLE(__builtin_fabs(values[i]) - values[4]);
  }
}

// One bit for each comparison: less gives 11, equal 38, greater 56. A NaN is unequal to everything
// and gives 8.
static NOINLINE int Order(double a, double b) {
  return (a < b) | (a <= b) << 1 | (a == b) << 2 | (a != b) << 3 | (a > b) << 4 | (a >= b) << 5;
}

TEST(compares_doubles) {
  // Zero by zero, divided at run time. Adding 0 turns the -0.0 into +0.0.
  const double nan = (values[0] + 0) / (values[1] + 0);
  for (int i = 0; i < kValues; ++i) {
    for (int j = 0; j < kValues; ++j) SHOW(Order(values[i], values[j]));
    SHOW(Order(values[i], nan));
  }
}

TEST(converts_between_numbers) {
  // Conversion to an integer drops the fraction: 3.9999 gives 3, -2.5 gives -2 and -0.7 gives 0.
  static const double volatile rounds[] = {2.5, -2.5, 3.9999, -0.7, 1e9, -2147483648.0};
  for (int i = 0; i < 6; ++i) {
    SHOW((int)rounds[i]);
    SHOW((short)rounds[i]);
    // 1e9 becomes 1e12 here, which needs more than 32 bits.
    SHOW64((long long)(rounds[i] * 1000));
    // The absolute value keeps the conversion to unsigned in range; 2147483648 fits a u32 but not
    // an int.
    SHOW((u32)__builtin_fabs(rounds[i]));
  }
  // 4294967291 has its top bit set, so a signed load of the same 32 bits would give -5.
  SHOW_DOUBLE((double)(u32)Opaque(-5));
  SHOW_DOUBLE((double)((u64)(u32)Opaque(-5) << 20));
  // 2^24 + 1 needs 25 bits and a float holds 24, so this rounds to 16777216.
  SHOW_DOUBLE((float)Opaque(16777217));
}

static NOINLINE double Multiply(const double* a, const double* b, int size) {
  double trace = 0;
  for (int i = 0; i < size; ++i) {
    for (int j = 0; j < size; ++j) {
      double sum = 0;
      for (int k = 0; k < size; ++k) sum += a[i * size + k] * b[k * size + j];
      // Elements off the diagonal count too, at a thousandth, so that an error in one of them can
      // show in the result.
      trace += sum * (i == j ? 1 : 0.001);
    }
  }
  return trace;
}

TEST(multiplies_matrices) {
  double a[100], b[100];
  for (int i = 0; i < 100; ++i) {
    // 37 and 59 share no factor with 100, so each matrix holds the numerators 0 to 99 once, in
    // mixed order.
    a[i] = (i * 37 % 100) / 7.0;
    b[i] = (i * 59 % 100) / -3.0;
  }
  SHOW_DOUBLE(Multiply(a, b, 10));
}

// What a 3-D device makes of the unit. No doubles: qemu rounds them as it loads them, unlike a
// processor.
TEST(computes_at_the_precision_of_floats) {
  // They differ in the precision field: the first rounds results to 24 bits, the second to 53.
  static const unsigned short single = 0x07F, usual = 0x27F;
  static float volatile floats[] = {0.0f, -1.5f, 0.1f, 1e10f, -3e-10f, 123456.789f, 1e-40f};
  __asm__ volatile("fldcw %0" : : "m"(single) : "memory");
  for (int i = 0; i < 7; ++i) {
    SHOW_DOUBLE((floats[i] * 3.3f - floats[2]) / floats[5]);
    SHOW(floats[i] + floats[2] > floats[2]);
  }
  // The control word outlives this function, and whatever ran next would still round to 24 bits.
  __asm__ volatile("fldcw %0" : : "m"(usual) : "memory");
}

enum { kC1 = 0x200 };

// The 108 bytes that fnsave writes in 32-bit mode: 28 of environment, then eight registers of ten
// bytes, st(0) first.
typedef struct Unit {
  unsigned short control, a, status, b, tags, c;
  u32 rest[4];
  unsigned char registers[80];
} Unit;

// Runs x87 instructions in a fresh unit and shows all of it: eax and the operands are theirs to
// use.
#define UNIT(instructions)                                                              \
  do {                                                                                  \
    static double operands[] = {2.25, -0.1, 7.0, 1e-3};                                 \
    static int integers[] = {-17, 1000000};                                             \
    Unit unit;                                                                          \
    u32 eax = 0x55550000;                                                               \
    __asm__ volatile("fninit\n\tfldcw %2\n\t" instructions "\n\tfnsave %1\n\tfldcw %2"  \
                     : "+a"(eax), "=m"(unit)                                            \
                     : "m"((const unsigned short){0x27F}), "d"(operands), "c"(integers) \
                     : "memory");                                                       \
    ShowUnit(instructions, &unit, eax);                                                 \
  } while (0)

// The sum takes in registers already popped as well, since their bits stay in the saved image; the
// tags tell which ones are empty.
static void ShowUnit(const char* what, const Unit* unit, u32 eax) {
  u32 sum = eax;
  for (int i = 0; i < 80; ++i) sum = (sum ^ unit->registers[i]) * 16777619u;
  Show(what, sum);
  SHOW(unit->control);
  SHOW(unit->status & ~kC1);
  SHOW(unit->tags);
}

TEST(leaves_the_whole_unit_as_a_processor_does) {
  UNIT("fldl (%%edx)\n\tfldl 8(%%edx)\n\tfaddp");
  UNIT("fldl (%%edx)\n\tfldl 8(%%edx)\n\tfsubp\n\tfld1\n\tfxch %%st(1)\n\tfsubr %%st, %%st(1)");
  UNIT("fldl (%%edx)\n\tfdivl 8(%%edx)\n\tfdivrl 16(%%edx)\n\tfmul %%st(0), %%st\n\tfchs");
  // -17.1 times 1000000, then -17 divided by that: the quotient is positive, so the root exists.
  // The 16-bit operand is the low half of -17, which is -17 again.
  UNIT("fldl 8(%%edx)\n\tfiaddl (%%ecx)\n\tfimull 4(%%ecx)\n\tfidivrs (%%ecx)\n\tfsqrt");
  UNIT("fildl (%%ecx)\n\tfabs\n\tfsqrt\n\tfld %%st(0)\n\tfrndint");
  UNIT("fldpi\n\tfldl2e\n\tfldz\n\tfcom %%st(1)\n\tfnstsw %%ax\n\tfstp %%st(2)");
  UNIT("fldl (%%edx)\n\tfldl (%%edx)\n\tfcompp\n\tfnstsw %%ax");
  UNIT("fldl 8(%%edx)\n\tfcompl (%%edx)\n\tfnstsw %%ax\n\tsahf\n\tsetb %%al");
  // Writes to its own operands, which are static in each expansion of UNIT, so the other lines
  // keep theirs.
  UNIT("fldl 8(%%edx)\n\tfsts 24(%%edx)\n\tflds 24(%%edx)\n\tfsubrp\n\tfistpll 16(%%edx)");
  UNIT("fldz\n\tfld1\n\tfdivp\n\tfld1\n\tfldz\n\tfdivrp");
  // Integer instructions in between, which the status must not overtake.
  UNIT("fldl (%%edx)\n\tmov $0x1234, %%eax\n\tfcompl 8(%%edx)\n\tinc %%eax\n\tfnstsw %%ax");
  // edx is only an input of the assembly, so it must leave as it came. The sum is 2.25 - 0.1 + 7.
  UNIT("fldl (%%edx)\n\tfaddl 8(%%edx)\n\tadd $16, %%edx\n\tfaddl (%%edx)\n\tsub $16, %%edx");
  // FCOMIP and FCMOVB, which the assembler keeps from an i486.
  UNIT("fldl (%%edx)\n\tfldl 8(%%edx)\n\t.byte 0xDF, 0xF1\n\tsetb %%al\n\tsetp %%ah");
  // With carry set the first move copies 2.25 over the 1; with carry clear the second does
  // nothing.
  UNIT("fldl (%%edx)\n\tfld1\n\tstc\n\t.byte 0xDA, 0xC1\n\tclc\n\t.byte 0xDA, 0xC0");
}
