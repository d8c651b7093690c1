// What a DirectPlay address holds: named values, which can be told as a URL. No guest is needed.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "hle/dpnet/buffers.h"

namespace recomp::hle::dpnet {

// A component: one named value.
struct comp {
  static constexpr size_t kNameSize = 32;  // with its terminator
  static constexpr size_t kValueSize = 128;

  std::string name;
  uint32_t type = 0;
  size_t size = 0;
  std::array<uint8_t, kValueSize> value{};  // a text is UTF-8, and its terminator counts

  ByteView bytes() const { return ByteView(value).first(size); }
  std::string text() const;
};

struct Address {
  static constexpr size_t kMaxComponents = 8;
  static constexpr size_t kMaxUserData = 64;

  std::vector<comp> comps;
  Bytes user;

  const comp* Find(std::string_view name) const;

  // Adds a component or replaces it. One too many, or too long, changes nothing.
  void comp_set(std::string_view name, uint32_t type, ByteView value);
  void SetText(std::string_view name, std::string_view text);
  void SetNumber(std::string_view name, uint32_t number);
  void SetTcpIp(std::string_view name);

  std::string comp_text() const;  // the host's name; empty without one

  std::string url_of() const;
  void build_from_url(std::string_view url);
};

Address TcpIpAddress(std::string_view host, uint16_t port);

// The component in which a session that was found leaves its instance, for Connect.
inline constexpr std::string_view kInstanceComponent = "rc-instance";

}  // namespace recomp::hle::dpnet
