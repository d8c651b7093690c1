// Writes a picture as a baseline JPEG, as a game does with its screenshots.
#include "work.h"

// Paints a picture, encodes it into a buffer in memory and returns a checksum of the file's bytes.
// The header comes first, then the blocks of 8 x 8 pixels, each converted to three components,
// transformed, quantized and written as codes. `end`, `bits` and `bit_count` carry the output from
// call to call and must be reset before the header. The header's tables and the encoder's
// arithmetic describe the same steps and codes, so a change to one needs the other.
enum { kWidth = 192, kHeight = 144, kAcCodes = 162 };

static unsigned char picture[kHeight][kWidth][3];
static unsigned char file[kWidth * kHeight * 3];
static unsigned char* end;
// The low `bit_count` bits of `bits` are still to be written, fewer than eight between calls.
// Older ones above them are ignored.
static unsigned bits, bit_count;

static void Put(int byte) {
  *end++ = (unsigned char)byte;
}

// A marker with the length of what follows it.
static void PutSegment(int marker, int length) {
  Put(0xFF);
  Put(marker);
  // The length counts its own two bytes: 65 is written as 67.
  Put((length + 2) >> 8);
  Put(length + 2);
}

static void PutBits(unsigned value, unsigned count) {
  bits = bits << count | (value & ((1u << count) - 1));
  for (bit_count += count; bit_count >= 8; bit_count -= 8) {
    const int byte = bits >> (bit_count - 8) & 0xFF;
    Put(byte);
    // Among the coded bits 0xFF would look like the start of a marker; a zero after it says that
    // it is data.
    if (byte == 0xFF) Put(0);
  }
}

static const unsigned char zigzag[64] = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

static int Step(int place) {
  // From 4 at place 0 to 46 at place 63, so fine detail is kept more coarsely.
  return 4 + 3 * (place / 8 + place % 8);
}

// All codes of a table are of one length, so that a symbol's place in its list is its code: four
// bits for the 12 sizes of the first coefficient, eight for the others. Those are numbered by the
// zeros before them and their size, behind the end of a block and a gap of 16 zeros.
static int AcSymbol(int code) {
  // Undoes the numbering in PutBlock: code 33 gives 0x32, three zeros and then a value of size 2.
  // The last code, 161, gives 0xFA.
  return code == 0 ? 0 : code == 1 ? 0xF0 : (code - 2) / 10 << 4 | ((code - 2) % 10 + 1);
}

static void PutHeader(void) {
  Put(0xFF);
  Put(0xD8);
  PutSegment(0xDB, 65);
  Put(0);
  for (int i = 0; i < 64; ++i) Put(Step(zigzag[i]));
  PutSegment(0xC0, 15);
  Put(8);
  Put(kHeight >> 8);
  Put(kHeight & 0xFF);
  Put(kWidth >> 8);
  Put(kWidth & 0xFF);
  Put(3);
  for (int component = 1; component <= 3; ++component) {
    Put(component);
    // No component is subsampled, which is why PutPicture writes one block of each in turn.
    Put(0x11);
    Put(0);
  }
  PutSegment(0xC4, 2 * 17 + 12 + kAcCodes);
  Put(0x00);
  for (int length = 1; length <= 16; ++length) Put(length == 4 ? 12 : 0);
  for (int size = 0; size < 12; ++size) Put(size);
  Put(0x10);
  for (int length = 1; length <= 16; ++length) Put(length == 8 ? kAcCodes : 0);
  for (int code = 0; code < kAcCodes; ++code) Put(AcSymbol(code));
  PutSegment(0xDA, 10);
  Put(3);
  for (int component = 1; component <= 3; ++component) {
    Put(component);
    Put(0);
  }
  Put(0);
  Put(63);
  Put(0);
}

// The cosine transform of eight values that lie `step` apart, each result scaled by a factor of its
// own.
static void Transform(float* v, int step) {
  // Works in place, as all eight values are read before the first is overwritten. Eight times 10
  // gives 80 in v[0] and 0 elsewhere.
  const double a0 = v[0] + (double)v[7 * step], b0 = v[0] - (double)v[7 * step];
  const double a1 = v[step] + (double)v[6 * step], b1 = v[step] - (double)v[6 * step];
  const double a2 = v[2 * step] + (double)v[5 * step], b2 = v[2 * step] - (double)v[5 * step];
  const double a3 = v[3 * step] + (double)v[4 * step], b3 = v[3 * step] - (double)v[4 * step];

  const double c0 = a0 + a3, c1 = a1 + a2, d0 = a0 - a3, d1 = a1 - a2;
  const double turned = (d0 + d1) * 0.70710678118654752;
  v[0] = (float)(c0 + c1);
  v[4 * step] = (float)(c0 - c1);
  v[2 * step] = (float)(d0 + turned);
  v[6 * step] = (float)(d0 - turned);

  const double e0 = b3 + b2, e1 = b2 + b1, e2 = b1 + b0;
  const double shared = (e0 - e2) * 0.38268343236508977;
  const double f0 = e0 * 0.54119610014619698 + shared, f2 = e2 * 1.3065629648763766 + shared;
  const double f1 = e1 * 0.70710678118654752, g0 = b0 + f1, g1 = b0 - f1;
  v[5 * step] = (float)(g1 + f0);
  v[3 * step] = (float)(g1 - f0);
  v[step] = (float)(g0 + f2);
  v[7 * step] = (float)(g0 - f2);
}

static unsigned SizeOf(int value) {
  unsigned size = 0;
  for (unsigned left = (unsigned)(value < 0 ? -value : value); left != 0; left >>= 1) ++size;
  return size;
}

static void PutValue(int value, unsigned size) {
  // A negative value is written less one, and PutBits keeps its low bits: 5 becomes 101 and -5
  // becomes 010. A size of 0 writes nothing.
  PutBits((unsigned)(value < 0 ? value - 1 : value), size);
}

static int PutBlock(float* block, const float* factors, int last) {
  int values[64];
  for (int row = 0; row < 8; ++row) Transform(block + 8 * row, 1);
  for (int column = 0; column < 8; ++column) Transform(block + column, 8);
  for (int i = 0; i < 64; ++i) {
    const double value = block[zigzag[i]] * (double)factors[zigzag[i]];
    // The cast cuts towards zero, so half is added away from zero first: -2.6 becomes -3.
    values[i] = (int)(value < 0 ? value - 0.5 : value + 0.5);
  }

  // Only the difference to the component's previous block is written.
  const unsigned first = SizeOf(values[0] - last);
  PutBits(first, 4);
  PutValue(values[0] - last, first);
  int zeros = 0;
  for (int i = 1; i < 64; ++i) {
    if (values[i] == 0) {
      ++zeros;
      continue;
    }
    // A code holds at most 15 zeros. Of 35, two gaps take 32, and 3 go with the value.
    for (; zeros >= 16; zeros -= 16) PutBits(1, 8);
    const unsigned size = SizeOf(values[i]);
    PutBits(2 + (unsigned)zeros * 10 + size - 1, 8);
    PutValue(values[i], size);
    zeros = 0;
  }
  // A block whose last value isn't zero needs no end code.
  if (zeros != 0) PutBits(0, 8);
  return values[0];
}

static void PutPicture(void) {
  static const double scales[8] = {1.0, 1.387039845, 1.306562965, 1.175875602,
                                   1.0, 0.785694958, 0.541196100, 0.275899379};
  float factors[64];
  int last[3] = {0, 0, 0};
  for (int i = 0; i < 64; ++i) {
    // Takes out the transform's own scaling along with the step. A block of 64 tens sums to 640,
    // and 640 / (8 * 4) = 20.
    factors[i] = (float)(1 / (8 * Step(i) * scales[i / 8] * scales[i % 8]));
  }
  for (int y = 0; y < kHeight; y += 8) {
    for (int x = 0; x < kWidth; x += 8) {
      float blocks[3][64];
      for (int i = 0; i < 64; ++i) {
        const unsigned char* const pixel = picture[y + i / 8][x + i % 8];
        const double r = pixel[0], g = pixel[1], b = pixel[2];
        blocks[0][i] = (float)(0.299 * r + 0.587 * g + 0.114 * b - 128);
        blocks[1][i] = (float)(-0.16874 * r - 0.33126 * g + 0.5 * b);
        blocks[2][i] = (float)(0.5 * r - 0.41869 * g - 0.08131 * b);
      }
      for (int i = 0; i < 3; ++i) last[i] = PutBlock(blocks[i], factors, last[i]);
    }
  }
}

int WritesAJpeg(void) {
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      picture[y][x][0] = (unsigned char)(x * x / kWidth + y);
      picture[y][x][1] = (unsigned char)((x / 24 + y / 24) % 2 * 90 + x / 2);
      picture[y][x][2] = (unsigned char)(255 - y);
    }
  }
  end = file;
  bits = bit_count = 0;
  PutHeader();
  PutPicture();
  // Fills the last byte with ones. With 3 bits waiting, 5 ones complete it and the other 2 are
  // dropped.
  PutBits(0x7F, 7);
  Put(0xFF);
  Put(0xD9);
  unsigned check = 0;
  for (const unsigned char* at = file; at != end; ++at) check = check * 31 + *at;
  return (int)check;
}
