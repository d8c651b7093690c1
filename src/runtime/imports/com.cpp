/*
 * Hands host objects to the guest as COM interface pointers and keeps them alive while the guest
 * counts references. Vtable makes a table of thunk addresses; Publish puts it into a new guest
 * block and enters the object under that block's address, by which Lookup, AddRef and Release find
 * it again. The entry's shared_ptr is dropped when the count reaches 0. One mutex guards vtables,
 * objects and classes alike.
 */
#include "runtime/imports/com.h"

#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "base/format.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"

namespace recomp::com {
namespace {

// The guest block of an object. The tag reads "RCOM" in memory.
constexpr uint32_t kBlockSize = 16;
constexpr uint32_t kBlockVtable = 0;
constexpr uint32_t kBlockTag = 4;
constexpr uint32_t kBlockSelf = 8;
constexpr uint32_t kMagic = 0x4D4F4352;

constexpr uint32_t kBstrLengthSize = 4;

struct Tables {
  std::recursive_mutex mu;
  std::map<std::string, uint32_t> vtables;
  std::map<uint32_t, std::shared_ptr<Object>> objects;
  std::vector<std::pair<guest::GUID, CreateFn>> classes;
};

// Never destroyed: the game's threads may outlive its entry point, and the objects' destructors
// would call devices that are gone by then.
Tables& TheTables() {
  static Tables& tables = *new Tables;
  return tables;
}

// The caller must hold the lock; the reference is good only until the entry is taken out.
Object& Published(uint32_t address, const char* operation) {
  const auto entry = TheTables().objects.find(address);
  if (entry == TheTables().objects.end()) {
    FatalF("%s on unknown COM object %08X", operation, address);
  }
  return *entry->second;
}

}  // namespace

uint32_t Vtable(const char* dll, const char* interface_name,
                const std::vector<const char*>& methods) {
  const std::lock_guard lock(TheTables().mu);
  // The 0 only holds the place: the lock is kept until the table is filled. A later call with the
  // same name gets this table, whatever methods it passes.
  const auto [entry, added] = TheTables().vtables.try_emplace(interface_name, 0);
  if (!added) return entry->second;
  const auto vtable = static_cast<uint32_t>(MustAllocProcess(4 * methods.size(), false));
  uint32_t word = vtable;
  // The order of the methods is the guest's slot order: index 2 lies at vtable + 8.
  for (const char* method : methods) {
    const gaddr slot = hle::ThunkFor(dll, std::string(interface_name) + "::" + method);
    Wr32(word, static_cast<uint32_t>(slot));
    word += 4;
  }
  return entry->second = vtable;
}

// The count starts at 1, so the guest's first reference needs no AddRef.
uint32_t Publish(std::shared_ptr<Object> object, uint32_t vtable) {
  const auto block = static_cast<uint32_t>(MustAllocProcess(kBlockSize, true));
  Wr32(block + kBlockVtable, vtable);
  Wr32(block + kBlockTag, kMagic);
  Wr32(block + kBlockSelf, block);
  object->guest = block;
  const std::lock_guard lock(TheTables().mu);
  TheTables().objects[block] = std::move(object);
  return block;
}

// The shared_ptr keeps the host object alive for its holder even if another thread drops the last
// guest reference meanwhile.
std::shared_ptr<Object> Lookup(uint32_t address) {
  const std::lock_guard lock(TheTables().mu);
  const auto entry = TheTables().objects.find(address);
  return entry == TheTables().objects.end() ? nullptr : entry->second;
}

uint32_t AddRef(uint32_t address) {
  const std::lock_guard lock(TheTables().mu);
  return ++Published(address, "AddRef").refs;
}

uint32_t Release(uint32_t address) {
  std::shared_ptr<Object> last;  // destroyed behind the lock: its destructor may release others
  const std::lock_guard lock(TheTables().mu);
  const uint32_t refs = --Published(address, "Release").refs;
  if (refs == 0) {
    last = std::move(TheTables().objects.extract(address).mapped());
    // Cleared before the block is freed, not after: Publish fills its block without the lock and
    // may be given this one at once.
    Wr32(address + kBlockVtable, 0);
    Wr32(address + kBlockTag, 0);
    HeapFreeProcess(address);
  }
  return refs;
}

void RegisterCoClass(const guest::GUID& class_id, CreateFn create) {
  const std::lock_guard lock(TheTables().mu);
  TheTables().classes.emplace_back(class_id, create);
}

CreateFn FindCoClass(uint32_t class_id) {
  const std::lock_guard lock(TheTables().mu);
  // The first registration of an id wins; an address of 0 matches none.
  for (const auto& [id, create] : TheTables().classes) {
    if (GuidEq(class_id, id)) return create;
  }
  return nullptr;
}

guest::GUID ReadGuid(uint32_t address) {
  return Rd<guest::GUID>(address);
}

bool GuidEq(uint32_t address, const guest::GUID& id) {
  return address != 0 && ReadGuid(address) == id;
}

std::string GuidText(const guest::GUID& id) {
  const uint8_t* d = id.Data4;
  return FormatText("%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X", id.Data1, id.Data2,
                    id.Data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
}

// For "abc", bytes is 6: the block takes 4 + 6 + 2 = 12 bytes, starts with the 6, and the guest
// gets block + 4.
uint32_t AllocBstr(std::u16string_view text) {
  const size_t bytes = text.size() * sizeof(char16_t);
  const gaddr block = MustAllocProcess(kBstrLengthSize + bytes + sizeof(char16_t), false);
  Wr32(block, static_cast<uint32_t>(bytes));
  std::memcpy(GPtr(block + kBstrLengthSize), text.data(), bytes);
  Wr16(block + kBstrLengthSize + bytes, 0);
  return static_cast<uint32_t>(block + kBstrLengthSize);
}

// The heap knows the block by its start, 4 bytes below the text.
void FreeBstr(uint32_t text) {
  if (text != 0) HeapFreeProcess(text - kBstrLengthSize);
}

}  // namespace recomp::com
