// The player's choice between the full screen and a window. For the main thread.
#pragma once

#include <string>

namespace qv {

void LoadWindowMode(const std::string& path);

bool Fullscreen();
void SetFullscreen(bool on);  // saved, and applied to the game's windows at once

// To be called once a frame. With QV_TEST_WINDOWED set to a number of seconds, it switches the mode
// four times at that pace and logs what has become of the windows. The choice stays as it is.
void TestWindowMode();

// The same, by a clock that the caller keeps.
class WindowModeSwitches {
 public:
  explicit WindowModeSwitches(double every_s) : every_(every_s) {}

  void At(double seconds);

 private:
  const double every_;
  int done_ = 0;
  bool logged_ = true;
};

}  // namespace qv
