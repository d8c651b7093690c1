// What DirectDraw's and Direct3D's objects answer, and how long they live. Offsets and numbers are
// written out as a game has them.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <tuple>

#include "hle/ddraw/frame_reports.h"
#include "hle/ddraw/stage.h"
#include "hle/user32/display.h"
#include "runtime/x87/state.h"

namespace recomp::ddraw {
namespace {

using gfx::Format;
using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

// Each test gets its own Stage, so its guest, objects and surfaces start afresh and are torn down
// by Stage's destructor.
class Objects : public testing::Test, public Stage {
 protected:
  // The usual beginning: a DirectDraw object, a 320 by 240 screen in 16 bits, then a primary
  // surface with one back buffer. CreateDevice draws to that back buffer, so this comes first.
  void Start() {
    Open("soft");
    CreateScreen();
  }
  // Returns a copy, because the next call through the stage may overwrite the description in out.
  Desc DescOf(uint32_t surface) {
    On(surface, "GetSurfaceDesc", out);
    return Rd<Desc>(out);
  }
  // Calls a getter of the device whose last argument is the place for its answer. That place is
  // filled with 0xEEEEEEEE first, so that an expected 0 proves that the getter wrote a 0 and did
  // not just leave the word alone.
  template <class... Args>
  uint32_t Get(const char* method, const Args&... args) {
    Wr32(out, 0xEEEEEEEE);
    D3D(method, args..., out);
    return Rd32(out);
  }
};

TEST(PixelFormats, EachDescriptionNamesItsFormat) {
  // Starts at 1 and ends with DXT5, so a format placed after DXT5 in the enumeration would need a
  // new bound here.
  for (auto n = uint32_t{1}; n <= static_cast<uint32_t>(Format::DXT5); ++n) {
    EXPECT_EQ(FormatFromPixelFormat(PixelFormatFromFormat(Format{n})), Format{n}) << n;
  }
  // Descriptions that a round trip would not give. The fields are size, flags, four-character
  // code, bits and masks. An alpha flag with an empty alpha mask still reads as X1R5G5B5, and 32
  // bits without masks as X8R8G8B8. The depth format has 24 in the place of the bits and 8 of
  // stencil in that of the first mask. In the last entry both the code and the RGB flag are set:
  // the unknown code decides, although bits are given too.
  const std::pair<guest::DDPIXELFORMAT, Format> kOthers[] = {
      {{32, 0x41, 0, 16, 0x7C00, 0x3E0, 0x1F, 0}, Format::X1R5G5B5},
      {{32, 0x42, 0, 32}, Format::X8R8G8B8},
      {{32, 0x40, 0, 16, 0x1F}, Format::Unknown},
      {{32, 0x400, 0, 24, 8}, Format::D24X8},
      {{32, 0x4, 0x33545844}, Format::DXT3},
      {{32, 0x44, 0x32595559, 16, 0xF800}, Format::Unknown}};
  for (const auto& [description, format] : kOthers) {
    EXPECT_EQ(FormatFromPixelFormat(description), format);
  }
}

TEST_F(Objects, OneDisplayWithOneCard) {
  Open();
  std::string names;
  // The callback takes five arguments and pops them itself, so the count must be right. Returning
  // 1 asks for more, hence a second card would show up in the names.
  const gaddr note = guest.Function(5, [&](Ctx& c) {
    names += GStr(hle::Arg32(c, 1)) + "/" + GStr(hle::Arg32(c, 2)) + "/" + GStr(hle::Arg32(c, 3));
    return 1;
  });
  Method("DirectDrawEnumerateExA", note, "context", 7);
  EXPECT_EQ(names, "Primary Display Driver/display/context");
  const uint32_t id = guest.Put(kIID_IDirectDraw7);
  // An interface's id in the place of a card's id names no card and is an invalid argument. The
  // next call has an acceptable first argument, so there it is the wrong interface that fails.
  EXPECT_EQ(Method("DirectDrawCreateEx", id, out, id, 0), 0x80070057);
  EXPECT_EQ(Method("DirectDrawCreateEx", 2, out, guest.Put(kIID_IDirect3D7), 0), 0x80004002);

  // The first block says that it is 124 bytes long, and the word at 132 beyond it must stay 1. The
  // second says 0 and is filled all the same, as its word at 364 shows.
  Wr32(out, 124);
  Wr32(out + 132, 1);
  Wr32(out + 400, 0);
  DD("GetCaps", out, out + 400);
  EXPECT_EQ(Rd32(out), 124u);
  EXPECT_EQ(Rd32(out + 56), 0x700u);
  EXPECT_EQ(Rd32(out + 64), 58'720'256u);
  EXPECT_EQ(Rd32(out + 132), 1u);
  EXPECT_EQ(Rd32(out + 400 + 364), 0x18427A5Cu);

  // Total and free memory are asked for in separate calls, to show that either pointer may be
  // null. They come to 64 MiB and 56 MiB.
  DD("GetAvailableVidMem", 0, 0, out + 4);
  DD("GetAvailableVidMem", 0, out, 0);
  EXPECT_EQ(std::pair(Rd32(out), Rd32(out + 4)), std::pair(67'108'864u, 58'720'256u));

  // There is room for two codes: two are written, but the count comes back as the full 5. A third
  // code would lengthen the string that is read from the zeroed memory behind them.
  const uint32_t count = guest.Words({2}), codes = guest.Alloc(24);
  DD("GetFourCCCodes", count, codes);
  EXPECT_EQ(GStr(codes), "DXT1DXT2");
  EXPECT_EQ(Rd32(count), 5u);
  DD("GetDeviceIdentifier", out, 0);
  EXPECT_EQ(Rd64(out + 1024), 0x0006000E'000A0B90u);
  EXPECT_EQ(Rd32(out + 1064), 1u);
}

TEST_F(Objects, ModesComeIn16AndThen32BitsUntilTheGameHasEnough) {
  Open("soft", 1024, 768);
  std::vector<std::array<uint32_t, 3>> modes;
  const gaddr note = guest.Function(2, [&](Ctx& c) {
    const uint32_t mode = hle::Arg32(c, 0);
    EXPECT_EQ(Rd32(mode + 4), 0x4100Eu);
    EXPECT_EQ(Rd32(mode + 24), 60u);
    modes.push_back({Rd32(mode + 12), Rd32(mode + 16), Rd32(mode + 84)});
    // Goes on only while the modes have 16 bits, so the enumeration must stop right after the
    // first one with 32.
    return modes.back()[2] == 16;
  });
  DD("EnumDisplayModes", 0, 0, 0, note);
  decltype(modes) expected;
  // The expected list has each size once in 16 bits, with a pitch of two bytes a pixel, and then
  // just the first size in 32. A first size 640 wide would give {640, 1280, 16} and at the end
  // {640, 2560, 32}.
  for (const ModeSize& size : DisplayModeSizes()) {
    const auto w = static_cast<uint32_t>(size.w);
    expected.push_back({w, 2 * w, 16});
  }
  expected.push_back({expected.at(0)[0], 4 * expected.at(0)[0], 32});
  EXPECT_EQ(modes, expected);
}

TEST_F(Objects, TheModeIsTheDisplaysUntilTheGameSetsOne) {
  // Made by hand, because Open without a device's name makes no display. The later Open finds this
  // one and keeps it, so 800 by 600 can only come from SetDisplayMode.
  display.emplace(1152, 864);
  const auto mode = [&] {  // width, height, pitch, bits, the mask of green
    EXPECT_EQ(DD("GetDisplayMode", out), 0u);
    return std::array{Rd32(out + 12), Rd32(out + 8), Rd32(out + 16), Rd32(out + 84),
                      Rd32(out + 92)};
  };
  Open();
  // The pitch is 1152 * 4 = 4608 at 32 bits, and below it is 800 * 2 = 1600 at 16, where green has
  // six bits.
  EXPECT_EQ(mode(), (std::array{1152u, 864u, 4608u, 32u, 0xFF00u}));
  Open("soft", 800, 600, 16);
  EXPECT_EQ(mode(), (std::array{800u, 600u, 1600u, 16u, 0x7E0u}));
}

TEST_F(Objects, EachAnswersToItsOwnInterfaceAndRefusesAnother) {
  Start();
  CreateDevice();
  const std::tuple<std::string, uint32_t, guest::GUID> kObjects[] = {
      {"IDirectDraw7",
       dd,
       {0x15E65EC0, 0x3B9C, 0x11D2, {0xB9, 0x2F, 0, 0x60, 0x97, 0x97, 0xEA, 0x5B}}},
      {"IDirectDrawSurface7",
       back,
       {0x06675A80, 0x3B9B, 0x11D2, {0xB9, 0x2F, 0, 0x60, 0x97, 0x97, 0xEA, 0x5B}}},
      {"IDirect3D7", d3d, {0xF5049E77, 0x4861, 0x11D2, {0xA4, 7, 0, 0xA0, 0xC9, 6, 0x29, 0xA8}}},
      {"IDirect3DDevice7",
       device,
       {0xF5049E79, 0x4861, 0x11D2, {0xA4, 7, 0, 0xA0, 0xC9, 6, 0x29, 0xA8}}}};
  // The entry is copied, so its id can be spoiled for the second query.
  for (auto [name, object, id] : kObjects) {
    SCOPED_TRACE(name);
    const uint32_t refs = Refs(object);
    EXPECT_EQ(Method(name + "::QueryInterface", object, guest.Put(id), out), 0u);
    EXPECT_EQ(Rd32(out), object);
    // One changed byte at the very end makes the id a stranger's, which catches a comparison that
    // stops early. The failed query must clear the pointer and take no reference, so the count has
    // grown by one after both.
    ++id.Data4[7];
    EXPECT_EQ(Method(name + "::QueryInterface", object, guest.Put(id), out), 0x80004002);
    EXPECT_EQ(Rd32(out), 0u);
    EXPECT_EQ(Refs(object), refs + 1);
  }
  const uint32_t refs = Refs(d3d);
  // A getter that hands out an object adds a reference for the caller as well.
  EXPECT_EQ(Get("GetDirect3D"), d3d);
  EXPECT_EQ(Refs(d3d), refs + 1);
}

TEST_F(Objects, ASurfaceTellsItsFormatAndCapsAndWritesNoFurther) {
  Start();
  // The fill marks where each answer ends: the caps are four words and the pixel format eight, so
  // the fifth and then the ninth word must still hold it.
  std::fill_n(GPtr(out), 64, 0xEE);
  constexpr uint32_t kUntouched = 0xEEEEEEEE;
  EXPECT_EQ(On(back, "GetCaps", out), 0u);
  EXPECT_EQ((Rd<std::array<uint32_t, 5>>(out)), (std::array{0x10006004u, 0u, 0u, 0u, kUntouched}));
  EXPECT_EQ(On(primary, "GetPixelFormat", out), 0u);
  EXPECT_EQ((Rd<std::array<uint32_t, 9>>(out)),
            (std::array{32u, 0x40u, 0u, 16u, 0xF800u, 0x7E0u, 0x1Fu, 0u, kUntouched}));
}

TEST_F(Objects, AKeyInTheDescriptionHoldsForBlitsAndForEveryLevel) {
  Start();
  const auto keyed = [&](uint32_t caps) {
    Desc desc = Describe(caps, 2, 1);
    // Says that the description carries a source key, here magenta in 5-6-5 bits, so SetColorKey
    // is not needed.
    desc.dwFlags |= 0x10000;
    desc.ddckCKSrcBlt = {0xF81F, 0xF81F};
    return Create(desc);
  };
  const uint32_t sprite = keyed(0x40), ground = Create(Describe(0x40, 2, 1));
  Write(sprite, {0xF81F, 7});
  Write(ground, {1, 2});
  // The last argument asks for the source's key. The sprite's first pixel equals the key and
  // leaves the ground's 1 alone; its second, 7, replaces the 2.
  On(ground, "BltFast", 0, 0, sprite, 0, 1);
  EXPECT_EQ(Read(ground), (std::vector{1u, 7u}));
  // A mipmapped texture of 2 by 1 has a second level, and the key must be found there too. Both
  // halves of the 64 bits are read: the low and the high end of the key.
  EXPECT_EQ(On(Attached(keyed(0x401000), 0x1000), "GetColorKey", 8, out), 0u);
  EXPECT_EQ(Rd64(out), 0xF81F'0000F81Fu);
}

TEST_F(Objects, ADetachedSurfaceIsLetGo) {
  Start();
  const uint32_t zbuffer = Create(Describe(0x20000, 320, 240));
  // The primary surface is no depth buffer, and attaching it is refused as not implemented.
  EXPECT_EQ(On(back, "AddAttachedSurface", primary), 0x80004001);
  // Detaches once by naming the Z buffer and once with 0, which stands for whatever is attached.
  // Before that, naming a surface that is not attached must fail and leave the count at 2: one for
  // the creator and one for the attachment. Detaching twice fails too, so the reference is not
  // dropped a second time.
  for (const uint32_t which : {zbuffer, 0u}) {
    On(back, "AddAttachedSurface", zbuffer);
    EXPECT_EQ(On(back, "DeleteAttachedSurface", 0, primary), 0x887600FF);
    EXPECT_EQ(Refs(zbuffer), 2u);
    EXPECT_EQ(On(back, "DeleteAttachedSurface", 0, which), 0u);
    EXPECT_EQ(Refs(zbuffer), 1u);
    EXPECT_EQ(On(back, "DeleteAttachedSurface", 0, which), 0x887600FF);
  }
  // The device is made only now, since it takes its first depth test setting from whether its
  // target has a Z buffer.
  CreateDevice();
  EXPECT_EQ(Get("GetRenderState", 7), 0u) << "no depth test without a Z buffer";
}

TEST_F(Objects, SurfacesAreMadeAsDescribed) {
  Start();
  EXPECT_EQ(DescOf(primary).ddsCaps.dwCaps, 0x10006220u);
  EXPECT_EQ(DescOf(primary).dwFlags, 0x102Fu);
  EXPECT_EQ(DescOf(back).ddsCaps.dwCaps, 0x10006004u);
  const Desc narrow = DescOf(Create(Describe(0x40, 3, 2)));
  // Three pixels of two bytes are 6 bytes, and the pitch is rounded up to 8.
  EXPECT_EQ(narrow.lPitch, 8);
  EXPECT_EQ(narrow.ddsCaps.dwCaps, 0x840u);

  Desc mipmapped = Describe(0x401008, 256, 64, Format::DXT1);
  mipmapped.ddsCaps.dwCaps2 = 0x10;
  const uint32_t top = Create(mipmapped);
  // The longer side decides the number of levels: 256, 128, 64 and so on down to 1 are nine,
  // although the height reaches 1 earlier.
  EXPECT_EQ(DescOf(top).dwMipMapCount, 9u);
  const Desc second = DescOf(Attached(top, 0x1000));
  EXPECT_EQ(
      (std::array{second.dwWidth, second.dwHeight, second.ddsCaps.dwCaps, second.ddsCaps.dwCaps2}),
      (std::array{128u, 32u, 0x401008u, 0x10010u}));
  // The flag says that the count is given. It is still 0 at first, which makes a single level with
  // nothing attached; the huge count after it is cut to the nine that the size allows.
  mipmapped.dwFlags |= 0x20000;
  EXPECT_EQ(Attached(Create(mipmapped), 0), 0u);
  mipmapped.dwMipMapCount = 0xFFFFFFFF;
  EXPECT_EQ(DescOf(Create(mipmapped)).dwMipMapCount, 9u);

  Desc deep = Describe(0x20000, 8, 8);
  deep.dwFlags |= 0x40;
  // The depth in bits shares its place in the structure with the number of mipmaps, so this asks
  // for 24 bits of depth.
  deep.dwMipMapCount = 24;
  EXPECT_EQ(Self(Create(deep)).fmt, Format::D24X8);
}

TEST_F(Objects, ImpossibleSurfacesAndCallsAreRefused) {
  Start();
  // The sizes are picked for arithmetic that overflows. 0x10000 by 0x10000 at two bytes is 2^33
  // bytes, which is 0 in 32 bits, and 0x40000001 pixels of four bytes would wrap to 4. A texture
  // of the same size as the plain surface fails with a code of its own, for video memory.
  const std::pair<Desc, uint32_t> kRefused[] = {
      {Describe(0, 0, 8), 0x80070057},
      {Describe(0x20000, 8, 0x80000000), 0x80070057},
      {Describe(0, 8, 8, Format::R32F), 0x88760091},
      {Describe(0, 0x10000, 0x10000), 0x8007000E},
      {Describe(0, 0x40000001, 1, Format::A8R8G8B8), 0x8007000E},
      {Describe(0x1000, 0x10000, 0x10000), 0x8876017C}};
  for (const auto& [desc, error] : kRefused) {
    // A value other than 0 is put there first, to show that a refused call clears the pointer.
    Wr32(out, 1);
    EXPECT_EQ(DD("CreateSurface", guest.Put(desc), out, 0), error) << desc.dwWidth;
    EXPECT_EQ(Rd32(out), 0u);
  }

  const uint32_t zbuffer = Create(Describe(0x20000, 8, 8));
  const uint32_t packed = Create(Describe(0x1000, 8, 8, Format::DXT5));
  const uint32_t smaller = Create(Describe(0x1000, 4, 4, Format::DXT5));
  const uint32_t released = Create(Describe(0, 8, 8));
  On(released, "Release");
  // A released surface as the source is only an invalid argument; calling a method on it is
  // another matter, as the next test shows.
  EXPECT_EQ(On(back, "Blt", 0, released, 0, 0, 0), 0x80070057);
  EXPECT_EQ(On(back, "Lock", Arg(gfx::Rect{-1, 0, 8, 8}), out, 0, 0), 0x80070057);
  EXPECT_EQ(Fill(back, {}, 0, kDDBLT_DEPTHFILL), 0x80070057);
  EXPECT_EQ(On(zbuffer, "Lock", 0, out, 0, 0), 0x80004001);
  EXPECT_EQ(Fill(zbuffer, {}, 0), 0x80004001);
  EXPECT_EQ(On(primary, "Blt", 0, packed, 0, 0, 0), 0x80004001);
  // BltFast to an offset is refused between compressed surfaces, while the Blt of the whole below
  // succeeds and brings the first word of the first block over unchanged.
  EXPECT_EQ(On(packed, "BltFast", 4, 0, smaller, 0, 0), 0x80004001);
  Wr32(Lock(smaller).lpSurface, 77);
  EXPECT_EQ(On(packed, "Blt", 0, smaller, 0, 0, 0), 0u);
  EXPECT_EQ(Rd32(Lock(packed).lpSurface), 77u);
}

TEST_F(Objects, ACallOnAReleasedSurfaceEndsTheProgram) {
  Open();
  const uint32_t surface = Create(Describe(0, 8, 8));
  On(surface, "Release");
  // The call runs in a child process, because it must end the program with code 3. The text need
  // only occur somewhere in what the child writes to stderr.
  EXPECT_EXIT(Unlock(surface), testing::ExitedWithCode(3), "IDirectDrawSurface7 call on unknown");
  EXPECT_EXIT(On(surface, "IsLost"), testing::ExitedWithCode(3), "call on unknown");
}

TEST_F(Objects, EverythingGoesWithItsLastHolder) {
  Start();
  const uint32_t zbuffer = Create(Describe(0x20000, 320, 240));
  const uint32_t texture = Create(Describe(0x401000, 4, 4));
  const uint32_t level = Attached(texture, 0);
  On(back, "AddAttachedSurface", zbuffer);
  CreateDevice();
  D3D("SetTexture", 3, texture);
  // The lock is left open on purpose: it must not keep the back buffer alive.
  Lock(back);
  // The game gives up its own references, the DirectDraw object's first, although the surfaces
  // came from it. One reference then remains on each object that is checked, held by the device
  // directly or through another object: the level by its texture, the Z buffer by the back buffer.
  for (const uint32_t object : {dd, d3d, primary, back, zbuffer, texture, level})
    On(object, "Release");
  for (const uint32_t object : {dd, d3d, back, zbuffer, texture, level})
    EXPECT_EQ(Refs(object), 1u);
  // The last holder goes, and the whole chain with it. The module's own pointers must be cleared
  // too, or a later call would follow them to freed objects.
  EXPECT_EQ(D3D("Release"), 0u);
  for (const uint32_t object : {dd, d3d, back, zbuffer, texture, level})
    EXPECT_EQ(Refs(object), 0u);
  EXPECT_FALSE(St().primary || St().backbuffer || St().render_target);
}

TEST_F(Objects, ABackBufferMayBeReleasedOnceTooOften) {
  Start();
  On(back, "Release");
  // The game got one reference from GetAttachedSurface, so this second release takes the one that
  // the primary surface holds.
  On(back, "Release");
  const uint32_t other = Create(Describe(0, 8, 8));  // may well get its address
  // The primary surface must notice that its back buffer is gone. If it released by address alone,
  // it could take the reference of the newcomer.
  EXPECT_EQ(On(primary, "Release"), 0u);
  EXPECT_EQ(Refs(other), 1u);
}

TEST_F(Objects, KeysRampsAndClippersGiveBackWhatTheyGot) {
  Open();
  const uint32_t surface = Create(Describe(0, 8, 8));
  On(surface, "SetColorKey", 8, guest.Words({5, 6}));
  EXPECT_EQ(DescOf(surface).dwFlags, 0x1100Fu);
  EXPECT_EQ(On(surface, "GetColorKey", 8, out), 0u);
  EXPECT_EQ(Rd32(out + 4), 6u);
  // A null key removes the key, after which asking for it fails instead of giving the old one.
  On(surface, "SetColorKey", 8, 0);
  EXPECT_EQ(On(surface, "GetColorKey", 8, out), 0x887600D7);

  On(surface, "QueryInterface", guest.Put(kIID_IDirectDrawGammaControl), out);
  Method("IDirectDrawGammaControl::GetGammaRamp", Rd32(out), 0, out);
  // The ramp is three tables of 256 words, so this is the last entry of the third, at byte 1534;
  // at full brightness when no ramp has been set.
  EXPECT_EQ(Rd16(out + 2 * (512 + 255)), 0xFFFF);

  // The last argument would make the clipper part of another object, which is refused.
  EXPECT_EQ(DD("CreateClipper", 0, out, 1), 0x80040110);
  DD("CreateClipper", 0, out, 0);
  const uint32_t clipper = Rd32(out);
  // The clipper's methods are called through its table, as a game would: 8 sets the window, 4 gets
  // it and 7 sets the clip list.
  const auto slot = [&](int n) { return Rd32(Rd32(clipper) + 4 * n); };
  guest.Call(slot(8), clipper, 0, 0x2A);
  guest.Call(slot(4), clipper, out);
  EXPECT_EQ(Rd32(out), 0x2Au);

  // The text is compared whole, so setting the clip list must succeed without a word, and only
  // GetClipper may warn.
  CaptureStderr();
  EXPECT_EQ(guest.Call(slot(7), clipper, 0, 0), 0u);
  EXPECT_EQ(On(surface, "GetClipper", out), 0x80004001);
  EXPECT_EQ(Rd32(out), 0u);
  EXPECT_EQ(GetCapturedStderr(),
            "warning: qv: IDirectDrawSurface7::GetClipper: not supported, failing\n");
}

TEST_F(Objects, Direct3dOffersTwoDevicesAndTheirFormats) {
  Start();
  // The plain HAL device instead of the stage's default, so that the id in its capabilities shows
  // which kind was made.
  CreateDevice(kIID_IDirect3DHALDevice);
  std::string offered;
  Method("IDirect3D7::EnumDevices", d3d,
         guest.Function(4,
                        [&](Ctx& c) {
                          // The word at 216 tells the two apart: the plain device offers no vertex
                          // processing, the T&L one does.
                          offered += GStr(hle::Arg32(c, 1)) + " " +
                                     std::to_string(Rd32(hle::Arg32(c, 2) + 216)) + ",";
                          return 1;
                        }),
         0);
  EXPECT_EQ(offered, "Direct3D HAL 0,Direct3D T&L HAL 59,");
  D3D("GetCaps", out);
  EXPECT_EQ(Rd32(out), 0xABE51u);
  EXPECT_EQ(Rd<guest::GUID>(out + 196), kIID_IDirect3DHALDevice);

  // One list and one callback serve both enumerations. Offset 20 holds the depth mask of a Z
  // format and the green mask of a colour format, so the depth formats fill the front of the list.
  // At six entries the callback returns 0, and the texture formats must stop there.
  std::vector<uint32_t> greens;
  const gaddr note = guest.Function(2, [&](Ctx& c) {
    greens.push_back(Rd32(hle::Arg32(c, 0) + 20));
    return greens.size() < 6;
  });
  Method("IDirect3D7::EnumZBufferFormats", d3d, 0, note, 0);
  D3D("EnumTextureFormats", note, 0);
  EXPECT_EQ(greens, (std::vector<uint32_t>{0xFFFF, 0xFFFFFF00, 0xFFFFFF00, 0xFF00, 0xFF00, 0x7E0}));
}

TEST_F(Objects, ADeviceTakesTheFpuToSinglePrecisionUnlessAskedNotTo) {
  Start();
  // The flags ask for a normal window, then also for the FPU to be preserved, then for the game to
  // set it up itself. Only in the first case does the precision field, bits 8 and 9, go from 3 to
  // 0: 0x037F becomes 0x007F.
  for (const auto& [flags, word] : {std::pair{0x8, 0x007F}, {0x1008, 0x037F}, {0x808, 0x037F}}) {
    DD("SetCooperativeLevel", 0, flags);
    // Set after the cooperative level and before the device, so that the word read below shows
    // what CreateDevice did.
    x87::SetControlWord(guest.ctx().fpu, 0x037F);
    CreateDevice();
    EXPECT_EQ(x87::ControlWord(guest.ctx().fpu), word);
  }
}

TEST_F(Objects, ADeviceGivesBackItsState) {
  Start();
  // Attached before the device is made, which is why state 7, the depth test, starts as 1 here.
  On(back, "AddAttachedSurface", Create(Describe(0x20000, 320, 240)));
  CreateDevice();
  EXPECT_EQ(Get("GetRenderState", 7), 1u);
  EXPECT_EQ(Get("GetRenderState", 22), 3u);
  EXPECT_EQ(Get("GetRenderState", 60), 0xFFFFFFFF) << "it is drawn with";
  EXPECT_EQ(Get("GetTextureStageState", 0, 1), 4u);
  EXPECT_EQ(Get("GetTextureStageState", 5, 11), 5u);
  D3D("SetRenderState", 255, 9);
  // One past the last state: it is dropped and reads as 0. The next call goes one past the last
  // state of stage 0, which in a flat table of 32 a stage would be state 0 of stage 1, checked
  // below.
  D3D("SetRenderState", 256, 9);
  D3D("SetTextureStageState", 0, 32, 9);
  EXPECT_EQ(Get("GetRenderState", 255), 9u);
  EXPECT_EQ(Get("GetRenderState", 256), 0u);
  EXPECT_EQ(Get("GetTextureStageState", 1, 0), 0u);
  EXPECT_EQ(Get("GetTexture", 8), 0u);
  EXPECT_EQ(Get("GetRenderTarget"), back);
  // A light may be switched on before it is described, and a 5 comes back as 1. GetLight for it
  // still fails below.
  D3D("LightEnable", 70, 5);
  EXPECT_EQ(Get("GetLightEnable", 70), 1u);
  // In turn: a stage too many, an object that is no surface, a light without a description, a clip
  // plane too many, and a surface in the place of a vertex buffer.
  for (const uint32_t result :
       {D3D("SetTexture", 8, back), D3D("SetTexture", 0, d3d), D3D("GetLight", 70, out),
        D3D("SetClipPlane", 32, out), D3D("DrawPrimitiveVB", 4, back, 0, 3, 0)}) {
    EXPECT_EQ(result, 0x8876086C);
  }
  // Held by the game, the primary surface, the device, and the game again through GetRenderTarget.
  // The refused SetTexture must not have added a fifth.
  EXPECT_EQ(Refs(back), 4u);

  using guest::D3DMATRIX;
  D3D("MultiplyTransform", 1, guest.Put(D3DMATRIX{2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1}));
  // The new matrix goes in front of the old one, so the move by 1, 2, 3 is doubled to 2, 4, 6. The
  // other order would leave it as it is.
  D3D("MultiplyTransform", 1, guest.Put(D3DMATRIX{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 1, 2, 3, 1}));
  D3D("GetTransform", 1, out);
  EXPECT_EQ(Rd<D3DMATRIX>(out), (D3DMATRIX{2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 2, 4, 6, 1}));
  // 0x10000001 vertices of 16 bytes are 2^32 + 16 bytes, which would pass for 16 in 32 bits.
  EXPECT_EQ(
      Method("IDirect3D7::CreateVertexBuffer", d3d, guest.Words({16, 0, 4, 0x10000001}), out, 0),
      0x8007000E);
}

TEST_F(Objects, RecordsComeBackWholeAndNoLonger) {
  Start();
  CreateDevice();
  On(primary, "QueryInterface", guest.Put(kIID_IDirectDrawGammaControl), out);
  const uint32_t gamma = Rd32(out), given = guest.Alloc(2048);
  for (uint32_t i = 0; i < 512; ++i) Wr32(given + 4 * i, i + 1);
  const auto round_trip = [&](const std::string& interface, const char* record, uint32_t size,
                              auto... args) {
    SCOPED_TRACE(record);
    std::fill_n(GPtr(out), 2048, 0xEE);
    EXPECT_EQ(Method(interface + "::Set" + record, args..., given), 0u);
    EXPECT_EQ(Method(interface + "::Get" + record, args..., out), 0u);
    // The first byte that differs from what was given must lie right at the record's size: a
    // shorter copy would differ earlier, a longer one later. This works because no given word at
    // one of these sizes begins with the byte 0xEE; at 24, for example, it is 7.
    EXPECT_EQ(std::mismatch(GPtr(out), GPtr(out) + 2048, GPtr(given)).first - GPtr(out), size);
    EXPECT_EQ(Rd32(out + size), 0xEEEEEEEE);
  };
  round_trip("IDirect3DDevice7", "Viewport", 24, device);
  round_trip("IDirect3DDevice7", "Material", 68, device);
  round_trip("IDirect3DDevice7", "Light", 104, device, 70);
  // 31 is the last clip plane, and 32 is refused below.
  round_trip("IDirect3DDevice7", "ClipPlane", 16, device, 31);
  round_trip("IDirectDrawGammaControl", "GammaRamp", 1536, gamma, 0);
  EXPECT_EQ(D3D("GetClipPlane", 32, out), 0x8876086C);
}

TEST(FrameTimes, TellOfSlowFramesAndOfTheRate) {
  // The intervals are 100, 200, 400, 300 and 100 ms. Only the 400 is over the limit of 300, which
  // an equal interval does not break. One second after the first frame, four intervals make 4.00
  // frames a second; the median of an even number is the upper of the middle two, 300. The last
  // interval belongs to the next report and prints nothing.
  FrameTimes times(300, 1);
  CaptureStderr();
  int frame = 0;
  for (const uint64_t ms : {5000, 5100, 5300, 5700, 6000, 6100})
    times.Note(++frame, ms * 1'000'000);
  EXPECT_EQ(GetCapturedStderr(),
            "warning: hitch: frame 4 took 400.0 ms (t=0.70 s)\n"
            "warning: fps: 4.00 at t=1.0 s (interval ms: min 100.000 p1 100.000 median 300.000 "
            "p99 400.000 max 400.000)\n");
}

}  // namespace
}  // namespace recomp::ddraw
