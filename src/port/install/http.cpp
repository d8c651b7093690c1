/*
 * Turns the arguments into one GET request for the platform's client, and its outcome into either
 * a status with a body or a short sentence.
 */
#include "port/install/http.h"

#include <utility>

namespace qv::install {

bool HttpGet(const std::string& url, const std::string& bearer, int* status, std::string* body,
             std::string* error, const std::string& range,
             recomp::platform::HttpProgress progress) {
  recomp::platform::HttpRequest request{url, {"User-Agent: Kestrune"}, std::move(progress)};
  if (!bearer.empty()) request.headers.push_back("Authorization: Bearer " + bearer);
  // Both ends count: "0-99" asks for the first 100 bytes.
  if (!range.empty()) request.headers.push_back("Range: bytes=" + range);

  // Found through the namespace of its argument, recomp::platform.
  recomp::platform::HttpResponse response = Fetch(request);
  switch (response.error) {
    using enum recomp::platform::HttpResponse::Error;
    // An HTTP 404 lands here too, so callers must look at the status.
    case kNone:
      *status = response.status;
      *body = std::move(response.body);
      return true;
    case kInvalidRequest:
      *error = "invalid URL";
      break;
    case kNoClient:
      *error = "could not open a connection";
      break;
    case kNetwork:
      *error = "network error";
      break;
  }
  return false;
}

}  // namespace qv::install
