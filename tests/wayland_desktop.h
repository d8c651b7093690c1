// A Wayland desktop (Weston) that fills an X server of the test's own. While it exists, the test's
// SDL finds it. Its player is xdotool, whose pointer tells places, as that of a virtual machine
// does.
#pragma once

#include "display.h"

namespace recomp::test {

class WaylandDesktop {
 public:
  WaylandDesktop(int w, int h) : screen(w, h) {
    desktop_.emplace("env XDG_RUNTIME_DIR='" + runtime_.path().string() +
                     "' weston --no-config --backend=x11-backend.so --width=" + std::to_string(w) +
                     " --height=" + std::to_string(h) + " --xwayland --socket=test --log='" +
                     runtime_ / "log" + "' >/dev/null 2>&1");
    if (!WaitUntil([this] { return FindXServer(); })) {
      throw std::runtime_error("no Wayland desktop could be started");
    }
    ::setenv("XDG_RUNTIME_DIR", runtime_.path().c_str(), 1);
    ::setenv("WAYLAND_DISPLAY", "test", 1);
  }
  ~WaylandDesktop() {
    desktop_->Signal(SIGTERM);  // so that it takes its X server's lock along
    desktop_->Wait();
  }

  // What it starts for programs that know no Wayland.
  const std::string& x_server() const { return x_server_; }

  // A command of xdotool.
  std::string PlayerDoes(const std::string& what) const {
    return "env DISPLAY=" + screen.name() + " xdotool " + what;
  }

  const Display screen;

 private:
  bool FindXServer() {
    const std::string ready = "xserver listening on display ", log = Contents(runtime_ / "log");
    const size_t found = log.find(ready), end = log.find('\n', found);
    if (found == log.npos || end == log.npos) return false;
    x_server_ = log.substr(found + ready.size(), end - found - ready.size());
    return true;
  }

  const TempFolder runtime_;
  std::optional<Child> desktop_;
  std::string x_server_;
};

}  // namespace recomp::test
