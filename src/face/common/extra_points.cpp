/*
 * Builds extra points for a face record by laying splines through its landmarks and through a
 * denser set of points. Each group passes through the same steps: Run picks the knots,
 * Interpolate_Curve_Point spaces points evenly along the spline, Visibility derives a flag for
 * each point from the landmarks, and AppendGroup writes both behind the points already in the
 * record. The running count in the record is the only state the groups share, so their order
 * decides their indices.
 */
#include "face/common/extra_points.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "base/api_log.h"

namespace {

// A cubic for each coordinate over a segment of length h.
struct Segment {
  float h;
  float x[4], y[4];
};

// s is the distance from the segment's first knot, from 0 up to h.
float Evaluate(const float (&c)[4], float s) { return c[0] + c[1] * s + c[2] * s * s + c[3] * s * s * s; }

// Second derivatives at the knots of a natural spline, by the Thomas algorithm.
std::vector<float> SecondDerivatives(const std::vector<float>& v, const std::vector<float>& h) {
  // Needs at least three values. The first and last results stay 0, which makes the spline
  // natural. Values 0, 1, 0 with both lengths 1 give a single row with value = -12 and w = 4, so
  // the result is 0, -3, 0.
  const size_t rows = v.size() - 2;
  std::vector<float> upper(rows), right(rows), result(v.size(), 0.f);
  for (size_t r = 0; r < rows; ++r) {
    const float lower = r ? h[r] : 0;
    const float value = 6 * ((v[r + 2] - v[r + 1]) / h[r + 1] - (v[r + 1] - v[r]) / h[r]);
    const float w = 2 * (h[r] + h[r + 1]) - (r ? lower * upper[r - 1] : 0);
    upper[r] = h[r + 1] / w;
    right[r] = (value - (r ? lower * right[r - 1] : 0)) / w;
  }
  // Goes from the last row up, as each row needs the result after it. The test comes before the
  // decrement, so the unsigned r doesn't wrap inside the loop.
  for (size_t r = rows; r-- > 0;) result[r + 1] = right[r] - upper[r] * result[r + 2];
  return result;
}

// x and y are fitted apart, but over the same lengths, the straight distances between neighbours.
// Neighbouring knots must differ, since these lengths are divisors.
std::vector<Segment> FitSpline(const Curve& knots) {
  const size_t count = knots.size() - 1;
  std::vector<float> h(count);
  for (size_t i = 0; i < count; ++i) h[i] = Point_Distance(knots[i], knots[i + 1]);
  std::vector<Segment> segments(count);
  for (const auto& [member, target] : {std::pair{&Point3f::x, &Segment::x}, std::pair{&Point3f::y, &Segment::y}}) {
    std::vector<float> v(knots.size());
    // The member is captured by a copy under its own name, because C++17 lambdas can't capture a
    // structured binding directly.
    std::transform(knots.begin(), knots.end(), v.begin(),
                   [member = member](const Point3f& knot) { return knot.*member; });
    // Two knots have no inner row to solve; zero second derivatives then give a straight line.
    const std::vector<float> m = count > 1 ? SecondDerivatives(v, h) : std::vector<float>(2);
    for (size_t i = 0; i < count; ++i) {
      segments[i].h = h[i];
      float(&c)[4] = segments[i].*target;
      c[0] = v[i];
      // The slope at the start of the segment. Values 0, 1, 0 with lengths 1 give the first
      // segment the coefficients 0, 1.5, 0, -0.5, which add up to the next knot's 1 at s = 1.
      c[1] = (v[i + 1] - v[i]) / h[i] - (2 * h[i] * m[i] + h[i] * m[i + 1]) / 6;
      c[2] = m[i] * 0.5f;
      c[3] = (m[i + 1] - m[i]) / (6 * h[i]);
    }
  }
  return segments;
}

}  // namespace

float Point_Distance(const Point3f& p, const Point3f& q) {
  const float dx = p.x - q.x, dy = p.y - q.y;
  return std::sqrt(dx * dx + dy * dy);
}

Curve Resample_Polyline_Point(const Curve& points, int n) {
  std::vector<float> along(points.size(), 0.f);
  for (size_t i = 1; i < points.size(); ++i) along[i] = along[i - 1] + Point_Distance(points[i - 1], points[i]);
  Curve result(n, Point3f{});
  result.front() = points.front();
  result.back() = points.back();
  // n must be at least 2, and more than two results need at least two points.
  const float step = along.back() / static_cast<float>(n - 1);
  size_t j = 0;
  for (int i = 1; i < n - 1; ++i) {
    // Targets grow, so j only moves forward; its bound keeps q inside the list even if rounding
    // puts a target past the end. For x = 0, 1, 4 and n = 5 the step is 1, and target 2 falls in
    // the second piece with t = 1/3, giving x = 2.
    const float target = static_cast<float>(i) * step;
    while (j + 2 < points.size() && target > along[j + 1]) ++j;
    const Point3f &p = points[j], &q = points[j + 1];
    const float t = (target - along[j]) / (along[j + 1] - along[j]);
    result[i] = {(1 - t) * p.x + t * q.x, (1 - t) * p.y + t * q.y, 0};
  }
  return result;
}

Curve Interpolate_Curve_Point(const Curve& points, int n) {
  constexpr float kRepeated = 0.001f;
  Curve knots = {points.front()};
  // The second test catches a point that left its predecessor but came back to the last knot after
  // some were dropped. It would give a segment of length 0.
  for (size_t i = 1; i < points.size(); ++i)
    if (Point_Distance(points[i], points[i - 1]) > kRepeated && Point_Distance(points[i], knots.back()) > 0)
      knots.push_back(points[i]);
  // All points coincide, so there is no curve to fit.
  if (knots.size() == 1) return Curve(n, knots[0]);

  const std::vector<Segment> segments = FitSpline(knots);
  // The + 1 leaves each segment at least one sample. 17 knots and n = 19 give 1900 / 16 + 1 = 119
  // samples on each of 16 segments.
  const int samples = 100 * n / static_cast<int>(segments.size()) + 1;
  Curve dense;
  dense.reserve(segments.size() * samples);
  for (const Segment& segment : segments) {
    const float step = segment.h / static_cast<float>(samples);
    // Stops short of h, because the end of a segment is the start of the next and would stand
    // twice.
    for (int q = 0; q < samples; ++q) {
      const float s = static_cast<float>(q) * step;
      dense.push_back({Evaluate(segment.x, s), Evaluate(segment.y, s), 0});
    }
  }
  return Resample_Polyline_Point(dense, n);
}

namespace {

// Visibility of a run of points: point k takes that of landmark trunc(start + k * step).
struct Ramp {
  int count;
  float start, step;
};

constexpr int kUnchanged = -1;
using Flags = std::vector<int>;  // a byte per point, or kUnchanged

// Ramp {24, 52, 0.25} gives the flag of landmark 52 to points 0 to 3 and that of 57 to points 20
// to 23. A face without visibility yields kUnchanged, which leaves the record's bytes alone.
Flags Visibility(const cv_face_result_t& face, std::initializer_list<Ramp> ramps) {
  const uint8_t* visible = face.landmarks.occlusion;
  Flags flags;
  for (const Ramp& ramp : ramps)
    for (int k = 0; k < ramp.count; ++k)
      flags.push_back(visible ? visible[static_cast<int>(std::fma(static_cast<float>(k), ramp.step, ramp.start))]
                              : kUnchanged);
  return flags;
}

// Appends a group when it fits. Without a name no line is logged.
void AppendGroup(cv_face_result_t& face, const Curve& points, const Flags& flags, const char* builder,
                 const char* name) {
  const int first = face.points_ext_count, n = static_cast<int>(points.size());
  // A group goes in whole or not at all. flags must be at least as long as points.
  if (first < 0 || first + n > CV_FACE_MAX_EXTENDED_POINTS) return;
  for (int k = 0; k < n; ++k) {
    face.points_ext[first + k] = {points[k].x, points[k].y};
    if (flags[k] != kUnchanged) face.points_ext_occlusion[first + k] = static_cast<uint8_t>(flags[k]);
  }
  face.points_ext_count = first + n;
  if (name) base::ApiLog("face_track_utils", builder)(1, "FACE_SDK %s index: %d ~ %d\n", name, first, first + n - 1);
}

// Points first to last, in either direction.
Curve Run(const Point3f* points, int first, int last) {
  // Both ends are included: 181 to 170 gives 12 points, and equal ends give one.
  Curve run;
  for (int i = first; i != last; i += first < last ? 1 : -1) run.push_back(points[i]);
  run.push_back(points[last]);
  return run;
}

Curve operator+(Curve a, const Curve& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

Point3f Middle(const Point3f& a, const Point3f& b) { return {(a.x + b.x) * 0.5f, (a.y + b.y) * 0.5f, 0}; }

Curve Forehead(const Point3f* b) {
  const auto from = [](const Point3f& origin, float factor, const Point3f& to, const Point3f& back) {
    return Point3f{origin.x + factor * (to.x - back.x), origin.y + factor * (to.y - back.y), 0};
  };
  // Goes on from b[43] by 1.75 times the way from b[49] to it: with b[43] at (100, 100) and b[49]
  // at (100, 140) the top is (100, 30).
  const Point3f top = from(b[43], 1.75f, b[43], b[49]);
  const Curve left = Interpolate_Curve_Point({b[1], b[0], from(top, 0.5f, b[74], b[43]), top}, 18);
  const Curve right = Interpolate_Curve_Point({b[31], b[32], from(top, 0.5f, b[77], b[43]), top}, 18);
  // 16 points of the right arc and 15 of the left make 31. Index 17 is the top end of both, so the
  // left one starts at 16.
  return Run(right.data(), 2, 17) + Run(left.data(), 16, 2);
}

// The upper edge from the shared outer end to the middle of the inner one, then the lower edge between them.
Curve Eyebrow(const Point3f* p) {
  const Curve end = {Middle(p[6], p[12])};
  // Seven knots for each edge. The 11 upper points and the 9 inner points of the lower edge make
  // 20; the two ends of the lower edge are left out because the upper one has them.
  const Curve upper = Interpolate_Curve_Point(Run(p, 0, 5) + end, 11);
  const Curve lower = Interpolate_Curve_Point(Run(p, 0, 0) + Run(p, 7, 11) + end, 11);
  return upper + Run(lower.data(), 1, 9);
}

Curve Eyelids(const Curve& upper, const Curve& lower) {
  // 13 and 11 points make the 24 that EyeCentre counts on. Both lids have to run the same way, or
  // the ends left out below would not be those kept above.
  return Interpolate_Curve_Point(upper, 13) + Run(Interpolate_Curve_Point(lower, 13).data(), 1, 11);
}

Point3f EyeCentre(const Curve& outline) {
  float x = 0, y = 0;
  for (const Point3f& point : outline) x += point.x;
  // Each lid's heights are averaged apart, so both weigh the same despite 12 points against 10.
  // Heights of 10 above and 20 below give 15.
  for (int i = 1; i <= 12; ++i) y = static_cast<float>(y + outline[i].y / 12.0);
  for (int i = 14; i <= 23; ++i) y = static_cast<float>(y + outline[i].y / 10.0);
  return {x / 24, y * 0.5f, 0};
}

Point3f Mean(const Curve& points) {
  float x = 0, y = 0;
  for (const Point3f& point : points) {
    x += point.x;
    y += point.y;
  }
  const float count = static_cast<float>(points.size());
  return {x / count, y / count, 0};
}

void Insert_Face_Edge_Point(cv_face_result_t& face) {
  const Point3f* b = face.landmarks.points;
  // 18 points to the chin and 19 from it on match the 37 flags.
  Curve left = Interpolate_Curve_Point(Run(b, 0, 16), 19);
  left.pop_back();  // the chin stands once
  AppendGroup(face, left + Interpolate_Curve_Point(Run(b, 16, 32), 19), Visibility(face, {{37, 0, 32 / 37.f}}),
              __func__, "face edge");
}

constexpr float kBrowUpper = 5 / 11.f, kBrowLower = 4 / 9.f;

void Insert_Left_Eyebrow_Point(cv_face_result_t& face, const Point3f* dense) {
  // The ramps follow the outline: the upper edge uses landmarks 33 to 37, the lower one goes back
  // from 67 to 63.
  AppendGroup(face, Eyebrow(dense + 256), Visibility(face, {{11, 33, kBrowUpper}, {9, 67, -kBrowLower}}), __func__,
              "eyebrow_left");
}

void Insert_Right_Eyebrow_Point(cv_face_result_t& face, const Point3f* dense) {
  AppendGroup(face, Eyebrow(dense + 269), Visibility(face, {{11, 42, -kBrowUpper}, {9, 71, -kBrowLower}}), __func__,
              "eyebrow_right");
}

void Insert_Nose_Center_Point(cv_face_result_t& face) {
  const Point3f* b = face.landmarks.points;
  AppendGroup(face, Run(b, 43, 46), Visibility(face, {{4, 43, 1}}), __func__, "node center");
  AppendGroup(face, Run(b, 48, 50), Visibility(face, {{3, 48, 1}}), __func__, "node bottom");
}

void Insert_Nose_Point(cv_face_result_t& face) {
  const Point3f* b = face.landmarks.points;
  // One curve through the whole lower nose shapes both sides, which then take seven points from
  // either end of it.
  const Curve nose = Interpolate_Curve_Point(Curve{b[80], b[82]} + Run(b, 47, 51) + Curve{b[83], b[81]}, 20);
  // Step 0 repeats one landmark's flag: three of 78, two of 80, three of 82 and two of 47 make the
  // ten.
  AppendGroup(face, Interpolate_Curve_Point(Curve{b[78]} + Run(nose.data(), 0, 6), 10),
              Visibility(face, {{3, 78, 0}, {2, 80, 0}, {3, 82, 0}, {2, 47, 0}}), __func__, "nose_left_side");
  AppendGroup(face, Interpolate_Curve_Point(Curve{b[79]} + Run(nose.data(), 19, 13), 10),
              Visibility(face, {{3, 79, 0}, {2, 81, 0}, {3, 83, 0}, {2, 51, 0}}), __func__, "nose_right_side");
}

Curve Insert_Left_Eyelids_Point(cv_face_result_t& face, const Point3f* dense) {
  const Curve eye = Eyelids(Run(dense, 182, 193), Run(dense, 181, 170));
  AppendGroup(face, eye, Visibility(face, {{24, 52, 0.25f}}), __func__, "eyelids_left");
  return eye;
}

Curve Insert_Right_Eyelids_Point(cv_face_result_t& face, const Point3f* dense) {
  const Curve eye = Eyelids(Run(dense, 217, 206), Run(dense, 194, 205));
  AppendGroup(face, eye, Visibility(face, {{24, 58, 0.25f}}), __func__, "eyelids_right");
  return eye;
}

void Insert_Eyeball_Center_Point(cv_face_result_t& face, const Curve& left_eye, const Curve& right_eye) {
  AppendGroup(face, {EyeCentre(left_eye), EyeCentre(right_eye)}, Visibility(face, {{1, 74, 0}, {1, 77, 0}}), __func__,
              "eye_center");
}

void Insert_Mouth_Point(cv_face_result_t& face, const Point3f* dense) {
  // 19, 13, 13 and 15 points. The ramps below have the same counts in the same order, so a change
  // to one needs the other.
  const Curve mouth = Interpolate_Curve_Point(Run(dense, 106, 122), 19) +
                      Interpolate_Curve_Point(Run(dense, 123, 139), 13) +
                      Interpolate_Curve_Point(Run(dense, 140, 154), 13) + Run(dense, 155, 169);
  const Flags flags =
      Visibility(face, {{19, 84, 7 / 19.f}, {13, 96, 5 / 13.f}, {13, 103, -3 / 13.f}, {15, 95, -1 / 3.f}});
  AppendGroup(face, mouth, flags, __func__, "mouth");
}

void Insert_Iris_Point(cv_face_result_t& face, const Point3f* dense) {
  const struct {
    int first, landmark;
    const char *iris, *centre;
  } rows[] = {{218, 72, "iris_left", "left_iris_center"}, {237, 75, "iris_right", "iris_right_center"}};
  for (const auto& row : rows) {
    const uint8_t* v = face.landmarks.occlusion ? face.landmarks.occlusion + row.landmark : nullptr;
    // One flag for the whole iris, 1 only if its three landmarks are all visible. Without
    // visibility it is 1 too, where other groups leave the bytes unchanged.
    const int visible = !v || (v[0] && v[1] && v[2]);
    const Curve iris = Run(dense, row.first, row.first + 18);
    AppendGroup(face, iris, Flags(iris.size(), visible), __func__, row.iris);
    AppendGroup(face, {Mean(iris)}, {visible}, __func__, row.centre);
  }
}

}  // namespace

void Insert_Face_Head_Point(cv_face_result_t& face, bool log) {
  // The flags are all 0, whatever the landmarks say.
  AppendGroup(face, Forehead(face.landmarks.points), Flags(31, 0), __func__, log ? "forehead" : nullptr);
}

void GenerateExtraFacePoints(cv_face_result_t& face, const Point3f* dense) {
  // Checked for the sum of all groups, as AppendGroup alone would keep the early groups and drop
  // the late ones.
  if (face.points_ext_count < 0 || face.points_ext_count + kExtraFacePoints > CV_FACE_MAX_EXTENDED_POINTS) return;
  Insert_Face_Edge_Point(face);
  Insert_Face_Head_Point(face);
  Insert_Left_Eyebrow_Point(face, dense);
  Insert_Right_Eyebrow_Point(face, dense);
  Insert_Nose_Center_Point(face);
  Insert_Nose_Point(face);
  // The outlines are kept because the eye centres are computed from them.
  const Curve left_eye = Insert_Left_Eyelids_Point(face, dense);
  const Curve right_eye = Insert_Right_Eyelids_Point(face, dense);
  Insert_Eyeball_Center_Point(face, left_eye, right_eye);
  Insert_Mouth_Point(face, dense);
  Insert_Iris_Point(face, dense);
}
