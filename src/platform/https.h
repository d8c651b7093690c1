// The system's HTTP client. Certificates are checked against the system's authorities, or against
// those in the file that SSL_CERT_FILE names.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace recomp::platform {

// Hears the size of the body so far, at least once a second; false gives the transfer up.
using HttpProgress = std::function<bool(uint64_t received)>;

struct HttpRequest {
  std::string url;                   // http or https
  std::vector<std::string> headers;  // "Name: value"; "Authorization" goes to the first host only
  HttpProgress progress;
  int stall_seconds = 30;  // gives up when nothing arrives for so long
};

struct HttpResponse {
  enum class Error { kNone, kInvalidRequest, kNoClient, kNetwork };

  Error error = Error::kNone;
  int status = 0;
  std::string body;  // after an error, what had arrived
};

// Blocks, on any number of threads at once. Follows redirects, but from https to https only.
HttpResponse Fetch(const HttpRequest& request);

}  // namespace recomp::platform
