// Empty stages that keep the sequence whole while their files are written. Each goes when its own
// source file lands, and this file with the last of them.

#include "random_map/generator/state.h"

namespace qv::random_map {

// sea_contents.cpp
void Generator::FillIslet(int32_t, Cell) {}
void Generator::PlaceShipyard(int32_t, bool) {}
void Generator::FillSea() {}
void Generator::PlaceWaterArmy(Cell, int32_t) {}
void Generator::FillWaterDecor() {}

// roads.cpp
void Generator::MakePaths() {}

// towns.cpp
void Generator::FillZones() {}
void Generator::FillStartZone(int32_t, int32_t, Cell) {}
Cell Generator::ZoneCentreCell(int32_t) const {
  return kNoCell;
}
bool Generator::Reaches(int32_t, Cell, const Cells&) const {
  return false;
}

// contents.cpp
void Generator::FillContents() {}
void Generator::FillStart(int32_t, Cell) {}
void Generator::FillNeutral(int32_t, int32_t) {}
void Generator::FillExtra(int32_t, int32_t) {}
void Generator::FillMore(int32_t) {}
void Generator::PlaceCaveTown(int32_t) {}
int32_t Generator::Shore(int32_t) const {
  return 0;
}

// obelisks.cpp
void Generator::PlaceLighthouse() {}
void Generator::PlaceObelisks() {}

// obstacles.cpp
bool Generator::PlaceObstacle(Cell, uint8_t, const Pool&, bool, bool) {
  return false;
}
void Generator::FillForests() {}
void Generator::FillInterior(double) {}
Pool Generator::InteriorPool(uint8_t) const {
  return {};
}
bool TreeLike(std::string_view) {
  return false;
}

// decorations.cpp
void Generator::FillRuins() {}
void Generator::FillDecor() {}
bool Generator::PlaceDecor(Cell, const Pool&, bool) {
  return false;
}
Pool Generator::DecorPool(const Models&, bool) const {
  return {};
}

}  // namespace qv::random_map
