/*
 * Checks that whatever a worker's function throws reaches its failure handler as text.
 */
#include "port/worker.h"

#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <stdexcept>

namespace qv {
namespace {

std::string FailureOf(std::function<void()> work) {
  // Shared with the handler, which may still be running when the waiting side has its answer and
  // returns.
  const auto heard = std::make_shared<std::promise<std::string>>();
  auto why = heard->get_future();
  StartWorker("test", work, [heard](const std::string& why) {
    heard->set_value(why);
    throw std::logic_error("nor does this one end the program");
  });
  return why.get();
}

TEST(Worker, TellsWhateverItsWorkThrows) {
  EXPECT_EQ(FailureOf([] { throw std::runtime_error("no room"); }), "no room");
  EXPECT_EQ(FailureOf([] { throw 7; }), "unknown error");
}

}  // namespace
}  // namespace qv
