// Input scripts, however damaged, end and come out in order.
#include <algorithm>
#include <cstdlib>
#include <sstream>
#include <string>
#include <string_view>

#include "hle/user32/input_script.h"
#include "mutate.h"

using namespace recomp::hle::user32;

// The last line goes back from second 3 to second 1, so even the undamaged seed needs sorting.
std::vector<std::vector<uint8_t>> FuzzSeeds() {
  constexpr std::string_view kScript =
      "1 pointer 3 4\n0.5 goto 4e2 120 # far\n2 click right 0.5\n3 key F1\n1 move -1 2\n";
  return {{kScript.begin(), kScript.end()}};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::istringstream script(std::string(data, data + size));
  // Events of equal time pass; one that is earlier than its predecessor aborts, which the fuzzer
  // records as a crash.
  if (!std::ranges::is_sorted(ReadInputScript(script), {}, &TestEvent::t)) std::abort();
  return 0;
}
