/*
 * Keeps what decides how a frame reaches the output: its placement, the pictures and overlays on
 * top, and requests for a filter. Setters store their values under a mutex or in an atomic and
 * return, and the drawing side collects them later. Placement runs from FitRect, which fits the
 * frame between the insets, through ZoomedRect, which applies the view, to MapOfWindow, which
 * leads window points back to frame pixels. Generation counts tell a reader whether images or
 * overlays were set again since it last looked.
 */
#include "gfx/present_state.h"

#include <atomic>
#include <cmath>
#include <utility>

namespace recomp::gfx {
namespace {

using present_state::PresentPicture;
using enum present_state::PictureSlot;

// Two insets at this limit still leave about half the width for the frame.
constexpr float kMaxInset = 0.25f;
constexpr float kMinView = 0.05f;

std::atomic<float> g_inset_l = 0;
std::atomic<float> g_inset_r = 0;

std::mutex g_presentation_mu;
View g_view;
Presentation g_last;

std::mutex g_picture_mu;
std::array<PresentPicture, kPictureSlots> g_pictures;

std::mutex g_overlay_mu;
std::vector<PresentOverlay> g_overlays;
uint64_t g_overlay_gen = 0;

std::mutex g_filter_mu;
std::string g_filter_request;
std::atomic<bool> g_next_filter = false;
std::atomic<PresentFilterHook> g_filter_hook = nullptr;

// Unlike std::clamp it lets no NaN through.
float Limit(float value, float low, float high) {
  // fmax and fmin return the other argument when one is NaN, so a NaN comes out as `low`.
  return std::fmin(std::fmax(value, low), high);
}

void SetPicture(PresentPicture& picture, const uint32_t* argb, int w, int h, float density) {
  // Negative sides count as zero, and the product is formed in size_t so that it does not overflow
  // an int.
  const size_t pixels = static_cast<size_t>(std::max(w, 0)) * static_cast<size_t>(std::max(h, 0));
  const std::lock_guard lock(g_picture_mu);
  picture.image.assign(argb, argb + pixels);
  picture.iw = w;
  picture.ih = h;
  // Zero, negative and NaN densities all fail the comparison and become 1.
  picture.density = density > 0 ? density : 1;
  ++picture.gen;
}

// The generation stays as it is, so a move does not pass for a new image.
void PlacePicture(PresentPicture& picture, int x, int y, bool shown) {
  const std::lock_guard lock(g_picture_mu);
  picture.x = x;
  picture.y = y;
  picture.shown = shown;
}

}  // namespace

void SetOutputInsets(float left, float right) {
  g_inset_l = Limit(left, 0, kMaxInset);
  g_inset_r = Limit(right, 0, kMaxInset);
}

void OutputInsets(float* left, float* right) {
  *left = g_inset_l;
  *right = g_inset_r;
}

Rect FitRect(int src_w, int src_h, int dst_w, int dst_h) {
  const auto width = static_cast<float>(std::max(dst_w, 0));
  const auto left = static_cast<int>(std::lround(g_inset_l * width));
  const auto right = static_cast<int>(std::lround(g_inset_r * width));
  // The frame is fitted into the narrower width as if that began at 0, then shifted. With a width
  // of 1000 and insets of 0.1 and 0.2 it gets 700, moved right by 100.
  Rect fit = FitRectIn(src_w, src_h, dst_w - left - right, dst_h);
  fit.left += left;
  fit.right += left;
  return fit;
}

void SetView(const View& view) {
  const float w = Limit(view.w, kMinView, 1);
  const float h = Limit(view.h, kMinView, 1);
  const std::lock_guard lock(g_presentation_mu);
  // The size is limited first because it bounds the position: with w = 0.5, an x of 0.8 becomes
  // 0.5.
  g_view = {Limit(view.x, 0, 1 - w), Limit(view.y, 0, 1 - h), w, h};
}

View GetView() {
  const std::lock_guard lock(g_presentation_mu);
  return g_view;
}

RectF ZoomedRect(const Rect& fit) {
  return ZoomedRect(fit, GetView());
}

FrameMap MapOfWindow(int frame_w, int frame_h, int window_w, int window_h) {
  RectF shown = ZoomedRect(FitRect(frame_w, frame_h, window_w, window_h));
  // The frame ends where its last point begins, not a point further.
  --shown.r;
  --shown.b;
  return MapOfFrame(frame_w, frame_h, shown);
}

void NotePresentation(const Presentation& shown) {
  const std::lock_guard lock(g_presentation_mu);
  g_last = shown;
}

Presentation LastPresentation() {
  const std::lock_guard lock(g_presentation_mu);
  return g_last;
}

void SetPresentCursor(const uint32_t* argb, int w, int h) {
  SetPicture(g_pictures[kCursor], argb, w, h, 1);
}
void SetPresentCursorPos(int x, int y, bool shown) {
  PlacePicture(g_pictures[kCursor], x, y, shown);
}

void SetPresentBadge(const uint32_t* argb, int w, int h) {
  SetPresentBadgeDense(argb, w, h, 1);
}
void SetPresentBadgeDense(const uint32_t* argb, int w, int h, float density) {
  SetPicture(g_pictures[kBadge], argb, w, h, density);
}
void SetPresentBadgePos(int x, int y, bool shown) {
  PlacePicture(g_pictures[kBadge], x, y, shown);
}

void SetPresentNotice(const uint32_t* argb, int w, int h) {
  SetPresentNoticeDense(argb, w, h, 1);
}
void SetPresentNoticeDense(const uint32_t* argb, int w, int h, float density) {
  SetPicture(g_pictures[kNotice], argb, w, h, density);
}
void SetPresentNoticePos(int x, int y, bool shown) {
  PlacePicture(g_pictures[kNotice], x, y, shown);
}

void SetPresentOverlays(std::vector<PresentOverlay> overlays) {
  const std::lock_guard lock(g_overlay_mu);
  g_overlays = std::move(overlays);
  // Counts every call, even one with an equal list.
  ++g_overlay_gen;
}

void RequestPresentFilter(const char* name) {
  const std::lock_guard lock(g_filter_mu);
  // The name is not checked here. Null withdraws a request that has not been taken.
  g_filter_request = name ? name : "";
}

std::string TakePresentFilterRequest() {
  const std::lock_guard lock(g_filter_mu);
  // Leaves an empty string behind, so each request is taken once.
  return std::exchange(g_filter_request, {});
}

void RequestNextPresentFilter() {
  g_next_filter = true;
}
bool TakeNextPresentFilterRequest() {
  // Reads and clears in one step, so a request from another thread is not lost in between. Several
  // before one take count as one.
  return g_next_filter.exchange(false);
}

void SetPresentFilterHook(PresentFilterHook hook) {
  g_filter_hook = hook;
}
PresentFilterHook GetPresentFilterHook() {
  return g_filter_hook;
}

namespace present_state {

std::mutex& PictureMutex() {
  return g_picture_mu;
}
const std::array<PresentPicture, kPictureSlots>& Pictures() {
  return g_pictures;
}

std::mutex& OverlayMutex() {
  return g_overlay_mu;
}
const std::vector<PresentOverlay>& Overlays() {
  return g_overlays;
}
// A plain integer, so it needs OverlayMutex just as the list does.
uint64_t OverlayGen() {
  return g_overlay_gen;
}

}  // namespace present_state
}  // namespace recomp::gfx
