// Inflating, as RFC 1951 tells it, one bit at a time.
#include "game/engine/text.h"

enum {
  kHeader = 10,
  kTrailer = 8,
  kMaxBits = 15,
  kLiterals = 288,
  kDistances = 32,
  kEndOfBlock = 256
};
enum { kStored, kFixedCodes, kOwnCodes };

typedef struct Stream {
  const BYTE* in;
  DWORD bit, bits;
  Bytes out;
  DWORD written;
  // Set when input runs out or data makes no sense, and not cleared again; the loops check it
  // instead of each call.
  BOOL broken;
} Stream;

// A canonical Huffman code.
typedef struct Code {
  WORD count[kMaxBits + 1];  // of each length
  WORD symbols[kLiterals];   // in the order of their codes
} Code;

// Gives the first bit read as the lowest. Once the input has ended it adds no more bits, so
// callers get a number in any case.
static DWORD Take(Stream* s, int count) {
  DWORD value = 0;
  for (int i = 0; i < count && !(s->broken |= s->bit >= s->bits); ++i, ++s->bit) {
    value |= (s->in[s->bit / 8] >> s->bit % 8 & 1) << i;
  }
  return value;
}

static void Put(Stream* s, BYTE value) {
  if (!(s->broken |= s->written == s->out.size)) s->out.data[s->written++] = value;
}

// Sorts the symbols by length and then by value; length 0 means unused. Lengths 2, 1, 2 give the
// symbols 1, 0, 2, with the codes 0, 10 and 11.
static void Build(Code* code, const BYTE* lengths, int symbols) {
  int next = 0;
  for (int length = 1; length <= kMaxBits; ++length) {
    const int first = next;
    for (int symbol = 0; symbol < symbols; ++symbol) {
      if (lengths[symbol] == length) code->symbols[next++] = symbol;
    }
    code->count[length] = next - first;
  }
}

static int Symbol(Stream* s, const Code* code) {
  int value = 0, index = 0;
  for (int length = 1; length <= kMaxBits; ++length) {
    // Code bits come highest first, unlike the numbers from Take. `value` counts from the first
    // code of the current length: with the lengths 2, 1, 2 the bits 1, 0 leave 0 after the first
    // step, then reach index 1, which is symbol 0.
    value = 2 * value + Take(s, 1);
    if (value < code->count[length]) return code->symbols[index + value];
    index += code->count[length];
    value -= code->count[length];
  }
  s->broken = 1;
  return 0;
}

static void FixedCodes(Code* literals, Code* distances) {
  BYTE lengths[kLiterals];
  for (int i = 0; i < kLiterals; ++i) lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8;
  Build(literals, lengths, kLiterals);
  for (int i = 0; i < kDistances; ++i) lengths[i] = 5;
  Build(distances, lengths, kDistances);
}

static void OwnCodes(Stream* s, Code* literals, Code* distances) {
  static const BYTE kOrder[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
  const int literal_count = 257 + Take(s, 5);
  const int total = literal_count + 1 + Take(s, 5);
  // Large enough for the highest counts: 257 + 31 literals and 1 + 31 distances make 320. It first
  // holds the lengths for the code of lengths, then is overwritten from the start.
  BYTE lengths[kLiterals + kDistances] = {0};
  for (int i = 0, count = 4 + Take(s, 4); i < count; ++i) lengths[kOrder[i]] = Take(s, 3);
  Code of_lengths;
  Build(&of_lengths, lengths, sizeof kOrder);

  // Literals and distances are read as one sequence, because a repeat may run from the first into
  // the second.
  for (int i = 0; i < total && !s->broken;) {
    const int symbol = Symbol(s, &of_lengths);
    const BYTE length = symbol < 16 ? symbol : symbol == 16 && i > 0 ? lengths[i - 1] : 0;
    // 16 repeats the previous length 3 to 6 times with 2 extra bits; 17 gives 3 to 10 zeros with 3
    // bits, and 18 gives 11 to 138 with 7.
    int times = symbol < 16 ? 1 : symbol == 18 ? 11 + Take(s, 7) : 3 + Take(s, symbol - 14);
    while (times-- > 0 && i < total) lengths[i++] = length;
  }
  Build(literals, lengths, literal_count);
  Build(distances, lengths + literal_count, total - literal_count);
}

// Lengths and distances come in groups of 1 << `group` symbols, each with one more extra bit.
static DWORD Amount(Stream* s, int symbol, int group) {
  const int extra = (symbol >> group) - 1;
  if (extra <= 0) return symbol;
  // For length symbol 265, `symbol` is 8 and `group` 2: one extra bit, 4 << 1 = 8 plus that bit,
  // and with the caller's 3 a length of 11 or 12.
  return ((1 << group | symbol % (1 << group)) << extra) + Take(s, extra);
}

static void CodedBlock(Stream* s, const Code* literals, const Code* distances) {
  for (int symbol; (symbol = Symbol(s, literals)) != kEndOfBlock && !s->broken;) {
    if (symbol < kEndOfBlock) {
      Put(s, symbol);
      continue;
    }
    // 285 stands apart, since the formula would start it at 259.
    DWORD length = symbol == 285 ? 258 : 3 + Amount(s, symbol - 257, 2);
    const DWORD distance = 1 + Amount(s, Symbol(s, distances), 1);
    // A distance may not reach back before the first byte. The copy goes byte by byte, as it may
    // read what it has just written: distance 1 repeats the last byte.
    s->broken |= distance > s->written;
    while (length-- > 0 && !s->broken) Put(s, s->out.data[s->written - distance]);
  }
}

static void StoredBlock(Stream* s) {
  // Skips to the next whole byte: at bit 13 it takes 3.
  Take(s, -s->bit % 8);
  // The lower half of the 32 bits is the length; the upper half, its complement, is dropped.
  for (DWORD length = Take(s, 32) & 0xFFFF; length > 0; --length) Put(s, Take(s, 8));
}

Bytes Gunzip(const BYTE* data, DWORD size) {
  enum { kLargest = 64 << 20 };
  // The size is checked first, because the last four bytes, the inflated length, are read next.
  if (size < kHeader + kTrailer || U32(data + size - 4) > kLargest) return (Bytes){0};
  const DWORD inflated = U32(data + size - 4);
  Stream s = {data + kHeader, 0, 8 * (size - kHeader), {Allocate(inflated), inflated}, 0, 0};
  for (BOOL last = 0; !last && !s.broken;) {
    last = Take(&s, 1);
    const int kind = Take(&s, 2);
    if (kind == kStored) {
      StoredBlock(&s);
      continue;
    }
    Code literals, distances;
    kind == kFixedCodes ? FixedCodes(&literals, &distances) : OwnCodes(&s, &literals, &distances);
    CodedBlock(&s, &literals, &distances);
  }
  // Success needs exactly the announced length. The caller then owns the memory; otherwise it is
  // freed and the result is empty.
  if (!s.broken && s.written == inflated) return s.out;
  Free(s.out.data);
  return (Bytes){0};
}
