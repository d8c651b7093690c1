/*
 * Writes each change of 3-D sound to pending values under g_mu, then either marks it for later or
 * hands it to the mixer under the audio lock as well. CommitDeferred applies whatever is marked
 * while holding both locks. Buffers are marked by bare address, so a dying one must pass through
 * ForgetDeferred before its memory goes.
 */
#include "hle/dsound/deferred.h"

#include <set>
#include <utility>

#include "audio/mixer.h"

namespace recomp::hle::dsound {
namespace {

using audio::GetMixer;

std::mutex g_mu;
ListenerParams g_listener_pending;
bool g_listener_dirty = false;
std::set<SoundBuffer*> g_dirty3d;

// With both locks held.
void ApplyListener() {
  GetMixer().SetListener(g_listener_pending.pos, g_listener_pending.front, g_listener_pending.top);
  GetMixer().set_rolloff(g_listener_pending.rolloff);
}

}  // namespace

std::mutex& DeferredLock() {
  return g_mu;
}

ListenerParams PendingListener() {
  const std::lock_guard lock(g_mu);
  return g_listener_pending;
}

void Changed3D(SoundBuffer& buffer, uint32_t apply, const std::function<void(Params3D&)>& change) {
  const std::lock_guard lock(g_mu);
  change(buffer.pending3d);
  // A later change without the flag applies everything pending but leaves the mark, so the next
  // commit merely applies the current values once more.
  if (apply & DS3D_DEFERRED) {
    g_dirty3d.insert(&buffer);
    return;
  }
  const std::lock_guard audio_lock(GetMixer().mu());
  buffer.Apply3D();
}

void ChangedListener(uint32_t apply, const std::function<void(ListenerParams&)>& change) {
  const std::lock_guard lock(g_mu);
  change(g_listener_pending);
  if (apply & DS3D_DEFERRED) {
    g_listener_dirty = true;
    return;
  }
  const std::lock_guard audio_lock(GetMixer().mu());
  ApplyListener();
}

void CommitDeferred() {
  const std::lock_guard lock(g_mu);
  const std::lock_guard audio_lock(GetMixer().mu());
  if (std::exchange(g_listener_dirty, false)) ApplyListener();
  for (SoundBuffer* buffer : g_dirty3d) buffer->Apply3D();
  g_dirty3d.clear();
}

void ForgetDeferred(SoundBuffer& dying) {
  const std::lock_guard lock(g_mu);
  g_dirty3d.erase(&dying);
}

}  // namespace recomp::hle::dsound
