/*
 * Keeps the table that turns the guest's handle values into shared kernel objects, and answers the
 * guest's calls to close and duplicate handles or get the standard ones. NewHandle enters an
 * object and raises its holder count; TakeHandle removes the entry and lowers it again. The table
 * and the next value share one lock, which is held only for the lookup or change itself. Callers
 * receive shared references, so an object in use outlives the closing of its handle.
 */
#include "hle/kernel32/objects.h"

#include <array>
#include <map>
#include <mutex>
#include <utility>

#include "hle/answer.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"

namespace recomp {
namespace {

constexpr uint32_t kFirstHandle = 0x100;
constexpr uint32_t kHandleStep = 4;

std::mutex g_handles_mu;
std::map<uint32_t, std::shared_ptr<KObject>> g_handles;
uint32_t g_next_handle = kFirstHandle;

}  // namespace

uint32_t NewHandle(std::shared_ptr<KObject> object) {
  const std::lock_guard lock(g_handles_mu);
  // Values run 0x100, 0x104, 0x108 and so on. A closed one is not reused, so an old handle cannot
  // reach a newer object.
  const uint32_t handle = std::exchange(g_next_handle, g_next_handle + kHandleStep);
  ++object->holders;
  g_handles.emplace(handle, std::move(object));
  return handle;
}

std::shared_ptr<KObject> GetHandle(uint32_t handle) {
  const std::lock_guard lock(g_handles_mu);
  const auto entry = g_handles.find(handle);
  return entry == g_handles.end() ? nullptr : entry->second;
}

std::shared_ptr<KObject> TakeHandle(uint32_t handle) {
  const std::lock_guard lock(g_handles_mu);
  auto entry = g_handles.extract(handle);
  if (!entry) return nullptr;
  --entry.mapped()->holders;
  // The reference moves out to the caller, so if it is the last one, the object's destructor runs
  // after the lock is released.
  return std::move(entry.mapped());
}

bool CloseHandleValue(uint32_t handle) {
  return TakeHandle(handle) != nullptr;
}

std::vector<std::shared_ptr<KObject>> ObjectsOf(KObject::Type type) {
  const std::lock_guard lock(g_handles_mu);
  std::vector<std::shared_ptr<KObject>> objects;
  for (const auto& [handle, object] : g_handles) {
    // An object with two handles appears twice.
    if (object->type == type) objects.push_back(object);
  }
  return objects;
}

int FileFd(const KObject* object) {
  // The type must be tested first: the cast below is valid only for these two kinds.
  if (object->type != KObject::Type::File && object->type != KObject::Type::StdIo) return -1;
  return static_cast<const DescriptorObject*>(object)->fd;
}

namespace hle {
namespace {

uint64_t hle_CloseHandle(Ctx& c) {
  const auto object = TakeHandle(Arg32(c, 0));
  if (!object) return Fail(kErrorInvalidHandle);
  // A file that could not be completed says so here, where it still can.
  const uint32_t error = object->Close();
  // The handle is gone even when an error is reported.
  return error ? Fail(error) : 1;
}
const Registrar r_CloseHandle("kernel32.dll", "CloseHandle", 1, hle_CloseHandle, kAlso64);

// The source stays open, whatever the options ask for.
uint64_t hle_DuplicateHandle(Ctx& c) {
  const uint32_t source = Arg32(c, 1);
  const gaddr target = Arg(c, 3);
  const auto object = GetHandle(source);
  if (!object) return Fail(kErrorInvalidHandle);
  // Without a place to store it, no handle is made, as the guest could never close it.
  if (target) Wr32(target, NewHandle(object));
  return 1;
}
const Registrar r_DuplicateHandle("kernel32.dll", "DuplicateHandle", 7, hle_DuplicateHandle);

// -10, -11 and -12 name the standard input, output and error; each gets its handle when first
// asked for.
uint64_t hle_GetStdHandle(Ctx& c) {
  constexpr uint32_t kStdInput = -10;
  static std::mutex mu;
  static std::array<uint32_t, 3> handles{};
  // The subtraction is unsigned: -10, -11 and -12 give 0, 1 and 2, which are also the host's
  // descriptors, and other values wrap to large numbers that the next test refuses.
  const uint32_t stream = kStdInput - Arg32(c, 0);
  if (stream >= handles.size()) return HandleRet(kInvalidHandle);
  const std::lock_guard lock(mu);
  // 0 can mark a missing handle because real values start at 0x100.
  if (handles[stream] == 0) {
    handles[stream] = NewHandle(
        std::make_shared<DescriptorObject>(KObject::Type::StdIo, static_cast<int>(stream)));
  }
  return HandleRet(handles[stream]);
}
const Registrar r_GetStdHandle("kernel32.dll", "GetStdHandle", 1, hle_GetStdHandle, kAlso64);

const Registrar r_SetStdHandle("kernel32.dll", "SetStdHandle", 2, Answer<1>);

}  // namespace
}  // namespace hle
}  // namespace recomp
