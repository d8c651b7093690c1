/*
 * Embeds the compiled SPIR-V programs and describes what each one binds. CreateShader passes these
 * counts on to SDL, so they have to change together with the shader sources.
 */
#include "gfx/gpu/shaders.h"

#include "gfx/gpu/uniforms.h"

namespace recomp::gfx::gpu {
namespace {

// The included file supplies the initializer list, and the array takes its length from it.
constexpr uint32_t kFfVertCode[] = {
#include "ff.vert.spirv"
};
constexpr uint32_t kFfFragCode[] = {
#include "ff.frag.spirv"
};
constexpr uint32_t kPresentVertCode[] = {
#include "present.vert.spirv"
};
constexpr uint32_t kPlainFrag[] = {
#include "plain.frag.spirv"
};
constexpr uint32_t kSharpFrag[] = {
#include "sharp.frag.spirv"
};
constexpr uint32_t kBicubicFrag[] = {
#include "bicubic.frag.spirv"
};
constexpr uint32_t kLanczosFrag[] = {
#include "lanczos.frag.spirv"
};
constexpr uint32_t kBicubicSharpFrag[] = {
#include "bicubic_sharp.frag.spirv"
};
constexpr uint32_t kEasuFrag[] = {
#include "easu.frag.spirv"
};
constexpr uint32_t kRcasFrag[] = {
#include "rcas.frag.spirv"
};
constexpr uint32_t kDebandFrag[] = {
#include "deband.frag.spirv"
};
constexpr uint32_t kOverlayFrag[] = {
#include "overlay.frag.spirv"
};
constexpr uint32_t kCursorFrag[] = {
#include "picture.frag.spirv"
};

}  // namespace

const Program kFfVert{.spirv = kFfVertCode, .vertex = true, .storage_buffers = 1};
const Program kFfFrag{.spirv = kFfFragCode, .samplers = kStages};
// Zero has to be spelled out because Program assumes one uniform buffer.
const Program kPresentVert{.spirv = kPresentVertCode, .vertex = true, .uniform_buffers = 0};

Program PassProgram(Pass pass) {
  // Indexed by Pass, so the order must follow that enumeration. A forgotten entry at the end would
  // compile and leave an empty span.
  constexpr std::span<const uint32_t> kCode[kPasses] = {
      kPlainFrag, kSharpFrag, kBicubicFrag, kLanczosFrag, kBicubicSharpFrag,
      kEasuFrag,  kRcasFrag,  kDebandFrag,  kOverlayFrag, kCursorFrag};
  return {.spirv = kCode[static_cast<int>(pass)], .samplers = pass == Pass::Overlay ? 3u : 1u};
}

}  // namespace recomp::gfx::gpu
