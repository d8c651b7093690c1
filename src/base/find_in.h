// Looking into a map without its iterators.
#pragma once

namespace recomp {

// The key's value; null when the map has none.
template <class Map, class Key = typename Map::key_type>
auto* FindIn(Map& map, const Key& key) {
  const auto found = map.find(key);
  return found == map.end() ? nullptr : &found->second;
}

}  // namespace recomp
