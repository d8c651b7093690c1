/*
 * Encodes a map's objects as a count followed by one record each: position, army flag, model and
 * kinds unless it is an army, then the ready-made body. AppendObjects runs Valid over the whole
 * list before it writes the first byte, which is why a failure leaves `bytes` as it was.
 */
#include "random_map/objects.h"

#include <algorithm>

#include "base/little_endian.h"
#include "random_map/scenario.h"

namespace qv::random_map {
namespace {

// Rows and columns run from 0 to size - 1. Text lengths matter only for objects that are not
// armies, as an army's texts are never written.
bool Valid(const MapObject& object, uint16_t size, int32_t levels) {
  if (object.row < 0 || object.row >= size || object.column < 0 || object.column >= size ||
      object.level < 0 || object.level >= levels || object.body.empty()) {
    return false;
  }
  return object.army ||
         (!object.model.empty() && object.model.size() <= kMaxText &&
          std::all_of(object.kind.begin(), object.kind.end(),
                      [](const ObjectKind& kind) { return kind.name.size() <= kMaxText; }));
}

}  // namespace

bool AppendObjects(uint16_t size, int32_t levels, std::span<const MapObject> objects,
                   std::vector<uint8_t>& bytes) {
  if (objects.size() > UINT32_MAX ||
      !std::all_of(objects.begin(), objects.end(),
                   [&](const MapObject& object) { return Valid(object, size, levels); })) {
    return false;
  }
  le::Append(bytes, static_cast<uint32_t>(objects.size()), 4);
  for (const MapObject& object : objects) {
    le::Append(bytes, static_cast<uint32_t>(object.row), 4);
    le::Append(bytes, static_cast<uint32_t>(object.column), 4);
    le::Append(bytes, static_cast<uint32_t>(object.level), 4);
    le::Append(bytes, object.army, 1);
    if (!object.army) {
      le::AppendString(bytes, object.model);
      le::Append(bytes, 0, 2);
      // All three kinds are written, even unset ones, which appear as id 0 with an empty name.
      for (const ObjectKind& kind : object.kind) {
        le::Append(bytes, kind.id, 2);
        le::AppendString(bytes, kind.name);
      }
    }
    bytes.insert(bytes.end(), object.body.begin(), object.body.end());
  }
  return true;
}

}  // namespace qv::random_map
