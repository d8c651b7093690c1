// Smooths the steps of 16-bit colour: averages wider and wider rings until one meets an edge.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

const vec3 kStep = 1.25 / vec3(31, 63, 31);

void main() {
  ivec2 p = ivec2(uv * size);
  vec3 c = Fetch(p);
  float angle = fract(sin(dot(vec2(p), vec2(12.9898, 78.233))) * 43758.5453) * 6.2831853;
  vec4 sum = vec4(c, 1.0);
  for (int i = 1; i <= 4; ++i) {
    ivec2 o1 = ivec2(round((i * i + 1) * vec2(cos(angle + 2.4 * i), sin(angle + 2.4 * i))));
    ivec2 o2 = ivec2(-o1.y, o1.x);
    vec3 t0 = Fetch(p + o1), t1 = Fetch(p - o1), t2 = Fetch(p + o2), t3 = Fetch(p - o2);
    vec3 apart = max(max(abs(t0 - c), abs(t1 - c)), max(abs(t2 - c), abs(t3 - c)));
    if (any(greaterThan(apart, kStep))) break;
    sum += vec4(t0 + t1 + t2 + t3, 4.0);
  }
  Output(sum.rgb / sum.a);
}
