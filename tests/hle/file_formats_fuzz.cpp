// Feeds bytes to the readers of what lies in an executable or beside the game.
#include <cstdint>
#include <cstdlib>
#include <sstream>
#include <string>

#include "hle/advapi32/registry.h"
#include "hle/kernel32/resources.h"
#include "hle/version/version_block.h"

using namespace recomp;

// Success means getting through: the readers may refuse an input but must not crash.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const ResourceDirectory resources({data, size});
  for (const auto& type : resources.Entries(0)) {
    // The offset comes from the input itself, so Entries has to bear whatever it says.
    if (type.IsDirectory()) resources.Entries(type.Offset());
    resources.FindResourceImpl(type.key, "", 1033);
  }

  for (const char* path : {"", "\\StringFileInfo\\040904b0\\FileVersion", "a"}) {
    const auto value = VersionLookup({data, size}, path);
    // An offset equal to size is allowed, being the end of the data.
    if (value && value->offset > size) std::abort();
  }

  std::istringstream file(std::string(reinterpret_cast<const char*>(data), size));
  Registry registry;
  registry.Read(file);
  return 0;
}
