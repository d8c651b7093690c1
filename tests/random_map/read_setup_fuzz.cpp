// Feeds map files to the settings reader. Most inputs are payloads, so that the fuzzer needn't find
// its way through the compression; the others are whole files.
#include <cstdlib>

#include "mutate.h"
#include "random_map/container.h"
#include "random_map/generator.h"
#include "random_map/map_settings.h"
#include "random_map/synthetic_catalog.h"

using namespace qv::random_map;

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  constexpr size_t kMapHead = 15;
  MapSetup setup;
  setup.players = {{.human = true, .faction = kLife, .hero = 0}, {.team = 0}, {}};
  GeneratedMap map;
  std::vector<uint8_t> payload;
  if (!GenerateMap(SyntheticCatalog(), setup, map, nullptr, nullptr) ||
      !Gunzip(&map.file[kMapHead], map.file.size() - kMapHead, payload, 1)) {
    std::abort();
  }
  payload.resize(2000);  // The settings stand at the start.
  payload.insert(payload.begin(), 1);
  return {payload};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  std::vector<uint8_t> file(data + 1, data + size);
  if (data[0] % 8 != 0 && !PackScenario(file, file)) std::abort();

  MapSetup setup;
  if (ReadSetup(SyntheticCatalog(), file, setup)) DescribeSetup(SyntheticCatalog(), setup);
  return 0;
}
