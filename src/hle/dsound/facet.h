// What IDirectSound3DBuffer and IDirectSound3DListener have in common: each is another face of a
// sound buffer, made when the game first asks for it, and keeps that buffer alive.
#pragma once

#include <cstdint>
#include <memory>

#include "hle/dsound/handlers.h"

namespace recomp::hle::dsound {

// `kSlot` is where the buffer remembers it.
template <uint32_t SoundBuffer::*kSlot>
struct Facet : com::Object {
  // The guest's pointer to it, with one more reference.
  static uint32_t Of(SoundBuffer& owner, uint32_t vtable) {
    if (owner.*kSlot != 0) {
      com::AddRef(owner.*kSlot);
    } else {
      owner.*kSlot = com::Publish(std::make_shared<Facet>(owner), vtable);
    }
    return owner.*kSlot;
  }

  explicit Facet(const SoundBuffer& owner) : buffer(owner.guest) { com::AddRef(buffer); }
  ~Facet() override {
    if (SoundBuffer* owner = Owner()) {
      owner->*kSlot = 0;
      com::Release(buffer);
    }
  }

  // Null if the game has released the buffer more often than it should.
  SoundBuffer* Owner() const {
    SoundBuffer* owner = com::As<SoundBuffer>(buffer);
    return owner && owner->*kSlot == guest ? owner : nullptr;
  }

  uint32_t QueryInterface(uint32_t iid, const recomp::guest::GUID& own_id, uint32_t out) const {
    return GiveObject(out, com::GuidEq(iid, own_id) ? guest : IsBufferId(iid) ? buffer : 0);
  }

  const uint32_t buffer;
};

}  // namespace recomp::hle::dsound
