// Keeps the sanitizers' reports to what is ours.

// Vulkan's driver and layer stay loaded: what their variables point to would look lost otherwise.
extern "C" int dlclose(void*) {
  return 0;
}

extern "C" const char* __lsan_default_suppressions() {
  return "leak:libdbus-1\nleak:libOSMesa\nleak:SDL_realloc_REAL\n";
}

// These libraries are not instrumented, so the ways in which their threads wait cannot be seen.
// SDL takes its locks for framebuffers and for disposal in both orders, but the GPU device's own
// locks let only one thread at a time get there. So it does with those for memory and for disposal,
// both times under its own lock for submissions.
extern "C" const char* __tsan_default_suppressions() {
  return "race:libvulkan_lvp\ndeadlock:libvulkan_lvp\nrace:libLLVM\nrace:swrast_dri\n"
         "race:libVkLayer_khronos_validation\n"
         "deadlock:VULKAN_INTERNAL_FramebufferHashDestroy\n"
         "deadlock:VULKAN_INTERNAL_RemoveMemoryUsedRegion\n";
}
