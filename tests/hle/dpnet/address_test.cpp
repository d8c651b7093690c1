/*
 * Checks DirectPlay addresses from the inside and from the game's side. The first tests call the
 * address structure and the text conversions directly, for parsing, cutting and escaping. The
 * others make objects through Game and call them by slot, passing sizes in guest memory that a
 * call both reads and rewrites. Many steps therefore depend on the one before: a call that fails
 * for lack of room leaves the size with which the next succeeds.
 */
#include "hle/dpnet/address.h"

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <utility>

#include "hle/dpnet/game.h"

namespace recomp::test {
namespace {

// Positions in the object's table of methods, after the three that game.h numbers for all objects.
// A wrong number would call a different method.
enum Slot : uint32_t {
  kBuildFromURLW = 3,
  kBuildFromURLA = 4,
  kDuplicate = 5,
  kSetEqual = 6,
  kIsEqual = 7,
  kClear = 8,
  kGetURLW = 9,
  kGetURLA = 10,
  kGetSP = 11,
  kGetUserData = 12,
  kSetSP = 13,
  kSetUserData = 14,
  kGetNumComponents = 15,
  kGetComponentByName = 16,
  kGetComponentByIndex = 17,
  kAddComponent = 18,
  kSetDevice = 20,
};

// The TCP/IP provider's id as a URL carries it, with its braces escaped.
const std::string kTcpIp = "%7BEBFE7BA0-628D-11D2-AE0F-006097B01411%7D";

TEST(DirectPlayAddress, ReadsUrlsAndWritesThem) {
  const std::string x31(31, 'x');
  // Unknown or missing providers and devices become TCP/IP, and a number ends at its first other
  // character. A repeated name replaces the value in its old place, and a component without a name
  // is dropped. Broken escapes stay as they are, and an escaped zero ends the value. A name is cut
  // after 31 characters and its rest starts a new component, while a value is cut after 127 and
  // its rest is lost. The ninth name, i, finds no room, but a can still be changed.
  const std::pair<std::string, std::string> cases[] = {
      {"x-directplay:/hostname=a%2Eb;port=47624", "hostname=a.b;port=47624"},
      {"provider=any;device;port=12ab", "provider=" + kTcpIp + ";device=" + kTcpIp + ";port=12"},
      {"a=1;=lost;;b;a=2", "a=2;b="},
      {"a=%4;b=%;c=x%00y", "a=%4;b=%;c=x"},
      {x31 + "yz=1", x31 + "=;yz=1"},
      {"a=" + std::string(200, 'v') + ";b=1", "a=" + std::string(127, 'v') + ";b=1"},
      {"a;b;c;d;e;f;g;h;i;a=1", "a=1;b=;c=;d=;e=;f=;g=;h="},
  };
  hle::dpnet::Address address;
  for (const auto& [url, components] : cases) {
    // The same address is used throughout, so each URL must replace the components of the last.
    address.build_from_url(url);
    EXPECT_EQ(address.url_of(), "x-directplay:/" + components);
  }
  // With the eight components left from the last case this would come to 545 characters, so the
  // text is cut at 511.
  for (const char* name : {"a", "b", "c", "d"}) address.SetText(name, std::string(127, 'v'));
  EXPECT_EQ(address.url_of().size(), 511u);
}

TEST(DirectPlayText, GoesUnitByUnitAndEndsShortOfItsField) {
  GuestProcess guest;
  using namespace hle::dpnet;
  const std::u16string wide = u"aé€\U0001F600";
  // Each half of the surrogate pair becomes three bytes of its own, not four for the pair, and
  // reading them gives the same two halves back.
  const std::string utf8 = "aé€\xED\xA0\xBD\xED\xB8\x80";
  EXPECT_EQ(wide_to_utf8(guest.WideText(wide), 64), utf8);
  EXPECT_EQ(utf8_to_wide(utf8), wide);
  // Bytes that form no valid sequence are widened one by one.
  EXPECT_EQ(utf8_to_wide("\x80\xE2\x82"), u"\x80\xE2\x82");
  // 70 letters in a field of 64 stop at 60, so the text does not fill the field to its end.
  EXPECT_EQ(wide_to_utf8(guest.WideText(std::u16string(70, 'a')), 64).size(), 60u);
}

TEST(DirectPlayAddress, HandsItsComponentsToTheGame) {
  Game game;
  const uint32_t a = game.NewAddress(), buffer = game.Alloc(600), name = game.Alloc(64);
  const uint32_t size = game.Words({0}), length = game.Words({0}), type = game.Words({0});
  game.Method(a, kSetSP, 0);
  // The length of 5 ends the text at "tower", with no terminator in it. Type 5 is narrow text,
  // which the object gives back as wide text of type 1.
  game.Method(a, kAddComponent, u"hostname", "tower, cut", 5, 5);
  game.Method(a, kAddComponent, u"blob", "bytes", 5, 4);
  // 129 bytes are too many, so this one is not among the four counted below: provider, hostname,
  // blob and port.
  game.Method(a, kAddComponent, u"too long", buffer, 129, 4);
  game.Method(a, kAddComponent, u"port", game.Words({2302}), 4, 2);
  game.Method(a, kGetNumComponents, size);
  EXPECT_EQ(Rd32(size), 4u);

  // Names are matched with their case.
  EXPECT_EQ(game.Method(a, kGetComponentByName, u"Hostname", buffer, size, type), 0x80158180);
  EXPECT_EQ(game.Method(a, kGetComponentByName, u"hostname", buffer, size, type), kTooSmall);
  // Five letters and a terminator at two bytes each are 12. The call after this one succeeds with
  // the size left here, and without a place for the type.
  EXPECT_EQ(std::pair(Rd32(size), Rd32(type)), std::pair(12u, 1u));
  EXPECT_EQ(game.Method(a, kGetComponentByName, u"hostname", buffer, size, 0), 0u);
  EXPECT_EQ(GWStr(buffer), u"tower");

  // Only the name lacks room: its length becomes 5 with the terminator, while the value is already
  // written. The next call then has both.
  EXPECT_EQ(game.Method(a, kGetComponentByIndex, 3, name, length, buffer, size, type), kTooSmall);
  EXPECT_EQ(std::pair(Rd32(length), Rd32(buffer)), std::pair(5u, 2302u));
  EXPECT_EQ(game.Method(a, kGetComponentByIndex, 3, name, length, buffer, size, type), 0u);
  EXPECT_EQ(GWStr(name), u"port");
  EXPECT_EQ(game.Method(a, kGetComponentByIndex, 4, name, length, buffer, size, type), 0x80158180);

  // The binary component is left out of the URL.
  const std::string url = "x-directplay:/provider=" + kTcpIp + ";hostname=tower;port=2302";
  EXPECT_EQ(game.Method(a, kGetURLA, buffer, size), kTooSmall);
  EXPECT_EQ(Rd32(size), url.size() + 1);
  EXPECT_EQ(game.Method(a, kGetURLA, buffer, size), 0u);
  EXPECT_EQ(GStr(buffer), url);
  // The size counts characters, not bytes, so the one from the narrow URL serves the wide one as
  // well.
  EXPECT_EQ(game.Method(a, kGetURLW, buffer, size), 0u);
  EXPECT_EQ(GWStr(buffer), std::u16string(url.begin(), url.end()));
}

TEST(DirectPlayAddress, IsBuiltFromTheNameThatAPlayerTypes) {
  Game game;
  const uint32_t a = game.NewAddress(), buffer = game.Alloc(600);
  // A new address answers with TCP/IP although none was set. It is not stored by asking: the URL
  // below has a device but no provider.
  EXPECT_EQ(game.Method(a, kGetSP, buffer), 0u);
  EXPECT_EQ((Rd<std::array<uint32_t, 4>>(buffer)),
            (std::array<uint32_t, 4>{0xEBFE7BA0, 0x11D2628D, 0x60000FAE, 0x1114B097}));
  EXPECT_EQ(game.Method(a, kSetDevice, buffer), 0u);
  EXPECT_EQ(game.Method(a, kAddComponent, u"hostname", u"tower.lan", 20, 1), 0u);
  game.Method(a, kGetURLA, buffer, game.Words({600}));
  EXPECT_EQ(GStr(buffer), "x-directplay:/device=" + kTcpIp + ";hostname=tower.lan");
}

TEST(DirectPlayAddress, IsCopiedAndCompared) {
  Game game;
  const uint32_t a = game.NewAddress(), b = game.NewAddress(), out = game.Alloc(4);
  const uint32_t buffer = game.Alloc(65), size = game.Words({65});
  game.Method(a, kBuildFromURLW, u"a=1;b=2");
  game.Method(b, kBuildFromURLA, "b=2;a=1");
  // 65 bytes of user data are refused, and the 4 below are taken.
  EXPECT_EQ(game.Method(a, kSetUserData, buffer, 65), 0x80070057);
  EXPECT_EQ(game.Method(a, kSetUserData, "mine", 4), 0u);
  // The components are in another order and only one address has user data. Unequal is still a
  // success code, while something that is no address is an invalid argument.
  EXPECT_EQ(game.Method(a, kIsEqual, b), 0x0015800Au);
  EXPECT_EQ(game.Method(a, kIsEqual, buffer), 0x80070057);
  game.Method(a, kDuplicate, out);
  // The copy is handed to Own so that it is released at the end. The user data comes along, first
  // into the copy and then into b.
  game.Method(b, kSetEqual, game.Own(Rd32(out)));
  EXPECT_EQ(game.Method(a, kIsEqual, b), 0x00158005u);
  EXPECT_EQ(game.Method(b, kGetUserData, buffer, size), 0u);
  EXPECT_EQ(GStr(buffer), "mine");
  game.Method(b, kClear);
  // With nothing to give, a null buffer is accepted and the size becomes 0.
  EXPECT_EQ(game.Method(b, kGetUserData, 0, size), 0u);
  EXPECT_EQ(Rd32(size), 0u);
}

// A careless game forgets to release them, some for each search.
TEST(DirectPlayAddress, LivesUntilItsLastReleaseHoweverManyThereAre) {
  Game game;
  const uint32_t first = game.NewAddress();
  // Many addresses are alive at once, and the first must still work after them.
  for (int i = 0; i < 2000; ++i) ASSERT_NE(game.NewAddress(), 0u);
  game.Method(first, kQueryInterface, 0, game.Alloc(4));
  // The query took a second reference, so one remains, and the copy made next shows that the
  // object is still usable.
  EXPECT_EQ(game.Method(first, kRelease), 1u);
  EXPECT_EQ(game.Method(first, kDuplicate, game.Alloc(4)), 0u);
  EXPECT_EQ(game.Method(first, kRelease), 0u);
}

}  // namespace
}  // namespace recomp::test
