// The keyboard under X11.
#pragma once

union _XEvent;  // Xlib's name for it

namespace recomp::platform {

// To see each event before SDL does. SDL 3.2 looks for the keyboard's layout only when the focus or
// the pointer comes to its window. With this it also does when a key is pressed under another
// layout than the last one.
bool NoticeLayoutSwitch(void* unused, _XEvent* event);

}  // namespace recomp::platform
