// Whether the player wants the intro movies left out. For the main thread.
#pragma once

#include <string>

namespace qv {

// Hands the choice saved at `path` to the movies. QV_SKIP_INTRO only seeds a missing file.
void LoadSkipIntro(const std::string& path);
const std::string& SkipIntroPath();

bool SkipIntro();
void SetSkipIntro(bool on);  // saved at once, and holds from the next start

}  // namespace qv
