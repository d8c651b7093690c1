// A line of text at the top of the picture, for a few seconds. The newest notice always wins. For
// any thread; it waits for the game's font in the background, and is dropped if there is none.
#pragma once

#include <functional>
#include <string>

#include "port/texts/locale.h"

namespace qv {

// The phrase is shown in the game's language.
void ShowNotice(const std::string& english, int seconds);

// For a text that is put together. The function runs later, on another thread.
using NoticeText = std::function<random_map::FontText(const random_map::Locale&)>;
void ShowNotice(NoticeText text, int seconds);

}  // namespace qv
