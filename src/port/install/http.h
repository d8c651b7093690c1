// The way of everything that the port fetches from the internet.
#pragma once

#include <string>

#include "platform/https.h"

namespace qv::install {

// Blocks, so it belongs on a worker (port/worker.h). True when a response was read to its end,
// whatever its `status`; otherwise only `error` is set. An empty `bearer` or `range` ("0-99") is
// left out.
bool HttpGet(const std::string& url, const std::string& bearer, int* status, std::string* body,
             std::string* error, const std::string& range = "",
             recomp::platform::HttpProgress progress = {});

}  // namespace qv::install
