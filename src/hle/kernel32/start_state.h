// The guest's process heap, command line and environment, made before its first instruction.
#pragma once

#include <string>
#include <vector>

namespace recomp {

void InitKernel32State();

// The environment as "NAME=value" texts. Nothing of the host's environment is in it.
std::vector<std::string> EnvironmentVars();
void SetEnvironmentBlock(const std::vector<std::string>& variables);

}  // namespace recomp
