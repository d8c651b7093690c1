// Catmull-Rom, less some of its mean one output pixel away.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

const float kStrength = 0.6;

void main() {
  vec2 right = vec2(1.0 / dst.x, 0), down = vec2(0, 1.0 / dst.y);
  vec3 c = CatmullRom(uv);
  vec3 around = CatmullRom(uv + right) + CatmullRom(uv - right) + CatmullRom(uv + down) +
                CatmullRom(uv - down);
  Output(c + kStrength * (c - around / 4.0));
}
