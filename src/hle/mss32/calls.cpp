/*
 * Common ground for the mss32 calls: registration by decorated name, lookup of handles, and access
 * to WAVE images in guest memory. SetFile shows the path: LoadImage pages in the image and builds
 * a source from a copy, then FindSample looks up the handle under LockedState and the sample
 * receives the source. The lookups return pointers into the shared state behind S().
 */
#include "hle/mss32/calls.h"

#include <cstring>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "hle/buffers.h"
#include "runtime/process/log.h"

namespace recomp::hle::miles {
namespace {

// The number after the last '@' is the size of the arguments in bytes, so a name ending in "@12"
// has 12 / 4 = 3. The name must contain an '@'.
int32_t ArgumentCount(const char* decorated_name) {
  return ascii::LeadingInt(std::strrchr(decorated_name, '@') + 1) / int32_t{sizeof(uint32_t)};
}

bool HeaderReadable(Ctx& c, gaddr image) {
  return image != 0 && EnsureReadable(c, image, audio::kRiffHeaderSize);
}

std::unique_ptr<audio::Source> LoadImage(Ctx& c, gaddr image) {
  const std::string call = CalledFunction();
  if (!HeaderReadable(c, image)) {
    WarnF("mss32: %s: unreadable file image %08llX\n", call.c_str(), Printable(image));
    return nullptr;
  }
  // The header alone is readable so far. It gives the size that must be paged in next.
  const uint32_t size = audio::RiffSize(GPtr(image));
  if (size == 0) {
    WarnF("mss32: %s: file image %08llX is not a RIFF WAVE\n", call.c_str(), Printable(image));
    return nullptr;
  }
  const auto file = ReadableBytes(c, image, size);
  if (!file) {
    WarnF("mss32: %s: cannot page in %u bytes at %08llX\n", call.c_str(), size, Printable(image));
    return nullptr;
  }
  std::string error;
  // The bytes are copied, so the source does not depend on what the guest does with its memory
  // later.
  auto source = audio::MakeWavSource(
      std::make_shared<const std::vector<uint8_t>>(file->begin(), file->end()), &error);
  if (!source) WarnF("mss32: %s: %s\n", call.c_str(), error.c_str());
  return source;
}

}  // namespace

Export::Export(const char* name, Fn fn, int32_t priority)
    : Registrar(kDll, name, ArgumentCount(name), fn, false, priority) {}

Sample* FindSample(uint32_t handle, bool is3d) {
  const auto found = S().samples.find(handle);
  // Both kinds share one table, so a handle of the other kind is treated as unknown.
  if (found != S().samples.end() && found->second.is3d == is3d) return &found->second;
  WarnF("mss32: %s: unknown %s handle %08X\n", CalledFunction().c_str(),
        is3d ? "3D sample" : "sample", handle);
  return nullptr;
}

Stream* FindStream(uint32_t handle) {
  const auto found = S().streams.find(handle);
  if (found != S().streams.end()) return &found->second;
  WarnF("mss32: %s: unknown stream handle %08X\n", CalledFunction().c_str(), handle);
  return nullptr;
}

std::optional<std::span<const uint8_t>> ReadableBytes(Ctx& c, gaddr address, uint32_t size) {
  if (!EnsureReadable(c, address, size)) return std::nullopt;
  // Points straight into guest memory without a copy.
  return std::span<const uint8_t>(GPtr(address), size);
}

std::optional<audio::WavInfo> WavInfoOf(Ctx& c, gaddr image) {
  if (!HeaderReadable(c, image)) return std::nullopt;
  const auto file = ReadableBytes(c, image, audio::RiffSize(GPtr(image)));
  audio::WavInfo info;
  if (!file || !audio::ParseWav(file->data(), file->size(), &info)) return std::nullopt;
  return info;
}

bool SetFile(Ctx& c, uint32_t handle, gaddr image, bool is3d) {
  // Loaded before the lock is taken, so paging and parsing do not hold up other users of the
  // state.
  auto source = LoadImage(c, image);
  const LockedState lock;
  Sample* sample = FindSample(handle, is3d);
  if (!sample) return false;
  // A failed load is passed on as null, and the result below then reports it.
  sample->SetSource(std::move(source));
  return sample->v.src != nullptr;
}

}  // namespace recomp::hle::miles
