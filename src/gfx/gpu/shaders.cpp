#include "gfx/gpu/shaders.h"

#include "gfx/gpu/uniforms.h"

namespace recomp::gfx::gpu {
namespace {

constexpr uint32_t kFfVertCode[] = {
#include "ff.vert.spirv"
};
constexpr uint32_t kFfFragCode[] = {
#include "ff.frag.spirv"
};
constexpr uint32_t kPresentVertCode[] = {
#include "present.vert.spirv"
};
constexpr uint32_t kPlainCode[] = {
#include "plain.frag.spirv"
};
constexpr uint32_t kSharpCode[] = {
#include "sharp.frag.spirv"
};
constexpr uint32_t kBicubicCode[] = {
#include "bicubic.frag.spirv"
};
constexpr uint32_t kLanczosCode[] = {
#include "lanczos.frag.spirv"
};
constexpr uint32_t kBicubicSharpCode[] = {
#include "bicubic_sharp.frag.spirv"
};
constexpr uint32_t kEasuCode[] = {
#include "easu.frag.spirv"
};
constexpr uint32_t kRcasCode[] = {
#include "rcas.frag.spirv"
};
constexpr uint32_t kDebandCode[] = {
#include "deband.frag.spirv"
};
constexpr uint32_t kOverlayCode[] = {
#include "overlay.frag.spirv"
};
constexpr uint32_t kPictureCode[] = {
#include "picture.frag.spirv"
};

}  // namespace

const Program kFfVert{.spirv = kFfVertCode, .vertex = true, .storage_buffers = 1};
const Program kFfFrag{.spirv = kFfFragCode, .samplers = kStages};
const Program kPresentVert{.spirv = kPresentVertCode, .vertex = true, .uniform_buffers = 0};

Program PassProgram(Pass pass) {
  constexpr std::span<const uint32_t> kCode[kPasses] = {
      kPlainCode, kSharpCode, kBicubicCode, kLanczosCode, kBicubicSharpCode,
      kEasuCode,  kRcasCode,  kDebandCode,  kOverlayCode, kPictureCode};
  return {.spirv = kCode[static_cast<int>(pass)], .samplers = pass == Pass::Overlay ? 3u : 1u};
}

}  // namespace recomp::gfx::gpu
