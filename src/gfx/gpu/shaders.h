// The programs in shaders/, which the build has compiled to SPIR-V.
#pragma once

#include <cstdint>
#include <span>

namespace recomp::gfx::gpu {

struct Program {
  std::span<const uint32_t> spirv;
  bool vertex = false;
  uint32_t samplers = 0, storage_buffers = 0, uniform_buffers = 1;
};

extern const Program kFfVert, kFfFrag, kPresentVert;

// The fragment programs that go with kPresentVert.
enum class Pass {
  Plain,
  Sharp,
  Bicubic,
  Lanczos,
  BicubicSharp,
  Easu,
  Rcas,
  Deband,
  Overlay,
  Picture
};
inline constexpr int kPasses = static_cast<int>(Pass::Picture) + 1;
Program PassProgram(Pass pass);

}  // namespace recomp::gfx::gpu
