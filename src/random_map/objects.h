// The objects section of a map file.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace qv::random_map {

struct ObjectKind {
  uint16_t id = 0;
  std::string_view name;
};

// One object of a map file. The views must outlive the encoding.
struct MapObject {
  int32_t row = 0;
  int32_t column = 0;
  int32_t level = 0;       // 0 surface, 1 underground.
  bool army = false;       // An army has neither model nor kinds: its body says everything.
  std::string_view model;  // In the game's own letter case.
  std::array<ObjectKind, 3> kind;
  std::vector<uint8_t> body;  // Made by the functions of bodies.h; never empty.
};

// Appends the objects section to `bytes`. False, with nothing appended, when any object is out of
// range.
bool AppendObjects(uint16_t size, int32_t levels, std::span<const MapObject> objects,
                   std::vector<uint8_t>& bytes);

}  // namespace qv::random_map
