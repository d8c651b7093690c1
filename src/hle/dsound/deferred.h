// The settings of 3-D sound, which the game may apply one by one or defer and commit together.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>

#include "hle/dsound/sound_buffer.h"

namespace recomp::hle::dsound {

// Guards them all. It comes before the audio lock; the functions below take it themselves.
std::mutex& DeferredLock();

// There is one listener, whatever the devices and objects. This is it as last set.
ListenerParams PendingListener();

// Change what is pending. Unless `apply` has DS3D_DEFERRED, all that is pending for the buffer or
// the listener is heard at once.
void Changed3D(SoundBuffer& buffer, uint32_t apply, const std::function<void(Params3D&)>& change);
void ChangedListener(uint32_t apply, const std::function<void(ListenerParams&)>& change);

// All deferred changes are heard from the same chunk on.
void CommitDeferred();
void ForgetDeferred(SoundBuffer& dying);

}  // namespace recomp::hle::dsound
