// The program's own resources: resources.rc.
#include "guest_test.h"

// Windows takes a pointer value up to 0xFFFF as a number instead of the address of a name.
#define ID(number) ((const char*)(number))
#define RCDATA ID(10)

enum { kNameNotFound = 1814, kGerman = 0x407, kEnglish = 0x409, kFrench = 0x40C };

static int Equal(const char* a, const char* b) {
  while (*a && *a == *b) ++a, ++b;
  return *a == *b;
}

// The first characters of the resource.
static u32 Text(HANDLE resource) {
  // A resource that was not found gives 0, which no expected text equals, so a failed lookup shows
  // up as a wrong value.
  return resource ? *(const u32*)LockResource(LoadResource(NULL, resource)) : 0;
}
// Packs the characters as a little-endian load finds them: 's', 'i', 'x', 't' gives 0x74786973.
#define CHARS(a, b, c, d) ((u32)(a) | (u32)(b) << 8 | (u32)(c) << 16 | (u32)(d) << 24)

WINDOWS_TEST(finds_its_resources) {
  EXPECT(Text(FindResourceA(NULL, ID(16), RCDATA)), CHARS('s', 'i', 'x', 't'));
  // A name of # and decimal digits means the number, leading zeros included. 0x400000 must find
  // the same resource here as NULL does.
  EXPECT(Text(FindResourceA((HANDLE)0x400000, "#0016", "#10")), CHARS('s', 'i', 'x', 't'));
  EXPECT(Text(FindResourceA(NULL, "bAnner", RCDATA)), CHARS('a', ' ', 'n', 'a'));
  EXPECT(Text(FindResourceExA(NULL, RCDATA, ID(101), kEnglish)), CHARS('o', 'n', 'e', ' '));
  // The first language, in order of their numbers, stands in for one that is missing.
  EXPECT(Text(FindResourceExA(NULL, RCDATA, ID(101), kFrench)), CHARS('e', 'i', 'n', 'h'));
  // Without a language the answer is the German text too, as 0x407 comes before 0x409.
  EXPECT(Text(FindResourceA(NULL, ID(101), RCDATA)), CHARS('e', 'i', 'n', 'h'));
  EXPECT(FindResourceA(NULL, "#", RCDATA), 0);
  EXPECT(GetLastError(), kNameNotFound);
  EXPECT(FindResourceA((HANDLE)0x70000000, ID(16), RCDATA), 0);
}

// The three callbacks append here, and seen_count runs on from one enumeration to the next until
// the test resets it.
static u32 seen[8];
static int seen_count;
// Records the value and asks for more until seen_count reaches last. The 9 that most calls pass is
// beyond the seven entries expected, so those run to their end.
static BOOL WINAPI SeeType(HANDLE module, const char* type, int last) {
  (void)module;
  seen[seen_count++] = (u32)type;
  return seen_count < last;
}
static BOOL WINAPI SeeName(HANDLE module, const char* type, const char* name, int last) {
  EXPECT(type, RCDATA);
  // A value above 0xFFFF points to a name, whose address says nothing useful, so a 1 is recorded
  // if it is BANNER and a 0 if not. Numbers are recorded as they are.
  return SeeType(module, (u32)name > 0xFFFF ? ID(Equal(name, "BANNER")) : name, last);
}
static BOOL WINAPI SeeLanguage(HANDLE module, const char* type, const char* name, WORD language,
                               int last) {
  EXPECT(name, 101);
  // Passes the language on in the place of a name, so that it lands in the same list.
  return SeeName(module, type, ID((u32)language), last);
}

WINDOWS_TEST(lists_its_resources) {
  EXPECT(EnumResourceTypesA(NULL, SeeType, 9), 1);
  EXPECT(EnumResourceNamesA(NULL, RCDATA, SeeName, 9), 1);
  EXPECT(EnumResourceLanguagesA(NULL, RCDATA, ID(101), SeeLanguage, 9), 1);
  // In order: the types 10 and 16, the names BANNER (as 1), 16 and 101, then the two languages of
  // 101.
  static const u32 expected[] = {10, 16, 1, 16, 101, kGerman, kEnglish};
  EXPECT(seen_count, 7);
  for (int i = 0; i < 7; ++i) EXPECT(seen[i], expected[i]);
  seen_count = 0;
  // The callback stops this one at the second name, which must still count as success. An unknown
  // type, below, must not.
  EXPECT(EnumResourceNamesA(NULL, RCDATA, SeeName, 2), 1);
  EXPECT(seen_count, 2);
  EXPECT(EnumResourceNamesA(NULL, "UNKNOWN", SeeName, 9), 0);
}

WINDOWS_TEST(reads_its_version) {
  static u32 block[1000];
  const char* text = NULL;
  DWORD length = 0;
  // The folder, the mixed slashes and the capitals must not matter: the file is still the program
  // itself.
  const DWORD size = GetFileVersionInfoSizeA("D:\\elsewhere/GUEST_TESTS.EXE", NULL);
  EXPECT(size > 300 && size < sizeof block, 1);
  EXPECT(GetFileVersionInfoA("guest_tests.exe", 0, size, block), 1);

  EXPECT(VerQueryValueA(block, "\\", &text, &length), 1);
  EXPECT(length, 52);
  // Each word holds two parts of the version, the higher one first: 1.2 here and 3.4 in the next.
  EXPECT(((const u32*)text)[2], 0x00010002);
  EXPECT(((const u32*)text)[3], 0x00030004);
  EXPECT(VerQueryValueA(block, "\\varfileinfo\\translation", &text, &length), 1);
  EXPECT(length, 4);
  // The language 0x409 is in the low half and the code page 0x4B0 in the high half, whereas the
  // key 040904b0 names the language first.
  EXPECT(*(const u32*)text, 0x04B00409);
  // A node without a value of its own has an empty text, not what its children begin with.
  EXPECT(VerQueryValueA(block, "\\StringFileInfo\\040904b0", &text, &length), 1);
  EXPECT(length, 1);
  EXPECT(Equal(text, ""), 1);
  EXPECT(VerQueryValueA(block, "\\StringFileInfo\\040904b0\\companyname", &text, &length), 1);
  // Fifteen characters and the terminating zero.
  EXPECT(length, 16);
  EXPECT(Equal(text, "Dunmarrow Forge"), 1);
  EXPECT(VerQueryValueA(block, "\\StringFileInfo\\040904b0\\Unknown", &text, &length), 0);

  // Each question takes some of the buffer, which ends.
  const char* const first = text;
  int more = 0;
  while (VerQueryValueA(block, "StringFileInfo\\040904B0\\FileVersion", &text, &length)) ++more;
  EXPECT(more > 10, 1);
  EXPECT(Equal(text, "1.2.3.4"), 1);
  EXPECT(Equal(first, "Dunmarrow Forge"), 1);
  // The last text that fitted, seven characters and a zero, must end within the block.
  EXPECT((u32)text + 8 <= (u32)block + size, 1);

  EXPECT(GetFileVersionInfoSizeA("guest_tests.exe.bak", NULL), 0);
  EXPECT(GetLastError(), 2);
}

WINDOWS_TEST(names_languages) {
  char name[30] = "";
  // A buffer of 8 takes seven characters and the zero, so the name is cut, and the result counts
  // what was stored. With a size of 0, below, it is the length of the whole name.
  EXPECT(VerLanguageNameA(0x10409, name, 8), 7);
  EXPECT(Equal(name, "English"), 1);
  EXPECT(VerLanguageNameA(kEnglish, name, 0), 23);
  EXPECT(VerLanguageNameA(kFrench, name, 30), 16);
}
