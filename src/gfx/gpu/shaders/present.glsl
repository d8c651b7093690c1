// What all passes of presentation share: each draws `src` across the viewport, and is opaque.

layout(set = 2, binding = 0) uniform sampler2D src;

// As in uniforms.h.
layout(std140, set = 3, binding = 0) uniform Params {
  vec2 size, texel;  // of `src`, and its reciprocal
  vec2 dst;          // the viewport's size
  float sharpness;
  bool premultiplied;
  vec4 rect;  // the part of the frame that is in view, an overlay's place in it, or a picture's place
              // in the output
};

layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 o_color;

vec3 Fetch(ivec2 p) { return texelFetch(src, clamp(p, ivec2(0), ivec2(size) - 1), 0).rgb; }
vec3 Bilinear(vec2 pixels) { return textureLod(src, pixels / size, 0.0).rgb; }
void Output(vec3 color) { o_color = vec4(clamp(color, 0.0, 1.0), 1.0); }

// The two middle weights of an axis are both positive, so one bilinear tap serves for both: nine
// taps in place of sixteen.
vec3 CatmullRom(vec2 at) {
  vec2 pos = at * size;
  vec2 tc = floor(pos - 0.5) + 0.5;
  vec2 f = pos - tc;
  vec2 w1 = 1.0 + f * f * (-2.5 + 1.5 * f);
  vec2 w2 = f * (0.5 + f * (2.0 - 1.5 * f));
  vec2 weight[3] = {f * (-0.5 + f * (1.0 - 0.5 * f)), w1 + w2, f * f * (-0.5 + 0.5 * f)};
  vec2 tap[3] = {tc - 1.0, tc + w2 / (w1 + w2), tc + 2.0};
  vec3 sum = vec3(0);
  for (int j = 0; j < 3; ++j) {
    for (int i = 0; i < 3; ++i) {
      sum += Bilinear(vec2(tap[i].x, tap[j].y)) * weight[i].x * weight[j].y;
    }
  }
  return clamp(sum, 0.0, 1.0);
}
