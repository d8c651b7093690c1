// Runs a program as a user would, from a shell.
#pragma once

#include <stdio.h>
#include <sys/wait.h>

#include <stdexcept>
#include <string>

namespace recomp::test {

struct Outcome {
  int exit_code = -1;  // stays so when a signal ended the program
  std::string output;
};

inline Outcome RunCommand(const std::string& command) {
  FILE* const pipe = ::popen(command.c_str(), "r");
  if (!pipe) throw std::runtime_error("no shell for " + command);
  Outcome outcome;
  char part[4096];
  while (const size_t size = ::fread(part, 1, sizeof part, pipe)) outcome.output.append(part, size);
  const int status = ::pclose(pipe);
  if (WIFEXITED(status)) outcome.exit_code = WEXITSTATUS(status);
  return outcome;
}

}  // namespace recomp::test
