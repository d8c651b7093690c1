// The small window of the installer, of downloads and, where the desktop has none, of message
// boxes. Others may have theirs, and fetch SDL's events meanwhile.
#pragma once

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_video.h>

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "gfx/geometry.h"
#include "port/install/page.h"
#include "port/install/task.h"
#include "port/ui/clicks.h"

namespace qv::install {

class Window {
 public:
  // In front of its parent, if it has one.
  explicit Window(SDL_Window* parent = nullptr);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  // "no video" or "no window" when it could not be opened, and nothing else may be called then.
  const std::string& error() const { return error_; }
  // The player has asked for that; a job that runs is cancelled.
  void Close() { closed_ = true; }
  bool closed() const { return closed_; }

  // Shows the page and waits a moment for input. Gives the button that was pressed, if any: by the
  // pointer, by Enter or Space, or by Esc.
  std::optional<size_t> Show(const Page& page);

  // Runs the job on a worker, with a progress bar and Cancel, and gives its result. Once the
  // window is closed, the job may be left running: it has to own what it works with.
  std::string Run(const std::string& title, std::function<std::string(Task&)> job);

 private:
  static bool Note(void* self, SDL_Event* event);
  void ClearQueue();
  std::vector<SDL_Event> TakeEvents();
  void Draw();
  void Present();
  std::optional<size_t> Handle(const SDL_Event& event);
  std::optional<size_t> HandleKey(SDL_Keycode key);
  std::optional<size_t> ButtonAt(float x, float y) const;
  void FollowPointer();
  void Focus(size_t button);

  SDL_Window* const parent_;
  bool video_ = false;
  SDL_Window* window_ = nullptr;
  std::string error_;
  bool closed_ = false;

  Page page_;
  DrawnPage drawn_;
  size_t focus_ = 0;
  std::optional<size_t> held_;                  // the button on which the mouse went down
  std::optional<recomp::gfx::PointF> pointer_;  // while it is in the window
  Clicks clicks_;

  std::mutex events_mu_;
  std::vector<SDL_Event> events_;
};

}  // namespace qv::install
