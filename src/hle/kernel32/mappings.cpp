// File mappings. The game uses them as memory that it shares by name: such a mapping is one block
// of guest memory, and every view of it is that block. No view can be made of a real file.
#include <iterator>
#include <map>
#include <mutex>

#include "hle/kernel32/sync.h"
#include "hle/win32_errors.h"
#include "platform/descriptors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

// Either shared memory, with a block and no descriptor, or a mapping of a file, with a descriptor
// and no block. MapView tells them apart by anon_base alone.
struct MappingObject : KObject {
  MappingObject(uint64_t bytes, gaddr shared_block, int file)
      : KObject(Type::Mapping), size(bytes), anon_base(shared_block), fd(file) {}
  // Runs when the last reference goes, be it from a handle, a view in g_views or a call still in
  // progress. Until then the block must stay, since guest pointers lead into it.
  ~MappingObject() override {
    if (anon_base) g_proc->vm.Release(anon_base, true);
    if (fd >= 0) platform::CloseFile(fd);
  }

  const uint64_t size;
  const gaddr anon_base;  // 0 for a mapping of a file
  const int fd;           // -1 for shared memory; keeps the file open
};

// A mapping for each view of it, which may outlive the last handle, by the address of its block.
std::multimap<gaddr, std::shared_ptr<MappingObject>> g_views;
std::mutex g_views_mu;

constexpr uint64_t Join(uint32_t high, uint32_t low) {
  // The high half is widened before the shift, as shifting a 32-bit value by 32 is undefined. High
  // 1 and low 0x10 give 0x100000010.
  return uint64_t{high} << 32 | low;
}

std::shared_ptr<MappingObject> ShareMemory(uint64_t size) {
  const gaddr block = g_proc->vm.Reserve(0, size, false);
  if (block == 0) return nullptr;
  // The whole block is committed at once, so views need no further work. If that fails, the
  // reservation is given back here, because no object owns it yet.
  if (!g_proc->vm.Commit(block, size, Prot::RW)) {
    g_proc->vm.Release(block, false);
    return nullptr;
  }
  return std::make_shared<MappingObject>(size, block, -1);
}

std::shared_ptr<MappingObject> MapFile(uint32_t handle, uint64_t size) {
  const auto file = GetHandle(handle);
  if (!file || file->type != KObject::Type::File) return nullptr;
  const int fd = FileFd(file.get());
  platform::FileStatus status;
  // A size of 0 stands for the file's size at this moment; later growth does not change the
  // mapping.
  if (size == 0 && !platform::GetStatus(fd, status)) size = status.size;
  // The mapping gets its own descriptor, so the guest may close the file's handle first.
  return std::make_shared<MappingObject>(size, 0, platform::Duplicate(fd));
}

uint64_t hle_CreateFileMappingA(Ctx& c) {
  const uint32_t file = Arg32(c, 0);
  const uint32_t size_high = Arg32(c, 3);
  const uint32_t size_low = Arg32(c, 4);
  const std::string name = GStr(Arg(c, 5));
  const uint64_t size = Join(size_high, size_low);
  const bool shared_memory = file == kInvalidHandle;
  // The mapping is made before its name is dealt with, so each kind of failure gets its own error.
  // The function given to CreateNamed merely hands it over; if it is not called, the local
  // reference frees the mapping on return.
  const auto mapping = shared_memory ? ShareMemory(size) : MapFile(file, size);
  if (!mapping) return Fail(shared_memory ? kErrorNotEnoughMemory : kErrorInvalidHandle);
  return CreateNamed(name, [&] { return mapping; });
}
const Registrar r_CreateFileMappingA("kernel32.dll", "CreateFileMappingA", 6,
                                     hle_CreateFileMappingA);

uint64_t hle_OpenFileMappingA(Ctx& c) {
  const gaddr name = Arg(c, 2);
  return OpenNamed(name, KObject::Type::Mapping);
}
const Registrar r_OpenFileMappingA("kernel32.dll", "OpenFileMappingA", 3, hle_OpenFileMappingA);

uint64_t MapView(uint32_t handle, uint64_t offset, uint32_t count, gaddr wanted_base) {
  const auto object = GetHandle(handle);
  if (!object || object->type != KObject::Type::Mapping) return Fail(kErrorInvalidHandle);
  const auto mapping = std::static_pointer_cast<MappingObject>(object);
  // Comparing with the remaining size avoids a sum that could overflow. With a size of 0x10000 and
  // an offset of 0xC000, a count up to 0x4000 passes. A count of 0 passes too and means everything
  // up to the end.
  if (offset >= mapping->size || count > mapping->size - offset) return Fail(kErrorAccessDenied);
  if (mapping->anon_base) {
    // The block's address is already settled, so a wish for a particular one cannot be met.
    if (wanted_base) return 0;
    // The view counts as a holder, as a handle does; hle_UnmapViewOfFile takes it back. The entry
    // in g_views also keeps the block alive once the handles are closed.
    ++mapping->holders;
    const std::lock_guard lock(g_views_mu);
    g_views.emplace(mapping->anon_base, mapping);
    return mapping->anon_base + offset;
  }
  const uint64_t size = count ? count : mapping->size - offset;
  // The reservation only decides which error the guest sees: no room at the wanted place, or
  // access denied. It is given back at once.
  const gaddr room = g_proc->vm.Reserve(wanted_base, size, false);
  if (room == 0) return Fail(kErrorNotEnoughMemory);
  g_proc->vm.Release(room, false);
  return Fail(kErrorAccessDenied);
}

uint64_t hle_MapViewOfFile(Ctx& c) {
  const uint32_t mapping = Arg32(c, 0);
  const uint32_t offset_high = Arg32(c, 2);
  const uint32_t offset_low = Arg32(c, 3);
  const uint32_t count = Arg32(c, 4);
  return MapView(mapping, Join(offset_high, offset_low), count, 0);
}
const Registrar r_MapViewOfFile("kernel32.dll", "MapViewOfFile", 5, hle_MapViewOfFile);

uint64_t hle_MapViewOfFileEx(Ctx& c) {
  const uint32_t mapping = Arg32(c, 0);
  const uint32_t offset_high = Arg32(c, 2);
  const uint32_t offset_low = Arg32(c, 3);
  const uint32_t count = Arg32(c, 4);
  const gaddr wanted_base = Arg(c, 5);
  return MapView(mapping, Join(offset_high, offset_low), count, wanted_base);
}
const Registrar r_MapViewOfFileEx("kernel32.dll", "MapViewOfFileEx", 6, hle_MapViewOfFileEx);

uint64_t hle_UnmapViewOfFile(Ctx& c) {
  const gaddr address = Arg(c, 0);
  std::shared_ptr<MappingObject> mapping;  // destroyed behind the lock
  const std::lock_guard lock(g_views_mu);
  // Views with an offset start inside the block, so the search is for the last block at or below
  // the address. For a block at 0x500000 of size 0x10000, 0x504000 lies 0x4000 in and matches.
  // Several views of one block are interchangeable, so any of its entries may go.
  const auto above = g_views.upper_bound(address);
  if (above == g_views.begin()) return 1;
  const auto view = std::prev(above);
  // An address in no view is answered with success as well.
  if (address - view->first >= view->second->size) return 1;
  mapping = std::move(view->second);
  --mapping->holders;
  g_views.erase(view);
  return 1;
}
const Registrar r_UnmapViewOfFile("kernel32.dll", "UnmapViewOfFile", 1, hle_UnmapViewOfFile);

}  // namespace
}  // namespace recomp::hle
