// Plays bytes as a movie, with all its sound tracks, forwards and back.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "hle/binkw32/movie.h"
#include "media.h"
#include "mutate.h"

using namespace recomp;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  av_log_set_callback(nullptr);
  // The mixer is shared by the whole process. Only the first input opens it, and later ones go on
  // with it as the one before left it.
  if (!audio::GetMixer().is_open()) audio::GetMixer().OpenOffline(22050);
  std::string err;
  const auto movie = hle::bink::Movie::Open({data, data + size}, &err);
  if (!movie) return 0;
  const hle::bink::Header& header = movie->header();
  if (header.width * header.height > 100'000) return 0;  // for speed
  movie->PlayTracks(header.track_ids, false);
  // A movie of a single frame is asked here for frame 2, past its end.
  for (const uint32_t frame : {1u, header.frames, 2u}) {
    movie->Goto(frame);
    movie->FrameIsDue();
    if (movie->has_picture()) {
      std::vector<uint8_t> row(4 * header.width);
      hle::bink::FindLayout(5)->convert_row(movie->Row(header.height - 1), header.width,
                                            row.data());
    }
    std::array<float, 2 * audio::kChunk> out;
    audio::GetMixer().Mix(out.data(), audio::kChunk);
    // libFuzzer reports an abort together with the input that led to it, so a single infinite
    // sample or NaN counts as a crash.
    if (!std::ranges::all_of(out, [](float value) { return std::isfinite(value); })) std::abort();
  }
  return 0;
}

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  return {test::MakeMovie("16 16 3 15 1 7 9"), test::MakeMovie("10 6 3 0 0 1 --pattern")};
}
