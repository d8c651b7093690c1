/*
 * Runs the JPEG decoder on libFuzzer's inputs and ignores its verdict, so that only a crash or a
 * sanitizer report counts; the seeds are a plain, an interlaced and a gray picture.
 */
#include "hooks/wings/jpeg.h"
#include "mutate.h"
#include "run_command.h"

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  std::vector<std::vector<uint8_t>> seeds;
  for (const std::string kind : {"", "-interlace JPEG -set comment hello", "-colorspace Gray"}) {
    const std::string file =
        recomp::test::RunCommand("convert rose: -resize 24x16! " + kind + " jpg:-").output;
    seeds.emplace_back(file.begin(), file.end());
  }
  return seeds;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  qv::random_map::Image picture;
  std::string reason;
  recomp::gen::DecodeJpeg({data, size}, &picture, &reason);
  return 0;
}
