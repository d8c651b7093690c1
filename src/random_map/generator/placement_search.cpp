// Finds a place for an object near a cell of its zone.

#include <algorithm>
#include <cmath>
#include <numeric>

#include "random_map/footprint.h"
#include "random_map/generator/state.h"

namespace qv::random_map {

// Ranks the open cells of a zone by distance from a target plus a random share, and lets TryPlace
// test the best ones in turn. On success the object's index and its entry cells come back; Add
// stores both in `items_`, from which MakePaths later leads a path to the object. AddAnywhere
// takes a random open cell as the target. On failure PlaceNear logs the model and returns -1 with
// no cells claimed, though its random draws are spent.
int32_t Generator::PlaceNear(std::string_view model, int32_t z, Cell target, double spread,
                             const MakeAt& make, const Accept& validate, Cells& entries) {
  constexpr size_t kTries = 400;
  const Footprint& fp = Foot(model);
  const int32_t target_row = R(target);
  const int32_t target_column = C(target);

  // Every open cell takes its draw, whatever the spread.
  struct Candidate {
    double score;
    Cell cell;
  };
  std::vector<Candidate> cand;
  for (const Cell cell : zone_cells_[z]) {
    if (state_[cell] != FREE) continue;
    const int32_t dr = R(cell) - target_row;
    const int32_t dc = C(cell) - target_column;
    const double distance = std::sqrt(static_cast<double>(dr * dr + dc * dc));
    // The spread lets farther cells win at times: with a spread of 5, a cell 3 away scores from 3
    // to 8 and can lose to one 6 away.
    cand.push_back({distance + rng_.Uniform(0, spread), cell});
  }
  // Only the best are tried. Cells are listed by index, so that it settles ties as the order of the
  // list does.
  const size_t tries = std::min(kTries, cand.size());
  // Sorts just the front part that will be tried. partial_sort is not stable, so equal scores need
  // the cell index to give the same order with every library.
  std::partial_sort(cand.begin(), cand.begin() + tries, cand.end(),
                    [](const Candidate& a, const Candidate& b) {
                      return a.score != b.score ? a.score < b.score : a.cell < b.cell;
                    });

  for (size_t i = 0; i < tries; ++i) {
    // Centres the footprint on the candidate: with w = 3 the corner lies one row before it.
    const int32_t r0 = R(cand[i].cell) - fp.w / 2;
    const int32_t c0 = C(cand[i].cell) - fp.h / 2;
    if (!TryPlace(fp, r0, c0, z, entries)) continue;
    // TryPlace has already claimed the cells, so a rejected place must be undone before the next
    // attempt overwrites `undo_`. A null `validate` accepts every place.
    if (validate && !validate(entries)) {
      Undo();
      continue;
    }
    objects.push_back(make(r0, c0));
    // Makers such as MakeTown leave the level at 0, so it is set here for all of them.
    objects.back().lv = ZoneLevel(z);
    return static_cast<int32_t>(objects.size()) - 1;
  }
  log.push_back("zone " + std::to_string(z) + ": no room for " + std::string(model));
  return -1;
}

int32_t Generator::PlaceNear(std::string_view model, int32_t z, Cell target, double spread,
                             Cells& entries) {
  const MakeAt make = [&](int32_t r, int32_t c) { return MakeObject(model, r, c, ZoneLevel(z)); };
  return PlaceNear(model, z, target, spread, make, nullptr, entries);
}

// The guard is merely noted as a level; MakePaths posts the monster once the path to the object is
// known.
bool Generator::Add(int32_t z, std::string_view model, Cell near, double spread, int32_t guard) {
  Cells entries;
  const int32_t index = PlaceNear(model, z, near, spread, entries);
  if (index < 0) return false;
  items_[z].push_back({std::move(entries), guard, index});
  return true;
}

void Generator::AddAnywhere(int32_t z, std::string_view model, int32_t guard) {
  const Cell near = Far(z);
  Add(z, model, near, 5.0, guard);
}

Cells Generator::OpenCells(int32_t z) const {
  Cells open;
  std::copy_if(zone_cells_[z].begin(), zone_cells_[z].end(), std::back_inserter(open),
               [&](Cell cell) { return state_[cell] == FREE; });
  return open;
}

Cell Generator::RandomSpot(int32_t z) {
  Cells free = OpenCells(z);
  // Shuffles the whole list though one cell is used. A single Choice would use fewer draws and so
  // change everything drawn afterwards.
  rng_.Shuffle(free);
  return free.empty() ? kNoCell : free.front();
}

Cell Generator::Far(int32_t z) {
  const Cell spot = RandomSpot(z);
  // A full zone still yields its hub as a target; PlaceNear then finds no open cell and logs the
  // failure.
  return spot == kNoCell ? hubs_[z] : spot;
}

}  // namespace qv::random_map
