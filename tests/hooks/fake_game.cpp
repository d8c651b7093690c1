/*
 * Plays the guest program for hook tests: its functions are host callbacks, and its windows, lists
 * and surfaces are laid out in guest memory. A test enters through Call, which pushes the
 * arguments and dispatches by address; a replaced address leads to its hook, whose _lifted
 * counterpart ends in Run. Run has no object to hand and finds the callbacks through g_game, which
 * the constructor sets.
 */
#include "hooks/fake_game.h"

#include <stdlib.h>

#include <array>

#include "hle/ddraw/d3d_types.h"
#include "hle/ddraw/pixel_format.h"
#include "hle/ddraw/surface.h"
#include "hooks/screen.h"
#include "hooks/windows.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

using hle::Arg32;

FakeGame* g_game = nullptr;

template <uint32_t kAddress>
void Run(Ctx& c) {
  // The entry is made on first use, without arguments or body. A map keeps references valid when
  // entries are added, so a body may call further functions meanwhile.
  FakeGame::Function& function = g_game->functions[kAddress];
  ++function.calls;
  // If the body throws, nothing below runs and the stack pointer stays where the body has put it.
  c.eax = function.body ? function.body(c) : FakeGame::kResult;
  for (uint32_t word = 0; word <= function.arguments; ++word) Wr32(c.esp + 4 * word, 0xDEAD);
  c.esp += 4;
  if (!function.caller_removes) c.esp += 4 * function.arguments;
  c.ecx = c.edx = 0xDEAD;
}

template <uint32_t... kAddresses>
std::vector<LiftedFn> Table() {
  return {
      {kAddresses, Run<kAddresses>}...,
#define REPLACED(va) {0x##va, f_##va},
#include "hooks/replaced.inc"
#undef REPLACED
  };
}

// An address missing here takes no arguments, and Call then drops whatever a test passes for it.
const std::map<uint32_t, uint32_t> kArguments = {
    {0x004ACBB0, 1}, {0x00598170, 1},  {0x005A29A0, 1},     {0x0063B840, 2},  {0x0071E6D0, 2},
    {0x00720530, 1}, {0x0076D9B0, 1},  {0x008AC0C0, 1},     {0x008D2E20, 1},  {0x008D3750, 4},
    {kSetRect, 2},   {kInvalidate, 1}, {kMapResize, 1},     {kStringTidy, 1}, {kStringAssign, 2},
    {kSortList, 2},  {kSetOffset, 1},  {kReadMapFolder, 1}, {kPlace, 2},      {kSetFrame, 2},
    {kGroundZ, 2},   {kDirection, 1},
};

}  // namespace

#define REPLACED(va)             \
  void f_##va##_lifted(Ctx& c) { \
    Run<0x##va>(c);              \
  }
#include "hooks/replaced.inc"
#undef REPLACED

const std::vector<uint32_t>& FakeGame::Replaced() {
  static const std::vector<uint32_t> all = {
#define REPLACED(va) 0x##va,
#include "hooks/replaced.inc"
#undef REPLACED
  };
  return all;
}

FakeGame::FakeGame(int w, int h)
    : guest(Table<kSetRect, kInvalidate, kMapResize, kButtonUpdate, kStringAssign, kStringTidy,
                  kReadMapFolder, kSortList, kTime, kSetOffset, kPlace, kFrameCount, kSetFrame,
                  kDirection, kGroundZ, kImageLast>()) {
  // The newest FakeGame receives the calls of all. The resolution set next gives way to one
  // already in the environment, because the overwrite flag is 0.
  g_game = this;
  ::setenv("QV_RESOLUTION", (std::to_string(w) + "x" + std::to_string(h)).c_str(), 0);
  for (const auto& [address, count] : kArguments) functions[address].arguments = count;
  functions[0x008D3750].caller_removes = true;
  // The rectangle comes relative to the parent and is stored absolute: {10, 10, 12, 11} in a
  // parent at 0,28 becomes {10, 38, 12, 39}.
  functions[kSetRect].body = [](Ctx& c) {
    const Rect parent = ParentOf(c.ecx) ? RectOf(ParentOf(c.ecx)) : Rect{};
    SetRectRaw(c.ecx, Moved(Rd<Rect>(Arg32(c, 0)), parent.left, parent.top));
    return 0;
  };
  functions[kInvalidate].body = [this](Ctx& c) {
    invalidated.emplace_back(c.ecx, Rd<Rect>(Arg32(c, 0)));
    return 0;
  };
  top = Window(0, {0, 0, w, h});
  Wr32(kTopWindow, top);
  Wr(kScreenW, w);
}

uint32_t FakeGame::Call(uint32_t function, uint32_t object, std::initializer_list<uint32_t> args) {
  Ctx& c = guest.ctx();
  const auto kept = [&] { return std::array{c.esp, c.ebx, c.esi, c.edi, c.ebp}; };
  const auto before = kept();
  // Last argument first, so that argument 0 ends up next to the return address. Those a test
  // leaves out are pushed as 0.
  for (uint32_t i = functions[function].arguments; i-- > 0;) {
    Wr32(c.esp -= 4, i < args.size() ? std::data(args)[i] : 0);
  }
  Wr32(c.esp -= 4, return_address);
  c.ecx = object;
  Dispatch(c, function, return_address);
  if (functions[function].caller_removes) c.esp += 4 * functions[function].arguments;
  if (kept() != before) FatalF("%08X has not kept the registers", function);
  return c.eax;
}

uint32_t FakeGame::Window(uint32_t parent, const Rect& rect, uint32_t vtable) {
  const uint32_t window = guest.Alloc(2048);
  Wr32(window, vtable);
  Wr32(window + kParent, parent);
  SetRectRaw(window, rect);
  Wr8(window + kVisible, 1);
  if (parent) Append(parent + kChildren, window);
  return window;
}

void FakeGame::Close(uint32_t window) {
  // Stops at the node before the window's own, as the links lead forward only. The window must be
  // in its parent's list, or the walk finds no end.
  uint32_t node = Rd32(ParentOf(window) + kChildren);
  while (Rd32(Rd32(node) + kNodeItem) != window) node = Rd32(node);
  Wr32(node, Rd32(Rd32(node)));
}

uint32_t FakeGame::Vtable(const std::string& class_name) {
  const uint32_t vtable = next_vtable_ += 0x100, locator = vtable + 0x20,
                 descriptor = vtable + 0x40;
  Wr32(vtable - 4, locator);
  Wr32(locator + kLocatorDescriptor, descriptor);
  PutStr(descriptor + kDescriptorName, class_name);
  return vtable;
}

void FakeGame::Append(uint32_t head_at, uint32_t item) {
  // The list is a ring of {next, 0, item} around a head without an item; an empty one has a head
  // that points to itself.
  if (!Rd32(head_at)) {
    Wr32(head_at, guest.Words({0, 0, 0}));
    Wr32(Rd32(head_at), Rd32(head_at));
  }
  const uint32_t head = Rd32(head_at);
  uint32_t last = head;
  while (Rd32(last) != head) last = Rd32(last);
  Wr32(last, guest.Words({head, 0, item}));
}

uint32_t FakeGame::Surface(uint32_t variable, int w, int h, uint16_t fill, gfx::Format format) {
  using namespace ddraw;
  constexpr uint32_t kOffscreenPlain = 0x40;
  const uint32_t out = guest.Alloc(4);
  guest.Call("ddraw.dll", "DirectDrawCreateEx", 0, out, guest.Put(kIID_IDirectDraw7), 0);
  const guest::DDSURFACEDESC2 desc = {
      .dwFlags = kDDSD_CAPS | kDDSD_WIDTH | kDDSD_HEIGHT | kDDSD_PIXELFORMAT,
      .dwHeight = static_cast<uint32_t>(h),
      .dwWidth = static_cast<uint32_t>(w),
      .ddpfPixelFormat = PixelFormatFromFormat(format),
      .ddsCaps = {kOffscreenPlain}};
  guest.Call("ddraw.dll", "IDirectDraw7::CreateSurface", Rd32(out), guest.Put(desc), variable, 0);
  Self(Rd32(variable)).AllocMem();
  // Counted in 16-bit units: 1920 pixels of 32 bits take 3840, and a fill of 0x40C8 makes each
  // pixel 0x40C840C8.
  const auto row = w * gfx::BitsPerPixel(format) / 16;
  for (int y = 0; y < h; ++y) std::fill_n(&Pixel(variable, 0, y), row, fill);
  return Rd32(variable);
}

uint16_t& FakeGame::Pixel(uint32_t variable, int x, int y) {
  const ddraw::Surface& surface = ddraw::Self(Rd32(variable));
  return *reinterpret_cast<uint16_t*>(GPtr(surface.mem + surface.OffsetOf(x, y)));
}

}  // namespace recomp::gen
