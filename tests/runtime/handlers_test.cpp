/*
 * Compares the registered handlers with the table in HANDLERS_FILE as whole maps, so an entry that
 * is missing, extra or different on either side fails the test.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <sstream>
#include <string>

#include "runtime/hle/hle.h"

namespace recomp::hle {
namespace {

using Table = std::map<std::string, std::string>;

Table ReadTable() {
  Table table;
  std::ifstream file(HANDLERS_FILE);
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with('#')) continue;
    // The second space ends the key: "a.dll Name 2 64" splits into "a.dll Name" and "2 64".
    const size_t end_of_name = line.find(' ', line.find(' ') + 1);
    table[line.substr(0, end_of_name)] = line.substr(end_of_name + 1);
  }
  return table;
}

Table RegisteredTable() {
  Table table;
  for (const auto& [key, def] : Handlers()) {
    // Has to match the file's text exactly, including the single space before 64.
    table[key.first + " " + key.second] = std::to_string(def.nargs) + (def.x64 ? " 64" : "");
  }
  return table;
}

TEST(Handlers, RemoveTheStackArgumentsOfTheRealFunctions) {
  EXPECT_EQ(RegisteredTable(), ReadTable());
}

}  // namespace
}  // namespace recomp::hle
