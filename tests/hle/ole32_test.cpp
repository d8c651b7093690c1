/*
 * Calls ole32 and oleaut32 from a guest process and checks ids as text, random ids, class creation
 * and BSTRs. The Ole fixture gives each test its own process, with one buffer for an id and one
 * for text.
 */
#include <gtest/gtest.h>

#include <string>

#include "runtime/guest_process.h"
#include "runtime/imports/com.h"

namespace recomp {
namespace {

constexpr uint32_t kInvalidArgument = 0x80070057, kClassNotRegistered = 0x80040154;

class Ole : public testing::Test {
 protected:
  template <class... Args>
  uint32_t Call(const char* name, const Args&... args) {
    return guest.Call("ole32.dll", name, args...);
  }

  GuestProcess guest;
  const uint32_t id = guest.Alloc(16);
  const uint32_t text = guest.Alloc(100);
};

TEST_F(Ole, WritesAndReadsIds) {
  const guest::GUID known{
      0x00112233, 0x4455, 0x6677, {0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}};
  constexpr std::u16string_view kText = u"{00112233-4455-6677-8899-AABBCCDDEEFF}";
  Wr(id, known);
  // The text has 38 characters and needs a 39th for its terminator. Too small a buffer answers 0.
  EXPECT_EQ(Call("StringFromGUID2", id, text, 38), 0u);
  EXPECT_EQ(Call("StringFromGUID2", id, text, 39), 39u);
  EXPECT_EQ(GWStr(text), kText);
  // Cleared so that the comparison below cannot pass on the id written earlier.
  std::memset(GPtr(id), 0, 16);
  EXPECT_EQ(Call("IIDFromString", u"{00112233-4455-6677-8899-aabbccddeeff}", id), 0u);
  EXPECT_EQ(com::ReadGuid(id), known);
  for (const char16_t* wrong :
       {u"", u"00112233-4455-6677-8899-AABBCCDDEEFF}", u"{00112233-4455-6677-8899-AABBCCDDEEXX}"}) {
    EXPECT_EQ(Call("IIDFromString", wrong, id), kInvalidArgument);
  }
  // The last wrong text fails only at its final digits, so an id may be stored only after all of
  // the text has been read.
  EXPECT_EQ(com::ReadGuid(id), known);
}

TEST_F(Ole, MakesRandomIds) {
  Call("CoCreateGuid", id);
  const guest::GUID first = com::ReadGuid(id);
  Call("CoCreateGuid", id);
  EXPECT_NE(com::ReadGuid(id), first);
  // The top four bits of Data3 hold the version, and 4 marks a random id.
  EXPECT_EQ(first.Data3 >> 12, 4);
}

TEST_F(Ole, CreatesOnlyRegisteredClasses) {
  static constexpr guest::GUID kClass{1, 2, 3, {4}};
  // The factory writes a value and still fails, which shows that CoCreateInstance hands on both
  // its output and its result unchanged.
  com::RegisterCoClass(kClass, [](uint32_t interface_id, uint32_t* out) {
    *out = interface_id + 1;
    return com::kE_NOINTERFACE;
  });
  const uint32_t out = guest.Words({7});
  EXPECT_EQ(Call("CoCreateInstance", guest.Put(kClass), 0, 1, id, out), com::kE_NOINTERFACE);
  EXPECT_EQ(Rd32(out), id + 1);
  EXPECT_EQ(Call("CoCreateInstance", id, 0, 1, id, out), kClassNotRegistered);
  // The value from the call before has been cleared, so a caller does not find an old pointer
  // after a failure.
  EXPECT_EQ(Rd32(out), 0u);
}

TEST_F(Ole, KeepsTheLengthBeforeAString) {
  // Made before the string is freed. Passing the text directly to the second allocation could take
  // up the freed memory first.
  const uint32_t other = guest.WideText(u"xyz");
  const uint32_t bstr = guest.Call("oleaut32.dll", "#2", u"abc");
  // The length is in bytes and leaves out the terminator: three units of two bytes.
  EXPECT_EQ(Rd32(bstr - 4), 6u);
  EXPECT_EQ(GWStr(bstr), u"abc");
  guest.Call("oleaut32.dll", "#6", bstr);
  EXPECT_EQ(guest.Call("oleaut32.dll", "#2", other), bstr) << "its memory is free again";
  EXPECT_EQ(guest.Call("oleaut32.dll", "#2", 0), 0u);
  EXPECT_EQ(guest.Call("oleaut32.dll", "#6", 0), 0u);
}

}  // namespace
}  // namespace recomp
