/*
 * Makes or updates a map file on a worker and reports back through a shared Job. StartJob returns
 * the Job at once, while the worker generates the map, writes it and logs the result. Finish then
 * stores the outcome and wakes the game. The holder may ask for a cancel meanwhile, and should
 * read the result only once done is set.
 */
#include "port/map_screens/job.h"

#include <SDL3/SDL_timer.h>

#include <cstdio>
#include <filesystem>
#include <utility>

#include "port/game/wake.h"
#include "port/map_screens/reason.h"
#include "port/worker.h"
#include "random_map/generator.h"
#include "random_map/storage.h"
#include "runtime/process/log.h"

namespace qv {
namespace {

using random_map::FontText;

bool MakeMap(const random_map::Catalog& catalog, const random_map::MapSetup& setup,
             const std::string& path, bool replace, const std::atomic<bool>& cancel,
             std::string& error) {
  const uint64_t start = SDL_GetTicks();
  random_map::GeneratedMap map;
  bool ok = GenerateMap(catalog, setup, map, &error, &cancel);
  // A cancel that comes after generating still prevents the write; once writing has begun it has
  // no effect.
  if (ok && cancel) {
    ok = false;
    error = "cancelled";
  }
  ok = ok && (replace ? random_map::ReplaceFile : random_map::WriteNewFile)(path, map.file, &error);
  // Runs after failures and cancels too, on the folder of the target file.
  random_map::RemoveUnfinishedMaps(std::filesystem::path(path).parent_path());

  const char* const success = replace ? "updated" : "made";
  std::printf("qv: random map: seed %u, size %d, %zu players: %s (%llu ms, %d attempts) %s\n",
              setup.seed, setup.size, setup.players.size(), ok ? success : error.c_str(),
              recomp::Printable(SDL_GetTicks() - start), map.attempts, ok ? path.c_str() : "");
  return ok;
}

void Finish(Job& job, bool ok, FontText message) {
  job.ok = ok;
  job.message = std::move(message);
  // Set last, because TakeFinishedJob reads ok and message as soon as it sees this.
  job.done = true;
  WakeIdleGame();
}

}  // namespace

std::shared_ptr<Job> StartJob(const random_map::Catalog& catalog, const random_map::MapSetup& setup,
                              const std::string& host_path, bool replace,
                              const random_map::Locale& locale) {
  const auto job = std::make_shared<Job>();
  FontText success = locale.Text(replace ? "Updated" : "Created") + FontText{" " + TitleOf(setup)};
  if (!replace) success += FontText{": "} + locale.Text("it is at the top of the list.");
  const auto fail = [job, locale](const std::string& why) {
    Finish(*job, false,
           locale.Text("Could not create the map:") + FontText{" "} + Reason(locale, why));
  };
  // Everything is copied except the catalog, which must outlive the work. The copied pointer keeps
  // the Job alive.
  const auto work = [=, &catalog] {
    std::string error;
    if (!MakeMap(catalog, setup, host_path, replace, job->cancel, error)) return fail(error);
    Finish(*job, true, success);
  };
  StartWorker("random map", work, fail);
  return job;
}

}  // namespace qv
