// Direct3D 7's pixel processing: the texture stages, the alpha test and fog.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "fixed_function.glsl"

const int kDisable = 1, kSelectArg2 = 3, kModulate = 4, kModulate2x = 5, kModulate4x = 6, kAdd = 7,
          kAddSigned = 8, kAddSigned2x = 9, kSubtract = 10, kAddSmooth = 11,
          kBlendDiffuseAlpha = 12, kBlendTextureAlpha = 13, kBlendFactorAlpha = 14,
          kBlendTextureAlphaPm = 15, kBlendCurrentAlpha = 16, kModulateAlphaAddColor = 18,
          kModulateColorAddAlpha = 19, kModulateInvAlphaAddColor = 20,
          kModulateInvColorAddAlpha = 21, kDotProduct3 = 24, kMultiplyAdd = 25, kLerp = 26;
const int kDiffuse = 0, kCurrent = 1, kTexture = 2, kFactor = 3, kSpecular = 4, kTemp = 5;
const int kComplement = 0x10, kAlphaReplicate = 0x20;
const int kNever = 1, kLess = 2, kEqual = 3, kLessEqual = 4, kGreater = 5, kNotEqual = 6,
          kGreaterEqual = 7;
const int kNoFog = 0, kVertexFog = 1;

struct Operation {
  int op, arg1, arg2, arg0;
};
struct Stage {
  int result, textured, divisor, unused;
};

// As in uniforms.h.
struct FsUniforms {
  Operation color[kStages], alpha[kStages];
  Stage stage[kStages];
  vec4 tfactor, fog_color, fog;
  int alpha_func, alpha_ref, fog_kind, fog_table_mode;
  int flat_shading, specular_on, zero;
};
layout(std140, set = 3, binding = 0) uniform Block { FsUniforms uniforms[1]; };

layout(set = 2, binding = 0) uniform sampler2D tex0;
layout(set = 2, binding = 1) uniform sampler2D tex1;
layout(set = 2, binding = 2) uniform sampler2D tex2;
layout(set = 2, binding = 3) uniform sampler2D tex3;
layout(set = 2, binding = 4) uniform sampler2D tex4;
layout(set = 2, binding = 5) uniform sampler2D tex5;
layout(set = 2, binding = 6) uniform sampler2D tex6;
layout(set = 2, binding = 7) uniform sampler2D tex7;

layout(location = 0) in vec4 i_diff;
layout(location = 1) in vec4 i_spec;
layout(location = 2) flat in vec4 i_diff_flat;
layout(location = 3) flat in vec4 i_spec_flat;
layout(location = 4) in vec4 i_t[kStages];
layout(location = 12) in float i_fog;
layout(location = 0) out vec4 o_color;

vec4 diffuse, specular, texel, current, temp;

vec4 Sample(int s) {
  if (u.stage[s].textured == 0) return vec4(0, 0, 0, 1);
  vec4 t = i_t[s];
  vec2 uv = u.stage[s].divisor < 0 ? t.xy : t.xy / t[u.stage[s].divisor];
  switch (s) {
    case 0: return texture(tex0, uv);
    case 1: return texture(tex1, uv);
    case 2: return texture(tex2, uv);
    case 3: return texture(tex3, uv);
    case 4: return texture(tex4, uv);
    case 5: return texture(tex5, uv);
    case 6: return texture(tex6, uv);
  }
  return texture(tex7, uv);
}

vec4 Arg(int a) {
  vec4 value = vec4(0);
  switch (a & 15) {
    case kDiffuse: value = diffuse; break;
    case kCurrent: value = current; break;
    case kTexture: value = texel; break;
    case kFactor: value = u.tfactor; break;
    case kSpecular: value = specular; break;
    case kTemp: value = temp; break;
  }
  if ((a & kAlphaReplicate) != 0) value = value.aaaa;
  return (a & kComplement) != 0 ? 1.0 - value : value;
}

vec4 Op(Operation o) {
  vec4 a1 = Arg(o.arg1), a2 = Arg(o.arg2), a0 = Arg(o.arg0);
  switch (o.op) {
    case kSelectArg2: return a2;
    case kModulate: return a1 * a2;
    case kModulate2x: return 2.0 * a1 * a2;
    case kModulate4x: return 4.0 * a1 * a2;
    case kAdd: return a1 + a2;
    case kAddSigned: return a1 + a2 - 0.5;
    case kAddSigned2x: return 2.0 * (a1 + a2 - 0.5);
    case kSubtract: return a1 - a2;
    case kAddSmooth: return a1 + a2 - a1 * a2;
    case kBlendDiffuseAlpha: return mix(a2, a1, diffuse.a);
    case kBlendTextureAlpha: return mix(a2, a1, texel.a);
    case kBlendFactorAlpha: return mix(a2, a1, u.tfactor.a);
    case kBlendTextureAlphaPm: return a1 + a2 * (1.0 - texel.a);
    case kBlendCurrentAlpha: return mix(a2, a1, current.a);
    case kModulateAlphaAddColor: return vec4(a1.rgb + a2.rgb * a1.a, a1.a);
    case kModulateColorAddAlpha: return vec4(a1.rgb * a2.rgb + a1.a, a1.a);
    case kModulateInvAlphaAddColor: return vec4(a2.rgb * (1.0 - a1.a) + a1.rgb, a1.a);
    case kModulateInvColorAddAlpha: return vec4((1.0 - a1.rgb) * a2.rgb + a1.a, a1.a);
    case kDotProduct3: return vec4(4.0 * dot(a1.rgb - 0.5, a2.rgb - 0.5));
    case kMultiplyAdd: return a0 + a1 * a2;
    case kLerp: return mix(a2, a1, a0);
  }
  return a1;
}

bool AlphaPass(int func, float alpha, int ref) {
  int a = int(roundEven(clamp(alpha, 0.0, 1.0) * 255.0));
  switch (func) {
    case kNever: return false;
    case kLess: return a < ref;
    case kEqual: return a == ref;
    case kLessEqual: return a <= ref;
    case kGreater: return a > ref;
    case kNotEqual: return a != ref;
    case kGreaterEqual: return a >= ref;
  }
  return true;
}

void main() {
  diffuse = u.flat_shading != 0 ? i_diff_flat : i_diff;
  specular = u.flat_shading != 0 ? i_spec_flat : i_spec;
  current = diffuse;
  temp = vec4(0);

  for (int s = 0; s < kStages && u.color[s].op != kDisable; ++s) {
    texel = Sample(s);
    vec4 result = vec4(clamp(Op(u.color[s]).rgb, 0.0, 1.0), current.a);
    if (u.alpha[s].op != kDisable) result.a = clamp(Op(u.alpha[s]).a, 0.0, 1.0);
    if (u.color[s].op == kDotProduct3) result.a = result.r;
    if (u.stage[s].result == kTemp) {
      temp = result;
    } else {
      current = result;
    }
  }

  if (u.specular_on != 0) current.rgb = clamp(current.rgb + specular.rgb, 0.0, 1.0);
  if (!AlphaPass(u.alpha_func, current.a, u.alpha_ref)) discard;
  if (u.fog_kind != kNoFog) {
    float f = u.fog_kind == kVertexFog ? i_fog : FogFactor(u.fog_table_mode, i_fog, u.fog);
    current.rgb = mix(u.fog_color.rgb, current.rgb, clamp(f, 0.0, 1.0));
  }
  o_color = current;
}
