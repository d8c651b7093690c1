/*
 * Computes the residue of a rounded product, square root or quotient with one fused multiply-add.
 */
#include "runtime/x87/fast_run.h"

#include <cmath>

namespace recomp::x87::run {

double FastRun::ErrorByFma(Last::Kind kind, double a, double b, double r) {
  if (kind == Last::kProduct) return std::fma(a, b, -r);
  if (kind == Last::kSqrt) return std::fma(-r, r, a);
  // The sign of b makes the residue show which way r is off.
  return std::fma(-r, b, a) * std::copysign(1.0, b);
}

}  // namespace recomp::x87::run
