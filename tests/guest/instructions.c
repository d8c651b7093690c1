// Single instructions on operands at the edges. Each says one sum over its results and flags.
#include "guest_test.h"

enum { kCF = 1, kPF = 4, kAF = 16, kZF = 64, kSF = 128, kDF = 1024, kOF = 2048 };
// Some instructions leave some flags undefined, and processors may differ there, so each test
// names the flags that count.
enum { kAll = kCF | kPF | kAF | kZF | kSF | kOF, kNoAF = kAll & ~kAF, kResult = kZF | kSF | kPF };

// Values on both sides of the points where a byte, a word or a doubleword changes sign or
// overflows, and one ordinary pattern.
static const u32 edges[] = {0,          1,          2,          0xF,        0x10,       0x7F,
                            0x80,       0xFF,       0x100,      0x7FFF,     0x8000,     0xFFFF,
                            0x12345678, 0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFFFFFE, 0xFFFFFFFF};
#define EDGES (sizeof edges / sizeof *edges)

// The order of values matters, so two swapped results give another sum.
static u32 Mix(u32 sum, u32 value) {
  return (sum ^ value) * 16777619u;
}

// Loads the flags, runs the instruction and takes the flags. The stack may be in use below esp only
// by signal handlers, of which there are none.
#define RUN(instruction, a, b, flags)                                        \
  __asm__ volatile("push %2\n\tpopfd\n\t" instruction "\n\tpushfd\n\tpop %2" \
                   : "+a"(a), "+d"(b), "+r"(flags)                           \
                   :                                                         \
                   : "ecx", "cc", "memory")

// Runs the instruction on each ordered pair of edges, with the flags once clear and once set: 2 *
// 18 * 18 = 648 runs. For i = 37, a is edges[1], b is edges[0] and the flags are set. Bit 1 of the
// flags always reads as 1, hence the 2. An instruction may use ecx as scratch, but only what
// reaches eax, edx or the flags is compared.
#define BINARY(instruction, mask)                             \
  do {                                                        \
    u32 sum = 0;                                              \
    for (u32 i = 0; i < 2 * EDGES * EDGES; ++i) {             \
      u32 a = edges[i / 2 / EDGES], b = edges[i / 2 % EDGES]; \
      u32 flags = i % 2 ? kAll | 2 : 2;                       \
      RUN(instruction, a, b, flags);                          \
      sum = Mix(Mix(Mix(sum, a), b), flags & (mask));         \
    }                                                         \
    Show(instruction, sum);                                   \
  } while (0)

TEST(adds_and_subtracts) {
  BINARY("add %%edx, %%eax", kAll);
  BINARY("add %%dx, %%ax", kAll);
  BINARY("add %%dh, %%al", kAll);
  BINARY("adc %%edx, %%eax", kAll);
  BINARY("adc %%dl, %%ah", kAll);
  BINARY("adc $-1, %%eax", kAll);
  BINARY("sub %%edx, %%eax", kAll);
  BINARY("sub $0x80, %%al", kAll);
  BINARY("sbb %%edx, %%eax", kAll);
  // The result depends on the carry alone: 0 or 0xFFFFFFFF.
  BINARY("sbb %%eax, %%eax", kAll);
  BINARY("sbb %%dx, %%ax", kAll);
  BINARY("cmp %%edx, %%eax", kAll);
  BINARY("cmp %%dl, %%ah", kAll);
  // inc and dec leave the carry as it was, which the full mask checks from both starting states.
  BINARY("inc %%eax", kAll);
  BINARY("inc %%al", kAll);
  BINARY("dec %%eax", kAll);
  BINARY("decw %%ax", kAll);
  BINARY("neg %%eax", kAll);
  BINARY("neg %%dh", kAll);
}

TEST(combines_bits) {
  // Logical instructions clear CF and OF but leave AF undefined.
  BINARY("and %%edx, %%eax", kNoAF);
  BINARY("or %%dl, %%ah", kNoAF);
  BINARY("xor %%edx, %%eax", kNoAF);
  BINARY("xor $0x8000, %%ax", kNoAF);
  BINARY("test %%edx, %%eax", kNoAF);
  BINARY("test $0x80, %%al", kNoAF);
  // Unlike the others here, not changes no flags at all, so all of them must survive.
  BINARY("not %%eax", kAll);
  BINARY("bt %%edx, %%eax", kCF);
  BINARY("bts %%edx, %%eax", kCF);
  // The bit number counts modulo 32 for a register, so 35 means bit 3.
  BINARY("btr $35, %%eax", kCF);
  BINARY("btc %%edx, %%eax", kCF);
  BINARY("bsf %%edx, %%eax", kZF);
  BINARY("bsr %%edx, %%eax", kZF);
  BINARY("bswap %%eax", kAll);
}

TEST(shifts_and_rotates) {
  // OF is defined for shifts by one only, so the longer shifts below leave it out of their masks.
  BINARY("shl $1, %%eax", kNoAF);
  BINARY("shl $7, %%eax", kResult | kCF);
  BINARY("shr $1, %%eax", kNoAF);
  BINARY("shr $3, %%ah", kResult | kCF);
  BINARY("sar $1, %%eax", kNoAF);
  BINARY("sar $31, %%eax", kResult | kCF);
  // The count is cl modulo 32: 0x80 shifts by 0 and must leave the flags alone, 0xFF shifts by 31.
  // CF is left out, being undefined once a count exceeds a narrow operand's width.
  BINARY("mov %%edx, %%ecx\n\tshl %%cl, %%eax", kResult);
  BINARY("mov %%edx, %%ecx\n\tshr %%cl, %%ax", kResult);
  BINARY("mov %%edx, %%ecx\n\tsar %%cl, %%al", kResult);
  // Rotates touch only CF and OF, so the other flags must come through unchanged.
  BINARY("mov %%edx, %%ecx\n\trol %%cl, %%eax", kResult | kCF);
  BINARY("mov %%edx, %%ecx\n\tror %%cl, %%eax", kResult | kCF);
  BINARY("rcl $1, %%eax", kAll);
  BINARY("rcr $1, %%eax", kAll);
  // The and clears the carry, so a 0 is what rotates in first. With a mask of 0 only the value
  // counts.
  BINARY("mov %%edx, %%ecx\n\tand $7, %%ecx\n\trcl %%cl, %%al", 0);
  BINARY("shld $5, %%edx, %%eax", kResult | kCF);
  BINARY("shrd $27, %%edx, %%eax", kResult | kCF);
}

TEST(multiplies_and_extends) {
  // Only CF and OF are defined after a multiplication. The high half lands in edx, which the sum
  // includes.
  BINARY("mul %%edx", kCF | kOF);
  BINARY("mul %%dl", kCF | kOF);
  BINARY("imul %%edx", kCF | kOF);
  BINARY("imul %%dh", kCF | kOF);
  BINARY("imul %%edx, %%eax", kCF | kOF);
  BINARY("imul $-77, %%edx, %%eax", kCF | kOF);
  // Extensions and moves leave the flags alone, hence the full mask.
  BINARY("cltd", kAll);
  BINARY("cwtl", kAll);
  BINARY("cbtw", kAll);
  BINARY("movsbl %%dh, %%eax", kAll);
  BINARY("movswl %%dx, %%eax", kAll);
  BINARY("movzbl %%ah, %%eax", kAll);
  BINARY("movzbw %%dl, %%ax", kAll);
  BINARY("xchg %%al, %%dh", kAll);
}

TEST(reads_conditions) {
  // setcc changes no flags, so both halves of a pair read the same comparison, and exactly one of
  // them must be 1.
  BINARY("cmp %%edx, %%eax\n\tseto %%al\n\tsetno %%ah", kAll);
  BINARY("cmp %%edx, %%eax\n\tsetb %%al\n\tsetae %%ah", kAll);
  BINARY("cmp %%edx, %%eax\n\tsete %%al\n\tsetne %%ah", kAll);
  BINARY("cmp %%edx, %%eax\n\tsetbe %%al\n\tseta %%ah", kAll);
  BINARY("cmp %%edx, %%eax\n\tsets %%al\n\tsetns %%ah", kAll);
  BINARY("cmp %%edx, %%eax\n\tsetp %%al\n\tsetnp %%ah", kAll);
  BINARY("cmp %%edx, %%eax\n\tsetl %%al\n\tsetge %%ah", kAll);
  BINARY("add %%edx, %%eax\n\tsetle %%al\n\tsetg %%ah", kAll);
  // A shift by one, because the signed conditions read OF, which a longer shift leaves undefined.
  BINARY("shl $1, %%eax\n\tsetl %%dl\n\tsetg %%dh", kNoAF);
  BINARY("lahf\n\tmov %%edx, %%ecx\n\tsahf", kAll);
  // sahf takes SF, ZF, AF, PF and CF from dl through ah, while OF keeps its old value; cmc then
  // inverts the new carry.
  BINARY("mov %%dl, %%ah\n\tsahf\n\tcmc", kAll);
  BINARY("stc\n\tadc $0, %%eax\n\tclc", kAll);
}

TEST(works_on_memory_in_one_step) {
  // push and pop leave the flags alone, so those taken at the end are from the instruction in the
  // middle.
  BINARY("push %%eax\n\tlock; incl (%%esp)\n\tpop %%eax", kAll);
  // Memory gets the sum and edx the old value, so eax ends as a + b and edx as a.
  BINARY("push %%eax\n\tlock; xadd %%edx, (%%esp)\n\tpop %%eax", kAll);
  // eax is both what is compared and what is stored, so a and b both end as the old b, and the
  // flags tell whether they were equal.
  BINARY("push %%edx\n\tlock; cmpxchg %%eax, (%%esp)\n\tpop %%edx", kAll);
  // Only a = 0x7F matches and stores 0x80; any other a is replaced by 0x7F.
  BINARY("push $0x7F\n\tmov $0x80, %%ecx\n\tlock; cmpxchg %%ecx, (%%esp)\n\tpop %%edx", kAll);
  // The word straddles the middle of the pushed value: 0x12345678 gives up 0x3456.
  BINARY("push %%eax\n\txchg %%dx, 1(%%esp)\n\tpop %%eax", kAll);
  BINARY("push %%eax\n\tlock; orl $0x10, (%%esp)\n\tpop %%eax", kNoAF);
}

TEST(divides) {
  static const int dividends[] = {0, 1, -1, 7, -7, 1000000007, (int)0x80000001, 0x7FFFFFFF};
  for (int i = 0; i < 8; ++i) {
    for (int divisor = -9; divisor <= 9; divisor += 3) {
      // Zero comes up between -3 and 3 and would raise a divide error.
      if (divisor == 0) continue;
      SHOW(dividends[i] / Opaque(divisor));
      SHOW(dividends[i] % Opaque(divisor));
      SHOW((u32)dividends[i] / (u32)Opaque(divisor));
      SHOW((signed char)Opaque(dividends[i]) / Opaque(divisor));
    }
  }
  SHOW64(0x123456789ABCDEFull / (u32)Opaque(12345));
  SHOW64(-0x123456789ABCDEFll / Opaque(12345));
  SHOW64(-0x123456789ABCDEFll % Opaque(12345));
  // A division leaves the flags alone.
  u32 a = 100, b = 0, flags = kAll | 2;
  // edx is the high half of the dividend, so b starts at 0: 100 / 7 is 14, remainder 2.
  RUN("mov $7, %%ecx\n\tdiv %%ecx", a, b, flags);
  EXPECT(flags & kAll, kAll);
  EXPECT(a, 14);
  EXPECT(b, 2);
}

// The text repeats after 23 characters, so places 23 apart compare equal and an 'a' stands at 0,
// 23 and 46.
static void Fill(char* text) {
  for (int i = 0; i < 64; ++i) text[i] = (char)('a' + i % 23);
}

// Pointers are shown as offsets into the text, because its address may differ from run to run.
static void ShowText(const char* what, const char* text, u32 ecx, const char* esi, const char* edi,
                     u32 flags) {
  u32 sum = 0;
  for (int i = 0; i < 64; ++i) sum = Mix(sum, (u32)text[i]);
  Show(what, sum);
  SHOW(ecx);
  SHOW(esi - text);
  SHOW(edi - text);
  SHOW(flags & (kAll | kDF));
}

// eax holds "abcd" in memory order, with 'a' in al. The flags are taken before cld, so the
// direction is among them; cld is needed because compiled code expects it clear.
#define STRING(instruction, from, to, count)                        \
  do {                                                              \
    char text[64];                                                  \
    Fill(text);                                                     \
    const char* esi = text + (from);                                \
    char* edi = text + (to);                                        \
    u32 ecx = (u32)Opaque(count), flags;                            \
    __asm__ volatile(instruction "\n\tpushfd\n\tpop %3\n\tcld"      \
                     : "+c"(ecx), "+S"(esi), "+D"(edi), "=r"(flags) \
                     : "a"(0x64636261)                              \
                     : "cc", "memory");                             \
    ShowText(instruction, text, ecx, esi, edi, flags);              \
  } while (0)

TEST(works_on_strings) {
  STRING("cmp %%eax, %%eax\n\trep; movsb", 0, 1, 20);  // repeats the first character
  // Copying downwards moves the overlapping text intact, where the line above smears its first
  // character.
  STRING("cmp %%eax, %%eax\n\tstd\n\trep; movsb", 19, 20, 20);
  STRING("cmp %%eax, %%eax\n\trep; movsl", 3, 20, 5);
  STRING("cmp %%eax, %%eax\n\tstd\n\trep; movsw", 30, 50, 5);
  STRING("cmp %%eax, %%eax\n\trep; stosl", 0, 5, 7);
  // With a count of 0 nothing is stored and edi stays at 5.
  STRING("cmp %%eax, %%eax\n\trep; stosb", 0, 5, 0);
  // All 30 pairs are equal, so the count ends the loop and ZF stays set.
  STRING("stc\n\trepe; cmpsb", 0, 23, 30);
  STRING("stc\n\trepe; cmpsb", 0, 23, 10);
  STRING("stc\n\trepe; cmpsl", 1, 2, 0);
  STRING("repne; scasb", 0, 0, 30);
  // The next 'a' is at 23, after 23 steps: ecx ends at 17 and edi one past the match, at 24.
  STRING("repne; scasb", 0, 1, 40);
  // Steps of four from 1 miss offsets 23 and 46, so the count runs out.
  STRING("repne; scasl", 0, 1, 10);
  // Going down from 40, the 'a' at 23 is the 18th character: both ecx and edi end at 22.
  STRING("std\n\trepne; scasb", 0, 40, 40);
  // sahf does not reach the direction flag, so the scan still goes down.
  STRING("std\n\tsahf\n\trepne; scasb", 0, 40, 40);
  // Without a prefix each runs once and ecx stays 3, while esi moves by 4 + 1 and edi by 4 + 2 +
  // 1.
  STRING("movsl\n\tstosw\n\tlodsb\n\tscasb", 0, 30, 3);
}
