// Winograd convolutions: the matrices of each family, computed from their interpolation points.
#pragma once

#include <array>

namespace kernels::winograd {

template <int kRows, int kCols>
using Matrix = std::array<std::array<float, kCols>, kRows>;

// M x M outputs of an R x R filter at stride Step come from a tile of n x n inputs d and the filter g:
// AT * ((G * g * GT) . (BT * d * B)) * A.
// HalfScale moves a factor of the points 1/2 and -1/2 from G to AT, InfSign the sign of infinity from BT to AT. Packed
// weights are made with G, so families that differ in HalfScale cannot share them.
template <int M, int R, int Step = 1, int HalfScale = 1, int InfSign = 1>
struct Family {
  static constexpr int m = M, r = R, step = Step, n = (M - 1) * Step + R;

  struct Matrices {
    Matrix<n, n> bt{};
    Matrix<n, R> g{};
    Matrix<M, n> at{};
  };

  // Everything but the quotients is exact in double and in float, so every quotient is rounded correctly.
  static constexpr Matrices Make() {
    constexpr double points[] = {0, 1, -1, 2, -2, 0.5, -0.5, 0.25};  // the first n - 1 of them, then infinity
    Matrices all;
    for (int j = 0; j < n; ++j) {
      const bool infinity = j == n - 1;
      double product[n + 1] = {1}, norm = 1;  // coefficients of the product of x - p over the other points p
      for (int k = 0; k < n - 1; ++k) {
        if (k == j) continue;
        for (int i = n; i > 0; --i) product[i] = product[i - 1] - points[k] * product[i];
        product[0] *= -points[k];
        if (!infinity) norm *= points[j] - points[k];
      }
      const double sign = infinity ? InfSign : j == 0 && norm < 0 ? -1 : 1;
      const double scale = !infinity && points[j] * points[j] == 0.25 ? HalfScale : 1;
      for (int i = 0; i < n; ++i) all.bt[j][i] = static_cast<float>(sign * product[i]);
      double power = 1;
      for (int i = 0; i < n && !infinity; ++i, power *= points[j]) {
        if (i < R) all.g[j][i] = static_cast<float>(sign * power / (norm * scale));
        if (i % Step == 0 && i / Step < M) all.at[i / Step][j] = static_cast<float>(scale * power);
      }
    }
    all.g[n - 1][R - 1] = 1;
    all.at[M - 1][n - 1] = InfSign;
    return all;
  }

  static constexpr Matrix<n, n> kBt = Make().bt;
  static constexpr Matrix<n, R> kG = Make().g;
  static constexpr Matrix<M, n> kAt = Make().at;
};

using F2x3 = Family<2, 3, 1, 1, -1>;
using F4x3 = Family<4, 3>;
using F6x3 = Family<6, 3>;
using F4x5 = Family<4, 5, 1, 8>;  // of the layer engine; the runtime has B4F5
using B4F5 = Family<4, 5>;
using B2F5 = Family<2, 5>;
using B2F5S2 = Family<2, 5, 2>;
using B3F2 = Family<3, 2>;
using B7F3 = Family<7, 3>;

}  // namespace kernels::winograd
