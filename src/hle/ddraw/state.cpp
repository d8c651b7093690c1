/*
 * Holds the one state that the DirectDraw and Direct3D objects share, and makes the drawing device
 * when Gfx is first called. BorrowedTarget turns the device to another picture for a while, and
 * its destructor calls BindTarget, which works out the proper target from the state again. Code
 * that must not bring a device into being has to test `gfx` in the state instead of calling Gfx.
 */
#include "hle/ddraw/state.h"

#include "hle/ddraw/frames.h"
#include "hle/ddraw/present.h"
#include "hle/ddraw/surface.h"
#include "hle/user32/host.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::ddraw {
namespace {

// 0 stands for the back buffer.
gfx::TextureId TargetTexture() {
  return St().render_target ? St().render_target->tex : 0;
}

}  // namespace

// Never destroyed: the game's threads may outlive its entry point.
State& St() {
  static State& state = *new State;
  return state;
}

gfx::Device& Gfx() {
  State& st = St();
  if (st.gfx) return *st.gfx;
  st.vsync = EnvSwitch("VSYNC");
  SDL_Window* window = SdlWindowFor(st.hwnd);
  if (!window) FatalF("ddraw: no SDL window for hwnd %08X", st.hwnd);
  st.gfx = hle::CreateGfxDevice(window);
  st.gfx->ResetSwapChain(st.frame().right, st.frame().bottom, st.vsync);
  // Others may show frames through this pointer, so they get it once the swap chain is set up.
  hle::SetPendingShow(st.gfx.get());
  return *st.gfx;
}

void DestroyGfx() {
  // The held-back frame and the borrowed pointer go first, so that nothing asks a destroyed device
  // to show a frame. A later call of Gfx makes a new one.
  DropHeldBack();
  hle::SetPendingShow(nullptr);
  St().gfx.reset();
}

void BindTarget() {
  const Surface* target = St().render_target ? St().render_target : St().backbuffer;
  Gfx().SetRenderTarget(TargetTexture(), target && target->zbuffer ? target->zbuffer->depth : 0);
}

// Each change of target ends a batch on the GPU, so none is made without need.
BorrowedTarget::BorrowedTarget(gfx::TextureId color) : changed_(color != TargetTexture()) {
  // If the color target is already right, its depth buffer stays bound too; otherwise there is
  // none.
  if (changed_) Gfx().SetRenderTarget(color, 0);
}

// Binds without comparing, for the depth buffer may differ even where the color target does not.
BorrowedTarget::BorrowedTarget(gfx::TextureId color, gfx::DepthId depth) : changed_(true) {
  Gfx().SetRenderTarget(color, depth);
}

BorrowedTarget::~BorrowedTarget() {
  if (changed_) BindTarget();
}

void BorrowedTarget::Clear(const gfx::Rect* rect, uint32_t flags, uint32_t color, float z) const {
  // The device clears only inside its viewport, so this one covers the largest possible picture
  // until Direct3D's is put back.
  Gfx().SetViewport({0, 0, kMaxDeviceSide, kMaxDeviceSide, 0, 1});
  Gfx().Clear(rect ? 1 : 0, rect, flags, color, z, 0);
  Gfx().SetViewport(St().viewport);
}

}  // namespace recomp::ddraw
