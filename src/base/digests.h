// MD5 (RFC 1321) and SHA-256 (FIPS 180-4), fed in pieces of any size.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string>

namespace qv::install {

// What the two share: blocks of 64 bytes, and the padding of the last one.
template <class Algorithm>
class Digest {
 public:
  void Update(const void* bytes, size_t n);

  // In lower case. The object is spent afterwards.
  std::string HexDigest();

 private:
  static constexpr size_t kBlockSize = 64;

  typename Algorithm::State h_ = Algorithm::kInitial;
  uint64_t len_ = 0;
  std::array<uint8_t, kBlockSize> buf_{};  // the first len_ % kBlockSize bytes wait for more
};

struct Md5Algorithm {
  using State = std::array<uint32_t, 4>;
  static constexpr State kInitial = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  static constexpr std::endian kOrder = std::endian::little;
  static void Block(State& h, const uint8_t* block);
};

struct Sha256Algorithm {
  using State = std::array<uint32_t, 8>;
  static constexpr State kInitial = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                     0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
  static constexpr std::endian kOrder = std::endian::big;
  static void Block(State& h, const uint8_t* block);
};

using Md5 = Digest<Md5Algorithm>;
using Sha256 = Digest<Sha256Algorithm>;

std::string Md5Hex(const void* bytes, size_t n);
std::string Sha256Hex(const void* bytes, size_t n);

}  // namespace qv::install
