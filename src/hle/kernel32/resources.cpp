/*
 * Finds and lists the resources in the main executable's image for the guest's kernel32 calls. The
 * directory is a tree of three levels, types, then names, then languages, whose offsets count from
 * the start of the section. Entries and guest arguments are both turned into text keys, so that
 * one comparison serves ids and names alike. A search yields the guest address of a data entry,
 * which LoadResource turns into the address of the bytes. Reads of the directory go through one
 * function that checks bounds, so a damaged offset yields zeros instead of a stray access.
 */
#include "hle/kernel32/resources.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/little_endian.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp {
namespace {

// A directory: its counts of named and numbered entries, then the entries.
constexpr uint32_t kNamedEntries = 12;
constexpr uint32_t kIdEntries = 14;
constexpr uint32_t kFirstEntry = 16;
constexpr uint32_t kEntrySize = 8;
// Set in an entry's first field if it has a name instead of an id, and in its second if it leads
// to a subdirectory.
constexpr uint32_t kHighBit = 0x80000000;

std::string IdKey(uint32_t id) {
  return "#" + std::to_string(id);
}

}  // namespace

uint32_t ResourceDirectory::Read32(uint64_t offset) const {
  // Low half first. Each half is checked on its own, so at the section's end the upper one can be
  // 0 while the lower is real.
  return Read16(offset) | uint32_t{Read16(offset + 2)} << 16;
}

uint16_t ResourceDirectory::Read16(uint64_t offset) const {
  // The offset has 64 bits, so adding to a 32-bit value from the directory cannot wrap around and
  // pass this test.
  if (offset + 2 > section_.size()) return 0;
  return le::ReadU16(&section_[offset]);
}

std::string ResourceDirectory::EntryKey(uint32_t name_field) const {
  if (!(name_field & kHighBit)) return IdKey(name_field & 0xFFFF);
  uint64_t unit = name_field & ~kHighBit;
  // A name is a 16-bit count followed by that many 16-bit units. The room caps a damaged count: at
  // offset 990 of a 1000-byte section, a count of 60000 gives a string of 5 characters.
  const uint64_t room = unit < section_.size() ? (section_.size() - unit) / 2 : 0;
  std::string name(std::min<uint64_t>(Read16(unit), room), '\0');
  // The offset moves before each read, which skips the count the first time. Only the low byte of
  // each unit is kept, and upper case makes the key comparable with what ResKey builds.
  for (char& c : name) c = ascii::Upper(static_cast<char>(Read16(unit += 2)));
  return name;
}

std::vector<ResourceDirectory::Entry> ResourceDirectory::Entries(uint32_t directory) const {
  const uint64_t first = uint64_t{directory} + kFirstEntry;
  // Named and numbered entries lie in one row behind the header, so their counts are simply added.
  const uint64_t stored = Read16(uint64_t{directory} + kNamedEntries) +
                          uint64_t{Read16(uint64_t{directory} + kIdEntries)};
  // Caps damaged counts before memory is reserved for them. A directory at offset 0 of a 100-byte
  // section has room for (100 - 16) / 8 = 10 entries.
  const uint64_t room = first < section_.size() ? (section_.size() - first) / kEntrySize : 0;
  std::vector<Entry> entries(std::min(stored, room));
  for (size_t i = 0; i < entries.size(); ++i) {
    const uint64_t entry = first + i * kEntrySize;
    entries[i] = {EntryKey(Read32(entry)), Read32(entry + 4)};
  }
  return entries;
}

std::optional<ResourceDirectory::Entry> ResourceDirectory::FindEntry(uint32_t directory,
                                                                     const std::string& key) const {
  const std::vector<Entry> entries = Entries(directory);
  // An empty key matches at once, and so gives the first entry in stored order.
  const auto entry =
      std::ranges::find_if(entries, [&key](const Entry& e) { return key.empty() || e.key == key; });
  return entry == entries.end() ? std::nullopt : std::optional(*entry);
}

std::optional<uint32_t> ResourceDirectory::FindDirectory(uint32_t directory,
                                                         const std::string& key) const {
  const auto entry = FindEntry(directory, key);
  // An entry that leads straight to data counts as no directory, so a damaged tree ends the search
  // here.
  return entry && entry->IsDirectory() ? std::optional(entry->Offset()) : std::nullopt;
}

std::optional<uint32_t> ResourceDirectory::FindResourceImpl(const std::string& type,
                                                            const std::string& name,
                                                            uint16_t language) const {
  // Each level gives the offset of the next: the type's directory lists names, and the name's
  // directory lists languages.
  const auto names = FindDirectory(0, type);
  if (!names) return std::nullopt;
  const auto languages = FindDirectory(*names, name);
  if (!languages) return std::nullopt;
  auto data = language ? FindEntry(*languages, IdKey(language)) : std::nullopt;
  // Reached for language 0 and for a language that is not there: the empty key takes the first one
  // stored.
  if (!data) data = FindEntry(*languages, "");
  // Offset 0 is the root directory and so can never be a data entry.
  if (!data || data->IsDirectory() || data->Offset() == 0) return std::nullopt;
  return data->Offset();
}

std::optional<GuestResources> MainImageResources() {
  const PeImage& image = g_proc->img;
  const auto section = std::ranges::find(image.sections, ".rsrc", &PeSection::name);
  if (section == image.sections.end()) return std::nullopt;
  // Some linkers leave the section's size out, so the image's end is the limit.
  const uint64_t size = image.image_base + image.image_size - section->va;
  return GuestResources{section->va, ResourceDirectory({GPtr(section->va), size})};
}

namespace hle {
namespace {

using Entry = ResourceDirectory::Entry;

constexpr uint32_t kLastId = 0xFFFF;  // anything above is the address of a name

// The id that a text such as "#101" stands for, or none.
std::optional<uint32_t> IdOf(std::string_view text) {
  return text.starts_with('#') ? ascii::ParseNumber<uint32_t>(text.substr(1)) : std::nullopt;
}

// The key of a type or name as the guest gives it: an id, a name, or "#" and an id as a text.
std::string ResKey(uint32_t argument) {
  // Small values are ids and must not be read as addresses.
  if (argument <= kLastId) return IdKey(argument);
  const std::string name = GStr(argument);
  const auto id = IdOf(name);
  // Ids are written out again by IdKey and names put in upper case, because EntryKey builds the
  // directory's keys in the same way.
  return id ? IdKey(*id) : ascii::Upper(name);
}

// A key as an enumeration's callback gets it: an id, or a name that lives until the call is over.
class KeyArg {
 public:
  explicit KeyArg(const std::string& key) : id_(IdOf(key)) {
    if (!id_) name_.emplace(key);
  }

  gaddr argument() const { return id_ ? *id_ : name_->address(); }

 private:
  const std::optional<uint32_t> id_;
  std::optional<ScopedGuestText> name_;
};

// Only the main executable has resources.
bool IsOwnModule(gaddr module) {
  // Null stands for the program's own executable, as in Windows.
  return module == 0 || module == g_proc->img.image_base;
}

std::optional<GuestResources> ResourcesOf(gaddr module) {
  return IsOwnModule(module) ? MainImageResources() : std::nullopt;
}

uint64_t FindResource(gaddr module, uint32_t type, uint32_t name, uint16_t language) {
  if (!IsOwnModule(module)) return 0;
  const auto resources = MainImageResources();
  const auto data =
      resources ? resources->directory.FindResourceImpl(ResKey(type), ResKey(name), language)
                : std::nullopt;
  // The guest keeps this address as its resource handle and passes it to LoadResource.
  return data ? resources->base + *data : Fail(kErrorResourceNameNotFound);
}

uint64_t hle_FindResourceA(Ctx& c) {
  const gaddr module = Arg(c, 0);
  // The name comes before the type here; FindResourceExA takes them the other way round.
  const uint32_t name = Arg32(c, 1);
  const uint32_t type = Arg32(c, 2);
  return FindResource(module, type, name, 0);
}
const Registrar r_FindResourceA("kernel32.dll", "FindResourceA", 3, hle_FindResourceA);

uint64_t hle_FindResourceExA(Ctx& c) {
  const gaddr module = Arg(c, 0);
  const uint32_t type = Arg32(c, 1);
  const uint32_t name = Arg32(c, 2);
  const auto language = static_cast<uint16_t>(Arg32(c, 3));
  return FindResource(module, type, name, language);
}
const Registrar r_FindResourceExA("kernel32.dll", "FindResourceExA", 4, hle_FindResourceExA);

uint64_t hle_LoadResource(Ctx& c) {
  const gaddr data_entry = Arg(c, 1);
  // The entry's address field counts from the image base, unlike the directory's offsets, which
  // count from the section. A null handle, as a failed search returns it, gives null again.
  return data_entry ? g_proc->img.image_base + Rd32(data_entry + kDataEntryAddress) : 0;
}
const Registrar r_LoadResource("kernel32.dll", "LoadResource", 2, hle_LoadResource);

uint64_t hle_LockResource(Ctx& c) {
  // The image is already in memory, so what LoadResource returned is the pointer itself.
  return Arg(c, 0);
}
const Registrar r_LockResource("kernel32.dll", "LockResource", 1, hle_LockResource);

// Calls `visit` for each entry until it gives 0. A directory that is there always gives 1.
template <class Visit>
uint64_t Enumerate(const std::optional<GuestResources>& resources,
                   std::optional<uint32_t> directory, const Visit& visit) {
  // A missing directory is told apart from an empty one, which gives 1 without a call.
  if (!resources || !directory) return 0;
  for (const Entry& entry : resources->directory.Entries(*directory)) {
    // The callback's answer is a 32-bit BOOL, so anything above those bits is cut off before the
    // test.
    if (static_cast<uint32_t>(visit(entry)) == 0) break;
  }
  return 1;
}

uint64_t hle_EnumResourceTypesA(Ctx& c) {
  const gaddr module = Arg(c, 0);
  const gaddr callback = Arg(c, 1);
  const uint32_t param = Arg32(c, 2);
  // Offset 0 is the root directory, which is always taken to be there if the section is.
  return Enumerate(ResourcesOf(module), 0u, [&](const Entry& type) {
    // Has to be a local of the visit: a name's guest memory must last until the callback has
    // returned.
    const KeyArg key(type.key);
    return CallGuest(c, callback, {module, key.argument(), param});
  });
}
const Registrar r_EnumResourceTypesA("kernel32.dll", "EnumResourceTypesA", 3,
                                     hle_EnumResourceTypesA);

uint64_t hle_EnumResourceNamesA(Ctx& c) {
  const gaddr module = Arg(c, 0);
  const uint32_t type = Arg32(c, 1);
  const gaddr callback = Arg(c, 2);
  const uint32_t param = Arg32(c, 3);
  const auto resources = ResourcesOf(module);
  const auto names = resources ? resources->directory.FindDirectory(0, ResKey(type)) : std::nullopt;
  return Enumerate(resources, names, [&](const Entry& name) {
    const KeyArg key(name.key);
    // The callback gets the type just as the guest passed it, an id or an address, and not the key
    // made from it.
    return CallGuest(c, callback, {module, type, key.argument(), param});
  });
}
const Registrar r_EnumResourceNamesA("kernel32.dll", "EnumResourceNamesA", 4,
                                     hle_EnumResourceNamesA);

uint64_t hle_EnumResourceLanguagesA(Ctx& c) {
  const gaddr module = Arg(c, 0);
  const uint32_t type = Arg32(c, 1);
  const uint32_t name = Arg32(c, 2);
  const gaddr callback = Arg(c, 3);
  const uint32_t param = Arg32(c, 4);
  const auto resources = ResourcesOf(module);
  const auto names = resources ? resources->directory.FindDirectory(0, ResKey(type)) : std::nullopt;
  // Needs the type's directory first; if either level is missing, Enumerate gets no directory and
  // returns 0.
  const auto languages =
      names ? resources->directory.FindDirectory(*names, ResKey(name)) : std::nullopt;
  return Enumerate(resources, languages, [&](const Entry& language) {
    // Languages go to the callback as plain numbers, so the key "#1033" is turned back into 1033.
    const uint32_t id = IdOf(language.key).value_or(0);  // only a damaged directory names one
    return CallGuest(c, callback, {module, type, name, id, param});
  });
}
const Registrar r_EnumResourceLanguagesA("kernel32.dll", "EnumResourceLanguagesA", 5,
                                         hle_EnumResourceLanguagesA);

}  // namespace
}  // namespace hle
}  // namespace recomp
