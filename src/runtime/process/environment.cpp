/*
 * Reads settings from host variables that carry the game's id in their names, and works out where
 * the runtime writes its files. DataDir takes XDG_DATA_HOME first, then HOME, then /tmp;
 * ReportPath builds on it and creates the folder.
 */
#include "runtime/process/environment.h"

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <system_error>

#include "base/ascii.h"
#include "platform/host_process.h"
#include "runtime/process/process.h"

namespace recomp {

const char* Env(std::string_view name) {
  if (!g_proc) return nullptr;
  const std::string variable = ascii::Upper(Game().id).append("_").append(name);
  return std::getenv(variable.c_str());
}

bool EnvSwitch(std::string_view name) {
  const char* value = Env(name);
  return value && *value && *value != '0';
}

int EnvInt(std::string_view name) {
  const char* value = Env(name);
  return value ? ascii::LeadingInt(value) : 0;
}

std::string DataDir() {
  // Before a process exists there is no id to ask for, so a fixed name keeps the path usable.
  const std::string id = g_proc ? Game().id : "qv";
  const std::string data_home = platform::Variable("XDG_DATA_HOME");
  if (!data_home.empty()) return data_home + "/" + id;
  const std::string home = platform::Variable("HOME");
  if (!home.empty()) return home + "/AppData/Local/" + id;
  return "/tmp/" + id;
}

void MakeDirs(const std::string& path) {
  std::error_code ignored;
  std::filesystem::create_directories(path, ignored);
}

std::string ReportPath(const std::string& kind) {
  // Forms the plural: "crash" gives the folder "crashes", "log" would give "logs".
  const std::string folder = DataDir() + "/" + kind + (kind.ends_with("sh") ? "es" : "s");
  MakeDirs(folder);
  char name[64];
  std::snprintf(name, sizeof name, "/%s-%ld-%d.txt", kind.c_str(),
                static_cast<long>(std::time(nullptr)), platform::ProcessId());
  return folder + name;
}

}  // namespace recomp
