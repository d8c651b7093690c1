/*
 * Turns one GET request to the repository's interface into a parsed reply.
 */
#include "port/updates/repository.h"

#include "port/build_settings.h"
#include "port/install/http.h"

namespace qv::updates {

Reply AskRepository(const std::string& resource) {
  Reply reply;
  std::string body;
  install::Json json;
  if (install::HttpGet(Build().repository_api_url + "/" + resource, "", &reply.status, &body,
                       &reply.error) &&
      reply.status == kHttpOk && install::Json::Parse(body, &json, &reply.error)) {
    // Moved in only after all three steps succeed, so a failure leaves `json` null.
    reply.json = std::move(json);
  }
  return reply;
}

}  // namespace qv::updates
