#include "platform/x11_server.h"

#include <X11/Xlib.h>
#include <dlfcn.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdio>

#include "platform/x11_keyboard.h"

namespace recomp::platform {
namespace {

void (*g_server_gone)() = nullptr;
pid_t g_program = 0;
std::atomic<int> g_connection = -1;

int OnError(Display* /*unused*/, XErrorEvent* error) {
  static std::array<std::atomic_flag, 256> logged;  // it may come with every frame
  if (!logged[error->request_code].test_and_set()) {
    std::fprintf(stderr, "X11: error %d for request %d\n", error->error_code, error->request_code);
  }
  return 0;
}

int OnServerGone(Display* /*unused*/) {
  // SDL shows a message box in a process of its own, and that one ends alone.
  if (::getpid() != g_program) ::_exit(1);
  g_server_gone();
  return 0;
}

}  // namespace

void OutlastX11Errors(void (*server_gone)()) {
  g_server_gone = server_gone;
  g_program = ::getpid();
  void* const library = ::dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD);
  if (!library) return;  // nobody needs it under Wayland
  reinterpret_cast<decltype(&XSetErrorHandler)>(::dlsym(library, "XSetErrorHandler"))(OnError);
  reinterpret_cast<decltype(&XSetIOErrorHandler)>(::dlsym(library, "XSetIOErrorHandler"))(
      OnServerGone);
}

bool SeeX11Event(void* unused, XEvent* event) {
  g_connection = ConnectionNumber(event->xany.display);
  return NoticeLayoutSwitch(unused, event);
}

void EndIfX11ServerIsGone() {
  pollfd connection{.fd = g_connection, .events = POLLRDHUP};
  ::poll(&connection, 1, 0);
  if (connection.revents & (POLLRDHUP | POLLHUP)) OnServerGone(nullptr);
}

}  // namespace recomp::platform
