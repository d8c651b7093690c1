// Gives host objects a guest face: a block of guest memory whose vtable leads to handlers
// registered as "Interface::Method".
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/memory/guest.h"

namespace recomp::guest {

struct GUID {
  uint32_t Data1 = 0;
  uint16_t Data2 = 0;
  uint16_t Data3 = 0;
  uint8_t Data4[8] = {};

  friend bool operator==(const GUID&, const GUID&) = default;
};
static_assert(sizeof(GUID) == 16);

}  // namespace recomp::guest

namespace recomp::com {

// HRESULTs, under the names that they have on Windows.
inline constexpr uint32_t kS_OK = 0;
inline constexpr uint32_t kE_NOTIMPL = 0x80004001;
inline constexpr uint32_t kE_NOINTERFACE = 0x80004002;
inline constexpr uint32_t kE_FAIL = 0x80004005;
inline constexpr uint32_t kCLASS_E_NOAGGREGATION = 0x80040110;
inline constexpr uint32_t kREGDB_E_CLASSNOTREG = 0x80040154;
inline constexpr uint32_t kE_OUTOFMEMORY = 0x8007000E;
inline constexpr uint32_t kE_INVALIDARG = 0x80070057;

struct Object {
  virtual ~Object() = default;

  uint32_t guest = 0;  // the guest's interface pointer; 0 until published
  uint32_t refs = 1;   // as the guest counts; changed only by AddRef and Release
};

// The guest vtable of an interface, built at the first call for its name.
uint32_t Vtable(const char* dll, const char* interface_name,
                const std::vector<const char*>& methods);

// Enters the object and gives the interface pointer for the guest.
uint32_t Publish(std::shared_ptr<Object> object, uint32_t vtable);

// The object behind an interface pointer, or none.
std::shared_ptr<Object> Lookup(uint32_t address);

// The same as a T, null when it is none; valid while the object stays published.
template <class T>
T* As(uint32_t address) {
  return dynamic_cast<T*>(Lookup(address).get());
}

// The new count. At 0 the object is no longer published.
uint32_t AddRef(uint32_t address);
uint32_t Release(uint32_t address);

// Makes an object for CoCreateInstance: the wanted interface id's address, and where the new
// interface pointer goes. Gives an HRESULT.
using CreateFn = uint32_t (*)(uint32_t iid, uint32_t* out);
void RegisterCoClass(const guest::GUID& class_id, CreateFn create);
CreateFn FindCoClass(uint32_t class_id);

guest::GUID ReadGuid(uint32_t address);
bool GuidEq(uint32_t address, const guest::GUID& id);
std::string GuidText(const guest::GUID& id);  // in upper case, without braces

// A guest BSTR: its byte length, the text that the address names, a zero unit.
uint32_t AllocBstr(std::u16string_view text);
void FreeBstr(uint32_t text);

}  // namespace recomp::com
