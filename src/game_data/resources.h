// Reads the game's resource archives (.qvr).
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qv::random_map {

// One thread at a time may use an object.
class Resources {
 public:
  // Turns a path below the game's folder, as "data/text.qvr", into the host path to open.
  using PathOf = std::function<std::string(const std::string&)>;

  Resources();
  ~Resources();
  Resources(const Resources&) = delete;
  Resources& operator=(const Resources&) = delete;

  // Opens the archives that are there. False when there is none or one is damaged.
  bool Open(const PathOf& path_of, std::string* error);
  // The same for the game's "Data" folder, whatever the letter case of the files in it.
  bool Open(const std::string& data_dir, std::string* error);

  // Reads a resource by its name in any letter case, inflated. With a limit at least that many
  // bytes are read, if the resource has them, but no more than needed.
  bool Read(std::string_view name, std::vector<uint8_t>& out, size_t limit = 0) const;

  // The lower-case names that begin with `prefix`, sorted, each once.
  std::vector<std::string> Names(std::string_view prefix) const;

  // A resource's name in its stored letter case; empty when no archive has it.
  std::string Spelling(std::string_view lower_name) const;

 private:
  struct Archive;
  std::vector<std::unique_ptr<Archive>> archives_;  // The first that holds a name wins.
};

// Inflates one or more gzip members. With a limit it stops once that many bytes are out.
bool Gunzip(const uint8_t* in, size_t size, std::vector<uint8_t>& out, size_t limit = 0);

// Decodes a data table (.qvd) of the game into rows of cells, as far as the data reach.
std::vector<std::vector<std::string>> ReadTable(const std::vector<uint8_t>& d);

}  // namespace qv::random_map
