// Transfers between the shared folder and a remote of rclone. This build has none: each one fails,
// and the log says so.
#pragma once

#include <string>

namespace qv {

// Gives the error, which it also logs; empty on success and for an empty remote.
std::string RcloneAround(const std::string& remote, const std::string& folder, bool down);

bool RcloneCopy(const std::string& from, const std::string& to, std::string* err);
std::string RcloneBinary();  // empty for none

// Without the options of a connection string (":sftp,pass=...:folder"), which may be secrets.
std::string RemoteForLog(const std::string& remote);

}  // namespace qv
