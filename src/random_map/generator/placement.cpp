// Claims the cells that an object covers and those from which it is entered.

#include "random_map/catalog.h"
#include "random_map/generator/state.h"

namespace qv::random_map {

const Footprint& Generator::Foot(std::string_view model) const {
  const Footprint* fp = cat_.Find(model);
  if (!fp) throw Failure{"no footprint for " + std::string(model)};
  return *fp;
}

bool Generator::TryPlace(const Footprint& fp, int32_t r0, int32_t c0, int32_t z, Cells& entries) {
  const int32_t lv = ZoneLevel(z);
  const auto covered = [&](int32_t x, int32_t y) {
    return x >= 0 && x < fp.w && y >= 0 && y < fp.h;
  };

  // From here to the first change a misfit leaves everything as it was, `undo_` included.
  Cells cells;
  for (int32_t y = 0; y < fp.h; ++y) {
    for (int32_t x = 0; x < fp.w; ++x) {
      const Cell cell = At(r0 + x, c0 + y, lv);
      if (cell == kNoCell || zone_[cell] != z || state_[cell] != FREE) return false;
      cells.push_back(cell);
    }
  }
  // Objects never touch each other, not even diagonally. Walls and kept ways may lie beside them.
  for (int32_t x = -1; x <= fp.w; ++x) {
    for (int32_t y = -1; y <= fp.h; ++y) {
      const Cell cell = covered(x, y) ? kNoCell : At(r0 + x, c0 + y, lv);
      if (cell != kNoCell && (state_[cell] == BLOCK || state_[cell] == OCC)) return false;
    }
  }
  entries.clear();
  for (const auto& [x, y] : fp.entry) {
    if (covered(x, y)) continue;
    const Cell cell = At(r0 + x, c0 + y, lv);
    if (cell == kNoCell || zone_[cell] != z) continue;
    if (state_[cell] == FREE || state_[cell] == RES) entries.push_back(cell);
  }
  if (!fp.entry.empty() && entries.empty()) return false;

  undo_.clear();
  for (const Cell cell : cells) undo_.emplace_back(cell, state_[cell]);
  for (const Cell cell : entries) undo_.emplace_back(cell, state_[cell]);
  for (size_t i = 0; i < cells.size(); ++i) state_[cells[i]] = fp.blocked[i] ? BLOCK : OCC;
  for (const Cell cell : entries) state_[cell] = RES;
  return true;
}

// Takes back the last successful TryPlace.
void Generator::Undo() {
  for (auto entry = undo_.rbegin(); entry != undo_.rend(); ++entry) {
    state_[entry->first] = entry->second;
  }
}

}  // namespace qv::random_map
