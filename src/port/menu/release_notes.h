// How the notes of a release are broken into lines.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "port/ui/writer.h"

namespace qv::menu {

// Breaks one line at spaces to fit `max_w`. The rest of an item hangs behind its bullet, and a word
// that is too wide stays whole.
std::vector<std::string> WrapNote(const app_ui::Writer& writer, std::string_view line, int max_w);

}  // namespace qv::menu
