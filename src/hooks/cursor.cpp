#include "hooks/cursor.h"

#include <compare>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "base/scope_exit.h"
#include "gfx/present_state.h"
#include "hle/ddraw/present.h"
#include "hooks/drag_log.h"
#include "hooks/surfaces.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "runtime/process/environment.h"

namespace recomp::gen {
namespace {

// What tells one picture from another.
struct Look {
  bool drag = false;
  uint32_t identity = 0;  // the game's for a pointer; every drag has a new one
  int w = 0, h = 0;

  friend auto operator<=>(const Look&, const Look&) = default;
};

struct Picture {
  std::vector<uint32_t> argb;
  Rect known;  // from its corner: what was on the screen when it was taken; the rest is transparent
};

std::map<Look, Picture> taken;
std::optional<Look> g_presented;
Rect g_known;  // of the look that the game wants

// Whether more of it is on the screen than that.
bool LacksSome(uint32_t cursor) {
  const Rect seen = Within(cursor, OnOffscreen(RectOf(cursor)));
  return !seen.empty() && Intersection(seen, g_known) != seen;
}

bool IsDrag(uint32_t window) {
  return VtableOf(window) == kDragWindowVtable;
}

// While something is dragged, that takes the pointer's place.
uint32_t CursorWindow(uint32_t top) {
  const uint32_t pointer = LastChild(top, IsPointer);
  return pointer ? pointer : LastChild(top, IsDrag);
}

void HideCursors(uint32_t top) {
  ForChildren(top, [](uint32_t window) {
    if (IsPointer(window) || IsDrag(window)) Wr8(window + kVisible, 0);
  });
}

Look LookOf(uint32_t cursor) {
  static uint32_t drags = 0;
  static bool was_drag = false;
  const Rect rect = RectOf(cursor);
  Look look = {.drag = IsDrag(cursor), .w = rect.width(), .h = rect.height()};
  if (look.drag) {
    look.identity = was_drag ? drags : ++drags;
  } else if (const uint32_t sprite = FirstChild(cursor, [](uint32_t) { return true; })) {
    look.identity = Readable(sprite + kCursorLook, 4) ? Rd32(sprite + kCursorLook) : 0;
  }
  was_drag = look.drag;
  return look;
}

// Paint passes before the one that the game has called for. Each returns as if to the game, so the
// call is put back after it.
class ExtraPasses {
 public:
  ExtraPasses(Ctx& c, uint32_t top)
      : c_(c),
        top_(top),
        eax_(c.eax),
        ecx_(c.ecx),
        edx_(c.edx),
        esp_(c.esp),
        return_address_(Rd32(c.esp)),
        changed_at_(Rd32(ArgAt(c, 0))) {}

  void Paint(const Rect& area) {
    InvalidateArea(c_, top_, area);
    PaintDirty(c_);
    if (changed_at_) painted_ = Union(painted_, Rd<Rect>(changed_at_));
    c_.eax = eax_;
    c_.ecx = ecx_;
    c_.edx = edx_;
    c_.esp = esp_;
    Wr32(esp_, return_address_);
    Wr32(ArgAt(c_, 0), changed_at_);
  }

  // They have used up what the game wanted painted, and it will hear only of the last pass.
  void LeaveTheirWorkToTheLast() {
    const Rect area = Intersection(painted_, RectOf(top_));
    if (!area.empty()) InvalidateArea(c_, top_, area);
  }

 private:
  Ctx& c_;
  const uint32_t top_, eax_, ecx_, edx_, esp_, return_address_, changed_at_;
  Rect painted_;
};

uint32_t Opaque(uint16_t pixel) {
  const Channels565 c(pixel);
  return 0xFF000000 | c.red * 255 / c.kMostRed << 16 | c.green * 255 / c.kMostGreen << 8 |
         c.blue * 255 / c.kMostBlue;
}

// Has the game paint the place without the window and with it, and keeps what differs. Nothing is
// known when that cannot be read.
Picture TakePicture(Ctx& c, uint32_t top, uint32_t cursor) {
  const Rect whole = RectOf(cursor), area = OnOffscreen(whole), known = Within(cursor, area);
  ExtraPasses passes(c, top);
  passes.Paint(area);
  const std::vector<uint16_t> without = ReadOffscreen(c, area);
  std::vector<uint16_t> with;
  {
    const ScopeExit hide_again([&] { HideCursors(top); });
    Wr8(cursor + kVisible, 1);
    passes.Paint(area);
    with = ReadOffscreen(c, area);
  }
  passes.Paint(area);
  passes.LeaveTheirWorkToTheLast();
  if (with.empty() || with.size() != without.size()) return {};

  Picture picture{std::vector<uint32_t>(size_t{1} * whole.width() * whole.height()), known};
  for (int i = 0; i < area.width() * area.height(); ++i) {
    const int x = known.left + i % area.width(), y = known.top + i / area.width();
    if (with[i] != without[i]) picture.argb[y * whole.width() + x] = Opaque(with[i]);
  }
  return picture;
}

void GpuCursorBeforePaint(Ctx& c) {
  const uint32_t top = TopWindow();
  const uint32_t cursor = top ? CursorWindow(top) : 0;
  if (!cursor) return;
  HideCursors(top);
  const Look look = LookOf(cursor);
  const auto before = taken.find(look);
  g_known = before == taken.end() ? Rect{} : before->second.known;
  if (LacksSome(cursor)) {
    Picture picture = TakePicture(c, top, cursor);
    if (picture.known.empty()) return;
    if (look.drag) std::erase_if(taken, [](const auto& older) { return older.first.drag; });
    g_known = picture.known;
    taken[look] = std::move(picture);
  } else if (g_known.empty() || look == g_presented) {
    return;
  }
  gfx::SetPresentCursor(taken[look].argb.data(), look.w, look.h);
  g_presented = look;
}

}  // namespace

bool GpuCursorOn() {
  static const bool on = !Env("GPU_CURSOR") || Env("GPU_CURSOR")[0] != '0';
  return on;
}

void GpuCursorPlace(Ctx& c) {
  struct Place {
    int x = -1, y = -1;
    bool shown = false;

    bool operator==(const Place&) const = default;
  };
  static Place last;

  Place place;
  const uint32_t top = TopWindow(), cursor = top ? CursorWindow(top) : 0;
  const Rect area = cursor ? RectOf(cursor) : Rect{};
  if (cursor) place = {area.left, area.top, true};
  if (top) LogDrag(top, cursor && IsDrag(cursor));
  if (std::exchange(last, place) == place) return;

  // The next paint pass takes it, but a hidden window that moves does not bring one about.
  if (cursor && LacksSome(cursor)) InvalidateArea(c, top, OnOffscreen(area));
  gfx::SetPresentCursorPos(place.x, place.y, place.shown);
  hle::PresentAgain();
}

// Paints what has changed into the back surface.
void f_00720530(Ctx& c) {
  if (GpuCursorOn()) GpuCursorBeforePaint(c);
  PaintDirty(c);
}

}  // namespace recomp::gen
