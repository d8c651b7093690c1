/*
 * Asks local servers for pages through HttpGet and checks the answer or the error, and in the
 * servers' logs what was really sent. A helper folds both outcomes into one string, so that a test
 * reads as a list of requests and results. An answer with an error status such as 404 is still a
 * success of the call; failures are bad addresses, broken connections and refused certificates or
 * redirects.
 */
#include "port/install/http.h"

#include <gtest/gtest.h>

#include "https_server.h"

namespace qv::install {
namespace {

using recomp::test::HttpsServer;

// "STATUS BODY", or the error.
std::string Get(const std::string& url, const std::string& bearer = "",
                const std::string& range = "") {
  // These values show which outputs were written: a success must leave the error alone, and a
  // failure the status and the body.
  int status = -1;
  std::string body = "untouched", error = "untouched";
  if (HttpGet(url, bearer, &status, &body, &error, range)) {
    EXPECT_EQ(error, "untouched");
    return std::to_string(status) + " " + body;
  }
  EXPECT_EQ(status, -1);
  EXPECT_EQ(body, "untouched");
  return error;
}

TEST(HttpGet, GivesWhateverTheServerAnswers) {
  for (const auto kind : {HttpsServer::kTrusted, HttpsServer::kPlainHttp}) {
    const HttpsServer server(kind);
    const std::string url = server.Serve("/a/b?c=d", "0123456789");
    EXPECT_EQ(Get(url), "200 0123456789");
    EXPECT_EQ(Get(url, "secret", "2-4"), "206 234");
    // The range starts just behind the last byte, 9, so the status comes with an empty body, hence
    // the space at the end.
    EXPECT_EQ(Get(url, "", "10-20"), "416 ");
    EXPECT_EQ(Get(server.Url("/missing")), "404 not found");
    EXPECT_EQ(Get(server.Serve("/moved", "", {.redirect = url})), "200 0123456789");

    // Cuts off the request line and the host, which differ between servers. The rest is compared
    // in full, so an empty token or range must add no header at all.
    const auto headers = [&](size_t request) {
      const std::string line = server.Requests().at(request);
      return line.substr(line.find('|', line.find("Host: ")));
    };
    EXPECT_EQ(headers(0), "|User-Agent: Kestrune");
    EXPECT_EQ(headers(1), "|User-Agent: Kestrune|Authorization: Bearer secret|Range: bytes=2-4");
  }
}

TEST(HttpGet, RefusesWhatIsNoWebAddressOrWouldAddAHeader) {
  // A line break would let the address add a header of its own. The last two are too long: a host
  // of 256 letters, and a path of 4,096 characters with its slash.
  for (const std::string& url : std::vector<std::string>{
           "", "kestrune.invalid/a", "https://", "file:///etc/passwd", "ftp://kestrune.invalid/",
           "https://kestrune.invalid/\r\nA: b", "https://" + std::string(256, 'a'),
           "https://kestrune.invalid/" + std::string(4095, 'a')}) {
    EXPECT_EQ(Get(url), "invalid URL") << url;
  }
  EXPECT_EQ(Get("https://kestrune.invalid/", "a\r\nA: b"), "invalid URL");
  EXPECT_EQ(Get("https://kestrune.invalid/", "", "0-1\nA: b"), "invalid URL");
}

TEST(HttpGet, TalksToNobodyWithAWrongCertificate) {
  for (const auto kind : {HttpsServer::kForAnotherName, HttpsServer::kFromAnotherAuthority}) {
    const HttpsServer server(kind);
    EXPECT_EQ(Get(server.Serve("/a", "text"), "secret"), "network error");
    // The connection ends before the request is sent, so the token does not get out either.
    EXPECT_TRUE(server.Requests().empty());
  }
}

TEST(HttpGet, RedirectsEndStaySecureAndKeepTheTokenFromOthers) {
  const HttpsServer server, other, plain(HttpsServer::kPlainHttp);
  EXPECT_EQ(Get(server.Serve("/loop", "", {.redirect = server.Url("/loop")})), "network error");
  // The first request and ten redirects.
  EXPECT_EQ(server.Requests().size(), 11u);

  EXPECT_EQ(Get(server.Serve("/down", "", {.redirect = plain.Serve("/a", "x")})), "network error");
  EXPECT_TRUE(plain.Requests().empty());

  EXPECT_EQ(Get(server.Serve("/on", "", {.redirect = other.Serve("/a", "x")}), "secret"), "200 x");
  EXPECT_EQ(other.Requests().at(0).find("secret"), std::string::npos);
}

TEST(HttpGet, ABodyThatIsCutOrStallsIsAFailure) {
  const HttpsServer server;
  EXPECT_EQ(Get(server.Serve("/cut", "0123456789", {.cut_at = 5})), "network error");

  // Goes past HttpGet, which takes no time limit, so that the stall is given up after one second.
  const auto stalled = recomp::platform::Fetch(
      {.url = server.Serve("/stall", "0123456789", {.stall_at = 0}), .stall_seconds = 1});
  EXPECT_EQ(stalled.error, recomp::platform::HttpResponse::Error::kNetwork);
}

}  // namespace
}  // namespace qv::install
