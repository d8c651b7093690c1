// A discovery port of the test's own, so that tests of LAN play run side by side and never find
// each other's sessions. It holds for this program's guest and for every program started meanwhile:
//
//   const test::PrivateLan lan;
//   test::Child host("kestrune ..."), joiner("kestrune ...");
#pragma once

#include <netinet/in.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <stdexcept>
#include <string>

namespace recomp::test {

class PrivateLan {
 public:
  // The port stays taken, on a loopback address to which no query goes. Only once it has been
  // chosen may others share it, as a session's host asks to.
  PrivateLan() {
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK + 1)}};
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const int on = 1;
    if (::bind(fd_, any, size) != 0 || ::getsockname(fd_, any, &size) != 0 ||
        ::setsockopt(fd_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0) {
      throw std::runtime_error("no free port");
    }
    port_ = ntohs(address.sin_port);
    ::setenv(kVariable, std::to_string(port_).c_str(), 1);
  }
  ~PrivateLan() {
    ::unsetenv(kVariable);
    ::close(fd_);
  }
  PrivateLan(const PrivateLan&) = delete;
  PrivateLan& operator=(const PrivateLan&) = delete;

  uint16_t port() const { return port_; }

 private:
  static constexpr char kVariable[] = "QV_TEST_LAN_PORT";

  const int fd_ = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  uint16_t port_ = 0;
};

}  // namespace recomp::test
