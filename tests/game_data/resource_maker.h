// Archives, tables and layered pictures for tests.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace recomp::test {

// Writes the low byte first and drops what lies above the given count: Number(0x0102, 2) gives the
// bytes 02 01, and Number(0x10001, 2) gives 01 00. At most 8 bytes can be asked for, since a shift
// by 64 is undefined.
inline std::string Number(uint64_t value, int bytes) {
  std::string out;
  for (int i = 0; i < bytes; ++i) out += static_cast<char>(value >> (8 * i));
  return out;
}

// The length takes two bytes, so a text above 65535 bytes would get a wrong count.
inline std::string Counted(const std::string& text) {
  return Number(text.size(), 2) + text;
}

struct Entry {
  std::string name;
  std::string data;
  std::string alias = {};
};

// The directory follows the data. Its position and those of the entries count from the start of
// the file, hence the 8 for the signature and the position itself.
inline std::string Archive(const std::vector<Entry>& entries) {
  std::string stored;
  std::string directory = Number(entries.size(), 4);
  for (const Entry& e : entries) {
    directory += Number(8 + stored.size(), 4) + Number(e.data.size(), 4) + std::string(8, '?') +
                 Counted(e.name) + Counted("unused") + Counted(e.alias) + "????";
    stored += e.data;
  }
  return "QVR\5" + Number(8 + stored.size(), 4) + stored + directory;
}

inline std::string Table(const std::vector<std::vector<std::string>>& rows) {
  std::string table = Number(rows.size(), 4);
  for (const auto& row : rows) {
    table += Number(row.size(), 2);
    for (const std::string& cell : row) table += Counted(cell);
  }
  return table;
}

struct MadeLayer {
  struct Run {
    uint16_t first, end;
    uint32_t offset;
  };
  std::string name;
  int32_t w = 0, h = 0;
  std::vector<Run> runs = {};
  std::string planes = {};
  std::vector<uint32_t> palette = {0x101112, 0x202122, 0x303132};
  uint8_t format = 0;
  uint16_t flags = 0;
};

// Every pixel has the colour 0xFF202122.
inline MadeLayer Solid(const std::string& name, uint16_t w, uint16_t h) {
  // The rows share offset 0 and thus one row of w bytes, each the palette index 1.
  return {name, w, h, std::vector<MadeLayer::Run>(h, {0, w, 0}), std::string(w, 1)};
}

inline std::string Sheet(const std::vector<MadeLayer>& layers) {
  constexpr int32_t kLeft = -3, kTop = 700;
  std::string sheet = Number(layers.size(), 2);
  for (const MadeLayer& layer : layers) {
    sheet += Number(layer.palette.size(), 2) + Number(layer.flags, 2);
    for (const uint32_t rgb : layer.palette) sheet += Number(rgb, 3);
    sheet += Counted(layer.name) + Number(layer.format, 1);
    // The order is left, top, right, bottom. The left edge of -3 is written as FD FF FF FF.
    for (const int32_t edge : {kLeft, kTop, kLeft + layer.w, kTop + layer.h}) {
      sheet += Number(static_cast<uint32_t>(edge), 4);
    }
    for (const auto& run : layer.runs) {
      sheet += Number(run.first, 2) + Number(run.end, 2) + Number(run.offset, 4);
    }
    sheet += layer.planes;
  }
  return sheet;
}

}  // namespace recomp::test
