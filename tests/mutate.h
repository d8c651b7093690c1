// What a fuzzing program shares with mutate.cpp, which runs it as an ordinary test, and with
// seed_corpus.cpp.
#pragma once

#include <cstdint>
#include <vector>

// Every fuzzing program gives a few sound inputs to start from.
std::vector<std::vector<uint8_t>> FuzzSeeds();
