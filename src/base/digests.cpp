/*
 * Computes MD5 and SHA-256 over data that arrives in pieces. Update cuts the input into blocks of
 * 64 bytes and holds back an unfinished one; the algorithm's Block folds each full block into the
 * state. HexDigest pads through the same Update and then prints the state, so one object serves
 * for one message. The algorithm's byte order governs both the length field and the output.
 */
#include "base/digests.h"

#include <algorithm>

#include "base/little_endian.h"

namespace qv::install {
namespace {

constexpr uint32_t kMd5K[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
// Row by round, column by step within it: step 17 is in round 1, column 1, and rotates by 9.
constexpr int kMd5S[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

constexpr uint32_t kShaK[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

// The byte of the value that comes at place `i` in that order.
template <class Word>
uint8_t ByteOf(Word value, size_t i, std::endian order) {
  return static_cast<uint8_t>(value >>
                              8 * (order == std::endian::little ? i : sizeof(Word) - 1 - i));
}

template <class Kind>
std::string HexOf(const void* bytes, size_t n) {
  Kind digest;
  digest.Update(bytes, n);
  return digest.HexDigest();
}

}  // namespace

// Both loops are unrolled so that indices and shifts become constants and the state stays in
// registers.
void Md5Algorithm::Block(State& h, const uint8_t* block) {
  auto [a, b, c, d] = h;
#pragma GCC unroll 64
  for (int i = 0; i < 64; ++i) {
    const int round = i / 16;
    // Entry `round` is the one used. The plus in the second works as an or, since its two terms
    // share no bit.
    const uint32_t mixed[] = {d ^ (b & (c ^ d)), (b & d) + (c & ~d), b ^ c ^ d, c ^ (b | ~d)};
    // Step 17 reads word (5 * 17 + 1) % 16 = 6.
    const int word[] = {i, 5 * i + 1, 3 * i + 5, 7 * i};
    const uint32_t sum = a + kMd5K[i] + le::ReadU32(block + 4 * (word[round] % 16)) + mixed[round];
    // `sum` already holds the old `a`, and `b` must be handed to `c` before it changes.
    a = d, d = c, c = b;
    b += std::rotl(sum, kMd5S[round][i % 4]);
  }
  h = {h[0] + a, h[1] + b, h[2] + c, h[3] + d};
}

void Sha256Algorithm::Block(State& state, const uint8_t* block) {
  using std::rotr;
  auto [a, b, c, d, e, f, g, h] = state;
  uint32_t w[16];  // the last sixteen words of the schedule
#pragma GCC unroll 64
  for (int i = 0; i < 64; ++i) {
    if (i < 16) {
      w[i] = __builtin_bswap32(le::ReadU32(block + 4 * i));
    } else {
      const uint32_t x = w[(i - 15) % 16], y = w[(i - 2) % 16];
      // Slot i % 16 still holds the word from sixteen steps back, which the sum needs, hence the
      // addition in place. Step 16 adds to word 0 from words 1, 9 and 14.
      w[i % 16] += (rotr(x, 7) ^ rotr(x, 18) ^ x >> 3) + w[(i - 7) % 16] +
                   (rotr(y, 17) ^ rotr(y, 19) ^ y >> 10);
    }
    const uint32_t t1 =
        h + (rotr(e, 6) ^ rotr(e, 11) ^ rotr(e, 25)) + (g ^ (e & (f ^ g))) + kShaK[i] + w[i % 16];
    // The last term is the majority of `a`, `b` and `c`, bit by bit: `b` is flipped where both
    // others differ from it.
    const uint32_t t2 = (rotr(a, 2) ^ rotr(a, 13) ^ rotr(a, 22)) + (b ^ ((a ^ b) & (b ^ c)));
    // `e` needs the old `d`, so this line comes before `d` is replaced.
    h = g, g = f, f = e, e = d + t1;
    d = c, c = b, b = a, a = t1 + t2;
  }
  const State added = {a, b, c, d, e, f, g, h};
  for (size_t i = 0; i < state.size(); ++i) state[i] += added[i];
}

// With 10 bytes waiting, 100 new ones split into 54 that complete the block and 46 that wait. A
// whole block is hashed straight from the caller's memory, without a copy.
template <class Algorithm>
void Digest<Algorithm>::Update(const void* bytes, size_t n) {
  const auto* next = static_cast<const uint8_t*>(bytes);
  while (n > 0) {
    const size_t used = len_ % kBlockSize;
    const size_t taken = std::min(n, kBlockSize - used);
    if (taken == kBlockSize) {
      Algorithm::Block(h_, next);
    } else {
      std::copy_n(next, taken, &buf_[used]);
      if (used + taken == kBlockSize) Algorithm::Block(h_, buf_.data());
    }
    len_ += taken, next += taken, n -= taken;
  }
}

template <class Algorithm>
std::string Digest<Algorithm>::HexDigest() {
  // Taken before the padding, which goes through Update and so raises `len_`.
  const uint64_t bits = len_ * 8;
  const auto feed = [this](uint8_t byte) { Update(&byte, 1); };
  // Three bytes of input get 0x80, 52 zeros and the 8 length bytes, which makes 64. With 60 bytes
  // the length no longer fits, and the padding runs on into a second block.
  feed(0x80);
  while (len_ % kBlockSize != kBlockSize - sizeof bits) feed(0);
  for (size_t i = 0; i < sizeof bits; ++i) feed(ByteOf(bits, i, Algorithm::kOrder));

  constexpr char kDigits[] = "0123456789abcdef";
  std::string hex;
  for (const uint32_t word : h_) {
    for (size_t i = 0; i < sizeof word; ++i) {
      const uint8_t byte = ByteOf(word, i, Algorithm::kOrder);
      hex += kDigits[byte / 16];
      hex += kDigits[byte % 16];
    }
  }
  return hex;
}

// The member templates are defined only here, so each algorithm needs its instantiation for other
// files to link.
template class Digest<Md5Algorithm>;
template class Digest<Sha256Algorithm>;

std::string Md5Hex(const void* bytes, size_t n) {
  return HexOf<Md5>(bytes, n);
}

std::string Sha256Hex(const void* bytes, size_t n) {
  return HexOf<Sha256>(bytes, n);
}

}  // namespace qv::install
