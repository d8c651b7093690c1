// The files in handlers/ list every function that we provide: library, name, the number of 32-bit
// stack arguments that the real function removes (-1: its caller does), and "64" where it also
// serves 64-bit guests. A wrong number corrupts the guest's stack at every call.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

#include "base/format.h"
#include "hle/dpnet/dpnet.h"
#include "runtime/imports/hle.h"

namespace recomp::hle {
namespace {

using Table = std::map<std::string, std::string>;

Table ReadTable() {
  Table table;
  for (const auto& entry : std::filesystem::directory_iterator(HANDLER_LISTS)) {
    std::ifstream file(entry.path());
    for (std::string line; std::getline(file, line);) {
      const size_t end_of_name = line.find(' ', line.find(' ') + 1);
      table[line.substr(0, end_of_name)] = line.substr(end_of_name + 1);
    }
  }
  return table;
}

Table RegisteredTable() {
  Table table;
  for (const auto& [key, def] : Handlers()) {
    table[key.first + " " + key.second] = std::to_string(def.nargs) + (def.x64 ? " 64" : "");
  }
  return table;
}

TEST(Handlers, RemoveTheStackArgumentsOfTheRealFunctions) {
  EnableDirectPlay();
  EXPECT_EQ(RegisteredTable(), ReadTable());
}

// The runtime's and the port's. One of the latter in wsock32 takes the place of one of the former,
// which is then not counted.
TEST(Handlers, AreAllThere) {
  EnableDirectPlay();
  struct Totals {
    int runtime = 0, port = 0, methods = 0, x64 = 0;
  };
  std::map<std::string, Totals> totals;
  for (const auto& [key, def] : Handlers()) {
    Totals& library = totals[key.first];
    ++(def.priority == kPortPriority ? library.port : library.runtime);
    library.methods += key.second.find("::") != std::string::npos;
    library.x64 += def.x64;
  }
  Table found;
  for (const auto& [name, n] : totals) {
    found[name] = FormatText("%d + %d, %d methods, %d x64", n.runtime, n.port, n.methods, n.x64);
  }
  const Table expected = {
      {"kernel32.dll", "227 + 2, 0 methods, 104 x64"},
      {"ddraw.dll", "105 + 40, 143 methods, 0 x64"},
      {"user32.dll", "102 + 9, 0 methods, 3 x64"},
      {"mss32.dll", "100 + 9, 7 methods, 0 x64"},
      {"dsound.dll", "76 + 1, 75 methods, 0 x64"},
      {"dpnet.dll", "51 + 0, 51 methods, 0 x64"},
      {"ws2_32.dll", "30 + 0, 0 methods, 30 x64"},
      {"gdi32.dll", "17 + 6, 0 methods, 0 x64"},
      {"binkw32.dll", "16 + 3, 0 methods, 0 x64"},
      {"winmm.dll", "14 + 0, 0 methods, 0 x64"},
      {"wsock32.dll", "5 + 7, 0 methods, 0 x64"},
      {"ole32.dll", "10 + 0, 0 methods, 2 x64"},
      {"advapi32.dll", "6 + 0, 0 methods, 0 x64"},
      {"shell32.dll", "4 + 0, 0 methods, 2 x64"},
      {"version.dll", "3 + 0, 0 methods, 0 x64"},
      {"oleaut32.dll", "2 + 0, 0 methods, 0 x64"},
      {"shfolder.dll", "2 + 0, 0 methods, 0 x64"},
  };
  EXPECT_EQ(found, expected);
}

}  // namespace
}  // namespace recomp::hle
