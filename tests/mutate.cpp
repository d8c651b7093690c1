// Stands in for libFuzzer where a fuzzing program runs as an ordinary test: it feeds the program
// its seeds and some thousands of damaged copies of them, the same ones each time.
#include "mutate.h"

#include <algorithm>
#include <cstddef>
#include <random>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

namespace {

constexpr int kRounds = 3000;

// Bytes that lengths, counts and texts trip over.
constexpr uint8_t kAwkward[] = {0x00, 0x01, 0x7F, 0x80, 0xFF, '\n', ' ', '#', '-', '/', '0', '9'};

void Damage(std::vector<uint8_t>& bytes, std::mt19937& random) {
  const auto below = [&](size_t n) { return n == 0 ? 0 : random() % n; };
  const size_t at = below(bytes.size());
  const auto place = bytes.begin() + static_cast<ptrdiff_t>(at);
  const size_t length = std::min(bytes.size() - at, below(2) ? 1 + below(8) : below(bytes.size()));
  switch (below(5)) {
    case 0:
      std::fill_n(place, length, kAwkward[below(std::size(kAwkward))]);
      break;
    case 1:
      std::generate_n(place, length, random);
      break;
    case 2:
      bytes.erase(place, place + static_cast<ptrdiff_t>(length));
      break;
    case 3: {
      const std::vector<uint8_t> copy(place, place + static_cast<ptrdiff_t>(length));
      const auto to = static_cast<ptrdiff_t>(below(bytes.size()));
      bytes.insert(bytes.begin() + to, copy.begin(), copy.end());
      break;
    }
    case 4:
      bytes.resize(at);
      break;
  }
}

}  // namespace

int main() {
  std::mt19937 random(1);
  const std::vector<std::vector<uint8_t>> seeds = FuzzSeeds();
  for (const auto& seed : seeds) LLVMFuzzerTestOneInput(seed.data(), seed.size());
  for (int round = 0; round < kRounds; ++round) {
    std::vector<uint8_t> bytes = seeds[random() % seeds.size()];
    for (uint32_t times = 1 + random() % 4; times > 0; --times) Damage(bytes, random);
    LLVMFuzzerTestOneInput(bytes.data(), bytes.size());
  }
}
