// The calls for 3-D providers, their environments and their listener.
#include "hle/mss32/providers.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "hle/buffers.h"
#include "hle/mss32/calls.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"

namespace recomp::hle::miles {
namespace {

namespace eax = audio::eax;

// The place in this table is the enumeration index and also the index into provider_names, so the
// order matters to both. The game hands back the handle, which FindProvider looks up.
constexpr std::array<ProviderDef, kProviderCount> kProviders = {{
    {0x3D0001, "Miles Fast 2D Positional Audio", Prov::kFast2D},
    {0x3D0002, "Creative Labs EAX (TM)", Prov::kEax1},
    {0x3D0003, "Creative Labs EAX 2 (TM)", Prov::kEax2},
    {0x3D0004, "Creative Labs EAX 3 (TM)", Prov::kEax3},
}};
// The longest name above has 30 characters, so it fits with its closing zero.
constexpr uint32_t kNameBufferSize = 64;

constexpr std::string_view kMaximumSamples = "Maximum supported samples";
constexpr std::string_view kAllParameters = "EAX all parameters";
// Left in the first word of the game's value when an attribute is not known.
constexpr uint32_t kNotProvided = 0xFFFFFFFF;

// The bytes of an attribute's value; a single one is a vector at most.
uint32_t ListenerSize(Prov kind, const std::string& name) {
  // Three values of 4 bytes.
  constexpr uint32_t kVectorSize = 12;
  // Indexed by the provider's kind, so it must follow the order of Prov. The first entry serves
  // the check of the game's memory alone, as ListenerAttribute refuses that provider.
  constexpr std::array<uint32_t, kProviderCount> kBlockSizes = {
      eax::kListener3Bytes, eax::kListener1Bytes, eax::kListener2Bytes, eax::kListener3Bytes};
  return name == kAllParameters ? kBlockSizes[static_cast<size_t>(kind)] : kVectorSize;
}

enum class Access { kGet, kSet };

// False when the provider has no such attribute.
bool ListenerAttribute(State& s, Prov kind, const std::string& name, gaddr value, Access access) {
  // Must come first: this kind has no listener, and the tables below start at version 1.
  if (kind == Prov::kFast2D) return false;
  eax::Listener& listener = s.EaxOf(kind);
  const int version = static_cast<int>(kind);
  if (name != kAllParameters) {
    return eax::ListenerAttribute(&listener, name, version, GPtr(value), access == Access::kSet);
  }
  // Version 2 uses index 1 in both tables, hence the subtraction.
  constexpr std::array kRead = {eax::ReadListener1, eax::ReadListener2, eax::ReadListener3};
  constexpr std::array kWrite = {eax::WriteListener1, eax::WriteListener2, eax::WriteListener3};
  if (access == Access::kSet) {
    // Named from this side: to set the attribute is to read the game's block into the listener,
    // and to get it is to write the listener out.
    kRead[version - 1](GPtr(value), &listener);
  } else {
    kWrite[version - 1](listener, GPtr(value));
  }
  return true;
}

void ApplyEaxListener(State& s) {
  // Without an active EAX provider the mixer's reverb is left as it is, but the samples are still
  // updated. The caller holds the lock.
  if (s.active != Prov::kFast2D) {
    audio::GetMixer().SetReverb(0, eax::ToReverb(s.EaxOf(s.active), static_cast<int>(s.active)));
  }
  s.ApplyEaxAll();
}

uint64_t hle_AIL_enumerate_3D_providers(Ctx& c) {
  const gaddr cursor = Arg32(c, 0);
  const gaddr provider_out = Arg32(c, 1);
  const gaddr name_out = Arg32(c, 2);
  // The cursor is a word of the game's own that counts from 0. Each call moves it on by one, and
  // at 4 the answer is 0 and nothing is written.
  const uint32_t index = Rd32(cursor);
  if (index >= kProviders.size()) return 0;
  const LockedState s;
  // The game needs the name in its own memory. The copy is made at the first request and kept, so
  // a pointer from an earlier enumeration still holds.
  uint32_t& name = s->provider_names[index];
  if (name == 0) {
    name = static_cast<uint32_t>(MustAllocProcess(kNameBufferSize, true));
    PutStr(name, kProviders[index].name);
  }
  Wr32(cursor, index + 1);
  Wr32(provider_out, kProviders[index].handle);
  Wr32(name_out, name);
  return 1;
}
const Export r_AIL_enumerate_3D_providers("_AIL_enumerate_3D_providers@12",
                                          hle_AIL_enumerate_3D_providers);

uint64_t hle_AIL_open_3D_provider(Ctx& c) {
  const ProviderDef* provider = FindProvider(Arg32(c, 0));
  if (!provider) return kRefused;
  // Opening the 2D provider succeeds but leaves an active EAX provider active.
  if (provider->kind != Prov::kFast2D) {
    const LockedState s;
    s->active = provider->kind;
    ApplyEaxListener(*s);
  }
  return kTaken;
}
const Export r_AIL_open_3D_provider("_AIL_open_3D_provider@4", hle_AIL_open_3D_provider);

// The reverb keeps its parameters and dies away, as no sample sends into it any more.
uint64_t hle_AIL_close_3D_provider(Ctx& c) {
  const ProviderDef* provider = FindProvider(Arg32(c, 0));
  const LockedState s;
  // Closing a provider other than the active one changes nothing.
  if (!provider || provider->kind != s->active) return 0;
  s->active = Prov::kFast2D;
  s->ApplyEaxAll();
  return 0;
}
const Export r_AIL_close_3D_provider("_AIL_close_3D_provider@4", hle_AIL_close_3D_provider);

uint64_t hle_AIL_open_3D_listener(Ctx& c) {
  const ProviderDef* provider = FindProvider(Arg32(c, 0));
  const LockedState s;
  // A listener needs an open driver. A second call gives the same handle, whichever provider it
  // names.
  if (!provider || !s->driver) return 0;
  if (!s->listener) s->listener = s->NewBlock();
  return s->listener;
}
const Export r_AIL_open_3D_listener("_AIL_open_3D_listener@4", hle_AIL_open_3D_listener);

uint64_t hle_AIL_close_3D_listener(Ctx& c) {
  const uint32_t listener = Arg32(c, 0);
  const LockedState s;
  // A handle that is not the listener's is ignored. The 0 left behind makes the next opening take
  // a new block.
  if (s->IsListener(listener)) s->free_blocks.push_back(std::exchange(s->listener, 0));
  return 0;
}
const Export r_AIL_close_3D_listener("_AIL_close_3D_listener@4", hle_AIL_close_3D_listener);

uint64_t hle_AIL_set_3D_room_type(Ctx& c) {
  const ProviderDef* provider = FindProvider(Arg32(c, 0));
  const uint32_t room = Arg32(c, 1);
  if (!provider || provider->kind == Prov::kFast2D) return 0;
  const LockedState s;
  // Replaces all of the provider's listener values, including those set one by one before. If it
  // is not the active provider, they wait until it is opened.
  s->EaxOf(provider->kind) = eax::Preset(room);
  ApplyEaxListener(*s);
  return 0;
}
const Export r_AIL_set_3D_room_type("_AIL_set_3D_room_type@8", hle_AIL_set_3D_room_type);

uint64_t hle_AIL_set_3D_distance_factor(Ctx& c) {
  const float factor = ArgFloat(c, 1);
  const LockedState s;
  s->distance_factor = factor;
  // Each sample scales its distance and its minimum distance by this factor, so their levels must
  // be worked out again.
  s->ApplyEaxAll();
  return 0;
}
const Export r_AIL_set_3D_distance_factor("_AIL_set_3D_distance_factor@8",
                                          hle_AIL_set_3D_distance_factor);

uint64_t hle_AIL_3D_provider_attribute(Ctx& c) {
  const ProviderDef* provider = FindProvider(Arg32(c, 0));
  const std::string name = GStr(Arg32(c, 1));
  const gaddr value = Arg32(c, 2);
  if (value == 0 || !EnsureReadable(c, value, sizeof kNotProvided)) return 0;
  // Written before the attribute is looked up, so an unknown provider or name leaves this value
  // for the game to see. The 4 bytes are checked first, and the full size once the provider is
  // known.
  Wr32(value, kNotProvided);
  if (!provider || !EnsureReadable(c, value, ListenerSize(provider->kind, name))) return 0;
  const LockedState s;
  if (name == kMaximumSamples) {
    // Answered from the channel preference for every provider, the 2D one included.
    Wr32(value, s->prefs[kPrefMixerChannels]);
  } else if (!ListenerAttribute(*s, provider->kind, name, value, Access::kGet) && g_trace) {
    TraceF("  AIL_3D_provider_attribute(%s, %s): not provided\n", provider->name, name.c_str());
  }
  return 0;
}
const Export r_AIL_3D_provider_attribute("_AIL_3D_provider_attribute@12",
                                         hle_AIL_3D_provider_attribute);

uint64_t hle_AIL_set_3D_provider_preference(Ctx& c) {
  const ProviderDef* provider = FindProvider(Arg32(c, 0));
  const std::string name = GStr(Arg32(c, 1));
  const gaddr value = Arg32(c, 2);
  // The size depends on the provider and the name, so an unknown provider is refused before it is
  // worked out.
  if (!provider || value == 0 || !EnsureReadable(c, value, ListenerSize(provider->kind, name))) {
    return kRefused;
  }
  const LockedState s;
  if (!ListenerAttribute(*s, provider->kind, name, value, Access::kSet)) {
    if (g_trace) TraceF("  AIL_set_3D_provider_preference(%s): not provided\n", name.c_str());
    return kRefused;
  }
  // The values of an inactive provider are stored but not heard; opening it applies them.
  if (provider->kind == s->active) ApplyEaxListener(*s);
  return kTaken;
}
const Export r_AIL_set_3D_provider_preference("_AIL_set_3D_provider_preference@12",
                                              hle_AIL_set_3D_provider_preference);

}  // namespace

// The pointer leads into the constant table, so it stays valid and needs no lock.
const ProviderDef* FindProvider(uint32_t handle) {
  const auto found = std::ranges::find(kProviders, handle, &ProviderDef::handle);
  return found == kProviders.end() ? nullptr : &*found;
}

}  // namespace recomp::hle::miles
