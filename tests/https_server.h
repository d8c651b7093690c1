// A real web server on loopback, with a certificate authority of the test's own. The test and the
// programs that it starts trust that authority from then on (SSL_CERT_FILE). Link to https_server.
#pragma once

#include <stdlib.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "child.h"
#include "file_contents.h"
#include "run_command.h"
#include "temp_folder.h"
#include "wait_until.h"

namespace recomp::test {

struct Answer {
  int status = 200;
  std::string redirect;   // an address to send the client to
  bool ranges = true;     // false: the whole file, whatever range is asked for
  int64_t cut_at = -1;    // the connection closes before this byte of the file
  int64_t stall_at = -1;  // or stays open, and nothing more comes
};

class HttpsServer {
 public:
  enum Certificate { kTrusted, kForAnotherName, kFromAnotherAuthority, kPlainHttp };

  explicit HttpsServer(Certificate certificate = kTrusted) {
    std::string command = HTTPS_SERVER " '" + folder_.path().string() + "'";
    if (certificate != kPlainHttp) {
      const std::string name =
          certificate == kForAnotherName ? "DNS:other.invalid" : "IP:127.0.0.1";
      std::string options =
          "-subj /CN=server -addext basicConstraints=CA:FALSE -addext subjectAltName=" + name;
      if (certificate != kFromAnotherAuthority) {
        options += " -CA '" + *authority_ / "cert" + "' -CAkey '" + *authority_ / "key" + "'";
      }
      MakeCertificate(folder_, options);
      command += " '" + folder_ / "cert" + "' '" + folder_ / "key" + "'";
    }
    ::setenv("SSL_CERT_FILE", (*authority_ / "cert").c_str(), 1);
    ::setenv("no_proxy", "*", 1);
    server_.emplace(command + " >'" + folder_ / "port" + "' 2>/dev/null");
    std::string port;
    if (!WaitUntil([&] { return (port = Contents(folder_ / "port")).ends_with('\n'); })) {
      throw std::runtime_error("no web server could be started");
    }
    port.pop_back();
    base_ = (certificate == kPlainHttp ? "http://127.0.0.1:" : "https://127.0.0.1:") + port;
  }

  // Paths begin with a slash, and include the query if there is one.
  std::string Url(const std::string& path) const { return base_ + path; }

  // From now on; gives the address. Any other path is a 404.
  std::string Serve(const std::string& path, std::string_view body,
                    const Answer& answer = {}) const {
    std::string name;
    for (const char c : path.substr(1)) name += c == '/' ? "%2F" : std::string(1, c);
    std::ostringstream rule;
    rule << R"({"status":)" << answer.status << R"(,"redirect":")" << answer.redirect
         << R"(","ranges":)" << answer.ranges << R"(,"cut_at":)" << answer.cut_at
         << R"(,"stall_at":)" << answer.stall_at << "}";
    PutContents(folder_ / (name + ".body"), body);
    PutContents(folder_ / (name + ".rule"), rule.str());
    return Url(path);
  }

  // So far, each as "/path|Header: value|Header: value".
  std::vector<std::string> Requests() const {
    std::vector<std::string> requests;
    std::istringstream log(Contents(folder_ / "requests"));
    for (std::string line; std::getline(log, line);) requests.push_back(line);
    return requests;
  }

 private:
  static void MakeCertificate(const TempFolder& folder, const std::string& options) {
    const Outcome made = RunCommand(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout '" +
        folder / "key" + "' -out '" + folder / "cert" + "' " + options + " 2>&1");
    if (made.exit_code != 0) throw std::runtime_error("no certificate: " + made.output);
  }

  // One for all servers at a time. It goes with the last of them: a test that runs a guest leaves
  // static objects alone when it ends.
  static std::shared_ptr<const TempFolder> Authority() {
    static std::weak_ptr<const TempFolder> shared;
    auto folder = shared.lock();
    if (!folder) {
      shared = folder = std::make_shared<const TempFolder>();
      MakeCertificate(*folder, "-subj /CN=authority");
    }
    return folder;
  }

  const std::shared_ptr<const TempFolder> authority_ = Authority();
  const TempFolder folder_;
  std::optional<Child> server_;
  std::string base_;
};

}  // namespace recomp::test
