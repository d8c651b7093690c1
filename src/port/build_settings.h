// What whoever builds Kestrune decides: cmake/BuildSettings.cmake has the variables. By default
// addresses lie under the reserved name kestrune.invalid, so that no real host is asked.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace qv {

struct BuildSettings {
  // The SHA-256 digests of the executables that the built-in translation fits; none accepts any.
  std::vector<std::string> game_digests;

  // Where the list of translations and the packs lie. Without a final slash.
  std::string translations_url;

  // The program's repository: its web page, and its place in the host's release interface. Without
  // a final slash.
  std::string repository_url;
  std::string repository_api_url;

  std::string support_url;

  struct Pack {
    std::string sha256;
    uint64_t size = 0;
  };
  std::map<std::string, Pack> packs;  // the built-in translation packs, by language code
};

// Tests change them, before they start what reads them.
BuildSettings& Build();

}  // namespace qv
