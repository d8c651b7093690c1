// Under libFuzzer, puts a fuzzing program's seeds into the corpus folder, which is its last
// argument.
#include <filesystem>
#include <string>

#include "file_contents.h"
#include "mutate.h"

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
  const std::filesystem::path corpus = (*argv)[*argc - 1];
  if (!std::filesystem::is_directory(corpus)) return 0;
  int number = 0;
  for (const std::vector<uint8_t>& seed : FuzzSeeds()) {
    recomp::test::PutContents(corpus / ("seed-" + std::to_string(++number)),
                              std::string(seed.begin(), seed.end()));
  }
  return 0;
}
