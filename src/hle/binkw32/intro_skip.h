// Whether the movies before the main menu are left out. Any thread may set it or ask.
#pragma once

namespace qv {

void SkipIntroMovies(bool on);
bool SkipIntroMoviesNow();

}  // namespace qv
