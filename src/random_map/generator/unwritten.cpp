// Empty stages that keep the sequence whole while their files are written. Each goes when its own
// source file lands, and this file with the last of them.

#include "random_map/footprint.h"
#include "random_map/generator/state.h"
#include "random_map/tiles.h"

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

// map_objects.cpp
Object Generator::MakeObject(std::string_view, int32_t, int32_t, int32_t) const {
  return {};
}
Object Generator::MakeTown(int32_t, int32_t, int32_t, int32_t, int32_t) const {
  return {};
}
Object Generator::MakeMonster(int32_t, Cell) const {
  return {};
}
uint16_t TypeId(std::string_view, uint16_t fallback) {
  return fallback;
}

// obelisks.cpp
void Generator::PlaceLighthouse() {}
void Generator::PlaceObelisks() {}

// placement.cpp
const Footprint& Generator::Foot(std::string_view) const {
  throw Failure{"not written"};
}
bool Generator::TryPlace(const Footprint&, int32_t, int32_t, int32_t, Cells&) {
  return false;
}
void Generator::Undo() {}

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

// placement_search.cpp
int64_t Generator::PlaceNear(std::string_view, int32_t, Cell, double, const MakeAt&, const Accept&,
                             Cells&) {
  return -1;
}
int64_t Generator::PlaceNear(std::string_view, int32_t, Cell, double, Cells&) {
  return -1;
}
void Generator::Add(int32_t, std::string_view, Cell, double, int32_t) {}
Cell Generator::RandomSpot(int32_t) {
  return kNoCell;
}
Cell Generator::Far(int32_t) {
  return kNoCell;
}

}  // namespace qv::random_map
