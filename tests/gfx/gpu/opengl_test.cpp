// The fixed-function pipeline against Mesa's own: each scene is told to both, and drawn by both.
#define GL_GLEXT_PROTOTYPES
#include <GL/osmesa.h>

#include <cmath>
#include <functional>

#include "gfx/gpu/matrix.h"
#include "gpu_fixture.h"

namespace recomp::test {
namespace {

using gpu::Mat;

constexpr int kSide = 64;
// The matrices are written for row vectors, with the translation in the last row. OpenGL reads the
// same sixteen floats as columns for column vectors, so one array serves both sides without a
// transpose.
constexpr Mat kWorld = {
    {{1.2f, 0.2f, 0.3f, 0}, {-0.1f, 1, 0.2f, 0}, {0, 0.3f, 0.7f, 0}, {0.1f, 0, 1, 1}}};
constexpr Mat kView = {
    {{0.96f, 0.28f, 0, 0}, {-0.28f, 0.96f, 0, 0}, {0, 0, 1, 0}, {0, -0.2f, 3, 1}}};
// View depth 1 lands on 0 and depth 11 on 1.1 * (11 - 1) / 11 = 1. Sheet() lies between 1.75 and
// 6.25 deep, so neither side cuts it in depth, though OpenGL's range begins at -1 and not at 0.
constexpr Mat kProjection = {{{2, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 1.1f, 1}, {0, 0, -1.1f, 0}}};
constexpr Mat kTexMatrix = {
    {{0.5f, 0.2f, 0, 0.1f}, {-0.3f, 0.6f, 0, 0}, {0.1f, 0.2f, 1, 0}, {0, 0, 0, 1}}};

// The members must stay in the order that kFvf implies, without gaps, since the list goes to the
// device as raw memory with sizeof(Vertex) as its stride.
struct Vertex {
  static constexpr uint32_t kFvf = kFvfXyz | kFvfNormal | kFvfDiffuse | kFvfTex1;
  float position[3], normal[3];
  uint32_t color;
  float uv[2];
};

// A sheet that fills the picture, with all kinds of colours and normals.
std::vector<Vertex> Sheet(uint32_t seed) {
  constexpr int kCells = 12;
  const Pixels colors = Noise((kCells + 1) * (kCells + 1), seed);
  std::vector<Vertex> list;
  for (int cell = 0; cell < kCells * kCells; ++cell) {
    // Bit 0 of a corner steps in x and bit 1 in y, which makes two triangles of each cell. Cell 13
    // with corner 2 gives i = 1, j = 2.
    for (const int corner : {0, 2, 1, 1, 2, 3}) {
      const int i = cell % kCells + corner % 2, j = cell / kCells + corner / 2;
      const float x = 0.75f * i - 4.5f, y = 0.75f * j - 4.5f;
      // The normals are between 0.8 and about 1.17 long, so normalising them changes the lighting.
      // The texture coordinates run from -1.35 to 1.35, far enough out to show the addressing
      // modes. Colours are looked up by grid point, so neighbouring cells agree along their edges.
      list.push_back({{x, y, 0},
                      {0.6f * std::sin(2 * x), 0.6f * std::cos(3 * y), -0.8f},
                      colors[j * (kCells + 1) + i],
                      {0.3f * x, 0.3f * y}});
    }
  }
  return list;
}

// Holds a Direct3D device and a Mesa context that are kept in the same state. A test changes a
// setting on both sides, draws, and lets ExpectSame compare the pictures and clear them. Settings
// stay in force from one case to the next within a test.
class GpuAgainstOpenGl : public GpuTest {
 protected:
  void SetUp() override {
    Start(kSide, kSide);
    const TextureId target = device().CreateTexture(kSide, kSide, 1, Format::A8R8G8B8, true);
    device().SetRenderTarget(target, device().CreateDepth(kSide, kSide, Format::D24S8));
    device().SetTransform(d3d::kWorld, kWorld[0].data());
    device().SetTransform(d3d::kView, kView[0].data());
    device().SetTransform(d3d::kProjection, kProjection[0].data());
    // Direct3D starts with lighting on, OpenGL with it off.
    device().SetRenderState(rs::kLighting, false);
    UseNoTexture();

    // From here on Mesa draws straight into gl_pixels_, so that vector must not be resized or
    // replaced while the context is in use.
    ASSERT_TRUE(OSMesaMakeCurrent(context_, gl_pixels_.data(), GL_UNSIGNED_BYTE, kSide, kSide));
    OSMesaPixelStore(OSMESA_Y_UP, false);
    // OpenGL looks down the other half of the z axis, and has its pixels' centres elsewhere.
    glMatrixMode(GL_PROJECTION);
    // Coming first, the shift acts last, on clip coordinates. The picture is 2 wide there, so 1 /
    // 64 is half a pixel: right and down, to where Direct3D has its pixel centres.
    glTranslatef(1.0f / kSide, -1.0f / kSide, 0);
    glMultMatrixf(kProjection[0].data());
    glScalef(1, 1, -1);
    glMatrixMode(GL_MODELVIEW);
    // Cancels the flip in the projection as far as positions go, but leaves eye space with z
    // negated for lighting, fog and generated coordinates. The modelview matrix stays current and
    // holds just flip and view between draws; Draw, AddLight and the clip plane count on that.
    glScalef(1, 1, -1);
    glMultMatrixf(kView[0].data());
    // Dithering is on by default in OpenGL and would disturb the comparison.
    glDisable(GL_DITHER);
    // Direct3D's default comparison; OpenGL's own is GL_LESS.
    glDepthFunc(GL_LEQUAL);
    Clear();
  }
  ~GpuAgainstOpenGl() override { OSMesaDestroyContext(context_); }

  void Clear() {
    Fill(0x66336699);
    // The same colour as above: 0x33 / 255 = 0.2, 0x66 / 255 = 0.4, 0x99 / 255 = 0.6, and 0x66
    // again for the alpha.
    glClearColor(0.2f, 0.4f, 0.6f, 0.4f);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  }
  void Switch(uint32_t state, GLenum capability, bool on) {
    device().SetRenderState(state, on);
    (on ? glEnable : glDisable)(capability);
  }
  void Draw(const std::vector<Vertex>& list = Sheet(1)) {
    device().Draw(kTriangleList, Vertex::kFvf, list.data(), list.size(), sizeof(Vertex), nullptr,
                  0);
    // The world matrix is added for this draw alone. Left on the stack, it would also move lights
    // and clip planes that are set later.
    glPushMatrix();
    glMultMatrixf(kWorld[0].data());
    glBegin(GL_TRIANGLES);
    for (const Vertex& v : list) {
      // The conversion to a byte keeps the low eight bits, so 0xCC336699 arrives as 0x33, 0x66,
      // 0x99 and alpha 0xCC.
      glColor4ub(v.color >> 16, v.color >> 8, v.color, v.color >> 24);
      glNormal3fv(v.normal);
      // Both units get the one set of coordinates, as AddTexture points both stages at set 0.
      // glVertex3fv comes last because it emits the vertex with whatever is current.
      for (const GLenum unit : {GL_TEXTURE0, GL_TEXTURE1}) glMultiTexCoord2fv(unit, v.uv);
      glVertex3fv(v.position);
    }
    glEnd();
    glPopMatrix();
  }

  // A few pixels on the edges of what is cut out may fall to either side.
  void ExpectSame(int strays = 0) {
    // Mesa's pixels may be read from memory only once it has finished.
    glFinish();
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    Pixels ours = Read();
    for (size_t i = 0; i < ours.size(); ++i) {
      // A stray is overwritten with Mesa's pixel, so the comparison below passes over it. With
      // strays = 8 the ninth bad pixel stays as it is and fails the test.
      if (Apart(ours[i], gl_pixels_[i]) > 2 && strays-- > 0) ours[i] = gl_pixels_[i];
    }
    EXPECT_TRUE(Alike(ours, gl_pixels_, kSide, 2));
    // Guards against a setting that neither side heeds: both pictures would agree, but would also
    // equal the previous case's. Consecutive cases must therefore look different.
    EXPECT_FALSE(Alike(gl_pixels_, last_, kSide, 2)) << "the case shows nothing new";
    last_ = gl_pixels_;
    Clear();
  }
  void DrawAndExpectSame(const char* what, int strays = 0) {
    SCOPED_TRACE(what);
    Draw();
    ExpectSame(strays);
  }

  // A second call with the same index replaces the light. OpenGL transforms position and direction
  // by the modelview matrix of this moment, which is the view, so both sides take world
  // coordinates.
  void AddLight(uint32_t i, const Light& light) {
    device().SetLight(i, light);
    device().LightEnable(i, true);
    const GLenum id = GL_LIGHT0 + i;
    const float *p = light.position, *d = light.direction;
    // With w = 0 OpenGL takes the position as the direction towards the light, the reverse of
    // Direct3D's, hence the signs. With w = 1 it is a point.
    const float at[] = {p[0], p[1], p[2], 1}, from[] = {-d[0], -d[1], -d[2], 0};
    glEnable(id);
    glLightfv(id, GL_POSITION, light.type == d3d::kDirectionalLight ? from : at);
    glLightfv(id, GL_DIFFUSE, &light.diffuse.r);
    glLightfv(id, GL_SPECULAR, &light.specular.r);
    glLightfv(id, GL_AMBIENT, &light.ambient.r);
    glLightf(id, GL_CONSTANT_ATTENUATION, light.attenuation0);
    glLightf(id, GL_LINEAR_ATTENUATION, light.attenuation1);
    glLightf(id, GL_QUADRATIC_ATTENUATION, light.attenuation2);
    glLightfv(id, GL_SPOT_DIRECTION, d);
    // phi is the whole cone in radians, the cutoff half of it in degrees: 1.1 * 90 / pi is about
    // 31.5. Other lights keep the default of 180, which means no cone.
    if (light.type == d3d::kSpotLight) glLightf(id, GL_SPOT_CUTOFF, light.phi * 90 / 3.14159265f);
  }

  // Leaves the stage's unit active.
  void AddTexture(uint32_t stage) {
    const Pixels image = Noise(16, 10 + stage);
    device().SetTexture(stage, Texture(image, 4));
    device().SetTextureStageState(stage, tss::kTexCoordIndex, 0);
    // OpenGL needs no counterpart, since its texture environment modulates by default.
    device().SetTextureStageState(stage, tss::kColorOp, d3d::kOpModulate);
    device().SetTextureStageState(stage, tss::kAlphaOp, d3d::kOpModulate);
    glActiveTexture(GL_TEXTURE0 + stage);
    glEnable(GL_TEXTURE_2D);
    glBindTexture(GL_TEXTURE_2D, 1 + stage);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 4, 4, 0, GL_BGRA, GL_UNSIGNED_BYTE, image.data());
    // OpenGL's default minification filter wants mipmaps. With level 0 alone the texture would be
    // incomplete and would not be applied.
    for (const auto& [ours, theirs] : {std::pair{tss::kMinFilter, GL_TEXTURE_MIN_FILTER},
                                       {tss::kMagFilter, GL_TEXTURE_MAG_FILTER}}) {
      device().SetTextureStageState(stage, ours, d3d::kFilterLinear);
      glTexParameteri(GL_TEXTURE_2D, theirs, GL_LINEAR);
    }
  }
  void Blend(uint32_t src, uint32_t dst, GLenum gl_src, GLenum gl_dst) {
    Switch(rs::kAlphaBlendEnable, GL_BLEND, true);
    device().SetRenderState(rs::kSrcBlend, src);
    device().SetRenderState(rs::kDestBlend, dst);
    glBlendFunc(gl_src, gl_dst);
  }

  // Byte order, depth and stencil bits match the device's A8R8G8B8 and D24S8 surfaces.
  OSMesaContext context_ = OSMesaCreateContextExt(OSMESA_BGRA, 24, 8, 0, nullptr);
  Pixels gl_pixels_ = Pixels(kSide * kSide), last_ = Pixels(kSide * kSide, 0x336699);
};

TEST_F(GpuAgainstOpenGl, Lighting) {
  const Material material{
      {0.8f, 0.6f, 0.5f, 1}, {0.3f, 0.5f, 0.7f, 1}, {0.7f, 0.9f, 0.6f, 1}, {0.1f, 0, 0.05f, 1}, 9};
  device().SetMaterial(material);
  glMaterialfv(GL_FRONT_AND_BACK, GL_DIFFUSE, &material.diffuse.r);
  glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT, &material.ambient.r);
  glMaterialfv(GL_FRONT_AND_BACK, GL_EMISSION, &material.emissive.r);
  glMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, material.power);
  glLightModeli(GL_LIGHT_MODEL_COLOR_CONTROL, GL_SEPARATE_SPECULAR_COLOR);
  glLightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, true);
  // 0x33 / 255 = 0.2, which is already OpenGL's default ambient light, so it is set on one side
  // only.
  device().SetRenderState(rs::kAmbient, 0x333333);
  Switch(rs::kLighting, GL_LIGHTING, true);
  Switch(rs::kColorVertex, GL_COLOR_MATERIAL, false);
  DrawAndExpectSame("ambient and emissive");

  AddLight(0, {.type = d3d::kDirectionalLight,
               .diffuse = {0.4f, 0.3f, 0.2f},
               .specular = {0.3f, 0.3f, 0.1f},
               .direction = {1, -2, 3}});
  DrawAndExpectSame("directional");
  Switch(rs::kNormalizeNormals, GL_NORMALIZE, true);
  DrawAndExpectSame("normalised");
  // OpenGL has neither a range nor an inner cone. The range of 100 reaches past the whole sheet,
  // and equal inner and outer angles give the hard edge of OpenGL's default exponent, 0.
  Light lamp{d3d::kPointLight,
             {0.2f, 0.6f, 0.9f},
             {0.5f, 0.2f, 0.6f},
             {0.2f, 0.1f, 0},
             {-1, 1, -1},
             {0.4f, -0.3f, 1},
             100,
             1,
             0.5f,
             0.2f,
             0.1f,
             1.1f,
             1.1f};
  AddLight(3, lamp);
  DrawAndExpectSame("point");
  lamp.type = d3d::kSpotLight;
  AddLight(3, lamp);
  DrawAndExpectSame("spot");

  device().SetRenderState(rs::kSpecularEnable, true);
  // Until now OpenGL's material had its default black specular colour, which matched the device
  // with specular off.
  glMaterialfv(GL_FRONT_AND_BACK, GL_SPECULAR, &material.specular.r);
  DrawAndExpectSame("specular");
  device().SetRenderState(rs::kLocalViewer, false);
  glLightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, false);
  DrawAndExpectSame("distant viewer");
  // Must precede the enabling: the default mode also covers ambient, and switching it on would at
  // once overwrite the ambient material with the current colour.
  glColorMaterial(GL_FRONT_AND_BACK, GL_DIFFUSE);
  Switch(rs::kColorVertex, GL_COLOR_MATERIAL, true);
  DrawAndExpectSame("diffuse from the vertex");
  device().SetRenderState(rs::kAmbientMaterialSource, d3d::kFromDiffuse);
  glColorMaterial(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE);
  DrawAndExpectSame("ambient too");
  device().SetRenderState(rs::kShadeMode, d3d::kShadeFlat);
  glShadeModel(GL_FLAT);
  // Direct3D colours a flat triangle by its first vertex, OpenGL by its last unless told
  // otherwise.
  glProvokingVertex(GL_FIRST_VERTEX_CONVENTION);
  DrawAndExpectSame("flat", 8);
}

TEST_F(GpuAgainstOpenGl, Fog) {
  const float color[] = {1, 0.8f, 0.2f, 1};
  device().SetRenderState(rs::kFogColor, 0xFFCC33);
  glFogfv(GL_FOG_COLOR, color);
  SetFloat(rs::kFogStart, 1), glFogf(GL_FOG_START, 1);
  SetFloat(rs::kFogEnd, 12), glFogf(GL_FOG_END, 12);
  SetFloat(rs::kFogDensity, 0.15f), glFogf(GL_FOG_DENSITY, 0.15f);
  Switch(rs::kFogEnable, GL_FOG, true);
  // The list follows Direct3D's numbers 1, 2, 3. It ends on GL_LINEAR, which the vertex fog below,
  // mode 3, goes on using.
  for (uint32_t mode = 1; const GLenum gl_mode : {GL_EXP, GL_EXP2, GL_LINEAR}) {
    device().SetRenderState(rs::kFogTableMode, mode++);
    glFogi(GL_FOG_MODE, gl_mode);
    DrawAndExpectSame("for each pixel");
  }
  device().SetRenderState(rs::kFogTableMode, 0);
  device().SetRenderState(rs::kFogVertexMode, 3);
  // The nearer end makes this differ from the linear case before it: at depth 5 the fog factor
  // falls from 7 / 11 to 4 / 8.
  SetFloat(rs::kFogEnd, 9), glFogf(GL_FOG_END, 9);
  DrawAndExpectSame("for each vertex");
  device().SetRenderState(rs::kRangeFogEnable, true);
  glFogi(GL_FOG_DISTANCE_MODE_NV, GL_EYE_RADIAL_NV);
  DrawAndExpectSame("by range");
}

TEST_F(GpuAgainstOpenGl, TextureStages) {
  struct Operand {
    GLenum source, part = GL_SRC_COLOR;
  };
  const Operand a1{GL_TEXTURE}, a2{GL_PREVIOUS}, a0{GL_CONSTANT};
  const auto alpha = [](Operand o) { return Operand{o.source, GL_SRC_ALPHA}; };
  const Operand not_a1{GL_TEXTURE, GL_ONE_MINUS_SRC_COLOR},
      not_alpha{GL_TEXTURE, GL_ONE_MINUS_SRC_ALPHA};
  constexpr GLenum kMad = GL_MODULATE_ADD_ATI;  // first x third + second
  // Each row pairs a Direct3D operation number with an OpenGL combiner and its operands. Operation
  // 11 is a1 + a2 - a1 * a2, which equals a2 * (1 - a1) + a1, hence kMad with a2, a1, not_a1.
  const struct {
    uint32_t op;
    GLenum combine;
    std::vector<Operand> operands;
    float scale = 1;
    uint32_t arg1_flags = 0;
  } cases[] = {{2, GL_REPLACE, {a1}},
               {3, GL_REPLACE, {a2}},
               {4, GL_MODULATE, {a1, a2}},
               {5, GL_MODULATE, {a1, a2}, 2},
               {6, GL_MODULATE, {a1, a2}, 4},
               {7, GL_ADD, {a1, a2}},
               {8, GL_ADD_SIGNED, {a1, a2}},
               {9, GL_ADD_SIGNED, {a1, a2}, 2},
               {10, GL_SUBTRACT, {a1, a2}},
               {11, kMad, {a2, a1, not_a1}},
               {12, GL_INTERPOLATE, {a1, a2, alpha({GL_PRIMARY_COLOR})}},
               {13, GL_INTERPOLATE, {a1, a2, alpha(a1)}},
               {14, GL_INTERPOLATE, {a1, a2, alpha(a0)}},
               {15, kMad, {a2, a1, not_alpha}},
               {16, GL_INTERPOLATE, {a1, a2, alpha(a2)}},
               {18, kMad, {a2, a1, alpha(a1)}},
               {19, kMad, {a1, alpha(a1), a2}},
               {20, kMad, {a2, a1, not_alpha}},
               {21, kMad, {not_a1, alpha(a1), a2}},
               {24, GL_DOT3_RGBA, {a1, a2}},
               {25, kMad, {a1, a0, a2}},
               {26, GL_INTERPOLATE, {a1, a2, a0}},
               {2, GL_REPLACE, {not_a1}, 1, 0x10},
               {2, GL_REPLACE, {not_alpha}, 1, 0x30}};

  AddTexture(0);
  // Comes second so that unit 1 stays active: the glTexEnv calls below act on the active unit, and
  // stage 1 is the one under test.
  AddTexture(1);
  Blend(d3d::kSrcAlpha, d3d::kInvSrcAlpha, GL_SRC_ALPHA,
        GL_ONE_MINUS_SRC_ALPHA);  // shows the alpha
  const float factor[] = {0.2f, 0.4f, 0.6f, 0.8f};
  constexpr uint32_t kArgFactor = 3;
  device().SetRenderState(rs::kTextureFactor, 0xCC336699);
  device().SetTextureStageState(1, tss::kColorArg0, kArgFactor);
  device().SetTextureStageState(1, tss::kAlphaArg0, kArgFactor);
  glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, factor);
  glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_COMBINE);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.op);
    // These operations are compared for colour alone. Stage 1's alpha operation is disabled, and
    // OpenGL's counterpart is to replace alpha with the previous stage's. GL_DOT3_RGBA is the
    // exception, as it writes its result to alpha whatever the alpha combiner says.
    const bool color_only = c.op >= 18 && c.op <= 24;
    device().SetTextureStageState(1, tss::kColorOp, c.op);
    device().SetTextureStageState(1, tss::kAlphaOp, color_only ? d3d::kOpDisable : c.op);
    device().SetTextureStageState(1, tss::kColorArg1, d3d::kArgTexture | c.arg1_flags);
    device().SetTextureStageState(1, tss::kAlphaArg1, d3d::kArgTexture | c.arg1_flags);
    glTexEnvi(GL_TEXTURE_ENV, GL_COMBINE_RGB, c.combine);
    glTexEnvi(GL_TEXTURE_ENV, GL_COMBINE_ALPHA, color_only ? GL_REPLACE : c.combine);
    glTexEnvf(GL_TEXTURE_ENV, GL_RGB_SCALE, c.scale);
    glTexEnvf(GL_TEXTURE_ENV, GL_ALPHA_SCALE, c.scale);
    // Operands left over from a longer row do no harm, because a combiner reads only as many as it
    // needs.
    for (GLenum i = 0; i < c.operands.size(); ++i) {
      const Operand rgb = c.operands[i], a = color_only ? a2 : rgb;
      // OpenGL accepts no colour operand for alpha, so each one is turned into its alpha form,
      // keeping the inversion.
      const bool inverse = a.part == GL_ONE_MINUS_SRC_COLOR || a.part == GL_ONE_MINUS_SRC_ALPHA;
      glTexEnvi(GL_TEXTURE_ENV, GL_SRC0_RGB + i, rgb.source);
      glTexEnvi(GL_TEXTURE_ENV, GL_OPERAND0_RGB + i, rgb.part);
      glTexEnvi(GL_TEXTURE_ENV, GL_SRC0_ALPHA + i, a.source);
      glTexEnvi(GL_TEXTURE_ENV, GL_OPERAND0_ALPHA + i,
                inverse ? GL_ONE_MINUS_SRC_ALPHA : GL_SRC_ALPHA);
    }
    DrawAndExpectSame("operation");
  }
}

TEST_F(GpuAgainstOpenGl, TextureCoordinates) {
  AddTexture(0);
  DrawAndExpectSame("wrap");
  device().SetTextureStageState(0, tss::kAddressU, d3d::kMirror);
  device().SetTextureStageState(0, tss::kAddressV, d3d::kClamp);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_MIRRORED_REPEAT);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  DrawAndExpectSame("mirror and clamp");

  // What OpenGL generates has z the other way round.
  Switch(rs::kNormalizeNormals, GL_NORMALIZE, true);
  device().SetTransform(d3d::kTexture0, kTexMatrix[0].data());
  device().SetTextureStageState(0, tss::kTextureTransformFlags, 4 | d3d::kProjected);
  // OpenGL multiplies eye planes by the inverse of the modelview matrix when they are set. Under
  // the identity they stay plain eye-space axes.
  glPushMatrix();
  glLoadIdentity();
  for (const GLenum axis : {GL_S, GL_T, GL_R}) {
    glEnable(GL_TEXTURE_GEN_S + (axis - GL_S));
    glTexGenfv(axis, GL_EYE_PLANE, gpu::kIdentity[axis - GL_S].data());
  }
  glPopMatrix();
  glMatrixMode(GL_TEXTURE);
  glLoadMatrixf(kTexMatrix[0].data());
  // Acts on the generated coordinates before kTexMatrix does, and turns their z back to Direct3D's
  // direction.
  glScalef(1, 1, -1);
  glMatrixMode(GL_MODELVIEW);
  // The modes are in the order of Direct3D's numbers 1 to 3, which sit above bit 16; the low bits
  // remain 0.
  for (uint32_t generation = 1;
       const GLenum mode : {GL_NORMAL_MAP, GL_EYE_LINEAR, GL_REFLECTION_MAP}) {
    SCOPED_TRACE(generation);
    device().SetTextureStageState(0, tss::kTexCoordIndex, generation++ << 16);
    for (const GLenum axis : {GL_S, GL_T, GL_R}) glTexGeni(axis, GL_TEXTURE_GEN_MODE, mode);
    DrawAndExpectSame("generated and projected");
  }
}

TEST_F(GpuAgainstOpenGl, Blending) {
  // In Direct3D's order, where a factor's number is its index plus 1.
  const GLenum factors[] = {GL_ZERO,
                            GL_ONE,
                            GL_SRC_COLOR,
                            GL_ONE_MINUS_SRC_COLOR,
                            GL_SRC_ALPHA,
                            GL_ONE_MINUS_SRC_ALPHA,
                            GL_DST_ALPHA,
                            GL_ONE_MINUS_DST_ALPHA,
                            GL_DST_COLOR,
                            GL_ONE_MINUS_DST_COLOR,
                            GL_SRC_ALPHA_SATURATE};
  for (uint32_t src = 0; src < std::size(factors); src += 2) {
    SCOPED_TRACE(src);
    // Sources are the even indices and destinations 3, 5, 7, 9, 1, 3, so all eleven factors get a
    // turn. The remainder keeps index 10, the saturating factor, out of the destinations.
    const uint32_t dst = (src + 3) % 10;
    Blend(src + 1, dst + 1, factors[src], factors[dst]);
    DrawAndExpectSame("factors");
  }
  // This source factor sets both factors in Direct3D and overrides the kZero; OpenGL has to be
  // given the pair.
  Blend(d3d::kBothSrcAlpha, d3d::kZero, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
  DrawAndExpectSame("both");
  Blend(d3d::kBothInvSrcAlpha, d3d::kZero, GL_ONE_MINUS_SRC_ALPHA, GL_SRC_ALPHA);
  device().SetRenderState(rs::kBlendOp, 3);
  glBlendEquation(GL_FUNC_REVERSE_SUBTRACT);
  device().SetRenderState(rs::kColorWriteEnable, 0b1110);
  // Bit 0 of the device's mask is red. glClear obeys the mask too, so a case added after this one
  // would start with red left over.
  glColorMask(false, true, true, true);
  DrawAndExpectSame("both inverse, subtracted, without red");
}

TEST_F(GpuAgainstOpenGl, AlphaTest) {
  std::vector<Vertex> sheet = Sheet(1);
  // Gives whole triangles the alphas 101, 102 and 103 in turn: one below the reference, one equal
  // and one above. Vertices 0 to 2 get 101, 3 to 5 get 102.
  for (size_t i = 0; i < sheet.size(); ++i)
    sheet[i].color = (sheet[i].color & 0xFFFFFF) | (101 + i / 3 % 3) << 24;
  Switch(rs::kAlphaTestEnable, GL_ALPHA_TEST, true);
  // Only the low eight bits of the reference count, so this must behave as 102.
  device().SetRenderState(rs::kAlphaRef, 0x100 + 102);
  // A flat colour reaches OpenGL's test without rounding errors.
  device().SetRenderState(rs::kShadeMode, d3d::kShadeFlat);
  glShadeModel(GL_FLAT);
  glProvokingVertex(GL_FIRST_VERTEX_CONVENTION);
  // Both sides number the comparisons in the same order. Neighbouring ones pass different sets of
  // the three alphas, as ExpectSame demands.
  for (uint32_t func = d3d::kAlways; func >= d3d::kNever; --func) {
    SCOPED_TRACE(func);
    device().SetRenderState(rs::kAlphaFunc, func);
    glAlphaFunc(GL_NEVER + func - d3d::kNever, 102 / 255.0f);
    Draw(sheet);
    ExpectSame(8);
  }
}

TEST_F(GpuAgainstOpenGl, DepthStencilAndClipPlanes) {
  std::vector<Vertex> crossing = Sheet(2);
  // Tilts the sheet through the flat one, so that it is in front on one side and behind on the
  // other. The 0.01 moves the crossing off the column of vertices at x = 0.
  for (Vertex& v : crossing) v.position[2] = 0.3f * v.position[0] + 0.01f;
  const float plane[] = {0.3f, 1, 0.2f, 0.4f};
  const double gl_plane[] = {0.3, 1, 0.2, 0.4};
  device().SetClipPlane(5, plane);
  // Taken through the modelview matrix as it is now, the view, so the plane is in world space like
  // the device's.
  glClipPlane(GL_CLIP_PLANE5, gl_plane);

  Switch(rs::kZEnable, GL_DEPTH_TEST, true);
  Switch(rs::kStencilEnable, GL_STENCIL_TEST, true);
  // In Direct3D's order, counted from 1.
  const GLenum ops[] = {GL_KEEP, GL_ZERO,   GL_REPLACE,   GL_INCR,
                        GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};
  const auto stencil = [&](uint32_t func, uint32_t ref, uint32_t zfail, uint32_t pass) {
    device().SetRenderState(rs::kStencilFunc, func);
    device().SetRenderState(rs::kStencilRef, ref);
    device().SetRenderState(rs::kStencilZFail, zfail);
    device().SetRenderState(rs::kStencilPass, pass);
    glStencilFunc(GL_NEVER + func - d3d::kNever, ref, 0xFF);
    glStencilOp(GL_KEEP, ops[zfail - 1], ops[pass - 1]);
  };
  constexpr uint32_t kEqual = 3, kReplace = 3, kIncrement = 4, kDecrementAndWrap = 8;
  for (const uint32_t looked_for : {255, 8, 1}) {
    SCOPED_TRACE(looked_for);
    device().SetRenderState(rs::kClipPlaneEnable, 1 << 5), glEnable(GL_CLIP_PLANE5);
    stencil(d3d::kAlways, 7, 1, kReplace);
    Draw();
    device().SetRenderState(rs::kClipPlaneEnable, 0), glDisable(GL_CLIP_PLANE5);
    // The stencil holds 7 where the first sheet was drawn and 0 where the plane cut it away. The
    // crossing sheet turns 7 into 8 where it is in front and into 6 where it is behind, and 0 into
    // 1 where nothing was drawn.
    stencil(d3d::kAlways, 7, kDecrementAndWrap, kIncrement);
    Draw(crossing);
    stencil(kEqual, looked_for, 1, 1);
    // Leaves the decision to the stencil alone for the last sheet. The test is back on before the
    // next round, which needs it for the crossing.
    Switch(rs::kZEnable, GL_DEPTH_TEST, false);
    Draw(Sheet(3));
    Switch(rs::kZEnable, GL_DEPTH_TEST, true);
    ExpectSame(8);
  }
}

}  // namespace
}  // namespace recomp::test
