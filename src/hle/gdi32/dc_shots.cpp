/*
 * Writes the picture of a 16-bit surface context to a BMP file when the context is closed, once in
 * every so many closings as an environment setting says.
 */
#include <fstream>
#include <vector>

#include "base/bytes.h"
#include "base/little_endian.h"
#include "hle/gdi32/device_contexts.h"
#include "hle/shots.h"
#include "runtime/process/environment.h"

namespace recomp::gdi32 {
namespace {

// A 24-bit BMP file of 5-6-5 pixels.
std::vector<uint8_t> BitmapFile(const Pixels& pixels) {
  constexpr uint32_t kInfoSize = 40;
  constexpr uint32_t kHeadersSize = 14 + kInfoSize;
  const uint32_t width = pixels.w, height = pixels.h;
  // BMP rows are padded to a multiple of 4 bytes: 5 pixels take 15 bytes, padded to 16.
  const uint32_t row_size = (3 * width + 3) / 4 * 4;

  std::vector<uint8_t> file = {'B', 'M'};
  const uint32_t file_size = kHeadersSize + height * row_size;
  for (const uint32_t word : {file_size, 0u, kHeadersSize, kInfoSize, width, height}) {
    le::Append(file, word, 4);
  }
  le::Append(file, 1, 2);   // planes
  le::Append(file, 24, 2);  // bits
  // The header fields not written are zero, which for compression means plain RGB.
  file.resize(kHeadersSize);

  for (int y = pixels.h - 1; y >= 0; --y) {
    for (uint32_t x = 0; x < width; ++x) {
      const uint32_t pixel = Rd16(pixels.At(x, y));
      // Scales so that 31 becomes 255. The file wants blue, green, red.
      le::Append(file, (pixel & 31) * 255 / 31, 1);
      le::Append(file, (pixel >> 5 & 63) * 255 / 63, 1);
      le::Append(file, (pixel >> 11) * 255 / 31, 1);
    }
    le::Append(file, 0, row_size - 3 * width);
  }
  return file;
}

}  // namespace

void MaybeDumpDc(const Pixels& pixels) {
  static const int every = EnvInt("DC_SHOT_EVERY");
  static int count = 0;
  // Closings at other depths are counted too, so file numbers may skip.
  if (every <= 0 || ++count % every != 0 || pixels.bpp != 16) return;
  std::ofstream(hle::ShotPath("dc", count), std::ios::binary) << AsText(BitmapFile(pixels));
}

}  // namespace recomp::gdi32
