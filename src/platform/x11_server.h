// An X server that refuses something, is gone, or has lost the program's window.
#pragma once

union _XEvent;  // Xlib's name for it

namespace recomp::platform {

// By itself the X library ends the program, in the middle of whatever SDL does, for any request
// that the server refuses. A question about a window that has just gone is enough, such as the
// frame that a window manager takes away. From now on such errors are logged. When the server
// itself is gone, `end` is called, on any thread; it must not return. SDL has to have loaded the
// library.
void OutlastX11Errors(void (*end)(const char* why));

// For SDL_SetX11EventHook.
bool SeeX11Event(void* unused, _XEvent* event);

// To be called before a crash is reported: a graphics driver may crash for want of the server
// before SDL misses that.
void EndIfX11ServerIsGone();

// Whether a window has been destroyed since the last call, by SDL or by another program.
bool X11WindowDestroyed();

// Calls `end` when another program has destroyed a window that SDL still has: SDL takes no notice.
void EndIfX11WindowIsGone(void* display, unsigned long window);

}  // namespace recomp::platform
