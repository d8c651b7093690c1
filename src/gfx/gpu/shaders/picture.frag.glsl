// The cursor, the badge and the notice: cut out by their alpha, not blended.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

void main() {
  vec4 c = textureLod(src, uv, 0.0);
  if (c.a < 0.5) discard;
  Output(premultiplied ? c.rgb / c.a : c.rgb);
}
