// Direct3D 7's vertex processing: fetches a vertex of any format, transforms and lights it.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "fixed_function.glsl"

const int kPretransformed = 1, kXyzw = 2;
const int kSpot = 2, kDirectional = 3;
const int kFromDiffuse = 1, kFromSpecular = 2;
const int kGenNormal = 1, kGenPosition = 2, kGenReflection = 3;

struct Light {
  vec4 diffuse, specular, ambient;
  vec3 position;
  float range;
  vec3 direction;
  float falloff;
  vec3 atten;
  float type;
  float cos_inner, cos_outer;
};

layout(std430, set = 0, binding = 0) readonly buffer Vertices { uint vb[]; };

// As in uniforms.h.
struct VsUniforms {
  mat4 world_view[4], normal[4], proj, tex[kStages];
  vec4 viewport;
  vec2 target;
  float perspective;
  vec4 ambient, mat_diffuse, mat_ambient, mat_specular, mat_emissive;
  float mat_power;
  vec4 fog;
  vec4 clip[8];
  Light lights[8];
  int stride, position_at, normal_at, diffuse_at;
  int specular_at, psize_at, weights, base;
  ivec4 tex_offset[2], tex_size[2];
  int pos_kind, lighting, normalize_normals, local_viewer;
  int color_vertex, diffuse_source, specular_source, ambient_source;
  int emissive_source, fog_vertex_mode, fog_table_mode, range_fog;
  int specular_on, blend_weights, clip_planes, light_count;
  int fog_on;
  ivec4 tci[2], ttf[2];
  float point_size;
  int zero;
};
layout(std140, set = 1, binding = 0) uniform Block { VsUniforms uniforms[1]; };

layout(location = 0) out vec4 o_diff;
layout(location = 1) out vec4 o_spec;
layout(location = 2) flat out vec4 o_diff_flat;
layout(location = 3) flat out vec4 o_spec_flat;
layout(location = 4) out vec4 o_t[kStages];
layout(location = 12) out float o_fog;
out float gl_ClipDistance[8];

// Offsets are in bytes from the vertex's start, and negative for what it lacks.
uint Word(int offset) { return vb[(u.base + gl_VertexIndex * u.stride + offset) >> 2]; }
float Rf(int offset) { return uintBitsToFloat(Word(offset)); }
vec3 Rf3(int offset) { return vec3(Rf(offset), Rf(offset + 4), Rf(offset + 8)); }
vec4 Color(int offset, vec4 absent) {
  return offset < 0 ? absent : unpackUnorm4x8(Word(offset)).bgra;
}

// The vertex in view space.
vec4 view_position = vec4(0, 0, 0, 1);
vec3 N = vec3(0);
vec3 P() { return view_position.xyz / view_position.w; }
vec3 ToViewer() { return u.local_viewer != 0 ? normalize(-P()) : vec3(0, 0, -1); }

// These two set the position and give the depth that table fog uses. Direct3D has the centres of
// pixels on whole numbers, so both move by half a pixel.
float PlaceOnScreen() {
  vec3 p = Rf3(u.position_at);
  float rhw = Rf(u.position_at + 12);
  float w = rhw == 0.0 || isinf(rhw) || isnan(rhw) ? 1.0 : 1.0 / rhw;
  vec2 across = (p.xy + 0.5) / u.target * 2.0;
  gl_Position = vec4(across.x - 1.0, 1.0 - across.y, p.z, 1.0) * w;
  return u.perspective != 0.0 ? w : p.z;
}

float Transform() {
  vec4 p = vec4(Rf3(u.position_at), u.pos_kind == kXyzw ? Rf(u.position_at + 12) : 1.0);
  vec4 n = vec4(u.normal_at < 0 ? vec3(0) : Rf3(u.normal_at), 0.0);
  view_position = vec4(0);
  float rest = 1.0;
  for (int i = 0; i < u.blend_weights; ++i) {
    float weight = i < u.weights ? Rf(u.position_at + 12 + 4 * i) : 0.0;
    view_position += u.world_view[i] * p * weight;
    N += (u.normal[i] * n).xyz * weight;
    rest -= weight;
  }
  view_position += u.world_view[u.blend_weights] * p * rest;
  N += (u.normal[u.blend_weights] * n).xyz * rest;
  if (u.normalize_normals != 0 && length(N) > 0.0) N = normalize(N);

  vec4 c = u.proj * view_position;
  gl_Position = c + vec4(c.w / u.viewport.z, -c.w / u.viewport.w, 0, 0);
  return u.perspective != 0.0 ? P().z : c.z / c.w;
}

vec4 MaterialColor(int source, vec4 material) {
  if (u.color_vertex == 0) return material;
  if (source == kFromDiffuse) return Color(u.diffuse_at, material);
  if (source == kFromSpecular) return Color(u.specular_at, material);
  return material;
}

// How much of a light reaches the vertex, and from where.
float Reach(Light light, out vec3 L) {
  L = light.direction;
  if (int(light.type) == kDirectional) return 1.0;

  vec3 d = light.position - P();
  float dist = length(d);
  if (dist > light.range) return 0.0;
  L = dist > 0.0 ? d / dist : vec3(0, 0, 1);
  float divisor = dot(light.atten, vec3(1.0, dist, dist * dist));
  float reach = divisor > 0.0 ? 1.0 / divisor : 1.0;
  if (int(light.type) != kSpot) return reach;

  float rho = dot(L, light.direction);
  if (rho <= light.cos_outer) return 0.0;
  if (rho >= light.cos_inner) return reach;
  return reach * pow((rho - light.cos_outer) / (light.cos_inner - light.cos_outer), light.falloff);
}

void Illuminate(out vec4 diffuse, out vec4 specular) {
  vec3 ambient_sum = u.ambient.rgb, diffuse_sum = vec3(0), specular_sum = vec3(0);
  vec3 V = ToViewer();
  for (int i = 0; i < u.light_count; ++i) {
    vec3 L;
    float reach = Reach(u.lights[i], L);
    ambient_sum += u.lights[i].ambient.rgb * reach;
    float facing = dot(N, L);
    if (facing > 0.0) {
      diffuse_sum += u.lights[i].diffuse.rgb * facing * reach;
      float h = u.specular_on != 0 ? dot(N, normalize(L + V)) : 0.0;
      if (h > 0.0) specular_sum += u.lights[i].specular.rgb * pow(h, u.mat_power) * reach;
    }
  }
  diffuse = MaterialColor(u.diffuse_source, u.mat_diffuse);
  specular = MaterialColor(u.specular_source, u.mat_specular);
  vec3 lit = MaterialColor(u.emissive_source, u.mat_emissive).rgb +
             MaterialColor(u.ambient_source, u.mat_ambient).rgb * ambient_sum +
             diffuse.rgb * diffuse_sum;
  diffuse.rgb = clamp(lit, 0.0, 1.0);
  specular.rgb = clamp(specular.rgb * specular_sum, 0.0, 1.0);
}

vec4 TexCoords(int stage) {
  int index = u.tci[stage / 4][stage % 4];
  int generation = index >> 16;
  vec4 t = vec4(0, 0, 0, 1);
  int size = 3;
  if (generation == kGenNormal) {
    t.xyz = N;
  } else if (generation == kGenPosition) {
    t.xyz = P();
  } else if (generation == kGenReflection) {
    t.xyz = reflect(-ToViewer(), N);
  } else {
    int set = index & 7;
    int offset = u.tex_offset[set / 4][set % 4];
    size = u.tex_size[set / 4][set % 4];
    if (offset >= 0) {
      t.x = Rf(offset);
      if (size > 1) t.y = Rf(offset + 4);
      if (size > 2) t.z = Rf(offset + 8);
      if (size > 3) t.w = Rf(offset + 12);
    }
  }
  if ((u.ttf[stage / 4][stage % 4] & 0xFF) == 0) return t;
  // The 1 that picks up a matrix's translation follows the last coordinate.
  if (size == 1) t = vec4(t.x, 1, 0, 0);
  if (size == 2) t = vec4(t.xy, 1, 0);
  return u.tex[stage] * t;
}

void main() {
  bool transformed = u.pos_kind != kPretransformed;
  float fog_depth = transformed ? Transform() : PlaceOnScreen();

  vec4 diffuse = Color(u.diffuse_at, vec4(1));
  vec4 specular = Color(u.specular_at, vec4(0));
  if (transformed && u.lighting != 0) Illuminate(diffuse, specular);
  o_diff = o_diff_flat = diffuse;
  o_spec = o_spec_flat = specular;

  if (u.fog_on != 0 && u.fog_table_mode != 0) {
    o_fog = fog_depth;
  } else if (u.fog_on != 0 && u.fog_vertex_mode != 0 && transformed) {
    float dist = u.range_fog != 0 ? length(P()) : P().z;
    o_fog = clamp(FogFactor(u.fog_vertex_mode, dist, u.fog), 0.0, 1.0);
  } else {
    o_fog = specular.a;
  }

  for (int stage = 0; stage < kStages; ++stage) o_t[stage] = TexCoords(stage);
  for (int i = 0; i < 8; ++i) {
    bool clips = transformed && (u.clip_planes & 1 << i) != 0;
    gl_ClipDistance[i] = clips ? dot(u.clip[i], view_position) : 1.0;
  }
  gl_PointSize = u.psize_at < 0 ? u.point_size : Rf(u.psize_at);
}
