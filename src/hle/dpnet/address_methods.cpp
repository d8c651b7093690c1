// IDirectPlay8Address.
#include <algorithm>
#include <map>
#include <string>

#include "base/find_in.h"
#include "hle/arguments.h"
#include "hle/dpnet/interface.h"
#include "hle/dpnet/objects.h"
#include "hle/dpnet/turn.h"
#include "runtime/memory/heaps.h"

namespace recomp::hle::dpnet {
namespace {

constexpr size_t kWideUrlSize = 256;

struct addr {
  uint32_t refs = 0;
  Address address;
};
// A map's entries stay put while others come and go, so a pointer from addr_of is good until its
// own object is released.
std::map<uint32_t, addr> g_addrs;  // by the guest's object

// Null when the game's object isn't a known address; the callers decide what that means for them.
Address* Self(const Ctx& c) {
  return addr_of(Arg32(c, 0));
}

// AddComponent and GetComponentByName both shorten names here, so a name that was cut when it was
// stored is cut alike when it is looked up.
std::string ComponentName(gaddr name) {
  return wide_to_utf8(name, comp::kNameSize);
}

// The type is told even if the buffer proves too small. A text is kept as UTF-8 and widened here,
// and its size counts in bytes: "abc" needs 8 with its terminator.
uint32_t put_value(const comp& component, gaddr buffer, gaddr size_word, gaddr type_out) {
  PutIfAsked(type_out, component.type);
  if (component.type == T_WSTRING) return HandOut(WideBytes(component.text()), buffer, size_word);
  return HandOut(component.bytes(), buffer, size_word);
}

uint64_t a_AddRef(Ctx& c) {
  addr* const record = FindIn(g_addrs, Arg32(c, 0));
  return record ? ++record->refs : 0;
}

uint64_t a_QueryInterface(Ctx& c) {
  const gaddr object_out = Arg(c, 2);
  // The object is handed out again whichever interface is asked for, so the new pointer needs a
  // reference of its own.
  a_AddRef(c);
  Wr32(object_out, Arg32(c, 0));
  return kS_OK;
}

uint64_t a_Release(Ctx& c) {
  return addr_release(Arg32(c, 0));
}

uint64_t a_BuildFromURLW(Ctx& c) {
  Address* const self = Self(c);
  const gaddr url = Arg(c, 1);
  if (!self) return kE_INVALIDARG;
  self->build_from_url(wide_to_utf8(url, kWideUrlSize));
  return kS_OK;
}

uint64_t a_BuildFromURLA(Ctx& c) {
  Address* const self = Self(c);
  const gaddr url = Arg(c, 1);
  if (!self) return kE_INVALIDARG;
  // Without a URL the address stays as it is, whereas an empty URL removes its components. User
  // data survives both.
  if (url) self->build_from_url(GStr(url));
  return kS_OK;
}

uint64_t a_Duplicate(Ctx& c) {
  const Address* const self = Self(c);
  const gaddr copy_out = Arg(c, 1);
  // addr_new adds to the same map that `self` points into, which is fine because the map doesn't
  // move its entries. The copy has the user data too, and a count of its own.
  const uint32_t copy = self ? addr_new(*self) : 0;
  if (copy == 0) return kE_FAIL;
  Wr32(copy_out, copy);
  return kS_OK;
}

uint64_t a_SetEqual(Ctx& c) {
  Address* const self = Self(c);
  const Address* const other = addr_of(Arg32(c, 1));
  // The assignment below replaces components and user data. The reference count lies outside
  // Address, in the record, and so is untouched; the same goes for Clear.
  if (!self || !other) return kE_INVALIDARG;
  *self = *other;
  return kS_OK;
}

uint64_t a_IsEqual(Ctx& c) {
  const Address* const self = Self(c);
  const Address* const other = addr_of(Arg32(c, 1));
  if (!self || !other) return kE_INVALIDARG;
  // Addresses are compared by their URLs. The order of the components therefore matters, but user
  // data and values that have no form in a URL don't.
  return self->url_of() == other->url_of() ? kEqual : kNotEqual;
}

uint64_t a_Clear(Ctx& c) {
  if (Address* const self = Self(c)) *self = {};
  return kS_OK;
}

uint64_t a_GetURLW(Ctx& c) {
  const Address* const self = Self(c);
  const gaddr buffer = Arg(c, 1);
  const gaddr length = Arg(c, 2);
  if (!self) return kE_INVALIDARG;
  // The length counts UTF-16 units, terminator included, where GetURLA counts bytes.
  return HandOut(WideBytes(self->url_of()), buffer, length, sizeof(char16_t));
}

uint64_t a_GetURLA(Ctx& c) {
  const Address* const self = Self(c);
  const gaddr buffer = Arg(c, 1);
  const gaddr length = Arg(c, 2);
  return self ? HandOut(NarrowBytes(self->url_of()), buffer, length) : kE_INVALIDARG;
}

// The answer is TCP/IP whatever the address holds, and the table uses this method for GetDevice as
// well.
uint64_t a_GetSP(Ctx& c) {
  Wr(Arg(c, 1), SP_TCPIP);
  return kS_OK;
}

uint64_t a_SetSP(Ctx& c) {
  // The GUID that the game passes is not read: TCP/IP is stored in any case.
  if (Address* const self = Self(c)) self->SetTcpIp("provider");
  return kS_OK;
}

uint64_t a_SetDevice(Ctx& c) {
  if (Address* const self = Self(c)) self->SetTcpIp("device");
  return kS_OK;
}

uint64_t a_GetUserData(Ctx& c) {
  const Address* const self = Self(c);
  const gaddr buffer = Arg(c, 1);
  const gaddr size = Arg(c, 2);
  if (!self) return kE_INVALIDARG;
  const uint32_t result = HandOut(self->user, buffer, size);
  // HandOut has by now set the size word to 0. It also reports a missing buffer as too small,
  // which would be wrong when there is nothing to fetch, so its result is dropped then.
  return self->user.empty() ? kS_OK : result;
}

uint64_t a_SetUserData(Ctx& c) {
  Address* const self = Self(c);
  const uint32_t size = Arg32(c, 2);
  // This makes just a view, and the bytes are read after the size has been checked. A null pointer
  // gives an empty view, which clears the user data.
  const ByteView data = GuestBytes(Arg(c, 1), size);
  if (!self || size > Address::kMaxUserData) return kE_INVALIDARG;
  self->user.assign(data.begin(), data.end());
  return kS_OK;
}

uint64_t a_GetNumComponents(Ctx& c) {
  const Address* const self = Self(c);
  const gaddr count_out = Arg(c, 1);
  Wr32(count_out, self ? static_cast<uint32_t>(self->comps.size()) : 0);
  return kS_OK;
}

uint64_t a_GetComponentByName(Ctx& c) {
  const Address* const self = Self(c);
  const gaddr name = Arg(c, 1);
  const gaddr buffer = Arg(c, 2);
  const gaddr size = Arg(c, 3);
  const gaddr type_out = Arg(c, 4);
  const comp* const component = self ? self->Find(ComponentName(name)) : nullptr;
  return component ? put_value(*component, buffer, size, type_out) : kNoSuchComponent;
}

uint64_t a_GetComponentByIndex(Ctx& c) {
  const Address* const self = Self(c);
  const uint32_t index = Arg32(c, 1);
  const gaddr name_buffer = Arg(c, 2);
  const gaddr name_length = Arg(c, 3);
  const gaddr buffer = Arg(c, 4);
  const gaddr size = Arg(c, 5);
  const gaddr type_out = Arg(c, 6);
  if (!self || index >= self->comps.size()) return kNoSuchComponent;
  const comp& component = self->comps[index];
  const uint32_t name_result =
      HandOut(WideBytes(component.name), name_buffer, name_length, sizeof(char16_t));
  // Both parts are tried before either result is returned, so one call tells the game the sizes
  // that the name and the value need.
  const uint32_t value_result = put_value(component, buffer, size, type_out);
  return name_result != kS_OK ? name_result : value_result;
}

uint64_t a_AddComponent(Ctx& c) {
  Address* const self = Self(c);
  const std::string name = ComponentName(Arg(c, 1));
  const gaddr value = Arg(c, 2);
  const size_t size = Arg32(c, 3);
  const uint32_t type = Arg32(c, 4);
  if (!self) return kE_INVALIDARG;
  if (type == T_WSTRING) {
    // The game's size is not used here, as a wide text ends at its terminator.
    self->SetText(name, wide_to_utf8(value, comp::kValueSize));
  } else if (type == T_ASTRING) {
    // One byte is left for the terminator that SetText adds. The size may count the game's own
    // terminator or not, since comp::text stops at the first zero. The value is stored as
    // T_WSTRING, so it reads back as wide text.
    const ByteView text = GuestBytes(value, std::min(size, comp::kValueSize - 1));
    self->SetText(name, std::string(text.begin(), text.end()));
  } else {
    self->comp_set(name, type, GuestBytes(value, size));
  }
  return kS_OK;
}

uint64_t a_BuildFromDPADDRESS(Ctx&) {
  // The older address format isn't supported, so the call is refused and none of its arguments is
  // read.
  return kE_INVALIDARG;
}

// The order is that of the COM interface, where the game finds a method by its slot, so entries
// must not be moved. The number counts the arguments with the object itself: AddComponent has four
// and the object, so 5.
constexpr Method kMethods[] = {
    {"QueryInterface", 3, InTurn<a_QueryInterface>},
    {"AddRef", 1, InTurn<a_AddRef>},
    {"Release", 1, InTurn<a_Release>},
    {"BuildFromURLW", 2, InTurn<a_BuildFromURLW>},
    {"BuildFromURLA", 2, InTurn<a_BuildFromURLA>},
    {"Duplicate", 2, InTurn<a_Duplicate>},
    {"SetEqual", 2, InTurn<a_SetEqual>},
    {"IsEqual", 2, InTurn<a_IsEqual>},
    {"Clear", 1, InTurn<a_Clear>},
    {"GetURLW", 3, InTurn<a_GetURLW>},
    {"GetURLA", 3, InTurn<a_GetURLA>},
    {"GetSP", 2, InTurn<a_GetSP>},
    {"GetUserData", 3, InTurn<a_GetUserData>},
    {"SetSP", 2, InTurn<a_SetSP>},
    {"SetUserData", 3, InTurn<a_SetUserData>},
    {"GetNumComponents", 2, InTurn<a_GetNumComponents>},
    {"GetComponentByName", 5, InTurn<a_GetComponentByName>},
    {"GetComponentByIndex", 7, InTurn<a_GetComponentByIndex>},
    {"AddComponent", 5, InTurn<a_AddComponent>},
    {"GetDevice", 2, InTurn<a_GetSP>},
    {"SetDevice", 2, InTurn<a_SetDevice>},
    {"BuildFromDPADDRESS", 3, InTurn<a_BuildFromDPADDRESS>},
};

}  // namespace

const Interface& AddressInterface() {
  static const Interface interface("dpnet.dll", "IDirectPlay8Address", kMethods);
  return interface;
}

uint32_t CreateAddress(uint32_t, uint32_t* out) {
  // This isn't called through the method table, so it takes the turn that InTurn gives the methods
  // there.
  const Turn turn;
  *out = addr_new({});
  return *out != 0 ? kS_OK : kE_FAIL;
}

uint32_t addr_new(const Address& contents) {
  const uint32_t object = NewObject(AddressInterface());
  // The creator's reference is the first one. When the guest's heap is full, nothing is recorded
  // and 0 goes back to the caller.
  if (object != 0) g_addrs[object] = {1, contents};
  return object;
}

Address* addr_of(uint32_t object) {
  addr* const record = FindIn(g_addrs, object);
  return record ? &record->address : nullptr;
}

uint32_t addr_release(uint32_t object) {
  addr* const record = FindIn(g_addrs, object);
  if (!record) return 0;
  // The count is copied because the erase destroys the record. The record must go along with the
  // memory: the heap may give the same address to a later object, which would otherwise find the
  // old contents.
  const uint32_t refs = --record->refs;
  if (refs == 0) {
    g_addrs.erase(object);
    HeapFreeProcess(object);
  }
  return refs;
}

}  // namespace recomp::hle::dpnet
