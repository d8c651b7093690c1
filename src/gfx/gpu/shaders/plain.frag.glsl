// The part of the frame that is in view, as the sampler gives it: nearest or bilinear.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

void main() { Output(textureLod(src, (rect.xy + uv * rect.zw) / size, 0.0).rgb); }
