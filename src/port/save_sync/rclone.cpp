/*
 * Reports each transfer as failed and logs it with the remote's options cut off.
 */
#include "port/save_sync/rclone.h"

#include <cstdio>

namespace qv {

std::string RcloneAround(const std::string& remote, const std::string& folder, bool down) {
  if (remote.empty()) return {};
  std::string error;
  if (down ? RcloneCopy(remote, folder, &error) : RcloneCopy(folder, remote, &error)) return {};
  std::fprintf(stderr, "qv: save sync: %s (%s)\n", error.c_str(), RemoteForLog(remote).c_str());
  return error;
}

bool RcloneCopy(const std::string& /*from*/, const std::string& /*to*/, std::string* err) {
  *err = "rclone remote sync is not available in this build";
  return false;
}

std::string RcloneBinary() {
  return {};
}

std::string RemoteForLog(const std::string& remote) {
  const size_t options = remote.find(',');
  // The search starts at 1 to pass the colon that opens a connection string. ":sftp,pass=x:dir"
  // becomes ":sftp,...", while "drive:a,b" stays whole, its comma being part of the path.
  return options < remote.find(':', 1) ? remote.substr(0, options) + ",..." : remote;
}

}  // namespace qv
