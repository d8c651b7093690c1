// Whatever a settings file holds, what is loaded is something that the player could have chosen.
#include <cstdlib>
#include <string>

#include "file_contents.h"
#include "mutate.h"
#include "port/options/pad_config.h"
#include "port/options/side_panels.h"
#include "port/save_sync/config.h"
#include "port/save_sync/rclone.h"
#include "temp_folder.h"

// One seed for each kind of file. Every input goes through all the readers, so each reader also
// sees text meant for another.
std::vector<std::vector<uint8_t>> FuzzSeeds() {
  const std::string pad = "style=ps\npointer=2.50\nscroll=0.30\nA=save\nR3=none\n";
  const std::string sync = "black\n# mine\nfolder = ~/saves\r\nrclone=box,a=b:c\noff\n";
  return {{pad.begin(), pad.end()}, {sync.begin(), sync.end()}};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace qv;
  // Kept for the whole run and held in memory, so that the many inputs do not wear on a disk.
  static const recomp::test::TempFolder folder("/dev/shm");
  // ReadSyncConfig is given only the folder, so the file needs the name it looks for there.
  const std::string file = folder / "sync.conf";
  recomp::test::PutContents(file, std::string(data, data + size));
  ReadBlackSidePanels(file);
  RemoteForLog(ReadSyncConfig(folder.path()).rclone);
  LoadPadConfig(file);
  // Written as what must hold, so that a speed that is not a number fails too: its comparisons are
  // false. An empty style or action name also fails.
  const bool sound = PadPointerSpeed() >= kPointerMin && PadPointerSpeed() <= kPointerMax &&
                     PadScrollSpeed() >= kScrollMin && PadScrollSpeed() <= kScrollMax &&
                     *PadStyleId(PadStyle()) && *PadActionId(PadBinding(0));
  if (!sound) std::abort();
  return 0;
}
