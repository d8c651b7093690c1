// Reading a text from the front: each function takes what it has read off the view.
#pragma once

#include <cstddef>
#include <string_view>
#include <type_traits>

namespace recomp {

// The first `size` characters, or all that there are.
template <class Char>
std::basic_string_view<Char> TakeFront(std::basic_string_view<Char>& text, size_t size) {
  const std::basic_string_view<Char> front = text.substr(0, size);
  text.remove_prefix(front.size());
  return front;
}

// False, with nothing taken, when the text begins otherwise.
template <class Char>
bool TakePrefix(std::basic_string_view<Char>& text,
                std::type_identity_t<std::basic_string_view<Char>> prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

}  // namespace recomp
