// The host process itself.
#pragma once

namespace recomp::platform {

int ProcessId();

}  // namespace recomp::platform
