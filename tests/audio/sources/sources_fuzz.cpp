// Feeds bytes to the readers of sound files: they end, and give nothing but numbers.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "audio/decoders.h"
#include "audio/ffmpeg.h"
#include "media.h"
#include "mutate.h"

using namespace recomp;

namespace {

// No source is a fair answer to bad bytes, but one that exists must have a rate above 0. An abort
// is how a broken rule reaches the fuzzer.
void Drain(const std::unique_ptr<audio::Source>& source) {
  if (!source) return;
  if (source->rate() <= 0) std::abort();
  std::array<float, 2 * 500> values{};
  while (source->Read(values.data(), 500) > 0) {
    // Looks at the whole array even after a short or mono read; the rest holds zeros or values
    // checked before.
    if (!std::ranges::all_of(values, [](float value) { return std::isfinite(value); }))
      std::abort();
  }
  // Going back to the start has to work even after the end was reached.
  if (!source->Seek(0)) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  av_log_set_level(AV_LOG_QUIET);
  std::string err;
  Drain(audio::MakeSource(std::make_shared<const test::File>(data, data + size), &err));
  // The same bytes also go to the raw decoder, with whatever sizes and format the parsed header
  // claims.
  if (audio::WavInfo w; audio::ParseWav(data, size, &w)) {
    const audio::RawFormat format{.channels = w.channels,
                                  .bits = w.bits,
                                  .rate = static_cast<int32_t>(w.rate),
                                  .adpcm = w.format != audio::kWavePcm,
                                  .block_size = w.block_align};
    Drain(audio::MakeRawSource(data + w.data_offset, w.data_len, format, &err));
  }
  return 0;
}

// Small valid files of each kind, which get mutations past the header checks.
std::vector<std::vector<uint8_t>> FuzzSeeds() {
  return {test::Wave({1, 2, 3, 4, 5, 6}, 8000, 2),
          test::Encode("-f wav -c adpcm_ima_wav -block_size 32", 0.002),
          test::Encode("-f mp3 -b:a 32k", 0.1)};
}
