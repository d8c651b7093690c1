// A sharper picture of a part of the frame, wherever the frame still shows what it stands for.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

layout(set = 2, binding = 1) uniform sampler2D frame;
layout(set = 2, binding = 2) uniform sampler2D ref;

bool Same(ivec2 q) {
  q = clamp(q, ivec2(0), textureSize(frame, 0) - 1);
  vec4 expected = texelFetch(ref, q, 0);
  vec3 apart = abs(texelFetch(frame, q, 0).rgb - expected.rgb);
  return expected.a > 0.5 && all(lessThan(apart, vec3(1.5 / 255.0)));
}

void main() {
  ivec2 p = ivec2(floor(rect.xy + uv * rect.zw));
  // A lone pixel of whatever covers the place may match by chance.
  int neighbours = int(Same(p - ivec2(1, 0))) + int(Same(p + ivec2(1, 0))) +
                   int(Same(p - ivec2(0, 1))) + int(Same(p + ivec2(0, 1)));
  if (!Same(p) || neighbours < 2) discard;
  Output(CatmullRom(uv));
}
