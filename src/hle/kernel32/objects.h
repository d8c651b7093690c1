// The kernel objects that the guest holds by handle: files, events, threads, sockets and so on.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace recomp {

struct KObject {
  enum class Type : uint32_t {
    File = 0,
    Event = 1,
    Mutex = 2,
    Semaphore = 3,
    Thread = 4,
    Mapping = 5,
    Find = 6,
    StdIo = 7,
    Socket = 8,
  };

  explicit KObject(Type kind) : type(kind) {}
  virtual ~KObject() = default;
  KObject(const KObject&) = delete;
  KObject& operator=(const KObject&) = delete;

  // A handle to the object has been closed, perhaps not the last one. Gives a Win32 error, 0 for
  // none.
  virtual uint32_t Close() { return 0; }

  const Type type;  // tested before the object is used as its kind

  // The guest's handles of the object and its views. Without one, no name leads to it any more,
  // although a wait that has just ended may still hold it.
  std::atomic<uint32_t> holders = 0;
};

// A file or a standard stream of the host. Files close their descriptor in their own destructor;
// the standard streams stay open for the whole run.
struct DescriptorObject : KObject {
  DescriptorObject(Type kind, int descriptor) : KObject(kind), fd(descriptor) {}

  const int fd;
};

// The host descriptor of a file or standard stream, else -1.
int FileFd(const KObject* object);

inline constexpr uint32_t kInvalidHandle = 0xFFFFFFFF;

// Handle values are never handed out twice.
uint32_t NewHandle(std::shared_ptr<KObject> object);
std::shared_ptr<KObject> GetHandle(uint32_t handle);   // empty for an unknown handle
std::shared_ptr<KObject> TakeHandle(uint32_t handle);  // out of the table; empty as above
bool CloseHandleValue(uint32_t handle);                // false for an unknown handle

// All of this kind that have a handle, once for each.
std::vector<std::shared_ptr<KObject>> ObjectsOf(KObject::Type type);

}  // namespace recomp
