// Keeps the leak checker to what is ours.

// Vulkan's driver and layer stay loaded: what their variables point to would look lost otherwise.
extern "C" int dlclose(void*) {
  return 0;
}

extern "C" const char* __lsan_default_suppressions() {
  return "leak:libdbus-1\nleak:SDL_realloc_REAL\n";
}
