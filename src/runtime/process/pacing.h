// Keeps a loop at a steady rate.
#pragma once

#include <cstdint>

namespace recomp {

class FramePacer {
 public:
  // Sleeps until the next frame is due. A rate of 0 never sleeps. After a pause of more than a
  // frame the schedule starts anew: lost frames are not made up.
  void Wait(double frames_per_second);

  // The same for a given time in monotonic nanoseconds: when the frame is due.
  uint64_t Due(uint64_t now, double frames_per_second);

 private:
  uint64_t next_ = 0;    // 0 while there is no schedule
  uint64_t period_ = 0;  // nanoseconds
};

}  // namespace recomp
