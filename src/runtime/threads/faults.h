// What becomes of the host's access violations: a page of a locked surface, an exception for the
// guest, or the end of the program with a crash report.
#pragma once

namespace recomp {

// For the whole process; a second call changes nothing.
void InstallFaultHandler();

}  // namespace recomp
