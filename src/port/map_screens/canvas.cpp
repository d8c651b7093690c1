#include "port/map_screens/canvas.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

namespace qv::random_map {
namespace {

constexpr uint32_t kOpaque = 255;

void Blend(Image& image, int32_t x, int32_t y, uint32_t color, uint32_t opacity) {
  if (opacity == 0 || !image.Holds(x, y)) return;
  const uint32_t old = image.At(x, y);
  uint32_t mixed = kOpaque << 24;
  for (const int shift : {16, 8, 0}) {
    const uint32_t sum =
        opacity * (color >> shift & 0xFF) + (kOpaque - opacity) * (old >> shift & 0xFF);
    mixed |= sum / kOpaque << shift;
  }
  image.At(x, y) = mixed;
}

// How much of a pixel the ring covers, up to kOpaque.
uint32_t Cover(int32_t x, int32_t y, const Disc& disc, int32_t inner) {
  const float dx = static_cast<float>(x - disc.x) + 0.5f,
              dy = static_cast<float>(y - disc.y) + 0.5f;
  const float distance = std::sqrt(dx * dx + dy * dy);
  const float cover = std::clamp(static_cast<float>(disc.radius) - distance + 0.5f, 0.0f, 1.0f) *
                      std::clamp(distance - static_cast<float>(inner) + 0.5f, 0.0f, 1.0f);
  return static_cast<uint32_t>(cover * kOpaque + 0.5f);
}

template <class Mask>
void BlitThrough(Image& image, const Image& picture, int32_t left, int32_t top, Mask mask) {
  const Rect area =
      Intersection({left, top, left + picture.w, top + picture.h}, Rect{0, 0, image.w, image.h});
  for (int32_t y = area.top; y < area.bottom; ++y) {
    for (int32_t x = area.left; x < area.right; ++x) {
      const uint32_t pixel = picture.At(x - left, y - top);
      Blend(image, x, y, pixel, (pixel >> 24) * mask(x, y) / kOpaque);
    }
  }
}

}  // namespace

Line::Line(const Font& font_, FontText text_, int32_t most) : font(&font_), text(std::move(text_)) {
  int64_t rest = font->Width(text);
  while (rest > most && text.bytes.size() > 1) {
    rest -= font->Width({std::string(1, text.bytes.back())});
    text.bytes.pop_back();
    cut = true;
  }
  width = static_cast<int32_t>(std::clamp<int64_t>(rest, 0, kWidest));  // a font may be damaged
}

std::vector<Line> Wrap(const Font& font, const FontText& text, int32_t width) {
  std::vector<Line> lines;
  FontText line;
  int64_t line_width = 0;
  const int64_t space = font.Width({" "});
  for (size_t start = 0; start <= text.bytes.size();) {
    const size_t end = std::min(text.bytes.find(' ', start), text.bytes.size());
    const FontText word = {text.bytes.substr(start, end - start)};
    start = end + 1;
    const int64_t joined = line_width + space + font.Width(word);
    if (!line.bytes.empty() && joined <= width) {
      line += AsItIs(" ") + word;
      line_width = joined;
      continue;
    }
    if (!line.bytes.empty()) lines.emplace_back(font, line);
    line = word;
    line_width = font.Width(word);
  }
  if (!line.bytes.empty()) lines.emplace_back(font, line);
  return lines;
}

void Canvas::Fill(const Rect& area, uint32_t color) {
  image.Fill(area.left, area.top, area.width(), area.height(), color);
}

void Canvas::Frame(const Rect& area, uint32_t color, int32_t inset) {
  const int32_t left = area.left + inset, top = area.top + inset;
  const int32_t right = area.right - inset, bottom = area.bottom - inset;
  Fill({left, top, right, top + 1}, color);
  Fill({left, bottom - 1, right, bottom}, color);
  Fill({left, top, left + 1, bottom}, color);
  Fill({right - 1, top, right, bottom}, color);
}

void Canvas::Plate(const Rect& area, uint32_t face, uint32_t frame) {
  Fill(area, face);
  Frame(area, frame);
}

void Canvas::Ring(const Disc& disc, int32_t inner, uint32_t color) {
  const int32_t reach = disc.radius + 1;
  for (int32_t y = disc.y - reach; y <= disc.y + reach; ++y) {
    for (int32_t x = disc.x - reach; x <= disc.x + reach; ++x) {
      Blend(image, x, y, color, Cover(x, y, disc, inner));
    }
  }
}

void Canvas::Blit(const Image& picture, int32_t x, int32_t y) {
  BlitThrough(image, picture, x, y, [](int32_t, int32_t) { return kOpaque; });
}

void Canvas::BlitInDisc(const Image& picture, int32_t x, int32_t y, const Disc& disc) {
  BlitThrough(image, picture, x, y, [&](int32_t px, int32_t py) { return Cover(px, py, disc, 0); });
}

void Canvas::Write(const Line& line, int32_t x, int32_t y, uint32_t ink, bool shadow) {
  line.font->Draw(image, x, y, line.text, ink, shadow);
  labels.push_back({{x, y, x + line.width, y + line.font->line()}, line, ink});
}

void Canvas::WriteBetween(const Line& line, int32_t left, int32_t right, int32_t y, uint32_t ink) {
  Write(line, left + (right - left - line.width) / 2, y, ink);
}

}  // namespace qv::random_map
