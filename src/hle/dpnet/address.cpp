/*
 * Keeps a DirectPlay address as an ordered list of named, typed values and converts it to a URL
 * and back. The setters all go through comp_set, which holds the limits on names, values and their
 * number. A URL carries no types, so build_from_url chooses them by name: the port is a number,
 * the provider and the device become the TCP/IP GUID, and the rest is text. The order of the list
 * is the order in the URL.
 */
#include "hle/dpnet/address.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <optional>

#include "base/little_endian.h"
#include "base/take.h"
#include "hle/dpnet/interface.h"

namespace recomp::hle::dpnet {
namespace {

constexpr std::string_view kScheme = "x-directplay:/";
constexpr std::string_view kEndOfScheme = ":/";
constexpr size_t kMaxUrl = 511;

std::optional<std::string> UrlValue(const comp& component) {
  switch (component.type) {
    case T_WSTRING:
      return component.text();
    case T_DWORD:
      // The array has its full length whatever `size` says, and starts as zeros, so reading four
      // bytes stays within it even for a shorter value.
      return std::to_string(le::ReadU32(component.value.data()));
    case T_GUID: {
      guest::GUID id;
      std::copy_n(component.value.begin(), sizeof id, reinterpret_cast<uint8_t*>(&id));
      return "%7B" + com::GuidText(id) + "%7D";
    }
    default:
      // Values of other types have no form in a URL, and url_of leaves them out.
      return std::nullopt;
  }
}

// The copy gives strtoul the terminator that a view lacks. Reading stops at the first character
// that doesn't fit, so "6073x" gives 6073, and a text without digits gives 0.
uint32_t LeadingNumber(std::string_view text, int base) {
  return static_cast<uint32_t>(std::strtoul(std::string(text).c_str(), nullptr, base));
}

std::string Unescape(std::string_view value) {
  std::string text;
  while (!value.empty() && text.size() < comp::kValueSize - 1) {
    const char c = TakeFront(value, 1).front();
    // Two characters must still follow the percent sign. So "%41b" becomes "Ab", while a final
    // "%4" is kept as it stands.
    const bool escaped = c == '%' && value.size() >= 2;
    text += escaped ? static_cast<char>(LeadingNumber(TakeFront(value, 2), 16)) : c;
  }
  // An escaped zero would end the text for whoever reads it as a C string, so it ends here as
  // well.
  return text.substr(0, text.find('\0'));
}

}  // namespace

std::string comp::text() const {
  return {bytes().begin(), std::ranges::find(bytes(), 0)};
}

const comp* Address::Find(std::string_view name) const {
  const auto found = std::ranges::find(comps, name, &comp::name);
  return found == comps.end() ? nullptr : &*found;
}

void Address::comp_set(std::string_view name, uint32_t type, ByteView value) {
  if (value.size() > comp::kValueSize) return;
  // The name is cut to 31 characters before the search below, so two long names that agree that
  // far are one component.
  comp component{std::string(name.substr(0, comp::kNameSize - 1)), type, value.size()};
  std::ranges::copy(value, component.value.begin());
  // A known component is replaced where it stands, which keeps its place in the URL and works even
  // when the list is full.
  const auto known = std::ranges::find(comps, component.name, &comp::name);
  if (known != comps.end()) {
    *known = component;
  } else if (comps.size() < kMaxComponents) {
    comps.push_back(component);
  }
}

void Address::SetText(std::string_view name, std::string_view text) {
  comp_set(name, T_WSTRING, NarrowBytes(text));
}

void Address::SetNumber(std::string_view name, uint32_t number) {
  comp_set(name, T_DWORD, std::bit_cast<std::array<uint8_t, sizeof number>>(number));
}

void Address::SetTcpIp(std::string_view name) {
  comp_set(name, T_GUID, std::bit_cast<lan::Guid>(SP_TCPIP));
}

std::string Address::comp_text() const {
  const comp* const host = Find("hostname");
  return host && host->type == T_WSTRING ? host->text() : "";
}

std::string Address::url_of() const {
  std::string url(kScheme);
  for (const comp& component : comps) {
    const std::optional<std::string> value = UrlValue(component);
    if (!value) continue;
    // Skipped components add nothing, so a URL longer than the scheme means that one has been
    // written and needs a separator.
    if (url.size() > kScheme.size()) url += ';';
    url += component.name + '=' + *value;
  }
  return url.substr(0, kMaxUrl);
}

void Address::build_from_url(std::string_view url) {
  comps.clear();
  if (const size_t at = url.find(kEndOfScheme); at != url.npos) {
    url.remove_prefix(at + kEndOfScheme.size());
  }
  while (!url.empty()) {
    // From "hostname=pc;port=6073" the first round takes "hostname" and "pc" and drops the
    // semicolon, and the second stores 6073 as a number. A value runs to the next semicolon, so it
    // may contain an equals sign.
    const auto name = TakeFront(url, std::min(url.find_first_of("=;"), comp::kNameSize - 1));
    std::string value;
    if (url.starts_with('=')) value = Unescape(TakeFront(url, url.find(';')).substr(1));
    TakePrefix(url, ";");

    if (name == "port") {
      SetNumber(name, LeadingNumber(value, 10));
    } else if (name == "provider" || name == "device") {
      // The value in the URL is ignored, since TCP/IP is what gets stored.
      SetTcpIp(name);
    } else if (!name.empty()) {
      SetText(name, value);
    }
  }
}

Address TcpIpAddress(std::string_view host, uint16_t port) {
  Address address;
  address.SetTcpIp("provider");
  address.SetText("hostname", host);
  address.SetNumber("port", port);
  return address;
}

}  // namespace recomp::hle::dpnet
