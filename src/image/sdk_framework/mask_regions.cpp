/*
 * Turns a rough mask into a few solid shapes, in the caller's own pixels. cleanMaskRegions first
 * closes gaps, then scans for regions: Trace records a border, and MarkRegion flags the pixels
 * reached from it in the shared `visits` image, so that the scan passes over them. Only after that
 * is the mask erased and redrawn from the contours by FillContour, largest first. Pixels connect
 * through their four sides, not through corners.
 */
#include "image/sdk_framework/mask_regions.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <numeric>

#include "image/sdk_framework/map_pixels.h"

namespace imgbase {
namespace {

using Point = Point_<int32_t>;
using Contour = std::vector<Point>;
using Mask = CImageRef<uint8_t>;

// Right, down, left, up.
constexpr Point kSteps[4] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};

Point Next(Point p, int direction) { return {p.x + kSteps[direction].x, p.y + kSteps[direction].y}; }
bool Inside(const Mask& mask, Point p) { return p.x >= 0 && p.y >= 0 && p.x < mask.Width() && p.y < mask.Height(); }
uint8_t& At(Mask& mask, Point p) { return mask.Row(p.y)[p.x]; }

// Clockwise along the border of a region, from its first pixel back to it.
Contour Trace(Mask& mask, Mask& visits, Point start) {
  Contour contour = {start};
  ++At(visits, start);
  const auto in_region = [&](Point p) { return Inside(mask, p) && At(mask, p); };
  for (int direction = 0;;) {
    int tries = 0;
    while (tries < 4 && !in_region(Next(contour.back(), direction))) {
      direction = (direction + 1) % 4;
      ++tries;
    }
    if (tries == 4) return contour;
    const Point next = Next(contour.back(), direction);
    contour.push_back(next);
    ++At(visits, next);
    if (next.x == start.x && next.y == start.y) return contour;
    // Tries left first, then straight on, right and back, which keeps the outside on the left. A 2
    // x 2 block gives (0,0), (1,0), (1,1), (0,1), (0,0).
    direction = (direction + 3) % 4;
  }
}

// Marks the whole region, from its border inwards, so that the search finds it once.
void MarkRegion(Mask& mask, Mask& visits, Contour queue) {
  // Goes by index because push_back may move the storage. `queue` is a copy, so the caller's
  // contour does not grow.
  for (size_t i = 0; i < queue.size(); ++i) {
    const Point p = queue[i];
    if (At(visits, p) == 2) continue;
    At(visits, p) = 2;
    for (int direction = 0; direction < 4; ++direction) {
      const Point next = Next(p, direction);
      if (!Inside(mask, next) || !At(mask, next) || At(visits, next)) continue;
      At(visits, next) = 1;
      queue.push_back(next);
    }
  }
}

// The points must be neighbours by a side: the loop has no other end.
int DirectionTo(Point from, Point to) {
  int direction = 0;
  while (Next(from, direction).x != to.x || Next(from, direction).y != to.y) ++direction;
  return direction;
}

// Draws the contour and everything inside it.
void FillContour(Mask& mask, const Contour& contour) {
  Contour queue;
  const auto fill = [&](Point p) {
    if (!Inside(mask, p) || At(mask, p)) return;
    At(mask, p) = 255;
    queue.push_back(p);
  };
  if (contour.size() > 3) {
    // Leaves out the first point, which is also the last. The bits start from 0 because a larger
    // shape may have left 255 here.
    const auto inner = [&](auto visit) {
      for (size_t i = 1; i + 1 < contour.size(); ++i) visit(contour[i], i);
    };
    // The bits of a border pixel are the directions between the way in and the way out, which lead outside.
    inner([&](Point p, size_t) { At(mask, p) = 0; });
    // On a top edge walked to the right, `in` is 2 (left) and `out` is 0 (right): bits 2, 3 and 0
    // are set, and only 1 (down) remains to be filled.
    inner([&](Point p, size_t i) {
      const int in = DirectionTo(p, contour[i - 1]), out = DirectionTo(p, contour[i + 1]);
      At(mask, p) |= 1 << in;
      int direction = in;
      do {  // all round where the way out is the way in
        direction = (direction + 1) % 4;
        At(mask, p) |= 1 << direction;
      } while (direction != out);
    });
    inner([&](Point p, size_t) {
      for (int direction = 0; direction < 4; ++direction)
        if (!(At(mask, p) >> direction & 1)) fill(Next(p, direction));
    });
  }
  // 255 replaces the direction bits before the flood starts, so that the contour, first pixel
  // included, is a closed wall.
  for (Point p : contour) At(mask, p) = 255;
  for (size_t i = 0; i < queue.size(); ++i)
    for (int direction = 0; direction < 4; ++direction) fill(Next(queue[i], direction));
}

}  // namespace

void dilateMaskDiamond(Mask& mask) {
  // Reads come from a copy; otherwise a pixel just set to 255 would spread further in the same
  // pass.
  OwnedImage<uint8_t> before(mask.Width(), mask.Height());
  before.CopyFrom(mask);
  for (int y = 0; y < mask.Height(); ++y)
    for (int x = 0; x < mask.Width(); ++x)
      for (int dx = -2; dx <= 2; ++dx)
        for (int dy = std::abs(dx) - 2; dy <= 2 - std::abs(dx); ++dy) {
          const Point near = {x + dx, y + dy};
          if (Inside(mask, near) && At(before, near) > 100) At(mask, {x, y}) = 255;
        }
}

// Sums a fan of triangles around the first point; fewer than three points give 0. Contours run
// through pixel centres, so a 3 x 3 block encloses 4 and gives 8.
int32_t polygonAreaTwice(const std::vector<Point>& points) {
  int64_t area = 0;
  for (size_t i = 2; i < points.size(); ++i) {
    const int64_t ax = int64_t{points[i - 1].x} - points[0].x, ay = int64_t{points[i - 1].y} - points[0].y;
    const int64_t bx = int64_t{points[i].x} - points[0].x, by = int64_t{points[i].y} - points[0].y;
    area += ax * by - ay * bx;
  }
  return static_cast<int32_t>(area);
}

void cleanMaskRegions(Mask& mask) {
  if (mask.Width() < 1 || mask.Height() < 1) return;
  const uint8_t white = 255;
  // Closing: dilate, invert, dilate, invert. It also leaves only 0 and 255: an isolated 50 becomes
  // 205, 255 and then 0.
  for (int step = 0; step < 2; ++step) {
    dilateMaskDiamond(mask);
    subtractFromScalar(mask, &white);
  }

  OwnedImage<uint8_t> visits(mask.Width(), mask.Height());
  std::fill_n(visits.data, size_t(mask.Width()) * mask.Height(), uint8_t{0});
  std::vector<Contour> contours;
  for (int y = 0; y < mask.Height(); ++y)
    for (int x = 0; x < mask.Width(); ++x)
      if (At(mask, {x, y}) && !At(visits, {x, y})) {
        contours.push_back(Trace(mask, visits, {x, y}));
        MarkRegion(mask, visits, contours.back());
      }
  if (contours.empty()) return;

  std::vector<int32_t> areas;
  for (const Contour& contour : contours) areas.push_back(static_cast<int32_t>(polygonAreaTwice(contour) * 0.5f));
  std::vector<size_t> order(contours.size());
  std::iota(order.begin(), order.end(), size_t{0});
  std::stable_sort(order.begin(), order.end(), [&](size_t a, size_t b) { return areas[a] > areas[b]; });

  for (int y = 0; y < mask.Height(); ++y) std::fill_n(mask.Row(y), mask.Width(), uint8_t{0});
  // Areas of 10 and 2 give a bound of 2, and both are drawn. The order is descending, so the first
  // area below the bound ends the work.
  const int32_t bound = areas[order[0]] >> 2;
  std::printf("bound:%d\n", bound);
  for (size_t i : order) {
    std::printf("%d:%d\n", static_cast<int>(i), areas[i]);
    if (bound > areas[i]) return;
    FillContour(mask, contours[i]);
  }
}

}  // namespace imgbase
