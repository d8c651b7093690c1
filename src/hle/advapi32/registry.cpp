#include "hle/advapi32/registry.h"

#include <istream>
#include <optional>
#include <ostream>
#include <sstream>
#include <string_view>

#include "base/ascii.h"
#include "base/find_in.h"
#include "platform/replacement.h"

namespace recomp {
namespace {

// A last single digit does not count.
std::optional<std::vector<uint8_t>> ParseHex(std::string_view digits) {
  std::vector<uint8_t> bytes;
  for (size_t i = 0; i + 1 < digits.size(); i += 2) {
    const auto byte = ascii::ParseNumber<uint8_t>(digits.substr(i, 2), 16);
    if (!byte) return std::nullopt;
    bytes.push_back(*byte);
  }
  return bytes;
}

// Takes the text up to the next tab off the line.
std::string_view NextField(std::string_view& line) {
  const std::string_view field = line.substr(0, line.find('\t'));
  line.remove_prefix(std::min(line.size(), field.size() + 1));
  return field;
}

RegValue ValueOf(const GameConfig::RegistryString& entry) {
  if (entry.type != kRegDword) {
    return {kRegSz, {entry.value.c_str(), entry.value.c_str() + entry.value.size() + 1}};
  }
  const uint32_t number = ascii::ParseNumber<uint32_t>(entry.value).value_or(0);
  RegValue value{kRegDword, {}};
  for (int shift = 0; shift < 32; shift += 8) {
    value.data.push_back(static_cast<uint8_t>(number >> shift));
  }
  return value;
}

}  // namespace

void Registry::Read(std::istream& file) {
  std::string key;
  for (std::string text; std::getline(file, text);) {
    // The file may have been written where lines end in two characters.
    if (text.ends_with('\r')) text.pop_back();
    std::string_view line = text;
    if (line.empty()) continue;
    if (line.front() == '[') {
      key = line.size() > 1 ? line.substr(1, line.size() - 2) : "";
      keys_[key];
      continue;
    }
    const std::string name(NextField(line));
    const auto type = ascii::ParseNumber<uint32_t>(NextField(line));
    auto data = ParseHex(line);
    if (type && data) keys_[key][name] = {*type, std::move(*data)};
  }
}

void Registry::Write(std::ostream& file) const {
  constexpr char kDigits[] = "0123456789abcdef";
  for (const auto& [path, values] : keys_) {
    file << '[' << path << "]\n";
    for (const auto& [name, value] : values) {
      file << name << '\t' << value.type << '\t';
      for (const uint8_t byte : value.data) file << kDigits[byte >> 4] << kDigits[byte & 15];
      file << '\n';
    }
  }
}

void Registry::Seed(const std::vector<GameConfig::RegistryString>& defaults) {
  for (const GameConfig::RegistryString& entry : defaults) {
    const std::string path = ascii::Lower(entry.key);
    // The root becomes a key only when the game makes one below it.
    for (size_t end = path.find('\\', path.find('\\') + 1); end != path.npos;
         end = path.find('\\', end + 1)) {
      keys_[path.substr(0, end)];
    }
    keys_[path][ascii::Lower(entry.name)] = ValueOf(entry);
  }
}

std::error_code Registry::Save(const std::filesystem::path& file) const {
  std::ostringstream text;
  Write(text);
  return platform::ReplaceFile(file, text.view());
}

Registry::Values* Registry::Find(const std::string& path) {
  return FindIn(keys_, path);
}

void Registry::Create(const std::string& path) {
  for (size_t end = path.find('\\'); end != path.npos; end = path.find('\\', end + 1)) {
    keys_[path.substr(0, end)];
  }
  keys_[path];
}

}  // namespace recomp
