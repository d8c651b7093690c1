/*
 * Defines the process pointer and finds the image that covers a guest address, trying the
 * executable before the modules.
 */
#include "runtime/process.h"

namespace recomp {

constinit Process* g_proc = nullptr;

const PeImage* ImageAt(gaddr va) {
  if (!g_proc) return nullptr;
  if (g_proc->img.Holds(va)) return &g_proc->img;
  for (const Module& module : g_proc->modules) {
    if (module.img.Holds(va)) return &module.img;
  }
  return nullptr;
}

}  // namespace recomp
