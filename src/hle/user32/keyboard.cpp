// The state of the keys, and their messages.
#include "hle/user32/keyboard.h"

#include <utility>

#include "hle/user32/constants.h"
#include "hle/user32/messages.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {
namespace {

constexpr uint8_t kRawExtended = 0x80;

std::array<std::atomic<bool>, 256> g_key_toggled{};        // flips at every fresh press
std::array<std::atomic<bool>, 256> g_key_pressed_since{};  // since the guest has last asked
std::atomic<RawInputSink> g_raw_sink = nullptr;

// What the game was told at the press. It has to hear of the same key's release, whatever layout
// the player has switched to meanwhile.
std::array<GuestKey, SDL_SCANCODE_COUNT> g_held{};

// Reads the common keys, not the sided ones, so either Shift counts. PressOrRelease keeps these up
// to date.
uint32_t HotKeyMods() {
  return (g_key_down[kVkMenu] ? kModAlt : 0) | (g_key_down[kVkControl] ? kModControl : 0) |
         (g_key_down[kVkShift] ? kModShift : 0);
}

uint64_t hle_GetKeyState(Ctx& c) {
  // The top bit makes the 16-bit answer negative while the key is down. The lowest bit is left for
  // the toggle.
  constexpr uint32_t kDown = 0xFF80;
  const auto vk = static_cast<uint8_t>(Arg32(c, 0));
  return (g_key_down[vk] ? kDown : 0) | g_key_toggled[vk];
}
const Registrar r_GetKeyState("user32.dll", "GetKeyState", 1, hle_GetKeyState);

uint64_t hle_GetAsyncKeyState(Ctx& c) {
  constexpr uint32_t kDown = 0x8000;
  const auto vk = static_cast<uint8_t>(Arg32(c, 0));
  // Asking clears the mark, so a press and release between two calls is still reported, but only
  // once.
  return (g_key_down[vk] ? kDown : 0) | g_key_pressed_since[vk].exchange(false);
}
const Registrar r_GetAsyncKeyState("user32.dll", "GetAsyncKeyState", 1, hle_GetAsyncKeyState);

uint64_t hle_TranslateMessage(Ctx& c) {
  const auto key = Rd<Msg>(Arg(c, 0));
  if (key.msg != kWmKeyDown && key.msg != kWmSysKeyDown) return 0;
  // A character that came with the press counts even when it is 0. Only without one does the US
  // keyboard decide, by the state of the keys now.
  const uint8_t character =
      TypedBy(key).value_or(TypedCharacter(key.wparam, {.shift = g_key_down[kVkShift],
                                                        .control = g_key_down[kVkControl],
                                                        .caps_lock = g_key_toggled[kVkCapital],
                                                        .num_lock = g_key_toggled[kVkNumLock]}));
  if (!character) return 0;
  PostCharacter(key.hwnd, key.msg == kWmKeyDown ? kWmChar : kWmSysChar, character, key.lparam);
  return 1;
}
const Registrar r_TranslateMessage("user32.dll", "TranslateMessage", 1, hle_TranslateMessage);

// Messages name Shift, Ctrl and Alt; the state also knows which of the two it is.
void PressOrRelease(uint32_t hwnd, GuestKey key, bool down, std::optional<uint8_t> typed = {}) {
  const ScanCode scan = key.scan;
  const uint8_t generic = GenericVk(key.vk);
  // Has to be read before SetKey, after which each press would look like a repeat.
  const bool repeat = down && g_key_down[generic];
  SetKey(key.vk, down);
  // For a key without sides this is the same entry again. SetKey then finds it down already and
  // does not flip the toggle back.
  SetKey(generic, down);
  if (!repeat) {
    EmitRawInput(RawInput::Kind::Key, scan.code | (scan.extended ? kRawExtended : 0), down);
  }

  // Read after SetKey, so the press of Alt itself carries the flag and its release does not. The
  // test for kVkMenu below keeps that release a system message.
  const bool alt = g_key_down[kVkMenu];
  const bool system = alt || generic == kVkMenu || generic == kVkF10;
  const uint32_t details = kKeyOnce | scan.code << kKeyScanCodeShift |
                           (scan.extended ? kKeyExtended : 0) | (alt ? kKeyWithAlt : 0);
  if (!down) {
    Post(hwnd, system ? kWmSysKeyUp : kWmKeyUp, generic, details | kKeyWasDown | kKeyReleased);
  } else if (!PostHotKey(generic, HotKeyMods())) {
    // A press that PostHotKey takes gets no key message, though its release still does.
    PostPress(hwnd, system ? kWmSysKeyDown : kWmKeyDown, generic,
              details | (repeat ? kKeyWasDown : 0), typed);
  }
}

}  // namespace

// A repeat leaves the toggle and the mark for GetAsyncKeyState alone. The toggle flips for any
// key, not just for the locks.
void SetKey(uint8_t vk, bool down) {
  if (down && !g_key_down[vk]) {
    g_key_pressed_since[vk] = true;
    g_key_toggled[vk] = !g_key_toggled[vk];
  }
  g_key_down[vk] = down;
}

// A lock may have been pressed while another program had the keyboard.
void SetLocks(SDL_Keymod state) {
  g_key_toggled[kVkCapital] = state & SDL_KMOD_CAPS;
  g_key_toggled[kVkNumLock] = state & SDL_KMOD_NUM;
  g_key_toggled[kVkScroll] = state & SDL_KMOD_SCROLL;
}

void TranslateKey(uint32_t hwnd, const SDL_KeyboardEvent& event) {
  const bool down = event.type == SDL_EVENT_KEY_DOWN;
  GuestKey& held = g_held[event.scancode];
  if (!held.vk && (event.repeat || !down)) return;  // the press was not the game's
  // Repeats use the key that the first press was given. An ignored key such as AltGr leaves the
  // entry empty, so its release is dropped too.
  if (!held.vk) held = GuestKeyFor(event);
  const GuestKey key = down ? held : std::exchange(held, {});
  if (!key.vk) return;

  const bool made_up = event.which == kMadeUpKeyboard;
  PressOrRelease(hwnd, key, down,
                 down && !made_up ? std::optional(recomp::CharacterTyped(event)) : std::nullopt);
  // Comes after the press, so the host's state replaces the flip that SetKey has made. Made-up
  // keys keep the flip.
  if (!made_up) SetLocks(event.mod);
}

bool GameHoldsKey(SDL_Scancode key) {
  return g_held[key].vk;
}

// Posts no messages and leaves the toggles. With g_held empty, a release that the host reports
// later is ignored by TranslateKey.
void ReleaseKeys() {
  for (std::atomic<bool>& down : g_key_down) down = false;
  g_held = {};
}

void EmitRawInput(RawInput::Kind kind, uint8_t code, int32_t value) {
  // The sink is read once, so a change on another thread cannot make it null between the test and
  // the call.
  if (const RawInputSink sink = g_raw_sink) sink({kind, code, value, TickCount()});
}

}  // namespace recomp::hle::user32

void recomp::SetRawInputSink(RawInputSink sink) {
  hle::user32::g_raw_sink = sink;
}
