// The first pass of "fsr", edge-adaptive upscaling: a kernel like Lanczos's over the twelve nearest
// pixels, turned and stretched along the edge that their brightness shows.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

const float kTiny = 1.0 / 32768.0;

ivec2 base;  // the top left one of the four nearest pixels

float Luma(ivec2 p) { return dot(Fetch(base + p), vec3(0.5, 1.0, 0.5)); }

// The slope through three pixels, and how steady it is: 1 on a ramp or step, 0 on a thin line.
vec2 Slope(float before, float at, float after) {
  float slope = after - before;
  float steepest = max(max(abs(after - at), abs(at - before)), kTiny);
  float steady = min(abs(slope) / steepest, 1.0);
  return vec2(slope, steady * steady);
}

// The direction across the edge at a pixel, and in z how much of an edge it is.
vec3 Edge(ivec2 p) {
  vec2 x = Slope(Luma(p - ivec2(1, 0)), Luma(p), Luma(p + ivec2(1, 0)));
  vec2 y = Slope(Luma(p - ivec2(0, 1)), Luma(p), Luma(p + ivec2(0, 1)));
  return vec3(x[0], y[0], x[1] + y[1]);
}

float Weight(float d2, float lobe) {
  d2 = min(d2, 1.0 / lobe);
  float kernel = 2.0 / 5.0 * d2 - 1.0, window = lobe * d2 - 1.0;
  return (25.0 / 16.0 * kernel * kernel - (25.0 / 16.0 - 1.0)) * window * window;
}

void main() {
  vec2 pos = uv * size - 0.5;
  vec2 f = fract(pos);
  base = ivec2(floor(pos));

  vec3 edge = mix(mix(Edge(ivec2(0, 0)), Edge(ivec2(1, 0)), f.x),
                  mix(Edge(ivec2(0, 1)), Edge(ivec2(1, 1)), f.x), f.y);
  vec2 dir = dot(edge.xy, edge.xy) < kTiny ? vec2(1, 0) : normalize(edge.xy);
  float len = 0.25 * edge.z * edge.z;
  float stretch = dot(dir, dir) / max(abs(dir.x), abs(dir.y));
  vec2 len2 = vec2(1.0 + (stretch - 1.0) * len, 1.0 - 0.5 * len);
  float lobe = 0.5 + ((1.0 / 4.0 - 0.04) - 0.5) * len;

  vec4 sum = vec4(0);
  vec3 lowest = vec3(1), highest = vec3(0);
  for (int y = -1; y <= 2; ++y) {
    for (int x = -1; x <= 2; ++x) {
      bool outer_x = x < 0 || x > 1, outer_y = y < 0 || y > 1;
      if (outer_x && outer_y) continue;
      vec3 color = Fetch(base + ivec2(x, y));
      vec2 offset = vec2(x, y) - f;
      vec2 turned = vec2(dot(offset, dir), dot(offset, vec2(-dir.y, dir.x))) * len2;
      sum += vec4(color, 1.0) * Weight(dot(turned, turned), lobe);
      if (outer_x || outer_y) continue;
      lowest = min(lowest, color);
      highest = max(highest, color);
    }
  }
  Output(clamp(sum.rgb / sum.a, lowest, highest));
}
