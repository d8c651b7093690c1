#include "platform/x11_keyboard.h"

#include <X11/XKBlib.h>
#include <dlfcn.h>

#include <optional>

namespace recomp::platform {

bool NoticeLayoutSwitch(void* /*unused*/, XEvent* event) {
  // SDL has loaded the library. Linked with it, the program would need it under Wayland too.
  static const auto put_back = reinterpret_cast<decltype(&XPutBackEvent)>(
      ::dlsym(::dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD), "XPutBackEvent"));
  static std::optional<unsigned> known_layout;

  if (event->type == KeymapNotify) known_layout.reset();  // SDL may look by itself now
  if (event->type != KeyPress || !put_back) return true;
  const unsigned layout = XkbGroupForCoreState(event->xkey.state);
  if (layout == known_layout) return true;
  known_layout = layout;

  // SDL looks whenever keys get a new meaning, so it hears of that first, and then of the key.
  Display* const display = event->xkey.display;
  put_back(display, event);
  event->xmapping = {.type = MappingNotify, .display = display, .request = MappingKeyboard};
  return true;
}

}  // namespace recomp::platform
