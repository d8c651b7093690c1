// The list of maps in the game's new-game dialog.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/cpu/ctx.h"

namespace recomp::gen {

// The guest path that it lists, with a backslash at its end.
void MapFolder(uint32_t dialog, std::string& folder);

// The file's name, in the game's own memory; empty unless a map is selected.
std::string_view SelectedMap(uint32_t dialog);

void SetMapFolder(Ctx& c, uint32_t dialog, const std::string& folder);
void ReadMapFolderAgain(Ctx& c, uint32_t dialog);

// Generated maps are named by date and time. This sorts them and selects the newest, but only once
// for each list, so that the player may then sort it otherwise.
void NewestFirst(Ctx& c, uint32_t dialog);

// Does nothing when the list has no map of that name.
void SelectMap(Ctx& c, uint32_t dialog, std::string_view name);

// The next list counts as a new one, although the heap may give it all the addresses of the last.
void ForgetMapOrder();
void ForgetOrderOfClosedDialog(uint32_t top);

}  // namespace recomp::gen
