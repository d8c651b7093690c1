// There is no COM runtime behind these: objects come from the classes that the bridge knows, and
// memory from the process heap.
#include <cstdio>
#include <mutex>
#include <random>

#include "hle/answer.h"
#include "hle/kernel32/text.h"
#include "runtime/imports/com.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"

namespace recomp::hle {
namespace {

// Nothing is set up or torn down, so these can be called in any order and any number of times.
const Registrar r_CoInitialize("ole32.dll", "CoInitialize", 1, Answer<com::kS_OK>);
const Registrar r_CoInitializeEx("ole32.dll", "CoInitializeEx", 2, Answer<com::kS_OK>);
const Registrar r_CoUninitialize("ole32.dll", "CoUninitialize", 0, Answer<com::kS_OK>);
const Registrar r_CoSetProxyBlanket("ole32.dll", "CoSetProxyBlanket", 8, Answer<com::kS_OK>);

// Comes from the same process heap that hle_CoTaskMemFree gives back to, so the two have to change
// together. The size is read at full width because the call also serves 64-bit programs.
uint64_t hle_CoTaskMemAlloc(Ctx& c) {
  const uint64_t size = Arg(c, 0);
  return HeapAllocProcess(size, false);
}
const Registrar r_CoTaskMemAlloc("ole32.dll", "CoTaskMemAlloc", 1, hle_CoTaskMemAlloc, kAlso64);

uint64_t hle_CoTaskMemFree(Ctx& c) {
  HeapFreeProcess(Arg(c, 0));
  return 0;
}
const Registrar r_CoTaskMemFree("ole32.dll", "CoTaskMemFree", 1, hle_CoTaskMemFree, kAlso64);

// The identifiers arrive as guest addresses. The second and fourth-from-last details of the call,
// the outer object and the context, are not looked at.
uint64_t hle_CoCreateInstance(Ctx& c) {
  const uint32_t class_id = Arg32(c, 0);
  const uint32_t interface_id = Arg32(c, 3);
  const gaddr object_out = Arg(c, 4);
  // Stays 0 unless a class fills it in, so the game finds a null pointer after a failure rather
  // than what was there before.
  uint32_t created = 0;
  uint32_t result = com::kREGDB_E_CLASSNOTREG;
  if (const com::CreateFn create = com::FindCoClass(class_id)) {
    result = create(interface_id, &created);
  } else {
    WarnF("CoCreateInstance({%08X-...}): class not available\n", com::ReadGuid(class_id).Data1);
  }
  if (object_out) Wr32(object_out, created);
  return result;
}
const Registrar r_CoCreateInstance("ole32.dll", "CoCreateInstance", 5, hle_CoCreateInstance);

uint64_t hle_CoCreateGuid(Ctx& c) {
  // The third field of a GUID lies in bytes 6 and 7, low byte first, so its top digit is in byte
  // 7.
  constexpr uint32_t kVersionByte = 7;  // its high nibble tells that the id is random
  static std::mutex mu;
  // Seeded once, at the first call. All threads draw from this one generator, hence the lock.
  static std::mt19937_64 rng{std::random_device{}()};
  const gaddr id_out = Arg(c, 0);
  const std::lock_guard lock(mu);
  for (uint32_t word = 0; word < 4; ++word) Wr32(id_out + 4 * word, static_cast<uint32_t>(rng()));
  // Keeps the low digit and sets the high one to 4: 0xB3 becomes 0x43.
  Wr8(id_out + kVersionByte, static_cast<uint8_t>((Rd8(id_out + kVersionByte) & 0x0F) | 0x40));
  return com::kS_OK;
}
const Registrar r_CoCreateGuid("ole32.dll", "CoCreateGuid", 1, hle_CoCreateGuid);

uint64_t hle_StringFromGUID2(Ctx& c) {
  // 32 digits, 4 hyphens, 2 braces and the terminator.
  constexpr uint32_t kTextSize = 39;  // with its terminator
  const guest::GUID id = com::ReadGuid(Arg32(c, 0));
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  // A buffer that is too small is left untouched, and 0 tells the game so. Sizes here are in
  // characters, not bytes.
  if (size < kTextSize) return 0;
  PutWStr(buffer, "{" + com::GuidText(id) + "}");
  return kTextSize;
}
const Registrar r_StringFromGUID2("ole32.dll", "StringFromGUID2", 3, hle_StringFromGUID2);

uint64_t hle_IIDFromString(Ctx& c) {
  const std::string text = win32::Narrow(GWStr(Arg(c, 0)));
  const gaddr id_out = Arg(c, 1);
  guest::GUID id;
  // `%x` stores a whole unsigned int, which would run over the 16-bit and 8-bit fields of the
  // GUID. These take the values first and are narrowed afterwards.
  uint32_t data2 = 0;
  uint32_t data3 = 0;
  uint32_t d[8] = {};
  const int fields =
      std::sscanf(text.c_str(), "{%8x-%4x-%4x-%2x%2x-%2x%2x%2x%2x%2x%2x}", &id.Data1, &data2,
                  &data3, &d[0], &d[1], &d[2], &d[3], &d[4], &d[5], &d[6], &d[7]);
  // Three numbers and eight bytes make 11. With fewer the text is refused, and `id_out` is not
  // written.
  if (fields != 11) return com::kE_INVALIDARG;
  id.Data2 = static_cast<uint16_t>(data2);
  id.Data3 = static_cast<uint16_t>(data3);
  for (int i = 0; i < 8; ++i) id.Data4[i] = static_cast<uint8_t>(d[i]);
  Wr(id_out, id);
  return com::kS_OK;
}
const Registrar r_IIDFromString("ole32.dll", "IIDFromString", 2, hle_IIDFromString);

uint64_t hle_SysAllocString(Ctx& c) {
  const gaddr text = Arg(c, 0);
  // A null text gives a null string, not an empty one.
  return text ? com::AllocBstr(GWStr(text)) : 0;
}
// Registered by ordinal: 2 is SysAllocString in oleaut32.dll, and 6 below is SysFreeString.
const Registrar r_SysAllocString("oleaut32.dll", "#2", 1, hle_SysAllocString);

uint64_t hle_SysFreeString(Ctx& c) {
  com::FreeBstr(Arg32(c, 0));
  return 0;
}
const Registrar r_SysFreeString("oleaut32.dll", "#6", 1, hle_SysFreeString);

}  // namespace
}  // namespace recomp::hle
