/*
 * Fetches an http or https address with libcurl and gives back status, body and error. Fetch
 * checks the address and headers before any transfer, sets up a handle of its own for each
 * request, and blocks until the transfer ends. Meanwhile curl calls into Transfer, which gathers
 * the body and asks the caller's progress function whether to go on. An exception from there is
 * held back until curl has returned, and then thrown on to the caller of Fetch.
 */
#include "platform/https.h"

#include <curl/curl.h>
#include <openssl/crypto.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <memory>
#include <string_view>

#include "base/scope_exit.h"

namespace recomp::platform {
namespace {

constexpr long kConnectSeconds = 60;
constexpr long kMostRedirects = 10;
constexpr size_t kLongestHost = 255;
constexpr size_t kLongestPath = 4095;

// Runs once, even if several threads fetch first at the same time. A failure is remembered too,
// and not tried again.
bool StartLibraries() {
  // OpenSSL would otherwise free its state at exit, under a transfer that nobody waits for.
  static const bool started = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr) == 1 &&
                              curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
  return started;
}

// A line break would begin a header of the text's own making.
bool IsOneLine(std::string_view text) {
  // The length is given because the null character is searched for as well, and would otherwise
  // end the set.
  return text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos;
}

// "http" or "https"; empty for an address that cannot be fetched.
std::string SchemeOf(const std::string& url) {
  const std::unique_ptr<CURLU, void (*)(CURLU*)> parts(curl_url(), curl_url_cleanup);
  if (!IsOneLine(url) || curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), 0)) return {};
  const auto part = [&](CURLUPart which) {
    char* text = nullptr;
    const ScopeExit release([&] { curl_free(text); });
    return std::string(curl_url_get(parts.get(), which, &text, 0) ? "" : text);
  };
  const std::string scheme = part(CURLUPART_SCHEME), query = part(CURLUPART_QUERY);
  // The 1 is for the question mark: /a?b=1 has a path of 2 and a query of 3, which makes 6.
  const size_t path = part(CURLUPART_PATH).size() + (query.empty() ? 0 : 1 + query.size());
  const bool fits = part(CURLUPART_HOST).size() <= kLongestHost && path <= kLongestPath;
  return fits && (scheme == "http" || scheme == "https") ? scheme : "";
}

// The library's callbacks. No exception may pass through its frames.
struct Transfer {
  const HttpRequest& request;
  std::string& body;
  std::exception_ptr thrown;

  // Progress is told the size of the whole body so far. False, from a refusal or an exception,
  // makes curl give up the transfer.
  bool Add(std::string_view bytes) noexcept {
    try {
      body += bytes;
      return !request.progress || request.progress(body.size());
    } catch (...) {
      thrown = std::current_exception();
      return false;
    }
  }

  static size_t OnBytes(char* bytes, size_t, size_t size, void* self) {
    // Any count other than size tells curl to stop. Its third argument is the number of bytes, as
    // the second is always 1.
    return static_cast<Transfer*>(self)->Add({bytes, size}) ? size : 0;
  }
  static int OnTick(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    // Adds nothing, but asks progress also while no bytes arrive, so that a stalled transfer can
    // be given up.
    return static_cast<Transfer*>(self)->Add({}) ? 0 : 1;
  }
};

// With secure set, redirects may lead only to https, so a fetch that began there never falls back
// to http. The headers and the transfer are not copied and must outlive the use of the handle.
bool Configure(CURL* curl, Transfer& transfer, curl_slist* headers, bool secure) {
  const auto set = [&](CURLoption option, auto value) {
    return curl_easy_setopt(curl, option, value) == CURLE_OK;
  };
  if (const char* authorities = std::getenv("SSL_CERT_FILE"); authorities && *authorities) {
    set(CURLOPT_CAINFO, authorities);
  }
  // Stops at the first option that this curl does not take, and Fetch then reports kNoClient. The
  // low speed pair ends a transfer that stays below one byte per second for stall_seconds.
  return set(CURLOPT_URL, transfer.request.url.c_str()) && set(CURLOPT_HTTPHEADER, headers) &&
         set(CURLOPT_PROTOCOLS_STR, "http,https") &&
         set(CURLOPT_REDIR_PROTOCOLS_STR, secure ? "https" : "http,https") &&
         set(CURLOPT_FOLLOWLOCATION, 1L) && set(CURLOPT_MAXREDIRS, kMostRedirects) &&
         set(CURLOPT_NOSIGNAL, 1L) && set(CURLOPT_CONNECTTIMEOUT, kConnectSeconds) &&
         set(CURLOPT_QUICK_EXIT, 1L) &&  // giving up does not wait for a name server
         set(CURLOPT_LOW_SPEED_LIMIT, 1L) &&
         set(CURLOPT_LOW_SPEED_TIME, long{transfer.request.stall_seconds}) &&
         set(CURLOPT_WRITEFUNCTION, Transfer::OnBytes) && set(CURLOPT_WRITEDATA, &transfer) &&
         set(CURLOPT_XFERINFOFUNCTION, Transfer::OnTick) && set(CURLOPT_XFERINFODATA, &transfer) &&
         set(CURLOPT_NOPROGRESS, 0L);
}

}  // namespace

HttpResponse Fetch(const HttpRequest& request) {
  using enum HttpResponse::Error;
  if (!StartLibraries()) return {kNoClient};
  const std::string scheme = SchemeOf(request.url);
  if (scheme.empty() || !std::ranges::all_of(request.headers, IsOneLine)) return {kInvalidRequest};

  curl_slist* headers = curl_slist_append(nullptr, "Accept:");  // leaves the library's own out
  // Declared before the handle, so the list is freed after it.
  const ScopeExit release([&] { curl_slist_free_all(headers); });
  for (const std::string& header : request.headers) {
    // Appending to a list that is not empty gives back the same head, so the result is only
    // checked for null.
    if (!headers || !curl_slist_append(headers, header.c_str())) return {kNoClient};
  }

  HttpResponse response;
  Transfer transfer{request, response.body};
  const std::unique_ptr<CURL, void (*)(CURL*)> curl(curl_easy_init(), curl_easy_cleanup);
  if (!curl || !Configure(curl.get(), transfer, headers, scheme == "https")) return {kNoClient};
  // A refusal by progress also counts as kNetwork. A status such as 404 does not: it leaves error
  // as it was.
  if (curl_easy_perform(curl.get()) != CURLE_OK) response.error = kNetwork;
  if (transfer.thrown) std::rethrow_exception(transfer.thrown);
  long status = 0;
  curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &status);
  // Stays 0 if no response came. After a failure, status and a part of the body may be there all
  // the same.
  response.status = static_cast<int>(status);
  return response;
}

}  // namespace recomp::platform
