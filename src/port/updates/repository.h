// What the update check and the release list share: asking the program's repository, and handing
// the answer to the menu.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "base/json.h"
#include "port/game/wake.h"
#include "port/worker.h"

namespace qv::updates {

inline constexpr int kHttpOk = 200;

struct Reply {
  install::Json json;  // null unless a sound document has arrived
  std::string error;
  int status = 0;
};
// A resource of the release interface, as "releases/latest". Blocks.
Reply AskRepository(const std::string& resource);

// The latest value of a type. A value never changes once it is out, so its reader needs no lock,
// and another pointer means news.
template <class Value>
class Published {
 public:
  static std::shared_ptr<const Value> Get() {
    const std::lock_guard lock(Lasting<Published>().mu_);
    return Lasting<Published>().value_;
  }

  static void Set(Value value) {
    const std::lock_guard lock(Lasting<Published>().mu_);
    Lasting<Published>().value_ = std::make_shared<const Value>(std::move(value));
  }

  // Nobody would look for what a worker sets, unless the game wakes up.
  static void Announce(Value value) {
    Set(std::move(value));
    WakeIdleGame();
  }

 private:
  std::mutex mu_;
  std::shared_ptr<const Value> value_ = std::make_shared<const Value>();
};

}  // namespace qv::updates
