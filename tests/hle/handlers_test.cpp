// The files in handlers/ list every function that we provide: library, name, the number of 32-bit
// stack arguments that the real function removes (-1: its caller does), and "64" where it also
// serves 64-bit guests. A wrong number corrupts the guest's stack at every call.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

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

}  // namespace
}  // namespace recomp::hle
