#include "hooks/wings/jpeg.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  qv::random_map::Image picture;
  std::string reason;
  recomp::gen::DecodeJpeg({data, size}, &picture, &reason);
  return 0;
}
