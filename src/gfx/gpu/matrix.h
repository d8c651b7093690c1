// Direct3D's matrices: row-major, and a vector is multiplied from the left.
#pragma once

#include <array>

namespace recomp::gfx::gpu {

using Vec4 = std::array<float, 4>;
using Mat = std::array<Vec4, 4>;

inline constexpr Mat kIdentity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

Vec4 Times(const Vec4& v, const Mat& m);
Mat Times(const Mat& a, const Mat& b);
Mat Transposed(const Mat& m);
Mat Inverse(const Mat& m);  // the identity where there is none

// Keeps normals upright on the surfaces that `m` transforms.
Mat NormalMatrix(const Mat& m);

}  // namespace recomp::gfx::gpu
