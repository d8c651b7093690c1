// What the two fixed-function programs share.

const int kStages = 8;

// A program's uniforms, at an index that no compiler can know. Where a branch reads a uniform at a
// fixed place, Mesa 22's software driver compiles the program anew for each block that it is given,
// and a frame of some thousand draws takes it tens of seconds.
#define u uniforms[uniforms[0].zero]

const int kFogExp = 1, kFogExp2 = 2, kFogLinear = 3;

// 1 is no fog. `fog` holds start, end and density.
float FogFactor(int mode, float d, vec4 fog) {
  switch (mode) {
    case kFogExp:
      return exp(-d * fog.z);
    case kFogExp2:
      return exp(-(d * fog.z) * (d * fog.z));
    case kFogLinear:
      return fog.y == fog.x ? float(d < fog.y) : (fog.y - d) / (fog.y - fog.x);
  }
  return 1.0;
}
