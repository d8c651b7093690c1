// The cells that a path search has reached, with their best costs and predecessors. Searches are
// many and short, so that Begin forgets the last one without touching every cell.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

#include "random_map/generator/grid.h"

namespace qv::random_map {

class SearchTable {
 public:
  void Begin(size_t cells) {
    if (entries_.size() != cells) {
      entries_.assign(cells, Entry{});
      search_ = 0;
    }
    ++search_;
  }

  // Infinite for a cell that has not been reached.
  double Cost(Cell cell) const {
    const Entry& entry = entries_[cell];
    return entry.search == search_ ? entry.cost : std::numeric_limits<double>::infinity();
  }

  void Reach(Cell cell, double cost, Cell from) { entries_[cell] = {cost, from, search_}; }

  // From `end` back to the search's start, whose predecessor is kNoCell.
  Cells PathBack(Cell end) const {
    Cells path;
    for (Cell cell = end; cell != kNoCell; cell = entries_[cell].from) path.push_back(cell);
    return path;
  }

 private:
  struct Entry {
    double cost = 0;
    Cell from = kNoCell;
    uint32_t search = 0;
  };

  std::vector<Entry> entries_;
  uint32_t search_ = 0;
};

}  // namespace qv::random_map
