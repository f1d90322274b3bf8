// Extra points of a face record: smooth curves through its landmarks, in sixteen named groups.
#pragma once

#include <vector>

#include "face/common/landmarks.h"

using Curve = std::vector<Point3f>;

float Point_Distance(const Point3f& p, const Point3f& q);  // in the plane

// n points at equal distances along the polyline; z is 0 except at the two ends.
Curve Resample_Polyline_Point(const Curve& points, int n);

// n points at equal distances along a natural cubic spline through the points. The first is the first given point, the
// last lies one fine step before the last given point. Repeated points are dropped.
Curve Interpolate_Curve_Point(const Curve& points, int n);

inline constexpr int kExtraFacePoints = 285;

// Appends all groups to the record's extra points: from its own first 106 landmarks with their visibility, and from
// the 282 dense ones. Does nothing when they don't fit.
void GenerateExtraFacePoints(cv_face_result_t& face, const Point3f* dense);

// The arc over the forehead alone, 31 points, from the record's landmarks.
void Insert_Face_Head_Point(cv_face_result_t& face, bool log = true);
