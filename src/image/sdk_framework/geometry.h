// Plane geometry: 3 x 3 matrices (row by row, with perspective division) and their estimation from point pairs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace imgbase {

template <class T>
struct Point_ {
  T x, y;
};

// Where a crop comes from: each matrix is the inverse of the other.
struct CropTransformPair {
  float crop_to_image[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  float image_to_crop[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
};

// A singular matrix gives infinite or undefined entries. `out` may be `m`.
void InvertMatrix3x3(const float* m, float* out);

// Rotation by `angle` (radians, counter-clockwise on the screen) and scaling about a centre, and the way back.
void MakeRotationMatrices(const float centre[2], float forward[9], float inverse[9], double angle, double scale);

// `out` gets the size of `in` and may be the same vector.
void TransformPoints(const float m[9], const std::vector<Point_<float>>& in, std::vector<Point_<float>>& out);

// The estimates carry src onto dst: exactly where the pairs just suffice, else with the least squares. npt 0 means all
// pairs. False when the points do not determine the transform; M then stays as it was. Lists of different lengths or
// with too few points (4 and 3) throw base::ImageError.
bool findPerspectiveTransform(const std::vector<Point_<float>>& src, const std::vector<Point_<float>>& dst, float M[9],
                              size_t npt = 0);
bool findAffineTransform(const std::vector<Point_<float>>& src, const std::vector<Point_<float>>& dst, float M[9],
                         size_t npt = 0);

// Rotation, uniform scale and translation, with the inverse. Throws User_Process_Exception for fewer than 2 pairs.
// Points that all coincide give an inverse that is not finite.
void findNonreflectiveSimilarity(const Point_<float>* src, const Point_<float>* dst, int n, float M[9], float Minv[9]);

struct AffineImage {
  // The similarity that carries dst onto src: what a warp from src to dst needs.
  static void getRigidTransform(const std::vector<Point_<float>>& src, const std::vector<Point_<float>>& dst,
                                float M[3][3]);
};

class User_Process_Exception : public std::runtime_error {
 public:
  User_Process_Exception(int32_t code, std::string message)
      : std::runtime_error(""), code(code), message(std::move(message)) {}

  int32_t code;
  std::string message;
};

// A directed segment from P to Q.
struct FieldSegment {
  Point_<double> P, Q;
};

// Moves a point the way the segments `from` move to the segments `to`: near segments count more. Segments without
// length are skipped.
void fieldWarpPoint(const std::vector<FieldSegment>& from, const std::vector<FieldSegment>& to, const double point[2],
                    double result[2]);

// The same for the first n points of `in`, with the edges of the rectangle (x, y, width, height) held in place.
void fieldWarpPoints(const int rect[4], const FieldSegment* from, const FieldSegment* to, size_t n,
                     const std::vector<Point_<float>>& in, std::vector<Point_<float>>& out);

}  // namespace imgbase
