// Lanczos with three lobes.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

float Weight(float x) {
  if (abs(x) < 1e-5) return 1.0;
  if (abs(x) >= 3.0) return 0.0;
  float angle = 3.14159265 * x;
  return 3.0 * sin(angle) * sin(angle / 3.0) / (angle * angle);
}

void main() {
  vec2 pos = uv * size - 0.5;
  vec2 f = fract(pos);
  ivec2 first = ivec2(floor(pos)) - 2;
  vec2 weight[6];
  for (int i = 0; i < 6; ++i) weight[i] = vec2(Weight(i - 2 - f.x), Weight(i - 2 - f.y));

  vec4 sum = vec4(0);
  for (int j = 0; j < 6; ++j) {
    for (int i = 0; i < 6; ++i) {
      sum += vec4(Fetch(first + ivec2(i, j)), 1.0) * weight[i].x * weight[j].y;
    }
  }
  Output(sum.rgb / sum.a);
}
