/*
 * Answers a COM call from its table row: plain success, or a warning and E_NOTIMPL after clearing
 * the out-pointer, if there is one.
 */
#include "hle/com_fallback.h"

#include "runtime/imports/com.h"
#include "runtime/process/log.h"

namespace recomp::hle {

uint64_t ComFallback::Run(Ctx& c) const {
  if (answer == kSucceeds) return com::kS_OK;
  if (const uint32_t out = cleared ? Arg32(c, cleared) : 0) Wr32(out, 0);
  WarnF("qv: %s: not supported, failing\n", name);
  return com::kE_NOTIMPL;
}

}  // namespace recomp::hle
