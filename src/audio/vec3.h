// A point or direction of the sound interfaces: x to the right, y up, z forward.
#pragma once

#include <cmath>

namespace recomp::audio {

struct Vec3 {
  float x = 0, y = 0, z = 0;

  friend bool operator==(const Vec3&, const Vec3&) = default;
};

inline Vec3 operator-(const Vec3& a, const Vec3& b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}

// Products are formed in double precision, where the square of a float cannot overflow.
inline double Dot(const Vec3& a, const Vec3& b) {
  return double{a.x} * b.x + double{a.y} * b.y + double{a.z} * b.z;
}

inline Vec3 Cross(const Vec3& a, const Vec3& b) {
  return {static_cast<float>(double{a.y} * b.z - double{a.z} * b.y),
          static_cast<float>(double{a.z} * b.x - double{a.x} * b.z),
          static_cast<float>(double{a.x} * b.y - double{a.y} * b.x)};
}

inline double Length(const Vec3& v) {
  return std::sqrt(Dot(v, v));
}

}  // namespace recomp::audio
