// Each pixel of the frame keeps its colour; only output pixels on an edge between two blend.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

void main() {
  vec2 scale = max(dst / size, 1.0);
  vec2 t = uv * size;
  vec2 from_centre = fract(t) - 0.5;
  vec2 core = 0.5 - 0.5 / scale;
  Output(Bilinear(floor(t) + (from_centre - clamp(from_centre, -core, core)) * scale + 0.5));
}
