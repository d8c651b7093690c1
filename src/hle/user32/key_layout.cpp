// The US keyboard as tables, the player's own keys on it, and the guest's questions about it.
#include <SDL3/SDL_keyboard.h>

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "hle/answer.h"
#include "hle/buffers.h"
#include "hle/kernel32/text.h"
#include "hle/user32/constants.h"
#include "hle/user32/keyboard.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {
namespace {

constexpr uint32_t kUsEnglishLayout = 0x04090409;

// The flag, not the byte, tells that the code page has no such character; whatever byte came with
// it is dropped for 0.
uint8_t Windows1252(char32_t character) {
  bool lacking = false;
  const uint8_t byte = win32::UnicodeToCp1252(static_cast<char16_t>(character), &lacking);
  return lacking ? 0 : byte;
}
uint8_t (*g_encode)(char32_t) = Windows1252;

// One key of the US keyboard. The flag ext tells apart keys that share a scan code: 0x1C is Enter
// without it and Num Enter with it. A ch of 0 means that the key types nothing.
struct KeyDef {
  const char* name;
  uint8_t vk, sc;
  bool ext = false;
  char ch = 0, shifted = 0;
};

// Of several rows that fit, the first one counts. The keypad is here as it is without Num Lock.
// clang-format off
constexpr KeyDef kKeys[] = {
    {"Esc", 0x1B, 0x01},                           {"1", 0x31, 0x02, false, '1', '!'},
    {"2", 0x32, 0x03, false, '2', '@'},            {"3", 0x33, 0x04, false, '3', '#'},
    {"4", 0x34, 0x05, false, '4', '$'},            {"5", 0x35, 0x06, false, '5', '%'},
    {"6", 0x36, 0x07, false, '6', '^'},            {"7", 0x37, 0x08, false, '7', '&'},
    {"8", 0x38, 0x09, false, '8', '*'},            {"9", 0x39, 0x0A, false, '9', '('},
    {"0", 0x30, 0x0B, false, '0', ')'},            {"-", 0xBD, 0x0C, false, '-', '_'},
    {"=", 0xBB, 0x0D, false, '=', '+'},            {"Backspace", 0x08, 0x0E, false, '\b', '\b'},
    {"Tab", 0x09, 0x0F, false, '\t', '\t'},        {"Q", 0x51, 0x10, false, 'q', 'Q'},
    {"W", 0x57, 0x11, false, 'w', 'W'},            {"E", 0x45, 0x12, false, 'e', 'E'},
    {"R", 0x52, 0x13, false, 'r', 'R'},            {"T", 0x54, 0x14, false, 't', 'T'},
    {"Y", 0x59, 0x15, false, 'y', 'Y'},            {"U", 0x55, 0x16, false, 'u', 'U'},
    {"I", 0x49, 0x17, false, 'i', 'I'},            {"O", 0x4F, 0x18, false, 'o', 'O'},
    {"P", 0x50, 0x19, false, 'p', 'P'},            {"[", 0xDB, 0x1A, false, '[', '{'},
    {"]", 0xDD, 0x1B, false, ']', '}'},            {"Enter", 0x0D, 0x1C, false, '\r', '\r'},
    {"Ctrl", 0x11, 0x1D},                          {"A", 0x41, 0x1E, false, 'a', 'A'},
    {"S", 0x53, 0x1F, false, 's', 'S'},            {"D", 0x44, 0x20, false, 'd', 'D'},
    {"F", 0x46, 0x21, false, 'f', 'F'},            {"G", 0x47, 0x22, false, 'g', 'G'},
    {"H", 0x48, 0x23, false, 'h', 'H'},            {"J", 0x4A, 0x24, false, 'j', 'J'},
    {"K", 0x4B, 0x25, false, 'k', 'K'},            {"L", 0x4C, 0x26, false, 'l', 'L'},
    {";", 0xBA, 0x27, false, ';', ':'},            {"'", 0xDE, 0x28, false, '\'', '"'},
    {"`", 0xC0, 0x29, false, '`', '~'},            {"Shift", 0x10, 0x2A},
    {"\\", 0xDC, 0x2B, false, '\\', '|'},          {"Z", 0x5A, 0x2C, false, 'z', 'Z'},
    {"X", 0x58, 0x2D, false, 'x', 'X'},            {"C", 0x43, 0x2E, false, 'c', 'C'},
    {"V", 0x56, 0x2F, false, 'v', 'V'},            {"B", 0x42, 0x30, false, 'b', 'B'},
    {"N", 0x4E, 0x31, false, 'n', 'N'},            {"M", 0x4D, 0x32, false, 'm', 'M'},
    {",", 0xBC, 0x33, false, ',', '<'},            {".", 0xBE, 0x34, false, '.', '>'},
    {"/", 0xBF, 0x35, false, '/', '?'},            {"Right Shift", 0x10, 0x36},
    {"Num *", 0x6A, 0x37, false, '*', '*'},        {"Alt", 0x12, 0x38},
    {"Space", 0x20, 0x39, false, ' ', ' '},        {"Caps Lock", 0x14, 0x3A},
    {"F1", 0x70, 0x3B},                            {"F2", 0x71, 0x3C},
    {"F3", 0x72, 0x3D},                            {"F4", 0x73, 0x3E},
    {"F5", 0x74, 0x3F},                            {"F6", 0x75, 0x40},
    {"F7", 0x76, 0x41},                            {"F8", 0x77, 0x42},
    {"F9", 0x78, 0x43},                            {"F10", 0x79, 0x44},
    {"Num Lock", 0x90, 0x45},                      {"Scroll Lock", 0x91, 0x46},
    {"Num 7", 0x24, 0x47},                         {"Num 8", 0x26, 0x48},
    {"Num 9", 0x21, 0x49},                         {"Num -", 0x6D, 0x4A, false, '-', '-'},
    {"Num 4", 0x25, 0x4B},                         {"Num 5", 0x0C, 0x4C},
    {"Num 6", 0x27, 0x4D},                         {"Num +", 0x6B, 0x4E, false, '+', '+'},
    {"Num 1", 0x23, 0x4F},                         {"Num 2", 0x28, 0x50},
    {"Num 3", 0x22, 0x51},                         {"Num 0", 0x2D, 0x52},
    {"Num Del", 0x2E, 0x53},                       {"F11", 0x7A, 0x57},
    {"F12", 0x7B, 0x58},                           {"\\", 0xE2, 0x56, false, '\\', '|'},
    {"Num Enter", 0x0D, 0x1C, true, '\r', '\r'},
    {"Right Ctrl", 0x11, 0x1D, true},              {"Num /", 0x6F, 0x35, true, '/', '/'},
    {"Prnt Scrn", 0x2C, 0x37, true},               {"Right Alt", 0x12, 0x38, true},
    {"Pause", 0x13, 0x45, true},                   {"Home", 0x24, 0x47, true},
    {"Up", 0x26, 0x48, true},                      {"Page Up", 0x21, 0x49, true},
    {"Left", 0x25, 0x4B, true},                    {"Right", 0x27, 0x4D, true},
    {"End", 0x23, 0x4F, true},                     {"Down", 0x28, 0x50, true},
    {"Page Down", 0x22, 0x51, true},               {"Insert", 0x2D, 0x52, true},
    {"Delete", 0x2E, 0x53, true},                  {"Left Windows", 0x5B, 0x5B, true},
    {"Right Windows", 0x5C, 0x5C, true},           {"Application", 0x5D, 0x5D, true},
};
// clang-format on

// The keypad's digits and its point with Num Lock: virtual key and scan code.
constexpr std::pair<uint8_t, uint8_t> kNumpadVk[] = {
    {0x67, 0x47}, {0x68, 0x48}, {0x69, 0x49}, {0x64, 0x4B}, {0x65, 0x4C}, {0x66, 0x4D},
    {0x61, 0x4F}, {0x62, 0x50}, {0x63, 0x51}, {0x60, 0x52}, {0x6E, 0x53}};

// A left or right key, the virtual key that stands for both sides, and its own scan code. The left
// one has to come first in the table: both Ctrl keys have code 0x1D and both Alt keys 0x38, and
// SidedVkAt takes the first match.
struct SidedKey {
  uint8_t vk, generic;
  ScanCode scan;
};
constexpr SidedKey kSidedKeys[] = {
    {kVkLShift, kVkShift, {0x2A}},     {kVkRShift, kVkShift, {0x36}},
    {kVkLControl, kVkControl, {0x1D}}, {kVkRControl, kVkControl, {0x1D, true}},
    {kVkLMenu, kVkMenu, {0x38}},       {kVkRMenu, kVkMenu, {0x38, true}},
};

// The host's keys: those that stand in a row in both numberings, and the others.
struct HostKeyRow {
  SDL_Scancode first, last;
  uint8_t first_vk;
};
// Both ends of a row belong to it. The last two rows are single keys with the same virtual key,
// which needs no neighbour.
constexpr HostKeyRow kHostKeyRows[] = {
    {SDL_SCANCODE_A, SDL_SCANCODE_Z, 'A'},
    {SDL_SCANCODE_1, SDL_SCANCODE_9, '1'},
    {SDL_SCANCODE_F1, SDL_SCANCODE_F12, kVkF1},
    {SDL_SCANCODE_KP_1, SDL_SCANCODE_KP_9, kVkNumpad0 + 1},
    {SDL_SCANCODE_NONUSBACKSLASH, SDL_SCANCODE_NONUSBACKSLASH, 0xE2},
    {SDL_SCANCODE_INTERNATIONAL1, SDL_SCANCODE_INTERNATIONAL1, 0xE2}};
// The digit 0 is here, and the keypad's too, because SDL numbers it after 9 while the virtual keys
// have it before 1. Shift, Ctrl and Alt are given by side; GenericVk leads from there to the
// common key.
constexpr std::pair<SDL_Scancode, uint8_t> kHostKeys[] = {
    {SDL_SCANCODE_RETURN, 0x0D},       {SDL_SCANCODE_ESCAPE, 0x1B},
    {SDL_SCANCODE_BACKSPACE, 0x08},    {SDL_SCANCODE_TAB, 0x09},
    {SDL_SCANCODE_SPACE, 0x20},        {SDL_SCANCODE_MINUS, 0xBD},
    {SDL_SCANCODE_EQUALS, 0xBB},       {SDL_SCANCODE_LEFTBRACKET, 0xDB},
    {SDL_SCANCODE_RIGHTBRACKET, 0xDD}, {SDL_SCANCODE_BACKSLASH, 0xDC},
    {SDL_SCANCODE_SEMICOLON, 0xBA},    {SDL_SCANCODE_APOSTROPHE, 0xDE},
    {SDL_SCANCODE_GRAVE, 0xC0},        {SDL_SCANCODE_COMMA, 0xBC},
    {SDL_SCANCODE_PERIOD, 0xBE},       {SDL_SCANCODE_SLASH, 0xBF},
    {SDL_SCANCODE_CAPSLOCK, 0x14},     {SDL_SCANCODE_PRINTSCREEN, 0x2C},
    {SDL_SCANCODE_SCROLLLOCK, 0x91},   {SDL_SCANCODE_PAUSE, 0x13},
    {SDL_SCANCODE_INSERT, 0x2D},       {SDL_SCANCODE_HOME, 0x24},
    {SDL_SCANCODE_PAGEUP, 0x21},       {SDL_SCANCODE_DELETE, 0x2E},
    {SDL_SCANCODE_END, 0x23},          {SDL_SCANCODE_PAGEDOWN, 0x22},
    {SDL_SCANCODE_RIGHT, 0x27},        {SDL_SCANCODE_LEFT, 0x25},
    {SDL_SCANCODE_DOWN, 0x28},         {SDL_SCANCODE_UP, 0x26},
    {SDL_SCANCODE_NUMLOCKCLEAR, 0x90}, {SDL_SCANCODE_KP_DIVIDE, 0x6F},
    {SDL_SCANCODE_KP_MULTIPLY, 0x6A},  {SDL_SCANCODE_KP_MINUS, 0x6D},
    {SDL_SCANCODE_KP_PLUS, 0x6B},      {SDL_SCANCODE_KP_ENTER, 0x0D},
    {SDL_SCANCODE_KP_0, 0x60},         {SDL_SCANCODE_KP_PERIOD, 0x6E},
    {SDL_SCANCODE_APPLICATION, 0x5D},  {SDL_SCANCODE_LCTRL, 0xA2},
    {SDL_SCANCODE_LSHIFT, 0xA0},       {SDL_SCANCODE_LALT, 0xA4},
    {SDL_SCANCODE_LGUI, 0x5B},         {SDL_SCANCODE_RCTRL, 0xA3},
    {SDL_SCANCODE_RSHIFT, 0xA1},       {SDL_SCANCODE_RALT, 0xA5},
    {SDL_SCANCODE_RGUI, 0x5C},         {SDL_SCANCODE_0, 0x30},
};

// The first row that fits, or one of zeros.
template <class Fits>
KeyDef KeyWhere(Fits fits) {
  // The zeros include a null name and a virtual key of 0, which callers take as "no such key".
  const auto found = std::ranges::find_if(kKeys, fits);
  return found == std::end(kKeys) ? KeyDef{} : *found;
}

// By the order of the rows, 0x0D gives Enter and not Num Enter, and 0x24 gives the keypad's Num 7
// and not Home. Where that matters, ScanCodeForVk chooses for itself. Sided keys and keypad digits
// have no row.
KeyDef KeyOf(uint32_t vk) {
  return KeyWhere([vk](const KeyDef& key) { return key.vk == vk; });
}

// Both parts must fit: 0x48 is Num 8 without the flag and Up with it.
KeyDef KeyAt(uint32_t sc, bool ext) {
  return KeyWhere([=](const KeyDef& key) { return key.sc == sc && key.ext == ext; });
}

// By its place, whatever is printed on it.
uint8_t VkAt(SDL_Scancode place) {
  for (const auto& [first, last, first_vk] : kHostKeyRows) {
    if (place >= first && place <= last) {
      // SDL_SCANCODE_C is two places after SDL_SCANCODE_A, so it gives 'A' + 2, which is 'C' or
      // 0x43.
      return static_cast<uint8_t>(first_vk + (place - first));
    }
  }
  for (const auto& [host, vk] : kHostKeys) {
    if (host == place) return vk;
  }
  return 0;
}

// Layouts differ in the keys that Shift makes type something else.
bool FollowsLayout(const KeyDef& key) {
  // False for Space, Enter, Tab and the keypad's signs, which type the same with Shift, and also
  // for keys that type nothing, where both are 0.
  return key.ch != key.shifted;
}

// 0 for a label that the US keyboard has only with Shift, or not at all.
uint8_t VkLabelled(SDL_Keycode label) {
  if (label == '+') label = '=';  // where "+" needs no Shift, Windows has it for the same key
  // FollowsLayout keeps out rows that would match wrongly. A label of 0 would otherwise find Esc,
  // the first row without a character, and '*' would find the keypad's key though it is Shift and
  // 8 in the main block.
  return KeyWhere([=](const KeyDef& key) {
           return FollowsLayout(key) && static_cast<uint8_t>(key.ch) == label;
         })
      .vk;
}

bool IsLetter(uint32_t vk) {
  return vk >= 'A' && vk <= 'Z';
}

bool IsNumpadDigit(uint32_t vk) {
  return vk >= kVkNumpad0 && vk <= kVkNumpad9;
}

// What is printed on the key.
uint8_t CharacterOf(uint32_t vk) {
  // The table has letters in lower case, while the virtual key is already the capital. Keypad
  // digits and the point are worked out here because kKeys has no rows for them.
  if (IsLetter(vk)) return static_cast<uint8_t>(vk);
  if (IsNumpadDigit(vk)) return static_cast<uint8_t>('0' + vk - kVkNumpad0);
  return vk == kVkDecimal ? '.' : KeyOf(vk).ch;
}

// Differs from KeyAt for Shift, Ctrl and Alt: code 0x36 gives the right Shift and not the common
// one. Ctrl and Alt come out as the left key, since the code alone does not tell the side.
uint8_t SidedVkAt(uint32_t sc) {
  for (const SidedKey& key : kSidedKeys) {
    if (key.scan.code == sc) return key.vk;
  }
  return KeyAt(sc, false).vk;
}

uint64_t hle_MapVirtualKeyA(Ctx& c) {
  enum : uint32_t { kVkToScanCode, kScanCodeToVk, kVkToCharacter, kScanCodeToSidedVk };
  const uint32_t code = Arg32(c, 0), type = Arg32(c, 1);
  switch (type) {
    case kVkToScanCode:
      // Only the code is returned, without the extended flag, so left and right Ctrl both give
      // 0x1D.
      return ScanCodeForVk(code).code;
    case kScanCodeToVk:
      // Without the extended flag a shared code means the keypad's key: 0x48 comes from the row of
      // Num 8. The answer is 0x26 all the same, which is also the virtual key of Up.
      return KeyAt(code, false).vk;
    case kVkToCharacter:
      return CharacterOf(code);
    case kScanCodeToSidedVk:
      return SidedVkAt(code);
  }
  return 0;
}
const Registrar r_MapVirtualKeyA("user32.dll", "MapVirtualKeyA", 2, hle_MapVirtualKeyA);

uint64_t hle_VkKeyScanA(Ctx& c) {
  constexpr uint32_t kWithShift = 0x100, kNoKey = 0xFFFF;
  const auto character = static_cast<char>(Arg32(c, 0));
  for (const KeyDef& key : kKeys) {
    // A row without a character has to be skipped, or a character of 0 would match Esc.
    if (key.ext || !key.ch) continue;
    if (key.ch == character) return key.vk;
    // 'A' is the shifted character of key 0x41 and gives 0x141. '*' gives 0x138, because the row
    // of the 8 comes before that of the keypad's key.
    if (key.shifted == character) return key.vk | kWithShift;
  }
  return kNoKey;
}
const Registrar r_VkKeyScanA("user32.dll", "VkKeyScanA", 1, hle_VkKeyScanA);

uint64_t hle_GetKeyNameTextA(Ctx& c) {
  const uint32_t details = Arg32(c, 0), buffer = Arg32(c, 1), size = Arg32(c, 2);
  // The details are laid out as a key message's lparam. The cast keeps the eight bits of the scan
  // code and drops the flags above them.
  const KeyDef key =
      KeyAt(static_cast<uint8_t>(details >> kKeyScanCodeShift), details & kKeyExtended);
  return key.name ? PutCutText(buffer, size, key.name) : 0;
}
const Registrar r_GetKeyNameTextA("user32.dll", "GetKeyNameTextA", 3, hle_GetKeyNameTextA);

// The same answer whatever layout the player has, which agrees with kKeys, the source of the other
// answers.
const Registrar r_GetKeyboardLayout("user32.dll", "GetKeyboardLayout", 1, Answer<kUsEnglishLayout>);

}  // namespace

// A key without sides comes back unchanged, so callers may pass any virtual key.
uint8_t GenericVk(uint8_t vk) {
  const auto sided = std::ranges::find(kSidedKeys, vk, &SidedKey::vk);
  return sided == std::end(kSidedKeys) ? vk : sided->generic;
}

// Looks among the sided keys, then the keypad with Num Lock, then in kKeys. A key found nowhere
// gives code 0.
ScanCode ScanCodeForVk(uint32_t vk) {
  const auto sided = std::ranges::find(kSidedKeys, vk, &SidedKey::vk);
  if (sided != std::end(kSidedKeys)) return sided->scan;
  // kKeys has the keypad without Num Lock, so its digits would find no row there.
  for (const auto& [numpad, code] : kNumpadVk) {
    if (numpad == vk) return {code};
  }
  // The arrows and their neighbours are meant, not the keypad's.
  const bool navigation = vk >= kVkPageUp && vk <= kVkDelete;
  // For 0x26 the row of Num 8 comes first but is not extended, so the search goes on to Up and
  // gives 0x48 with the flag. Outside the navigation range the first row counts.
  const KeyDef key =
      KeyWhere([=](const KeyDef& row) { return row.vk == vk && (row.ext || !navigation); });
  return {key.sc, key.ext};
}

// Gives the virtual key and scan code that the game is told for a host key. The player's label
// goes before the place: the German Z stands where the US keyboard has Y, and becomes 0x5A with
// the scan code of the US Z, 0x2C. TranslateKey keeps the result until the release.
GuestKey GuestKeyFor(const SDL_KeyboardEvent& event) {
  const uint8_t at_place = VkAt(event.scancode);
  ScanCode scan = ScanCodeForVk(at_place);
  // Return and the keypad's Enter share virtual key 0x0D, and the lookup by it finds the main one,
  // so the flag has to be added by hand.
  if (event.scancode == SDL_SCANCODE_KP_ENTER) scan.extended = true;
  // Made-up keys are US ones, so neither the player's layout nor the Num Lock state in the event
  // may change them.
  if (event.which == kMadeUpKeyboard) return {at_place, scan};
  // AltGr only makes the other keys type something else. Where the layout's letters are not Latin,
  // the event calls it Alt.
  if (SDL_GetKeyFromScancode(event.scancode, SDL_KMOD_NONE, false) == SDLK_MODE) return {};
  // Without Num Lock the keypad's 8 becomes 0x26, as in its row of kKeys. The scan code stays 0x48
  // without the extended flag, which still tells it from the arrow.
  if ((IsNumpadDigit(at_place) || at_place == kVkDecimal) && !(event.mod & SDL_KMOD_NUM)) {
    return {KeyAt(scan.code, false).vk, scan};
  }
  // SDL names digits and Latin letters also where the layout types something else without Shift, as
  // the French and the Russian one do.
  if (const uint8_t vk = VkLabelled(event.key)) return {vk, ScanCodeForVk(vk)};
  // For keys whose label the US keyboard lacks, and for those without a character, such as arrows
  // and modifiers. The German Ö gives 0xBA, the key that stands in its place.
  return {at_place, scan};
}

// What a key types on a US keyboard, or 0 for nothing.
uint8_t TypedCharacter(uint32_t vk, const Modifiers& modifiers) {
  if (IsLetter(vk)) {
    const auto capital = static_cast<char>(vk);
    // Goes before Shift and Caps Lock, which make no difference with Ctrl: Ctrl and C give 3
    // either way.
    if (modifiers.control) return capital - 'A' + 1;
    // Shift and Caps Lock together cancel each other and give the small letter.
    return modifiers.shift != modifiers.caps_lock ? capital : ascii::Lower(capital);
  }
  if (IsNumpadDigit(vk)) return modifiers.num_lock ? CharacterOf(vk) : 0;
  if (vk == kVkDecimal) return CharacterOf(vk);
  // The row of Esc has no character, so the lookup below would give 0.
  if (vk == kVkEscape) return kVkEscape;
  return modifiers.shift ? KeyOf(vk).shifted : KeyOf(vk).ch;
}

}  // namespace recomp::hle::user32

// Works out the US answer first, and then asks the player's layout where it may differ. The US
// answer also stands in for a letter key whose own character the game's code page lacks.
uint8_t recomp::CharacterTyped(const SDL_KeyboardEvent& press) {
  using namespace hle::user32;
  // Only the modifiers that choose among the characters of a key. Ctrl, Alt and Num Lock are
  // masked out before SDL is asked.
  constexpr SDL_Keymod kLevels = SDL_KMOD_SHIFT | SDL_KMOD_CAPS | SDL_KMOD_MODE | SDL_KMOD_LEVEL5;
  const bool made_up = press.which == kMadeUpKeyboard, control = press.mod & SDL_KMOD_CTRL;
  const uint8_t vk = GuestKeyFor(press).vk;
  const uint8_t on_us_keyboard =
      TypedCharacter(vk, {.shift = (press.mod & SDL_KMOD_SHIFT) != 0,
                          .control = control,
                          .caps_lock = (press.mod & SDL_KMOD_CAPS) != 0,
                          .num_lock = made_up || press.mod & SDL_KMOD_NUM});
  // The key's place decides here and not its label. Keypad digits have no row in kKeys, so KeyOf
  // gives zeros for them and they stay with the US answer, as do Enter, Space and the arrows.
  if (made_up || (control && IsLetter(vk)) || !FollowsLayout(KeyOf(VkAt(press.scancode)))) {
    return on_us_keyboard;
  }
  const SDL_Keycode character = SDL_GetKeyFromScancode(press.scancode, press.mod & kLevels, false);
  // With either bit set the keycode is no Unicode character, but names a key or a dead accent, and
  // must not reach the encoder.
  const bool dead = character & (SDLK_SCANCODE_MASK | SDLK_EXTENDED_MASK);
  const uint8_t typed = dead ? 0 : g_encode(character);
  // A game without Cyrillic gets the Latin letter, which is printed on the key too.
  return typed || !IsLetter(vk) ? typed : on_us_keyboard;
}

// CharacterTyped calls the function without a test for null, so there has to be one. The default
// is Windows1252.
void recomp::SetGameEncoding(uint8_t (*encode)(char32_t character)) {
  hle::user32::g_encode = encode;
}
