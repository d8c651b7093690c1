#include "platform/x11_server.h"

#include <X11/Xlib.h>
#include <dlfcn.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <csignal>
#include <cstdio>

#include "platform/x11_keyboard.h"

namespace recomp::platform {
namespace {

void (*g_end)(const char* why) = nullptr;
decltype(&XGetWindowAttributes) g_ask_about_window = nullptr;
pid_t g_program = 0;
std::atomic<int> g_connection = -1;
std::atomic<bool> g_window_destroyed = false;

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
  g_end("X11: the connection to the display is lost\n");
  return 0;
}

}  // namespace

void OutlastX11Errors(void (*end)(const char* why)) {
  g_end = end;
  g_program = ::getpid();
  // The server may go in the middle of a request. Programs that we start would inherit SIG_IGN.
  ::signal(SIGPIPE, [](int) {});
  void* const library = ::dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD);
  if (!library) return;  // nobody needs it under Wayland
  reinterpret_cast<decltype(&XSetErrorHandler)>(::dlsym(library, "XSetErrorHandler"))(OnError);
  reinterpret_cast<decltype(&XSetIOErrorHandler)>(::dlsym(library, "XSetIOErrorHandler"))(
      OnServerGone);
  g_ask_about_window =
      reinterpret_cast<decltype(&XGetWindowAttributes)>(::dlsym(library, "XGetWindowAttributes"));
}

bool SeeX11Event(void* unused, XEvent* event) {
  g_connection = ConnectionNumber(event->xany.display);
  if (event->type == DestroyNotify) g_window_destroyed = true;
  return NoticeLayoutSwitch(unused, event);
}

void EndIfX11ServerIsGone() {
  pollfd connection{.fd = g_connection, .events = POLLRDHUP};
  ::poll(&connection, 1, 0);
  if (connection.revents & (POLLRDHUP | POLLHUP)) OnServerGone(nullptr);
}

bool X11WindowDestroyed() {
  return g_window_destroyed.exchange(false);
}

void EndIfX11WindowIsGone(void* display, unsigned long window) {
  if (!window || !g_ask_about_window) return;  // under Wayland
  XWindowAttributes unused;
  const bool there = g_ask_about_window(static_cast<Display*>(display), window, &unused);
  if (!there) g_end("X11: the program's window is gone\n");
}

}  // namespace recomp::platform
