// URLs, and the names and player data that come from other machines.
#include <cstdlib>
#include <string_view>

#include "hle/dpnet/address.h"
#include "mutate.h"

using namespace recomp::hle::dpnet;

// Seeds with escapes, a raw non-ASCII character, a component without a value and a cut escape, for
// mutations to start from.
std::vector<Bytes> FuzzSeeds() {
  return {NarrowBytes("x-directplay:/provider=%7B%7D;hostname=caf%C3%A9€;port=2302;a;b=%"),
          local_data({NarrowBytes("info"), NarrowBytes("ticket")})};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  Address address;
  address.build_from_url(text);
  if (address.comps.size() > Address::kMaxComponents) std::abort();
  // Widening must not give more units than there were bytes, and a URL stays within 511.
  if (utf8_to_wide(address.url_of()).size() > 511 || utf8_to_wide(text).size() > size) std::abort();
  // Packing and unpacking must keep the length.
  if (size >= 4 && local_data(peer_data({data, size})).size() != size) std::abort();
  return 0;
}
