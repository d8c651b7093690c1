// Generates a map and writes its file in the background, while the game goes on.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "port/texts/locale.h"
#include "random_map/catalog.h"
#include "random_map/map_settings.h"

namespace qv {

struct Job {
  std::atomic<bool> cancel = false;
  std::atomic<bool> done = false;  // the rest may be read from then on
  bool ok = false;                 // the file was written, even if Cancel came after that
  random_map::FontText message;    // for the panel
};

// Without `replace` an existing file stays, and the job fails. The catalogue has to last. Wakes the
// game at its end.
std::shared_ptr<Job> StartJob(const random_map::Catalog& catalog, const random_map::MapSetup& setup,
                              const std::string& host_path, bool replace,
                              const random_map::Locale& locale);

}  // namespace qv
