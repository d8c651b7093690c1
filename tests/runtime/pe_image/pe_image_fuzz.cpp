// Feeds files to the image loader. Everything around the image is closed, so that a stray access to
// guest memory crashes, too.
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "mutate.h"
#include "runtime/images/pe_image.h"
#include "runtime/memory/guest_memory.h"
#include "runtime/pe_builder.h"

using namespace recomp;

// A file of odd size is moved to another base.
std::vector<std::vector<uint8_t>> FuzzSeeds() {
  std::vector<std::vector<uint8_t>> seeds;
  for (const bool x64 : {false, true}) {
    for (const char* tail : {"", "+"}) {
      const std::string file = test::FullProgram(x64).Build() + tail;
      seeds.emplace_back(file.begin(), file.end());
    }
  }
  return seeds;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static GuestMemory& memory = *new GuestMemory;
  static const bool reserved = memory.Reserve(32);
  static const int file = ::memfd_create("image", 0);
  static const std::string path = "/proc/self/fd/" + std::to_string(file);
  if (!reserved || ::ftruncate(file, 0) != 0 ||
      ::pwrite(file, data, size, 0) != static_cast<ssize_t>(size)) {
    std::abort();
  }

  PeImage image;
  std::string error;
  const gaddr base = size % 2 ? 0x10000000 : 0;
  const auto bind = [](const std::string&, const std::string&) { return gaddr{0x7F000000}; };
  if (!image.Load(path, memory, error, base, bind) && error.empty()) std::abort();
  memory.Decommit(image.image_base, image.image_size, true);
  PeImage::IsX64File(path);
  return 0;
}
