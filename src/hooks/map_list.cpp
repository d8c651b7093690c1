#include "hooks/map_list.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <vector>

#include "base/ascii.h"
#include "hooks/windows.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

constexpr std::string_view kUsualFolder = "C:\\Varnholt\\maps\\";
constexpr uint32_t kLongestFolder = 1023, kLongestName = 260, kMostEntries = 8192;

// The list that was last put in order.
uint32_t g_sorted_dialog = 0;
uint64_t g_sorted_signature = 0;

// Empty when it is longer or not there.
std::string_view TextOf(uint32_t string, uint32_t longest) {
  const uint32_t text = Rd32(string + kStringText), length = Rd32(string + kStringLength);
  if (length > longest || !Readable(text, length)) return {};
  const std::string_view all(reinterpret_cast<const char*>(GPtr(text)), length);
  return all.substr(0, all.find('\0'));
}

void AssignText(Ctx& c, uint32_t string, const std::string& text) {
  PutStr(Scratch(Area::kText), text);
  Call(c, kStringAssign, string, {Scratch(Area::kText), text.size()});
}

struct Entries {
  uint32_t start = 0, count = 0;
};

Entries EntriesOf(uint32_t dialog) {
  const uint32_t start = Rd32(dialog + kDialogListStart), end = Rd32(dialog + kDialogListEnd);
  return start && start <= end ? Entries{start, (end - start) / 4} : Entries{};
}

bool IsMap(uint32_t entry) {
  return Readable(entry, kItemName + kStringLength + 4) && VtableOf(entry) == kMapItemVtable;
}

std::string_view MapName(uint32_t entry) {
  return IsMap(entry) ? TextOf(entry + kItemName, kLongestName) : "";
}

void Read(Entries list, std::vector<uint32_t>& entries) {
  entries.resize(list.count);
  std::memcpy(entries.data(), GPtr(list.start), list.count * sizeof(uint32_t));
}

// FNV-1a of what the list holds, in whatever order.
uint64_t Signature(Entries list) {
  constexpr uint64_t kStart = 0x14650FB0739D0383, kPrime = 0x100000001B3;
  static std::vector<uint32_t> entries;  // keeps its room
  Read(list, entries);
  std::ranges::sort(entries);
  uint64_t signature = kStart ^ list.start;
  for (const uint32_t entry : entries) {
    signature = (signature ^ entry) * kPrime;
    for (const char c : MapName(entry)) signature = (signature ^ static_cast<uint8_t>(c)) * kPrime;
  }
  return signature;
}

// The dialog shows its list again, with that entry selected.
void Select(Ctx& c, uint32_t dialog, uint32_t index) {
  Wr32(dialog + kDialogSelection, index);
  for (const uint32_t field : kDialogListState) Wr32(dialog + field, 0);
  Call(c, kSortList, dialog, {0, 7});
}

}  // namespace

void MapFolder(uint32_t dialog, std::string& folder) {
  const std::string_view text = TextOf(dialog + kDialogFolder, kLongestFolder + 1);
  folder = text.empty() ? kUsualFolder : text;
  if (!folder.ends_with('\\')) folder += '\\';
}

std::string_view SelectedMap(uint32_t dialog) {
  const Entries list = EntriesOf(dialog);
  const uint32_t index = Rd32(dialog + kDialogSelection);
  const uint32_t entry_at = list.start + 4 * index;
  return index < list.count && Readable(entry_at, 4) ? MapName(Rd32(entry_at)) : "";
}

void SetMapFolder(Ctx& c, uint32_t dialog, const std::string& folder) {
  if (folder.size() <= kLongestFolder) AssignText(c, dialog + kDialogFolder, folder);
}

void ReadMapFolderAgain(Ctx& c, uint32_t dialog) {
  std::string folder;
  MapFolder(dialog, folder);
  if (folder.size() > kLongestFolder) return;
  const uint32_t string = Scratch(Area::kString, std::array<uint8_t, kStringSize>{});
  AssignText(c, string, folder);
  Call(c, kReadMapFolder, dialog, {string});
  Call(c, kStringTidy, string, {1});
  ForgetMapOrder();
  WarnF("qv: random map: the list read again (%s)\n", folder.c_str());
}

void NewestFirst(Ctx& c, uint32_t dialog) {
  const Entries list = EntriesOf(dialog);
  const uint32_t bytes = list.count * sizeof(uint32_t);
  if (list.count == 0 || list.count > kMostEntries || !Readable(list.start, bytes)) return;
  const uint64_t signature = Signature(list);
  if (dialog == g_sorted_dialog && signature == g_sorted_signature) return;
  g_sorted_dialog = dialog;
  g_sorted_signature = signature;

  std::vector<uint32_t> entries;
  Read(list, entries);
  const auto maps = std::stable_partition(entries.begin(), entries.end(), std::not_fn(IsMap));
  if (maps == entries.end()) return;
  std::stable_sort(maps, entries.end(), [](uint32_t a, uint32_t b) {
    return ascii::Lower(MapName(a)) > ascii::Lower(MapName(b));
  });

  std::memcpy(GPtr(list.start), entries.data(), bytes);
  Select(c, dialog, static_cast<uint32_t>(maps - entries.begin()));
}

void SelectMap(Ctx& c, uint32_t dialog, std::string_view name) {
  const Entries list = EntriesOf(dialog);
  if (name.empty() || list.count > kMostEntries || !Readable(list.start, 4 * list.count)) return;
  for (uint32_t index = 0; index < list.count; ++index) {
    if (MapName(Rd32(list.start + 4 * index)) == name) return Select(c, dialog, index);
  }
}

void ForgetMapOrder() {
  g_sorted_dialog = 0;
}

// One that is only hidden or covered keeps its order, and the player's selection.
void ForgetOrderOfClosedDialog(uint32_t top) {
  const auto holds_it = [](uint32_t window) {
    return window == g_sorted_dialog || HasChild(window, g_sorted_dialog);
  };
  if (g_sorted_dialog && !FirstChild(top, holds_it)) ForgetMapOrder();
}

}  // namespace recomp::gen
