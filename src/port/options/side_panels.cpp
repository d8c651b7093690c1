#include "port/options/side_panels.h"

#include "platform/host_process.h"
#include "platform/replacement.h"

namespace qv {

std::string SidePanelsPath() {
  return recomp::platform::Variable("QV_SIDE_PANELS_FILE");
}

bool SaveBlackSidePanels(bool on) {
  const std::string path = SidePanelsPath();
  return !path.empty() && !recomp::platform::ReplaceFile(path, on ? "black\n" : "wings\n");
}

}  // namespace qv
