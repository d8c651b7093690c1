// The Catmull-Rom cubic.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "present.glsl"

void main() { Output(CatmullRom(uv)); }
