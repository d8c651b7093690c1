/*
 * Draws shapes, pictures and lines of text into an image, and records each written line with its
 * place and ink. A text is first measured and cut by Line's constructor, or split into lines by
 * Wrap, before Write draws it. Soft round edges come from Coverage, which Ring and Blit share to
 * turn a pixel's distance from a centre into an opacity.
 */
#include "port/map_screens/canvas.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "port/ui/shapes.h"
#include "port/ui/writer.h"

namespace qv::random_map {
namespace {

constexpr uint32_t kOpaque = 255;

// How much of a pixel the ring covers, up to kOpaque.
uint32_t Coverage(int32_t x, int32_t y, const Disc& disc, int32_t inner) {
  // Measured from the middle of the pixel, so the disc's centre lies on the corner between four
  // pixels and the shape comes out symmetric.
  const float dx = static_cast<float>(x - disc.x) + 0.5f,
              dy = static_cast<float>(y - disc.y) + 0.5f;
  const float distance = std::sqrt(dx * dx + dy * dy);
  // The first factor fades the outer edge and the second the inner one, each over one pixel. With
  // radius 10, a distance of 10 gives 0.5 and so 128. An `inner` of 0 leaves no hole, as the
  // nearest pixel is already about 0.7 away.
  const float cover = std::clamp(static_cast<float>(disc.radius) - distance + 0.5f, 0.0f, 1.0f) *
                      std::clamp(distance - static_cast<float>(inner) + 0.5f, 0.0f, 1.0f);
  return static_cast<uint32_t>(cover * kOpaque + 0.5f);
}

}  // namespace

Line::Line(const Font& font_, FontText text_, int32_t most) : font(&font_), text(std::move(text_)) {
  int64_t rest = font->Width(text);
  // The width is kept by subtraction instead of measuring the text again for each lost character.
  while (rest > most && text.bytes.size() > 1) {
    rest -= font->Width({std::string(1, text.bytes.back())});
    text.bytes.pop_back();
    cut = true;
  }
  width = static_cast<int32_t>(std::clamp<int64_t>(rest, 0, kWidest));  // a font may be damaged
}

size_t LineEnd(const Font& font, std::string_view text, int32_t width) {
  return app_ui::LineEnd(text, width,
                         [&](std::string_view part) { return font.Width({std::string(part)}); });
}

std::vector<Line> Wrap(const Font& font, const FontText& text, int32_t width) {
  std::vector<Line> lines;
  for (std::string_view rest = text.bytes;;) {
    // A rest of nothing but spaces gives npos, which must be held to the size before it is
    // removed.
    rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
    if (rest.empty()) return lines;
    const size_t end = LineEnd(font, rest, width);
    lines.emplace_back(font, AsItIs(std::string(rest.substr(0, end))));
    rest.remove_prefix(end);
  }
}

void Canvas::Fill(const Rect& area, uint32_t color) {
  image.Fill(area.left, area.top, area.width(), area.height(), color);
}

void Canvas::Frame(const Rect& area, uint32_t color, int32_t inset) {
  app_ui::DrawOutline(image, area, color, inset);
}

void Canvas::Plate(const Rect& area, uint32_t face, uint32_t frame) {
  Fill(area, face);
  Frame(area, frame);
}

void Canvas::Ring(const Disc& disc, int32_t inner, uint32_t color) {
  // The soft edge reaches half a pixel past the radius, so one more pixel on each side is visited.
  const int32_t reach = disc.radius + 1;
  for (int32_t y = disc.y - reach; y <= disc.y + reach; ++y) {
    for (int32_t x = disc.x - reach; x <= disc.x + reach; ++x) {
      image.Cover(x, y, color, Coverage(x, y, disc, inner));
    }
  }
}

void Canvas::Blit(const Image& picture, int32_t left, int32_t top, const Disc* disc) {
  for (int32_t y = 0; y < picture.h; ++y) {
    for (int32_t x = 0; x < picture.w; ++x) {
      const uint32_t pixel = picture.At(x, y), alpha = pixel >> 24;
      const uint32_t shown = disc ? Coverage(left + x, top + y, *disc, 0) : kOpaque;
      // The two opacities multiply: an alpha of 128 under a coverage of 128 gives 64.
      image.Cover(left + x, top + y, pixel, alpha * shown / kOpaque);
    }
  }
}

void Canvas::Write(const Line& line, int32_t x, int32_t y, uint32_t ink, bool shadow) {
  line.font->Draw(image, x, y, line.text, ink, shadow);
  // The label keeps a copy of the line, but that copy still points to the font, which must outlive
  // it.
  labels.push_back({{x, y, x + line.width, y + line.font->line()}, line, ink});
}

void Canvas::WriteBetween(const Line& line, int32_t left, int32_t right, int32_t y, uint32_t ink) {
  // A line wider than the space gets a negative offset and hangs out on both sides alike.
  Write(line, left + (right - left - line.width) / 2, y, ink);
}

}  // namespace qv::random_map
