/*
 * Does the 4x4 matrix arithmetic for row vectors. The matrix product sends each row of the left
 * matrix through the vector product, so in Times(a, b) `a` takes effect first. The inverse is
 * built from cofactors, and the normal matrix from that inverse.
 */
#include "gfx/gpu/matrix.h"

#include <cmath>

namespace recomp::gfx::gpu {
namespace {

// Skips the given row and column: for row 1, the indices 0, 1, 2 read rows 0, 2, 3.
float Cofactor(const Mat& m, int row, int column) {
  const auto at = [&](int i, int j) { return m[i + (i >= row)][j + (j >= column)]; };
  const float rest = at(0, 0) * (at(1, 1) * at(2, 2) - at(1, 2) * at(2, 1)) -
                     at(0, 1) * (at(1, 0) * at(2, 2) - at(1, 2) * at(2, 0)) +
                     at(0, 2) * (at(1, 0) * at(2, 1) - at(1, 1) * at(2, 0));
  return (row + column) % 2 ? -rest : rest;
}

}  // namespace

Vec4 Times(const Vec4& v, const Mat& m) {
  Vec4 product{};
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) product[j] += v[i] * m[i][j];
  }
  return product;
}

Mat Times(const Mat& a, const Mat& b) {
  return {Times(a[0], b), Times(a[1], b), Times(a[2], b), Times(a[3], b)};
}

Mat Transposed(const Mat& m) {
  Mat transposed;
  for (int i = 0; i < 4; ++i) transposed[i] = {m[0][i], m[1][i], m[2][i], m[3][i]};
  return transposed;
}

Mat Inverse(const Mat& m) {
  float determinant = 0;
  for (int j = 0; j < 4; ++j) determinant += m[0][j] * Cofactor(m, 0, j);
  // Catches singular matrices and overflow or NaN before the division.
  if (determinant == 0 || !std::isfinite(determinant)) return kIdentity;
  Mat inverse;
  for (int i = 0; i < 4; ++i) {
    // The swapped indices transpose the cofactors, as an inverse requires.
    for (int j = 0; j < 4; ++j) inverse[j][i] = Cofactor(m, i, j) / determinant;
  }
  return inverse;
}

Mat NormalMatrix(const Mat& m) {
  Mat linear = kIdentity;
  // Leaves out the translation in row 3, which must not move directions.
  for (int i = 0; i < 3; ++i) linear[i] = {m[i][0], m[i][1], m[i][2], 0};
  return linear == kIdentity ? kIdentity : Transposed(Inverse(linear));
}

}  // namespace recomp::gfx::gpu
