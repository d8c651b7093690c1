#include "hooks/hook.h"

#include "runtime/memory/guest_block.h"
#include "runtime/memory/guest_memory.h"
#include "runtime/threads/thread.h"

namespace recomp::gen {

uint32_t Call(Ctx& c, uint32_t method, uint32_t object, std::initializer_list<uint64_t> args) {
  const uint32_t eax = c.eax, ecx = c.ecx, edx = c.edx;
  c.ecx = object;
  const auto result = static_cast<uint32_t>(CallGuest(c, method, args));
  c.eax = eax;
  c.ecx = ecx;
  c.edx = edx;
  return result;
}

uint32_t Scratch(Area area) {
  constexpr uint32_t kAreaSize = 128;
  static const uint32_t page = GuestBlock(kGuestPage);
  return page + static_cast<uint32_t>(area) * kAreaSize;
}

}  // namespace recomp::gen
