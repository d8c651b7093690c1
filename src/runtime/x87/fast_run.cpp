#include "runtime/x87/fast_run.h"

#include <cmath>

namespace recomp::x87::run {

bool FastRun::RoundedUp(Last::Kind kind, double a, double b, double r) {
  double error = 0;  // the exact result less r, or a number of the same sign
  switch (kind) {
    case Last::kNone:
      break;
    case Last::kSum: {
      const double t = r - a;
      error = (a - (r - t)) + (b - t);
      break;
    }
    case Last::kProduct:
      error = std::fma(a, b, -r);
      break;
    case Last::kQuotient:
      error = std::fma(-r, b, a) * std::copysign(1.0, b);
      break;
    case Last::kSqrt:
      error = std::fma(-r, r, a);
      break;
  }
  return error != 0 && std::signbit(error) != std::signbit(r);
}

}  // namespace recomp::x87::run
