// An X server of the test's own, so that tests with windows run side by side. While it exists, the
// test's own SDL and the programs that it starts (xdotool among them) use it.
#pragma once

#include <fcntl.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <filesystem>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "child.h"
#include "file_contents.h"
#include "run_command.h"
#include "temp_folder.h"
#include "wait_until.h"

namespace recomp::test {

struct Screenshot {
  int w = 0, h = 0;
  std::vector<uint32_t> argb;

  uint32_t Rgb(int x, int y) const { return argb.at(static_cast<size_t>(y) * w + x) & 0xFFFFFF; }
};

class Display {
 public:
  explicit Display(int w = 1280, int h = 1024, const std::string& server_options = "")
      : w_(w),
        h_(h),
        server_("Xvfb -displayfd 1 -screen 0 " + std::to_string(w) + "x" + std::to_string(h) +
                "x24 " + server_options + " -nolisten tcp -noreset -fbdir '" +
                folder_.path().string() + "' >'" + folder_ / "number" + "' 2>/dev/null") {
    std::string number;
    if (!WaitUntil([&] { return (number = Contents(folder_ / "number")).ends_with('\n'); })) {
      throw std::runtime_error("no virtual display could be started");
    }
    MapScreen();
    number.pop_back();
    name_ = ":" + number;
    ::setenv("DISPLAY", name_.c_str(), 1);
    ::unsetenv("WAYLAND_DISPLAY");
    // Mesa's software driver, whatever else the machine has.
    for (const char* file : {"lvp_icd.x86_64.json", "lvp_icd.json"}) {
      const std::string driver = std::string("/usr/share/vulkan/icd.d/") + file;
      if (std::filesystem::exists(driver)) ::setenv("VK_ICD_FILENAMES", driver.c_str(), 1);
    }
    // It takes seconds to compile our shaders: the tests of a program share what it has made.
    const auto cache =
        std::filesystem::canonical("/proc/self/exe").replace_filename("shader_cache");
    ::setenv("MESA_SHADER_CACHE_DIR", cache.c_str(), 1);
  }
  ~Display() {
    ::munmap(screen_.data(), screen_.size());
    window_manager_.reset();
    server_.Signal(SIGTERM);  // so that it takes its socket along
    server_.Wait();
  }

  const std::string& name() const { return name_; }

  // Without one, windows get no focus and cannot be minimised or made full screen.
  // `settings` are the text of an rc.xml in place of the usual one.
  void StartWindowManager(const std::string& settings = "") {
    // The first key from xdotool changes the server's keyboard. A window manager then lets go of
    // its own keys for a moment, and would miss an Alt+F4.
    RunCommand("env DISPLAY=" + name_ + " xdotool key shift");
    const std::string ready = folder_ / "managed";
    PutContents(folder_ / "rc.xml", settings);
    const std::string options =
        settings.empty() ? "" : " --config-file '" + folder_ / "rc.xml" + "'";
    window_manager_.emplace("env HOME='" + folder_.path().string() + "' openbox" + options +
                            " --sm-disable --startup 'touch " + ready + "' >/dev/null 2>&1");
    if (!WaitUntil([&] { return std::filesystem::exists(ready); })) {
      throw std::runtime_error("no window manager could be started");
    }
  }

  void SignalWindowManager(int signal) { window_manager_->Signal(signal); }

  void StopServer() { server_.Signal(SIGSTOP); }  // it answers nobody
  // Also from the process of a death test, which cannot wait for its parent's children.
  void EndServer() {
    const std::string command = "/proc/" + std::to_string(server_.pid()) + "/cmdline";
    for (const int signal : {SIGTERM, SIGCONT}) server_.Signal(signal);
    WaitUntil([&] { return Contents(command).empty(); });
  }

  // What the screen shows. To wait for a few pixels, ask for those: that copies nothing.
  Screenshot Capture() const {
    Screenshot shot{w_, h_, std::vector<uint32_t>(static_cast<size_t>(w_) * h_)};
    std::memcpy(shot.argb.data(), Pixel(0, 0), sizeof(uint32_t) * shot.argb.size());
    return shot;
  }
  uint32_t Rgb(int x, int y) const {
    uint32_t argb = 0;
    std::memcpy(&argb, Pixel(x, y), sizeof argb);
    return argb & 0xFFFFFF;
  }

  // The top left pixel of that colour.
  std::optional<std::pair<int, int>> Find(uint32_t color) const {
    const Screenshot shot = Capture();
    for (int y = 0; y < shot.h; ++y) {
      for (int x = 0; x < shot.w; ++x) {
        if (shot.Rgb(x, y) == (color & 0xFFFFFF)) return std::pair(x, y);
      }
    }
    return std::nullopt;
  }

  // The same as a picture file, to look at.
  void Save(const std::string& png) const {
    RunCommand("convert 'xwd:" + ScreenFile() + "' '" + png + "'");
  }

 private:
  std::string ScreenFile() const { return folder_ / "Xvfb_screen0"; }

  // The server keeps the screen in a file, whose last bytes are the pixels.
  void MapScreen() {
    const size_t size = std::filesystem::file_size(ScreenFile());
    const int file = ::open(ScreenFile().c_str(), O_RDONLY | O_CLOEXEC);
    void* const bytes = ::mmap(nullptr, size, PROT_READ, MAP_SHARED, file, 0);
    ::close(file);
    if (bytes == MAP_FAILED) throw std::runtime_error("the display's screen cannot be read");
    screen_ = {static_cast<char*>(bytes), size};
  }
  const char* Pixel(int x, int y) const {
    if (x < 0 || x >= w_ || y < 0 || y >= h_) throw std::out_of_range("not on the display");
    return screen_.last(sizeof(uint32_t) * ((h_ - y) * w_ - x)).data();
  }

  const int w_, h_;
  const TempFolder folder_;
  Child server_;
  std::optional<Child> window_manager_;
  std::string name_;
  std::span<char> screen_;
};

}  // namespace recomp::test
