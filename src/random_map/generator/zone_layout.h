// Where zones lie, before they take their cells.
#pragma once

#include <cstdint>
#include <vector>

#include "random_map/generator/grid.h"
#include "random_map/generator/random.h"

namespace qv::random_map {

struct Template;

struct TemplateLayout {
  std::vector<Pt> centres;    // By template zone.
  std::vector<double> power;  // Head starts in the contest for cells.
};

// Zones that the template gives no place are laid out by their links and sizes.
TemplateLayout TemplateZones(const Template& tpl, Rng& rng);

// The players' zones when there is no template: evenly around the middle.
std::vector<Pt> StartRing(int32_t players, Rng& rng);

// Adds `count` centres, each as far from all the others as many random tries can find.
void Scatter(int32_t count, std::vector<Pt>& centres, Rng& rng);

}  // namespace qv::random_map
