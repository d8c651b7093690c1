// The program's repository on a server of the test's own, and a home folder to download into.
#pragma once

#include <string>

#include "https_server.h"
#include "platform/host_process.h"
#include "port/build_settings.h"

namespace qv {

class TestRepository {
 public:
  static constexpr char kLatest[] = "/api/releases/latest", kList[] = "/api/releases?per_page=30";
  static constexpr char kFile[] = "kestrune-v0.6-linux-x86_64.tar.gz";

  TestRepository() {
    Build().repository_api_url = server.Url("/api");
    recomp::platform::SetVariable("HOME", home.path());
    recomp::platform::SetVariable("XDG_CONFIG_HOME", "");
  }

  // Version 0.6, with one file at `url`. `more` are further members of that file's entry.
  void Publish(const std::string& url, const std::string& more = "") const {
    server.Serve(kLatest, R"({"tag_name": "v0.6", "html_url": "https://kestrune.invalid/v0.6",
                              "assets": [{"name": ")" +
                              std::string(kFile) + R"(", "browser_download_url": ")" + url + '"' +
                              more + "}]}");
  }
  void Publish() const { Publish(server.Serve(std::string("/") + kFile, "abc")); }

  // Version 0.6 with that many items in its notes, and the running one.
  void ListReleases(int items) const {
    std::string notes;
    for (int i = 1; i <= items; ++i) {
      notes += "- Item " + std::to_string(i) + R"(: **maps** are made faster, and a saved game )" +
               R"(follows you to your other devices without any `further` step of your own\n)";
    }
    server.Serve(kList,
                 R"([{"tag_name": "v0.6", "published_at": "2027-01-02T03:04:05Z", "body": ")" +
                     notes + R"(  - nested"}, {"tag_name": "0.5.6.0", "body": "Old"}])");
  }

  const recomp::test::HttpsServer server;
  const recomp::test::TempFolder home;
};

}  // namespace qv
