/*
 * Builds the guest's paths from Game(), joining directory and name with a backslash.
 */
#include "runtime/hle/kernel32/paths.h"

#include "runtime/process.h"

namespace recomp {

std::string GuestGameDir() {
  return Game().guest_dir;
}
std::string GuestExePath() {
  return GuestGameDir() + "\\" + Game().exe_name;
}

}  // namespace recomp
