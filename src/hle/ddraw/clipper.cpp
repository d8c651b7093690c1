// IDirectDrawClipper. The game's picture is fitted into its window, so there is nothing to clip: a
// clipper only remembers the window that it was given.
#include "hle/ddraw/common.h"

namespace recomp::ddraw {
namespace {

using hle::kPortPriority;

// Gives the guest a clipper object whose one piece of state is a window handle. CreateClipper
// publishes it under a table of method names; the handlers then find it again through argument 0
// with com::As. SetHWnd stores the handle and GetHWnd reads it back, while IsClipListChanged
// answers without looking at the object.
struct Clipper : com::Object {
  uint32_t hwnd = 0;
};

// The order is the interface's own: a guest calls a COM method by its slot, so a name out of place
// would send calls to the wrong handler.
uint32_t ClipperVtable() {
  return com::Vtable("ddraw.dll", "IDirectDrawClipper",
                     {"QueryInterface", "AddRef", "Release", "GetClipList", "GetHWnd", "Initialize",
                      "IsClipListChanged", "SetClipList", "SetHWnd"});
}

uint64_t hle_QV_DD7_CreateClipper(Ctx& c) {
  const uint32_t out = Arg32(c, 2);
  const uint32_t outer = Arg32(c, 3);
  // Refused before anything is made, and out is left as it was.
  if (outer) return com::kCLASS_E_NOAGGREGATION;
  Wr32(out, com::Publish(std::make_shared<Clipper>(), ClipperVtable()));
  return kDD_OK;
}
const Export r_CreateClipper("IDirectDraw7::CreateClipper", 4, hle_QV_DD7_CreateClipper,
                             kPortPriority);

uint64_t hle_QV_DDC_QueryInterface(Ctx& c) {
  // COM wants the result pointer cleared when an interface is refused.
  if (const uint32_t out = Arg32(c, 2)) Wr32(out, 0);
  return com::kE_NOINTERFACE;
}
const Export r_QueryInterface("IDirectDrawClipper::QueryInterface", 3, hle_QV_DDC_QueryInterface,
                              kPortPriority);
const Export r_AddRef("IDirectDrawClipper::AddRef", 1, hle_AddRef, kPortPriority);
const Export r_Release("IDirectDrawClipper::Release", 1, hle_Release, kPortPriority);

uint64_t hle_QV_DDC_SetHWnd(Ctx& c) {
  const uint32_t window = Arg32(c, 2);
  // The window is argument 2, after the flags. An object that is no clipper is passed over, and
  // the call still succeeds.
  if (Clipper* clipper = com::As<Clipper>(Arg32(c, 0))) clipper->hwnd = window;
  return kDD_OK;
}
const Export r_SetHWnd("IDirectDrawClipper::SetHWnd", 3, hle_QV_DDC_SetHWnd, kPortPriority);

uint64_t hle_QV_DDC_GetHWnd(Ctx& c) {
  const Clipper* clipper = com::As<Clipper>(Arg32(c, 0));
  // A window of 0 stands for both a clipper without one and an object that is no clipper.
  if (const uint32_t window_out = Arg32(c, 1)) Wr32(window_out, clipper ? clipper->hwnd : 0);
  return kDD_OK;
}
const Export r_GetHWnd("IDirectDrawClipper::GetHWnd", 2, hle_QV_DDC_GetHWnd, kPortPriority);

uint64_t hle_QV_DDC_IsClipListChanged(Ctx& c) {
  if (const uint32_t changed_out = Arg32(c, 1)) Wr32(changed_out, 0);
  return kDD_OK;
}
const Export r_IsClipListChanged("IDirectDrawClipper::IsClipListChanged", 2,
                                 hle_QV_DDC_IsClipListChanged, kPortPriority);

}  // namespace
}  // namespace recomp::ddraw
