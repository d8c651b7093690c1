// The host process itself.
#pragma once

namespace recomp::platform {

int ProcessId();

// Ends the process with `exit_code` if it still runs after that many seconds. For a crash report:
// the crash may have left a lock held that the report waits for.
void ExitWithin(unsigned seconds, int exit_code);

}  // namespace recomp::platform
