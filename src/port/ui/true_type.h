// The fonts that are compiled into the program (fonts/), for text that the game's own cannot show.
// For any thread.
#pragma once

#include <cstdint>
#include <vector>

namespace qv::app_ui {

inline constexpr int kSubpixels = 64;

struct Glyph {
  int w = 0, h = 0;
  int x = 0, y = 0;         // from the pen on the baseline to the top left corner
  int advance = 0;          // in subpixels
  std::vector<uint8_t> px;  // coverage, row by row
};

// In ems.
struct FaceMetrics {
  float ascender = 0;
  float span = 0;  // from the ascender to the descender
};
FaceMetrics MetricsOf(bool bold);

// From the text face, else from a face of symbols, else the shape for a missing glyph. `em` is in
// pixels. The glyph lasts as long as the process.
const Glyph& GlyphOf(bool bold, float em, uint32_t code_point);

}  // namespace qv::app_ui
