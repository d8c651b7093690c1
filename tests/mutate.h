#pragma once

#include <cstdint>
#include <vector>

// Every fuzzing program gives a few sound inputs to start from.
std::vector<std::vector<uint8_t>> FuzzSeeds();
