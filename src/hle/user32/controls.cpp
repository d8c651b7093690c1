// The default window procedure, and those of the built-in controls. The controls keep their state
// and draw nothing.
#include <algorithm>
#include <cstdio>
#include <set>
#include <string_view>
#include <utility>

#include "hle/buffers.h"
#include "hle/user32/constants.h"
#include "hle/user32/keyboard.h"
#include "hle/user32/messages.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::hle::user32 {
namespace {

// The values ending in Last are bounds rather than messages: UnhandledControlMsg takes a number
// from a control's first message up to its Last as one of that control's own.
enum : uint32_t {
  kEmGetSel = 0xB0,
  kEmSetSel = 0xB1,
  kEmLineScroll = 0xB6,
  kEmScrollCaret = 0xB7,
  kEmGetLineCount = 0xBA,
  kEmReplaceSel = 0xC2,
  kEmSetLimitText = 0xC5,
  kEmSetReadOnly = 0xCF,
  kEmLast = 0xDF,
  kBmGetCheck = 0xF0,
  kBmSetCheck = 0xF1,
  kBmGetState = 0xF2,
  kBmLast = 0xFF,
  kStmSetIcon = 0x170,
  kStmGetIcon = 0x171,
  kStmSetImage = 0x172,
  kStmGetImage = 0x173,
  kStmLast = 0x17F,
};

constexpr uint32_t kEsMultiline = 4;
constexpr uint32_t kEsReadOnly = 0x800;

// Nothing when the message is left to the next procedure.
using Result = std::optional<uint32_t>;

Msg ReadMsg(const Ctx& c) {
  return {.hwnd = Arg32(c, 0), .msg = Arg32(c, 1), .wparam = Arg32(c, 2), .lparam = Arg32(c, 3)};
}

uint64_t hle_DefWindowProcA(Ctx& c) {
  constexpr uint32_t kScClose = 0xF060, kScMask = 0xFFF0;
  constexpr uint32_t kHitClient = 1;
  const Msg m = ReadMsg(c);
  switch (m.msg) {
    case kWmNcCreate:
    case kWmEraseBkgnd:
      return 1;
    case kWmNcHitTest:
      return kHitClient;
    case kWmGetTextLength:
      return FieldOf(m.hwnd, &Window::title).size();
    case kWmClose:
      // ControlWndProc has let go of g_mu before it comes here, so the window is not destroyed
      // under that lock.
      CallGuest(c, ThunkFor("user32.dll", "DestroyWindow"), {m.hwnd});
      break;
    case kWmSysKeyDown:
      // The close is posted rather than carried out, so it arrives as a message that the window's
      // own procedure can still answer differently.
      if (m.wparam == kVkF4 && g_key_down[kVkMenu]) Post(m.hwnd, kWmClose);
      break;
    case kWmSysCommand:
      // Windows uses the low four bits of the command itself, so they are masked off: 0xF063
      // counts as 0xF060.
      if ((m.wparam & kScMask) == kScClose) Post(m.hwnd, kWmClose);
      break;
  }
  return 0;
}
const Registrar r_DefWindowProcA("user32.dll", "DefWindowProcA", 4, hle_DefWindowProcA);

// One set serves all the controls because their message ranges do not overlap. It keeps each
// number to a single warning.
std::set<uint32_t> g_warned_of;  // under g_mu

// A message between `first` and `last` is the control's own, and the default procedure has no use
// for it.
Result UnhandledControlMsg(const char* kind, uint32_t msg, uint32_t first, uint32_t last) {
  if (msg < first || msg > last) return std::nullopt;
  if (g_warned_of.insert(msg).second) {
    WarnF("%s control: message %04X not modelled, returning 0\n", kind, msg);
  }
  return 0;
}

Result CommonControlMsg(Window& control, const Msg& m) {
  switch (m.msg) {
    case kWmNcCreate:
      return 1;
    case kWmCreate:
      return 0;
    case kWmSetText:
      control.title = GStr(m.lparam);
      // The old places may lie beyond the new text, so the selection goes back to the start.
      control.sel_lo = control.sel_hi = 0;
      return 1;
    case kWmGetText:
      return PutCutText(m.lparam, m.wparam, control.title);
    case kWmGetTextLength:
      return static_cast<uint32_t>(control.title.size());
    case kWmSetFont:
      control.font = m.wparam;
      return 0;
    case kWmGetFont:
      return control.font;
  }
  return std::nullopt;
}

// Icons and other images share one slot, so either getter gives what was set last by either
// setter. The handle comes in wparam for kStmSetIcon but in lparam for kStmSetImage, and the
// answer is the handle it replaces.
Result StaticMsg(Window& control, const Msg& m) {
  switch (m.msg) {
    case kStmSetIcon:
      return std::exchange(control.image, m.wparam);
    case kStmSetImage:
      return std::exchange(control.image, m.lparam);
    case kStmGetIcon:
    case kStmGetImage:
      return control.image;
  }
  return UnhandledControlMsg("static", m.msg, kStmSetIcon, kStmLast);
}

Result ButtonMsg(Window& control, const Msg& m) {
  switch (m.msg) {
    case kBmGetCheck:
    case kBmGetState:
      return control.check;
    case kBmSetCheck:
      control.check = m.wparam;
      return 0;
  }
  return UnhandledControlMsg("button", m.msg, kBmGetCheck, kBmLast);
}

// Gives as much of the text as there was room for.
std::string ReplaceSelection(Window& edit, std::string text) {
  // Needs sel_lo <= sel_hi <= the text's length, which KeepSelectionInText sets right beforehand;
  // otherwise these subtractions wrap around.
  const uint32_t selected = edit.sel_hi - edit.sel_lo;
  const size_t kept = edit.title.size() - selected;
  // With 10 characters, 3 of them selected, and a limit of 8, 7 are kept and 1 may come in. If
  // what is kept already fills the limit, nothing is inserted, but the selection is still removed.
  text.resize(std::min(text.size(), edit.limit > kept ? edit.limit - kept : 0));
  edit.title.replace(edit.sel_lo, selected, text);
  edit.sel_lo = edit.sel_hi = edit.sel_lo + static_cast<uint32_t>(text.size());
  return text;
}

// The game's log window is a control that nobody sees, so its text goes to our log.
void EchoLog(std::string_view text) {
  for (size_t i = 0; i < text.size(); ++i) {
    // The \r of a \r\n pair is dropped and a lone \r becomes a line end, so "a\r\nb\rc" comes out
    // as three lines.
    if (!text.substr(i).starts_with("\r\n")) std::putchar(text[i] == '\r' ? '\n' : text[i]);
  }
  std::fflush(stdout);
}

void Type(Window& edit, uint32_t character) {
  if (character == '\b') {
    // With nothing selected, a backspace first selects the character before the caret, and the
    // replacement then deletes it. At the start of the text nothing changes.
    if (edit.sel_lo == edit.sel_hi && edit.sel_lo > 0) --edit.sel_lo;
    ReplaceSelection(edit, "");
  } else if (character >= ' ' && character <= UINT8_MAX) {
    ReplaceSelection(edit, std::string(1, static_cast<char>(character)));
  }
}

// Negative places are the end of the text, and a start of -1 only takes the selection away.
void Select(Window& edit, uint32_t start, uint32_t end) {
  // Leaves sel_lo <= sel_hi <= length whatever comes in. In a text of 10 characters, 7 and 3
  // select 3 to 7, and 0 and -1 select 0 to 10, as -1 is a huge unsigned number that is cut to the
  // length.
  const auto length = static_cast<uint32_t>(edit.title.size());
  if (start == UINT32_MAX) start = end = edit.sel_hi;
  edit.sel_lo = std::min({start, end, length});
  edit.sel_hi = std::min(std::max(start, end), length);
}

// SetWindowTextA may have shortened it.
void KeepSelectionInText(Window& edit) {
  // If a selection of 6 to 9 meets a text cut to 4 characters, both ends become 4.
  Select(edit, edit.sel_lo, edit.sel_hi);
}

uint32_t GetSelection(const Window& edit, gaddr start, gaddr end) {
  if (start) Wr32(start, edit.sel_lo);
  if (end) Wr32(end, edit.sel_hi);
  // The answer packs both ends into 16 bits each, so a selection of 3 to 7 gives 0x00070003.
  // Larger places are capped here and come whole through the pointers alone.
  return std::min<uint32_t>(edit.sel_lo, UINT16_MAX) | std::min<uint32_t>(edit.sel_hi, UINT16_MAX)
                                                           << 16;
}

// Runs under g_mu, which ControlWndProc holds.
Result EditMsg(Window& edit, const Msg& m) {
  constexpr uint32_t kNoLimit = 0xFFFFFFFF, kLongestLine = 0x7FFFFFFE;
  const bool multiline = edit.style & kEsMultiline, read_only = edit.style & kEsReadOnly;
  KeepSelectionInText(edit);
  switch (m.msg) {
    case kEmGetSel:
      return GetSelection(edit, m.wparam, m.lparam);
    case kEmSetSel:
      Select(edit, m.wparam, m.lparam);
      return 1;
    case kEmScrollCaret:
      return 1;
    case kEmLineScroll:
      return multiline;
    case kEmGetLineCount:
      // Even an empty text has one line.
      return 1 + static_cast<uint32_t>(std::ranges::count(edit.title, '\n'));
    case kEmSetLimitText:
      edit.limit = m.wparam ? m.wparam : multiline ? kNoLimit : kLongestLine;
      return 0;
    case kEmSetReadOnly:
      // The style bit is itself the read-only state, so this also decides whether InsertText
      // treats the control as a log.
      edit.style = m.wparam ? edit.style | kEsReadOnly : edit.style & ~kEsReadOnly;
      return 1;
    case kWmChar:
      if (!read_only) Type(edit, m.wparam);
      return 0;
  }
  return UnhandledControlMsg("edit", m.msg, kEmGetSel, kEmLast);
}

// The log may block, so it is written without the lock.
void InsertText(uint32_t hwnd, const std::string& text) {
  constexpr uint32_t kLogWindow = kEsMultiline | kEsReadOnly;
  std::unique_lock lock(g_mu);
  Window* const edit = Win(hwnd);
  if (!edit) return;
  KeepSelectionInText(*edit);
  // The copy holds what fitted within the limit, and it outlives the lock, whereas `edit` must not
  // be used after the unlock. The read-only style is not asked about here: it stops typing, not
  // the program's own text.
  const std::string inserted = ReplaceSelection(*edit, text);
  const bool echoed = (edit->style & kLogWindow) == kLogWindow;
  lock.unlock();
  if (echoed) EchoLog(inserted);
}

template <Result (*OwnMsg)(Window&, const Msg&)>
uint64_t ControlWndProc(Ctx& c) {
  const Msg m = ReadMsg(c);
  {
    const std::lock_guard lock(g_mu);
    Window* const control = Win(m.hwnd);
    if (!control) return 0;
    // What counts is whether there is an answer, not whether it is nonzero: the 0 for kWmCreate
    // ends the search here.
    if (const Result result = CommonControlMsg(*control, m)) return *result;
    if (const Result result = OwnMsg(*control, m)) return *result;
  }
  return hle_DefWindowProcA(c);
}

uint64_t hle_StaticWndProc(Ctx& c) {
  return ControlWndProc<StaticMsg>(c);
}
const Registrar r_StaticWndProc("user32.dll", "<static>", 4, hle_StaticWndProc);

uint64_t hle_ButtonWndProc(Ctx& c) {
  return ControlWndProc<ButtonMsg>(c);
}
const Registrar r_ButtonWndProc("user32.dll", "<button>", 4, hle_ButtonWndProc);

uint64_t hle_EditWndProc(Ctx& c) {
  const Msg m = ReadMsg(c);
  // This message is taken out beforehand because ControlWndProc would hold g_mu through the whole
  // of it, the writing of the log included.
  if (m.msg != kEmReplaceSel) return ControlWndProc<EditMsg>(c);
  InsertText(m.hwnd, GStr(m.lparam));
  return 0;
}
const Registrar r_EditWndProc("user32.dll", "<edit>", 4, hle_EditWndProc);

}  // namespace
}  // namespace recomp::hle::user32
