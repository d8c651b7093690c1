// The second pass of "fsr": sharpens as much as it can without driving a channel out of range.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

const float kStrongestLobe = -(0.25 - 1.0 / 16.0);

void main() {
  ivec2 p = ivec2(uv * size);
  vec3 e = Fetch(p);
  vec3 b = Fetch(p - ivec2(0, 1)), d = Fetch(p - ivec2(1, 0));
  vec3 f = Fetch(p + ivec2(1, 0)), h = Fetch(p + ivec2(0, 1));
  vec3 mn4 = min(min(b, d), min(f, h)), mx4 = max(max(b, d), max(f, h));
  vec3 hit_min = min(mn4, e) / (4.0 * mx4 + 1e-5);
  vec3 hit_max = (1.0 - max(mx4, e)) / (4.0 * min(mn4, e) - 4.0 - 1e-5);
  vec3 room = max(-hit_min, hit_max);
  float lobe = clamp(max(room.r, max(room.g, room.b)), kStrongestLobe, 0.0) * exp2(-sharpness);
  Output((lobe * (b + d + h + f) + e) / (4.0 * lobe + 1.0));
}
