// The cursor, the badge and the notice: cut out by their alpha, not blended. The viewport is what
// the output's edge leaves of one, so its texels are found by its whole place.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

void main() {
  vec4 c = textureLod(src, (gl_FragCoord.xy - rect.xy) / rect.zw, 0.0);
  if (c.a < 0.5) discard;
  Output(premultiplied ? c.rgb / c.a : c.rgb);
}
