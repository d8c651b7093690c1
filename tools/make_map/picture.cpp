/*
 * Paints a generated map into an array of pixels and packs it as a PNG file, with zlib for the
 * compression and the checksums. The constructor does all the painting: first ground and roads,
 * then the objects over them, each cell through Fill, which finds its place in the picture.
 * WritePng reads the finished pixels and no longer needs the generator.
 */
#include "make_map/picture.h"

#include <zlib.h>

#include <array>
#include <fstream>
#include <string_view>

#include "random_map/footprint.h"

namespace qv::random_map {
namespace {

constexpr int32_t kUnit = 3;  // Pixels.

// For size 76 a level is (76 + 4) * 3 = 240 pixels wide, so the second one begins at pixel 240.
int32_t LevelWidth(int32_t size) {
  return (size + 4) * kUnit;
}

constexpr uint32_t kWater = 0x3060C0;
constexpr uint32_t kRiver = 0x60A0FF;
constexpr uint32_t kRock = 0x202020;
constexpr uint32_t kRoad = 0xF0E0B0;
constexpr uint32_t kPavedRoad = 0xFFFFFF;

constexpr std::array<uint32_t, 9> kTerrain{kWater,   0x60A040, 0xA09050, 0x507060, 0x705050,
                                           0xE0E8F0, 0xE0D080, 0x907050, 0x807080};

// Halves each channel: 0x60A040 becomes 0x305020. The mask clears the bit that the shift carries
// from one channel into the next.
uint32_t Darker(uint32_t colour) {
  return (colour >> 1) & 0x7F7F7F;
}

// Objects by what they mean to a player.
uint32_t ObjectColour(const Object& object) {
  const std::string_view kind = object.kind[0].name;
  if (object.army || kind == "random_monster") return 0xFF0000;
  if (kind == "town" || kind == "random_town") return 0xFF00FF;
  if (kind == "mine" || kind == "random_creature_dwelling") return 0xFF8000;
  if (kind == "subterranean_gate" || kind == "whirlpool" || kind == "shipyard") return 0x00FFFF;
  return 0xFFFF00;
}

bool IsScenery(const Object& object) {
  return object.kind[0].name == "decorative";
}

void AppendBigEndian(std::string& out, uint32_t value) {
  for (int shift = 24; shift >= 0; shift -= 8) out += static_cast<char>(value >> shift);
}

// The length counts the data alone, but the checksum covers the type as well, hence begin lies
// just after the length.
void AppendChunk(std::string& png, std::string_view type, std::string_view data) {
  AppendBigEndian(png, static_cast<uint32_t>(data.size()));
  const size_t begin = png.size();
  png += type;
  png += data;
  AppendBigEndian(png, static_cast<uint32_t>(crc32(0, reinterpret_cast<const Bytef*>(&png[begin]),
                                                   static_cast<uInt>(png.size() - begin))));
}

}  // namespace

MapPicture::MapPicture(const Generator& map)
    : map_(map),
      width_(map.levels_ * LevelWidth(map.size_)),
      height_((map.size_ + 2) * kUnit),
      pixels_(static_cast<size_t>(width_) * height_) {
  const std::vector<uint8_t> road = map.Roads();
  for (const Cell cell : map.cells_) {
    Fill(cell, road[cell] == 0 ? GroundOf(cell) : road[cell] == kRoadDirt ? kRoad : kPavedRoad);
  }
  for (const Object& object : map.objects) {
    if (object.removed || IsScenery(object)) continue;
    // An army takes one cell; other objects cover their footprint, of which cells off the map are
    // skipped.
    const Footprint* fp = object.army ? nullptr : &map.Foot(object.model);
    for (int32_t x = 0; x < (fp ? fp->w : 1); ++x) {
      for (int32_t y = 0; y < (fp ? fp->h : 1); ++y) {
        const Cell cell = map.At(object.r + x, object.c + y, object.lv);
        if (cell != kNoCell) Fill(cell, ObjectColour(object));
      }
    }
  }
}

// Blocked ground is dark, and so are the cells where zones meet.
MapPicture::Colour MapPicture::GroundOf(Cell cell) const {
  // Rock, water and rivers return before the table is reached, so they are never darkened.
  if (map_.rock_[cell]) return kRock;
  const uint8_t ground = map_.ground_[cell];
  if (ground == WATER) return kWater;
  if (IsRiver(ground)) return kRiver;
  const Colour colour = kTerrain[ground == kZoneGround ? map_.terrain_[map_.zone_[cell]] : ground];
  return Walkable(map_.state_[cell]) ? colour : Darker(colour);
}

// Turned upright, cells lie like bricks: two units wide, one high.
void MapPicture::Fill(Cell cell, Colour colour) {
  const int32_t r = map_.R(cell);
  const int32_t c = map_.C(cell);
  const int32_t half = map_.size_ / 2;
  // With size 76, cell (30, 32) of level 0 starts at x = (2 + 38) * 3 = 120 and y = (63 - 38) * 3
  // = 75. The next cell in c starts at 123, 78: half a brick to the right and one row down.
  const int32_t left = map_.L(cell) * LevelWidth(map_.size_) + (c - r + half) * kUnit;
  const int32_t top = (r + c + 1 - half) * kUnit;
  for (int32_t y = top; y < top + kUnit; ++y) {
    for (int32_t x = left; x < left + 2 * kUnit; ++x) pixels_[y * width_ + x] = colour;
  }
}

bool MapPicture::WritePng(const std::string& path) const {
  std::string rows;
  for (int32_t y = 0; y < height_; ++y) {
    rows += '\0';  // No filter.
    for (int32_t x = 0; x < width_; ++x) {
      const Colour colour = pixels_[y * width_ + x];
      for (const int shift : {16, 8, 0}) rows += static_cast<char>(colour >> shift);
    }
  }
  uLongf size = compressBound(rows.size());
  std::string packed(size, '\0');
  // Takes the room there is in size and leaves the packed length in it, to which the string is
  // then cut.
  compress(reinterpret_cast<Bytef*>(packed.data()), &size,
           reinterpret_cast<const Bytef*>(rows.data()), rows.size());
  packed.resize(size);

  std::string png = "\x89PNG\r\n\x1a\n";
  std::string header;
  AppendBigEndian(header, width_);
  AppendBigEndian(header, height_);
  // The length is given because the zeros would otherwise end the text.
  header += std::string_view("\x08\x02\0\0\0", 5);  // Eight bits each of red, green and blue.
  AppendChunk(png, "IHDR", header);
  AppendChunk(png, "IDAT", packed);
  AppendChunk(png, "IEND", {});
  std::ofstream out(path, std::ios::binary);
  out << png;
  return out.flush().good();
}

}  // namespace qv::random_map
