/*
 * Fits 3 x 3 transforms to pairs of points and offers the matrix and warping helpers around them.
 * The fitting functions share one path: Fit moves both lists to their first points, builds two
 * equations per pair with the function for the model, lets Solve find the unknowns, and undoes the
 * moves in the matrix. Matrices are stored row by row and applied to column vectors. Separately,
 * the field warp moves points by a weighted vote of line segments.
 */
#include "image/sdk_framework/geometry.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <eigen3/Eigen/LU>
#include <eigen3/Eigen/SVD>
#include <limits>

#include "base/check.h"

namespace imgbase {
namespace {

using Point = Point_<float>;

// The two equations that a pair of points gives, as factors of the N unknowns.
template <int N>
struct Equations {
  float x[N], y[N];
};

Equations<8> PerspectiveEquations(Point from, Point to) {
  // From to.x * (h6 * x + h7 * y + 1) = h0 * x + h1 * y + h2, with the terms of h6 and h7 brought
  // to the left. The last element of the matrix is fixed at 1.
  return {{from.x, from.y, 1, 0, 0, 0, -from.x * to.x, -from.y * to.x},
          {0, 0, 0, from.x, from.y, 1, -from.x * to.y, -from.y * to.y}};
}
Equations<6> AffineEquations(Point from, Point) { return {{from.x, from.y, 1, 0, 0, 0}, {0, 0, 0, from.x, from.y, 1}}; }
// Four unknowns, as rotation and scale share h0 and h1: x' = h0 * x + h1 * y + h2 and y' = -h1 * x
// + h0 * y + h3. The matching ToMatrix has to place them with the same signs.
Equations<4> SimilarityEquations(Point from, Point) { return {{from.x, from.y, 1, 0}, {from.y, -from.x, 0, 1}}; }

using Matrix = std::array<double, 9>;

// The length of the array selects the overload, so the number of unknowns in Fit also decides the
// form of the matrix.
Matrix ToMatrix(const float (&h)[8]) { return {h[0], h[1], h[2], h[3], h[4], h[5], h[6], h[7], 1}; }
Matrix ToMatrix(const float (&h)[6]) { return {h[0], h[1], h[2], h[3], h[4], h[5], 0, 0, 1}; }
Matrix ToMatrix(const float (&h)[4]) { return {h[0], h[1], h[2], -h[1], h[0], h[3], 0, 0, 1}; }

// There are up to eight unknowns: only the number of equations takes memory from the heap.
template <int kMostRows>
using Factors = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::ColMajor, kMostRows, 8>;

// Exactly for as many equations as unknowns, else with the least squares. False when the equations do not determine the
// unknowns; `out` then holds what the solver found.
bool Solve(const Factors<Eigen::Dynamic>& factors, const Eigen::VectorXf& sums, float* out) {
  using Square = Factors<8>;
  const Eigen::Index count = factors.cols();
  Eigen::Map<Eigen::VectorXf> unknowns(out, count);
  // Callers that ignore the result get NaN, not uninitialised values, when the input is not
  // finite.
  unknowns.setConstant(std::numeric_limits<float>::quiet_NaN());
  if (!factors.allFinite() || !sums.allFinite()) return false;
  if (factors.rows() == count) {
    const Eigen::FullPivLU<Square> lu(factors);
    unknowns = lu.solve(sums);
    return lu.rank() == count;
  }
  // Eigen's decomposition of the tall matrix itself would free memory twice when there is not enough.
  const Eigen::ColPivHouseholderQR<Factors<Eigen::Dynamic>> qr(factors);
  // The least squares shrink to a square system: the upper triangle against the first `count`
  // entries of the turned sums. The entries after those are error that no choice of unknowns
  // removes.
  const Square triangle = qr.matrixQR().topRows(count).triangularView<Eigen::Upper>();
  const Eigen::VectorXf turned = qr.householderQ().adjoint() * sums;
  if (!triangle.allFinite() || !turned.allFinite()) return false;  // squares of huge numbers
  // Without a preconditioner this decomposition accepts square matrices only, which the triangle
  // is.
  const Eigen::JacobiSVD<Square, Eigen::NoQRPreconditioner> svd(triangle, Eigen::ComputeFullU | Eigen::ComputeFullV);
  // The QR step reordered the columns, so the solution has to be put back into the order of the
  // unknowns.
  unknowns = qr.colsPermutation() * svd.solve(turned.head(count));
  return true;
}

// Solves between the points as seen from the first of each list: equations of points far from the origin are nearly
// dependent. Those of x of all pairs come first, then those of y.
template <int N>
bool Fit(const Point* from, const Point* to, size_t n, Equations<N> (*equations)(Point, Point), Matrix& matrix) {
  // With too few pairs, rows of zeros fill the system up to N equations: it stays square and its
  // rank shows that something is missing.
  const auto count = static_cast<Eigen::Index>(n), rows = std::max<Eigen::Index>(2 * count, N);
  Factors<Eigen::Dynamic> factors = Factors<Eigen::Dynamic>::Zero(rows, N);
  Eigen::VectorXf sums = Eigen::VectorXf::Zero(rows);
  for (Eigen::Index i = 0; i < count; ++i) {
    const Point target = {to[i].x - to->x, to[i].y - to->y};
    const Equations<N> pair = equations({from[i].x - from->x, from[i].y - from->y}, target);
    factors.row(i) = Eigen::Map<const Eigen::RowVector<float, N>>(pair.x);
    factors.row(count + i) = Eigen::Map<const Eigen::RowVector<float, N>>(pair.y);
    sums[i] = target.x;
    sums[count + i] = target.y;
  }
  float unknowns[N];
  const bool determined = Solve(factors, sums, unknowns);

  // A shift that brings the first point to the origin comes before it, and one back behind it.
  matrix = ToMatrix(unknowns);
  // For a pure shift that takes (10, 0) to (13, 0), the third element goes from 0 to -10 here and
  // to 3 in the next loop. The order matters, because that loop reads the bottom row as changed
  // here.
  for (int row : {0, 3, 6}) matrix[row + 2] -= matrix[row] * from->x + matrix[row + 1] * from->y;
  for (int column : {0, 1, 2}) {
    matrix[column] += to->x * matrix[6 + column];
    matrix[3 + column] += to->y * matrix[6 + column];
  }
  // Moving the origin changes the last element of a perspective matrix; dividing by it makes it 1
  // again. The other models already have 1 there.
  const double last = matrix[8];
  for (double& value : matrix) value /= last;
  return determined;
}

}  // namespace

void InvertMatrix3x3(const float* m, float* out) {
  const auto difference = [m](int a, int b, int c, int d) { return std::fma(m[a], m[b], -(m[c] * m[d])); };
  // The adjugate, to be divided by the determinant. It is complete before out is written, so out
  // may be m.
  const float adjugate[9] = {difference(4, 8, 5, 7), difference(2, 7, 1, 8), difference(1, 5, 2, 4),
                             difference(5, 6, 3, 8), difference(0, 8, 2, 6), difference(2, 3, 0, 5),
                             difference(3, 7, 4, 6), difference(1, 6, 0, 7), difference(0, 4, 1, 3)};
  // Expands the determinant along the first column, reusing three cofactors. For a singular matrix
  // the reciprocal is not finite, and neither is the result.
  const float reciprocal = 1 / (m[0] * adjugate[0] + (m[3] * adjugate[1] + m[6] * adjugate[2]));
  std::transform(adjugate, adjugate + 9, out, [=](float value) { return value * reciprocal; });
}

void MakeRotationMatrices(const float centre[2], float forward[9], float inverse[9], double angle, double scale) {
  const double cx = centre[0], cy = centre[1];
  const auto rotate = [=](double a, double b, float* out) {
    // The third column keeps the centre in place: a * cx + b * cy + (1 - a) * cx - b * cy = cx.
    // For the centre (2, 0) and a quarter turn, a is 0 and b is 1, and (2, 0) maps to (2, 0).
    const double rows[9] = {a, b, (1 - a) * cx - b * cy, -b, a, b * cx + (1 - a) * cy, 0, 0, 1};
    std::copy(rows, rows + 9, out);
  };
  rotate(scale * std::cos(angle), scale * std::sin(angle), forward);
  // The opposite angle and the reciprocal scale around the same centre undo the first matrix;
  // scale must not be 0.
  rotate(std::cos(angle) / scale, -std::sin(angle) / scale, inverse);
}

void TransformPoints(const float m[9], const std::vector<Point>& in, std::vector<Point>& out) {
  out.resize(in.size());
  std::transform(in.begin(), in.end(), out.begin(), [m](Point p) {
    // The divisor is 1 for affine matrices. Points are taken by value, so in and out may be the
    // same vector.
    const float w = m[6] * p.x + m[7] * p.y + m[8];
    return Point{(m[0] * p.x + m[1] * p.y + m[2]) / w, (m[3] * p.x + m[4] * p.y + m[5]) / w};
  });
}

bool findPerspectiveTransform(const std::vector<Point>& src, const std::vector<Point>& dst, float M[9], size_t npt) {
  // 0 stands for all points; otherwise the first npt pairs are used. Four pairs give exactly the
  // eight equations needed. With more, the error of the equations is minimised, not the distance
  // between points.
  if (npt == 0) npt = src.size();
  base::Check(src.size() == dst.size() && npt >= 4 && npt <= src.size(),
              "src.size() == dst.size() && npt >= 4 && npt <= src.size()");
  Matrix fit;
  // The fit goes to a local matrix first, so M keeps its values when the points do not determine a
  // transform.
  if (!Fit(src.data(), dst.data(), npt, PerspectiveEquations, fit)) return false;
  std::copy(fit.begin(), fit.end(), M);
  return true;
}

bool findAffineTransform(const std::vector<Point>& src, const std::vector<Point>& dst, float M[9], size_t npt) {
  if (npt == 0) npt = src.size();
  // Three pairs give six equations for six unknowns, which is solved exactly; more pairs lead to
  // least squares.
  base::Check(src.size() == dst.size() && npt >= 3 && npt <= src.size(),
              "src.size() == dst.size() && npt >= 3 && npt <= src.size()");
  Matrix fit;
  if (!Fit(src.data(), dst.data(), npt, AffineEquations, fit)) return false;
  std::copy(fit.begin(), fit.end(), M);
  return true;
}

void findNonreflectiveSimilarity(const Point* src, const Point* dst, int n, float M[9], float Minv[9]) {
  // Checked before the cast to size_t, which would turn a negative n into a huge count.
  if (n < 2) {
    base::LogFailedCheck("n >= 2", base::Place::Here());
    throw User_Process_Exception(n, "n < 2 in the FUNC findNonreflectiveSimilarity");
  }
  Matrix fit;
  Fit(src, dst, static_cast<size_t>(n), SimilarityEquations, fit);
  const double a = fit[0], b = fit[1], c = fit[2], d = fit[5], determinant = a * a + b * b;
  // The inverse in closed form. With a = 0, b = 2, c = 6, d = 4 the determinant is 4 and the rows
  // become 0, -0.5, 2 and 0.5, 0, -3: (1, 1) maps to (8, 2) and back to (1, 1).
  const double cofactors[9] = {a, -b, b * d - a * c, b, a, -b * c - a * d, 0, 0, determinant};
  std::copy(fit.begin(), fit.end(), M);
  std::transform(cofactors, cofactors + 9, Minv, [=](double value) { return static_cast<float>(value / determinant); });
}

void AffineImage::getRigidTransform(const std::vector<Point>& src, const std::vector<Point>& dst, float M[3][3]) {
  base::Check(src.size() == dst.size(), "src.size() == dst.size()");
  Matrix fit;
  // The lists are swapped on purpose of the mapping: M takes points of dst to src. The scale is
  // fitted too, not held at 1.
  Fit(dst.data(), src.data(), src.size(), SimilarityEquations, fit);
  std::copy(fit.begin(), fit.end(), M[0]);
}

void fieldWarpPoint(const std::vector<FieldSegment>& from, const std::vector<FieldSegment>& to, const double point[2],
                    double result[2]) {
  constexpr double kTiny = 0.0001;
  double x = 0, y = 0, weights = 0;
  for (size_t i = 0; i < from.size(); ++i) {
    const auto& [p, q] = from[i];
    const auto& [to_p, to_q] = to[i];
    const double dx = q.x - p.x, dy = q.y - p.y, squares = dx * dx + dy * dy, length = std::sqrt(squares);
    const double to_dx = to_q.x - to_p.x, to_dy = to_q.y - to_p.y, to_length = std::sqrt(to_dx * to_dx + to_dy * to_dy);
    // Such a segment has no direction, and the divisions by the lengths below would fail.
    if (length == 0 || to_length == 0) continue;
    const double along = point[0] - p.x, down = point[1] - p.y;
    const double reach = std::sqrt(squares + kTiny) + kTiny;
    // u is the position along the segment, 0 at p and 1 at q; v carries the signed distance from
    // its line. From (0, 0)-(10, 0) to (0, 0)-(20, 0), the point (5, 3) has u = 0.5 and v of about
    // -0.15 and moves to about (10, 3): the position stretches with the segment, the distance does
    // not.
    const double u = (along * dx + down * dy) / (squares + kTiny);
    const double cross = along * dy - down * dx;
    const double v = cross / reach / to_length;
    // The distance past the nearer end, 0 beside the segment, so that a segment loses influence
    // beyond its ends.
    const double overshoot = reach * std::max({u - 1, -u, 0.0});
    // Long and near segments weigh more, with the fourth power of the distance. The 0.5 keeps the
    // weight finite on the segment itself.
    const double weight = std::pow(std::sqrt(length) / (std::abs(cross / length) + 0.5 + overshoot), 4);
    x += weight * (to_p.x + u * to_dx + v * to_dy);
    y += weight * (to_p.y + u * to_dy - v * to_dx);
    weights += weight;
  }
  // The small term avoids 0 / 0 when no segment counted; the result is then (0, 0).
  result[0] = x / (weights + 0.000001);
  result[1] = y / (weights + 0.000001);
}

void fieldWarpPoints(const int rect[4], const FieldSegment* from, const FieldSegment* to, size_t n,
                     const std::vector<Point>& in, std::vector<Point>& out) {
  const double left = rect[0], top = rect[1], right = left + rect[2], bottom = top + rect[3];
  // The edges of the rectangle map to themselves in both lists, which holds points near the border
  // in place against the pull of the other segments.
  const std::vector<FieldSegment> edges = {{{left, top}, {left, bottom}},
                                           {{left, top}, {right, top}},
                                           {{right, top}, {right, bottom}},
                                           {{left, bottom}, {right, bottom}}};
  std::vector<FieldSegment> all_from = edges, all_to = edges;
  all_from.insert(all_from.end(), from, from + n);
  all_to.insert(all_to.end(), to, to + n);
  for (size_t i = 0; i < n; ++i) {
    const double point[2] = {in[i].x, in[i].y};
    double moved[2];
    fieldWarpPoint(all_from, all_to, point, moved);
    // out is indexed, not resized, so it needs room for n points beforehand.
    out[i] = {static_cast<float>(moved[0]), static_cast<float>(moved[1])};
  }
}

}  // namespace imgbase
