// Models that several stages place.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace qv::random_map {

// Each town has a left-hand and a right-hand form; their gates face different ways.
using TownForms = std::array<std::string_view, 2>;
inline constexpr std::array<TownForms, 6> kFactionTown{{
    {"castle.Haven.Fort", "castle.Haven.Fort R"},
    {"castle.Academy.Fort", "castle.Academy.Fort R"},
    {"castle.Necropolis.Fort", "castle.Necropolis.fort r"},
    {"castle.Asylum.Fort", "castle.Asylum.Fort R"},
    {"castle.Preserve.fort", "castle.Preserve.fort r"},
    {"castle.Stronghold.fort", "castle.Stronghold.fort r"},
}};
inline constexpr TownForms kRandomTown{"castle.Random Town", "castle.Random Town R"};

// A negative faction stands for a town that the game chooses.
constexpr std::string_view TownModel(int32_t faction, int32_t variant) {
  return faction < 0 ? kRandomTown[variant] : kFactionTown[faction][variant];
}

// A mine's left-hand and right-hand forms. Every player needs the first two from the start.
using Mine = std::array<std::string_view, 2>;
inline constexpr Mine kSawmill{"mine.Sawmill", "mine.Sawmill R"};
inline constexpr Mine kOrePit{"mine.ore pit", "mine.Ore Pit R"};

// Random monsters by strength, from level 1.
inline constexpr std::array<std::string_view, 5> kMonster{
    "", "Random creatures.RandomLv1", "Random creatures.RandomLv2", "Random creatures.RandomLv3",
    "Random creatures.RandomLv4"};

}  // namespace qv::random_map
