// What the drawing devices, the window layer and the port's screens agree on: where the frame is
// shown, and what is drawn over it. For any thread; nothing here calls out while it holds a lock.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "gfx/geometry.h"

namespace recomp::gfx {

// Placement.

// Fractions of the output's width that stay free of the frame, a quarter at most.
void SetOutputInsets(float left, float right);
void OutputInsets(float* left, float* right);

// FitRectIn of the output without its insets.
Rect FitRect(int src_w, int src_h, int dst_w, int dst_h);

// The view is kept inside the frame, and no smaller than a twentieth of it.
void SetView(const View& view);
View GetView();
RectF ZoomedRect(const Rect& fit);  // by the present view

// From the points of a window to the pixels of the frame that it shows. Each leads to a pixel that
// it covers, and the outermost ones to the outermost: there games scroll.
FrameMap MapOfWindow(int frame_w, int frame_h, int window_w, int window_h);

struct Presentation {
  int src_w = 0, src_h = 0;  // the frame
  int out_w = 0, out_h = 0;  // the output
  Rect rect;                 // where the unzoomed frame lay in the output
};
void NotePresentation(const Presentation& shown);
Presentation LastPresentation();  // all zero before the first frame

// Pictures over the frame: ARGB pixels, which are copied, at a position in frame pixels. Each has
// one owner at a time.

void SetPresentCursor(const uint32_t* argb, int w, int h);
void SetPresentCursorPos(int x, int y, bool shown);

void SetPresentBadge(const uint32_t* argb, int w, int h);
void SetPresentBadgeDense(const uint32_t* argb, int w, int h, float density);
void SetPresentBadgePos(int x, int y, bool shown);

void SetPresentNotice(const uint32_t* argb, int w, int h);
void SetPresentNoticeDense(const uint32_t* argb, int w, int h, float density);
void SetPresentNoticePos(int x, int y, bool shown);

// A sharper picture of a part of the frame. It is drawn only where the frame still shows `ref`, and
// only while the view is not zoomed.
struct PresentOverlay {
  int x = 0, y = 0, w = 0, h = 0;  // frame pixels
  int iw = 0, ih = 0;
  std::vector<uint32_t> image;  // iw x ih
  std::vector<uint32_t> ref;    // w x h
};
void SetPresentOverlays(std::vector<PresentOverlay> overlays);

// The filter that scales the frame. The device takes a request when it next shows one.

void RequestPresentFilter(const char* name);
std::string TakePresentFilterRequest();  // empty without one
void RequestNextPresentFilter();
bool TakeNextPresentFilterRequest();

// Hears from the device of each change of its filter.
using PresentFilterHook = void (*)(const char* name);
void SetPresentFilterHook(PresentFilterHook hook);
PresentFilterHook GetPresentFilterHook();

// The devices' side. They hold the mutex while they read what it guards, and never both.
namespace present_state {

struct PresentPicture {
  std::vector<uint32_t> image;
  int iw = 0, ih = 0;
  float density = 1;  // picture pixels to a frame pixel
  uint64_t gen = 0;   // counts the changes of the image
  int x = 0, y = 0;
  bool shown = false;
};
enum PictureSlot { kCursor, kBadge, kNotice, kPictureSlots };

std::mutex& PictureMutex();
const std::array<PresentPicture, kPictureSlots>& Pictures();

std::mutex& OverlayMutex();
const std::vector<PresentOverlay>& Overlays();
uint64_t OverlayGen();  // counts the changes of the list

}  // namespace present_state
}  // namespace recomp::gfx
