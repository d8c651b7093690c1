// Whatever the pack reader takes lies inside the pack, and names nothing outside its folder.
#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "file_contents.h"
#include "mutate.h"
#include "port/language/pack.h"

using namespace qv::translation;

// One whole pack is the seed, so the mutations begin with input that gets past the headers.
std::vector<std::vector<uint8_t>> FuzzSeeds() {
  const std::string pack = recomp::test::Contents(TEST_PACKS "/uk.qvp");
  return {{pack.begin(), pack.end()}};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto check = [size](const std::string& name, uint64_t at, uint64_t count) {
    // c_str() ends the name at its first zero byte, as a file call would: "..\0a" is checked as
    // "..".
    const auto path = (std::filesystem::path("/folder") / name.c_str()).lexically_normal();
    // With `at` no greater than `size`, the subtraction cannot wrap, whereas at + count could.
    if (!path.string().starts_with("/folder/") || at > size || count > size - at) std::abort();
  };
  std::istringstream io(std::string(data, data + size));
  std::vector<Archive> archives;
  std::vector<File> files;
  // What was read before a failure is checked too.
  if (ReadIndex(io, &archives)) ReadFiles(io, &files);
  for (const Archive& archive : archives) check(archive.name, archive.data_at, archive.appended);
  for (const File& file : files) check(file.path, file.data_at, file.size);
  return 0;
}
