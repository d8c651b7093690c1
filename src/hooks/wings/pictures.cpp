/*
 * Loads the side pictures, scales them to the wing areas and hands sharp copies to the
 * presentation. TheWings remembers the last request and calls MakeWings when names or areas
 * differ; that loads both files through LoadJpg and has Prepare scale each one and build its
 * overlay. Decoded and scaled pictures stay in static maps for the life of the process, so the
 * pointers in Wings remain good.
 */
#include "hooks/wings/pictures.h"

#include <SDL3/SDL_error.h>
#include <SDL3/SDL_iostream.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "gfx/format.h"
#include "gfx/present_state.h"
#include "gfx/sdl.h"
#include "hooks/surfaces.h"
#include "hooks/wings/jpeg.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

std::string PathOf(const char* folder, const std::string& name) {
  return folder + ("/" + name) + ".jpg";
}

// Null when it cannot be had; the next call tries again.
const Image* LoadJpg(const char* folder, const std::string& name) {
  // Entries are not erased, and a std::map doesn't move them, so the pointers handed out stay
  // valid and can serve as keys in Prepare. The key is the name without the folder.
  static std::map<std::string, Image> decoded;
  if (const auto known = decoded.find(name); known != decoded.end()) return &known->second;

  const std::string path = PathOf(folder, name);
  size_t size = 0;
  const gfx::SdlArray<uint8_t> file(static_cast<uint8_t*>(SDL_LoadFile(path.c_str(), &size)));
  if (!file) {
    WarnF("qv: wings: %s cannot be read: %s\n", path.c_str(), SDL_GetError());
    return nullptr;
  }
  Image picture;
  std::string reason;
  if (!DecodeJpeg({file.get(), size}, &picture, &reason)) {
    WarnF("qv: wings: %s (%zu bytes, %dx%d) not decoded: %s\n", path.c_str(), size, picture.w,
          picture.h, reason.c_str());
    return nullptr;
  }
  return &(decoded[name] = std::move(picture));
}

Image Mirrored(Image picture) {
  for (int y = 0; y < picture.h; ++y)
    std::reverse(&picture.At(0, y), &picture.At(0, y) + picture.w);
  return picture;
}

// Gives the scaled picture, and adds the sharp one to the overlays.
const Image* Prepare(const Image& decoded, bool mirror, const Rect& area,
                     std::vector<gfx::PresentOverlay>& overlays) {
  // Keyed by size and not by position, so an area that merely moves needs no new scaling.
  static std::map<std::tuple<const Image*, bool, int, int>, Image> all_scaled;
  Image sharp = mirror ? Mirrored(decoded) : decoded;
  // A new key creates an empty image here, which the next line takes as the sign to scale.
  Image& scaled = all_scaled[{&decoded, mirror, area.width(), area.height()}];
  if (scaled.empty()) scaled = Scale(sharp, area.width(), area.height());

  // It shows only where the frame has exactly these pixels.
  const uint32_t* const decode = gfx::Decode16Table(gfx::Format::R5G6B5);
  std::vector<uint32_t> ref = scaled.argb;
  // Takes the scaled pixels to 16 bits and back, as they would come out of a 16-bit surface.
  // Without the rounding most colours would not match the frame.
  for (uint32_t& pixel : ref) pixel = decode[Pack565(pixel)];
  overlays.push_back({area.left, area.top, scaled.w, scaled.h, sharp.w, sharp.h,
                      std::move(sharp.argb), std::move(ref)});
  return &scaled;
}

Wings MakeWings(const WingNames& names, const Rect& left_area, const Rect& right_area) {
  const char* const folder = Env("WINGS_DIR");
  if (!folder) return {};
  const Image* const left = LoadJpg(folder, names.left);
  const Image* const right = LoadJpg(folder, names.right);
  // Both must load before either is prepared, which keeps the promise of both or neither.
  if (!left || !right) {
    WarnF("qv: no wings %s, %s in %s\n", names.left.c_str(), names.right.c_str(), folder);
    return {};
  }
  if (left_area.empty()) return {};
  std::vector<gfx::PresentOverlay> overlays;
  const Wings wings = {Prepare(*left, false, left_area, overlays),
                       Prepare(*right, names.mirror_right, right_area, overlays)};
  gfx::SetPresentOverlays(std::move(overlays));
  return wings;
}

// The source columns or rows that one of `to` covers.
std::pair<int, int> Box(int i, int from, int to) {
  // Shrinking 10 to 4 gives the ranges 0-2, 2-5, 5-7 and 7-10, with the end excluded. Enlarging 2
  // to 4 would make some ranges empty, so the end is at least one past the start: 0-1, 0-1, 1-2,
  // 1-2. The 64-bit product cannot overflow for int arguments.
  const auto first = static_cast<int>(int64_t{i} * from / to);
  return {first, std::max(first + 1, static_cast<int>(int64_t{i + 1} * from / to))};
}

}  // namespace

// Tells whether the file opens, not whether it can be decoded.
bool WingFile(const std::string& name) {
  const char* const folder = Env("WINGS_DIR");
  return folder && std::ifstream(PathOf(folder, name)).is_open();
}

Wings TheWings(const WingNames& names, const Rect& left, const Rect& right) {
  static std::optional<std::tuple<WingNames, Rect, Rect>> made_for;
  static Wings wings;
  if (!made_for || *made_for != std::tie(names, left, right)) {
    // Noted before the attempt, so a failure is remembered too. Otherwise a missing file would be
    // tried and logged again at each paint; as it is, the next try comes with other names or
    // areas.
    made_for = {names, left, right};
    wings = MakeWings(names, left, right);
  }
  return wings;
}

Image Scale(const Image& picture, int w, int h) {
  Image scaled = Image::Filled(w, h, 0);
  for (int y = 0; y < h; ++y) {
    const auto [top, bottom] = Box(y, picture.h, h);
    for (int x = 0; x < w; ++x) {
      const auto [left, right] = Box(x, picture.w, w);
      uint64_t red = 0, green = 0, blue = 0;
      for (int row = top; row < bottom; ++row) {
        for (int column = left; column < right; ++column) {
          const uint32_t pixel = picture.At(column, row);
          red += pixel >> 16 & 0xFF;
          green += pixel >> 8 & 0xFF;
          blue += pixel & 0xFF;
        }
      }
      // At least 1, because Box gives no empty range, so the divisions below are defined.
      const auto count = static_cast<uint64_t>(bottom - top) * (right - left);
      // Division binds tighter than the shifts, and those tighter than the ors: each mean is taken
      // first, then moved into place under an opaque alpha.
      scaled.At(x, y) =
          static_cast<uint32_t>(0xFF000000 | red / count << 16 | green / count << 8 | blue / count);
    }
  }
  return scaled;
}

}  // namespace recomp::gen
