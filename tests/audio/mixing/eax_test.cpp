/*
 * Checks the conversions between raw property blocks, named attributes, and the levels and reverb
 * parameters derived from them. Blocks of counting words show which word a name reaches, and that
 * writing undoes reading. The other tests pin down levels in millibels, hundredths of a decibel,
 * where half the amplitude is 2000 * log10(0.5) = -602. The version passed along decides which
 * names are accepted and which formulas apply.
 */
#include "audio/eax.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <numeric>
#include <tuple>
#include <utility>

namespace recomp::audio::eax {
namespace {

template <class T>
bool Set(Listener& listener, std::string_view name, int version, T value) {
  return ListenerAttribute(&listener, name, version, &value, true);
}

// A block whose words count from 1.
template <size_t kWords>
std::array<uint8_t, 4 * kWords> Numbered() {
  std::array<uint32_t, kWords> words;
  std::iota(words.begin(), words.end(), 1);
  return std::bit_cast<std::array<uint8_t, 4 * kWords>>(words);
}

// The word that an attribute gives; 0 if there is none of that name.
template <class T>
uint32_t Word(auto attribute, T properties, std::string_view name, int version) {
  // Three words leave room for the pans, which are vectors: the reflections pan starts at word 12,
  // and the next attribute at 15.
  std::array<uint32_t, 3> value{};
  attribute(&properties, name, version, value.data(), false);
  return value[0];
}

struct Place {
  const char* name;
  // The word's place in the block, counted from 1; 0 where that version has no such name.
  uint32_t in_eax2, in_eax3;
};

TEST(Eax, ListenerAttributesNameTheWordsOfTheBlocks) {
  Listener two, three;
  ReadListener2(Numbered<14>().data(), &two);
  ReadListener3(Numbered<28>().data(), &three);
  // The last two names must find nothing: one is in neither version, the other differs from "EAX2
  // room" in case alone.
  for (const Place& place : {Place{"EAX environment selection", 10, 1},
                             {"EAX2 environment size", 11, 2},
                             {"EAX2 environment diffusion", 12, 3},
                             {"EAX2 room", 1, 4},
                             {"EAX2 room HF", 2, 5},
                             {"EAX3 room LF", 0, 6},
                             {"EAX decay time", 4, 7},
                             {"EAX2 decay HF ratio", 5, 8},
                             {"EAX3 decay LF ratio", 0, 9},
                             {"EAX2 reflections", 6, 10},
                             {"EAX2 reflections delay", 7, 11},
                             {"EAX3 reflections pan", 0, 12},
                             {"EAX2 reverb", 8, 15},
                             {"EAX2 reverb delay", 9, 16},
                             {"EAX3 reverb pan", 0, 17},
                             {"EAX3 echo time", 0, 20},
                             {"EAX3 echo depth", 0, 21},
                             {"EAX3 modulation time", 0, 22},
                             {"EAX3 modulation depth", 0, 23},
                             {"EAX2 air absorption", 13, 24},
                             {"EAX3 HF reference", 0, 25},
                             {"EAX3 LF reference", 0, 26},
                             {"EAX2 room rolloff", 3, 27},
                             {"EAX2 flags", 14, 28},
                             {"EAX damping", 0, 0},
                             {"eax2 room", 0, 0}}) {
    EXPECT_EQ(Word(ListenerAttribute, two, place.name, 2), place.in_eax2) << place.name;
    EXPECT_EQ(Word(ListenerAttribute, three, place.name, 3), place.in_eax3) << place.name;
  }
  std::array<uint8_t, 56> block2;
  std::array<uint8_t, 112> block3;
  WriteListener2(two, block2.data());
  WriteListener3(three, block3.data());
  EXPECT_EQ(block2, Numbered<14>());
  // This also covers words that the table does not name, such as 13 and 14, the rest of a pan. As
  // float fields the counting words are odd values, so a conversion or a limit on the way would
  // show.
  EXPECT_EQ(block3, Numbered<28>());
}

TEST(Eax, SourceAttributesNameTheWordsOfTheBlocks) {
  Source two, three;
  ReadSource2(Numbered<13>().data(), &two);
  ReadSource3(Numbered<18>().data(), &three);
  for (const Place& place : {Place{"EAX2 sample direct", 1, 1},
                             {"EAX2 sample direct HF", 2, 2},
                             {"EAX2 sample room", 3, 3},
                             {"EAX2 sample room HF", 4, 4},
                             {"EAX2 sample obstruction", 6, 5},
                             {"EAX2 sample obstruction LF ratio", 7, 6},
                             {"EAX2 sample occlusion", 8, 7},
                             {"EAX2 sample occlusion LF ratio", 9, 8},
                             {"EAX2 sample occlusion room ratio", 10, 9},
                             {"EAX3 sample occlusion direct ratio", 0, 10},
                             {"EAX3 sample exclusion", 0, 11},
                             {"EAX3 sample exclusion LF ratio", 0, 12},
                             {"EAX2 sample outside volume HF", 11, 13},
                             {"EAX3 sample doppler factor", 0, 14},
                             {"EAX2 sample room rolloff", 5, 16},
                             {"EAX2 sample air absorption", 12, 17},
                             {"EAX2 sample flags", 13, 18}}) {
    EXPECT_EQ(Word(SourceAttribute, two, place.name, 2), place.in_eax2) << place.name;
    EXPECT_EQ(Word(SourceAttribute, three, place.name, 3), place.in_eax3) << place.name;
  }
  std::array<uint8_t, 52> block2;
  std::array<uint8_t, 72> block3;
  WriteSource2(two, block2.data());
  WriteSource3(three, block3.data());
  EXPECT_EQ(block2, Numbered<13>());
  // Word 15 of the larger block has no name in the table and is checked just here.
  EXPECT_EQ(block3, Numbered<18>());
}

TEST(Eax, FirstVersionSetsSeveralLevelsAtOnce) {
  const struct Block {
    uint32_t environment;
    float volume, decay_time, damping;
    bool operator==(const Block&) const = default;
  } given = {2, 0.25f, 8, 1};
  Listener listener;
  ReadListener1(reinterpret_cast<const uint8_t*>(&given), &listener);
  EXPECT_EQ(listener.room_hf, -454);
  // The volume 0.25 is 2000 * log10(0.25) = -1204, and a volume of 1 stands at about -398, which
  // together give -1602.
  EXPECT_EQ(listener.room, -1602);
  EXPECT_EQ(listener.reverb, 53 + 1301);
  EXPECT_FLOAT_EQ(listener.decay_hf_ratio, 1.2f);
  Block written;
  WriteListener1(listener, reinterpret_cast<uint8_t*>(&written));
  EXPECT_EQ(written, given);

  // 7 counts as 1, and 0 ends at a floor of -10000 instead of minus infinity.
  for (const auto& [volume, room] : {std::pair{7.f, -397}, {0.5f, -1000}, {0.f, -10000}}) {
    EXPECT_TRUE(Set(listener, "EAX effect volume", 1, volume));
    EXPECT_EQ(listener.room, room);
  }
  EXPECT_FALSE(Set(listener, "EAX2 room", 1, 0));
}

TEST(Eax, RoomSizeScalesWhatTheFlagsName) {
  // Index 30 must give the same as preset 0.
  Listener listener = Preset(30), expected = Preset(0);
  EXPECT_TRUE(Set(listener, "EAX2 environment size", 2, 15.f));
  expected.environment_size = 15;
  expected.decay_time *= 2;
  // The size doubles to 15, so times double and levels fall by 2000 * log10(2) = 602.
  expected.reflections -= 602;
  expected.reflections_delay *= 2;
  expected.reverb -= 602;
  expected.reverb_delay *= 2;
  EXPECT_EQ(listener, expected);

  listener.flags = expected.flags = kReverbScale | kEchoTimeScale | kModulationTimeScale;
  EXPECT_TRUE(Set(listener, "EAX2 environment size", 3, 3.75f));
  // Under version 3 a new size also moves the environment to 26; under version 2 it stayed.
  expected.environment = 26;
  expected.environment_size = 3.75f;
  // The size is now a quarter, and with these flags the reverb level follows 3000 * log10(4) =
  // 1806, no longer a factor of 2000. Decay time and reflections stay, as their flags are not set.
  expected.reverb += 1806;
  expected.echo_time = 0.075f;
  expected.modulation_time /= 4;
  EXPECT_EQ(listener, expected);
  EXPECT_TRUE(Set(listener, "EAX environment selection", 3, 25));
  EXPECT_EQ(listener, Preset(25));
}

TEST(Eax, LaterVersionsTakeTheReverbMixAsTheRoomLevel) {
  // The level is 10000 / 3 * log10(mix), so 0.5 gives -1003. 9 stops at 1000, which reads back as
  // 10^0.3 = 1.995, and the floor of -10000 reads back as 0 rather than 0.001.
  for (const auto& [mix, room, told] :
       {std::tuple{0.5f, -1003, 0.5}, {9.f, 1000, 1.995}, {-1.f, -10000, 0}}) {
    Source source;
    float value = mix;
    EXPECT_TRUE(SourceAttribute(&source, "EAX sample reverb mix", 2, &value, true));
    EXPECT_EQ(source, Source{.room = room});
    SourceAttribute(&source, "EAX sample reverb mix", 3, &value, false);
    EXPECT_NEAR(value, told, 5e-4);
  }
}

TEST(Eax, ThickAirShortensAndDampsTheRoom) {
  Listener listener = Preset(8);
  listener.air_absorption_hf = -100;
  const ReverbParams room = ToReverb(listener, 2);
  // The air costs the room 300 millibels under version 2, while version 1 leaves it at -1000.
  EXPECT_EQ(GainToMb(room.gain), -1300);
  EXPECT_EQ(GainToMb(ToReverb(listener, 1).gain), -1000);
  EXPECT_EQ(GainToMb(room.reflections_gain), -602);
  EXPECT_EQ(GainToMb(room.late_reverb_gain), -302);
  EXPECT_FLOAT_EQ(room.decay_time, 2.91f * 0.6f);
  EXPECT_FLOAT_EQ(room.decay_lf_ratio, 1.3f);
  EXPECT_FALSE(room.decay_hf_limit);
  EXPECT_FLOAT_EQ(MbToGain(-2000), 0.1f);
}

TEST(Eax, SourceLevelsAddUpInMillibels) {
  using Millibels = std::array<int32_t, 4>;
  // Occlusion of -1000 reaches the direct low band by a = 0.25. The room's low band takes the
  // larger of a + b - 1 and a * b, where b is the room ratio: 1.5 gives 0.75 and so -750, 0.5
  // gives 0.125 and so -125.
  const struct {
    // A direct level of 500 is cut to 0 in the low band, but the high band is summed before the
    // limit: 500 - 700 = -200.
    Source source;
    // Low and high band of the direct sound, then of the room, whose high band stands at -100 for
    // an untouched source.
    Millibels levels;
    // Beyond a distance of 1 the room loses 12 per unit: 48 at 5, and 108 at 10, where a rolloff
    // factor of 1 takes another 2000 * log10(10) = 2000. With flags at 0 that factor has no
    // effect.
    float distance = 1, air = 0;
    // Version 2 disregards occlusion_room_ratio: its case expects the same levels as the one that
    // leaves the ratio out.
    int version = 3;
  } cases[] = {
      {{}, {0, 0, 0, -100}},
      {{.direct = 500, .direct_hf = -700, .room = -50, .room_hf = -5}, {0, -200, -50, -155}},
      {{.obstruction = -1000, .obstruction_lf_ratio = 0.5f}, {-500, -1000, 0, -100}},
      {{.exclusion = -1000, .exclusion_lf_ratio = 0.5f}, {0, 0, -500, -1100}},
      {{.occlusion = -1000}, {-250, -1000, -750, -1600}},
      {{.occlusion = -1000, .occlusion_room_ratio = 0.5f}, {-250, -1000, -125, -600}},
      {{.occlusion = -1000, .occlusion_room_ratio = 0.5f}, {-250, -1000, -750, -1600}, 1, 0, 2},
      {{.room_rolloff_factor = 1}, {0, 0, -2108, -2208}, 10},
      {{}, {0, -200, -48, -848}, 5, -100},
      {{.room_rolloff_factor = 1, .flags = 0}, {0, 0, -48, -648}, 5, -100},
      {{.reverb_mix = 0.1f}, {0, 0, -3333, -3433}},
      {{.reverb_mix = 0}, {0, 0, -10000, -10000}},
  };
  for (const auto& c : cases) {
    const Levels l = SourceLevels(c.source, {.air_absorption_hf = c.air}, c.distance, 1, c.version);
    EXPECT_EQ((Millibels{GainToMb(l.direct_lf), GainToMb(l.direct_hf), GainToMb(l.room_lf),
                         GainToMb(l.room_hf)}),
              c.levels)
        << &c - cases;
  }
}

}  // namespace
}  // namespace recomp::audio::eax
