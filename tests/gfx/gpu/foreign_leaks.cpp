// What the libraries below us leave behind once for each device. Vulkan's driver and layer have
// been unloaded by the time the leak checker looks, so they have no names.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:<unknown module>\n"
         "leak:libdbus-1\n"
         "leak:SDL_realloc_REAL\n";
}
