// A shell script in the place of a program of the desktop, for the test and what it starts.
#pragma once

#include <filesystem>
#include <string>

#include "file_contents.h"
#include "platform/host_process.h"
#include "temp_folder.h"

namespace recomp::test {

class FakeProgram {
 public:
  FakeProgram(const std::string& name, const std::string& script) : name_(name) {
    Become(script);
    platform::SetVariable("PATH", folder_.path().string() + ":" + old_path_);
  }
  ~FakeProgram() { platform::SetVariable("PATH", old_path_); }
  FakeProgram(const FakeProgram&) = delete;
  FakeProgram& operator=(const FakeProgram&) = delete;

  void Become(const std::string& script) const {
    // Whoever only wants to know that it is there gets an answer at once.
    PutContents(folder_ / name_, "#!/bin/sh\n[ \"$1\" = --version ] && exit\necho \"$*\" >>'" +
                                     folder_ / "calls" + "'\n" + script);
    std::filesystem::permissions(folder_ / name_, std::filesystem::perms::owner_all);
  }

  // Its arguments, a line for each call.
  std::string Calls() const { return Contents(folder_ / "calls"); }

 private:
  const std::string name_, old_path_ = platform::Variable("PATH");
  const TempFolder folder_;
};

}  // namespace recomp::test
