/*
 * Fills a polygon of one or more contours in a byte image, first drawing its outline and then
 * painting the rows between its sides. FillPolygon turns the vertices into positions with a
 * fractional x and a whole row, and sends each side to a line drawer and, unless it is level, to a
 * list of edges. The line drawers clip their own copies, so the edges keep the full geometry.
 * FillEdges sweeps that list from top to bottom and fills between pairs of edges, so contours
 * inside others leave holes.
 */
#include "image/vrkcv/polygon.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <iterator>
#include <tuple>
#include <utility>
#include <vector>

#include "base/numeric.h"
#include "image/imgcore/instances.h"

namespace vrk::cv::arm {
namespace {

constexpr int64_t kOne = 1 << 16;  // positions have 16 fractional bits

// Units depend on the stage: FillPolygon makes x with 16 fractional bits and y as a whole row,
// DrawLine rounds x to a pixel, and DrawSmoothLine scales y up to match x.
struct Place {
  int64_t x, y;
};

// Rows follow each other without gaps, width * C bytes apart. Nothing here checks bounds, so
// callers clip first.
template <int C>
struct Canvas {
  int height, width;
  uint8_t* data;
  std::array<uint8_t, C> colour;

  uint8_t* At(int64_t x, int64_t y) const { return data + (y * width + x) * C; }
  // Both ends are included; a last before first paints nothing.
  void Fill(int64_t first, int64_t last, int64_t y) const {
    for (int64_t x = first; x <= last; ++x) std::copy(colour.begin(), colour.end(), At(x, y));
  }
  // Goes alpha / 256 of the way to the colour, twice. From 0 towards 200 with alpha 128 it reaches
  // 100, then 150. The second pass lets 254, the peak of the filter, arrive at the full colour.
  void Blend(int64_t x, int64_t y, int alpha) const {
    uint8_t* pixel = At(x, y);
    for (int c = 0; c < C; ++c)
      for (int twice = 0; twice < 2; ++twice)
        pixel[c] = static_cast<uint8_t>(pixel[c] + ((alpha * (colour[c] - pixel[c]) + 127) >> 8));
  }
};

// Cuts the segment to 0 .. width - 1 and 0 .. height - 1. False when nothing is left.
bool ClipSegment(Place& a, Place& b, int64_t width, int64_t height) {
  if (width <= 0 || height <= 0) return false;
  const int64_t right = width - 1, bottom = height - 1;
  const auto sides = [=](const Place& p) { return (p.x < 0) + 2 * (p.x > right); };
  // One bit for each side: 1 left, 2 right, 4 above, 8 below. A bit common to both ends means that
  // the whole segment lies beyond that side.
  const auto code = [=](const Place& p) { return sides(p) + 4 * (p.y < 0) + 8 * (p.y > bottom); };
  // The product is formed in double because two 64-bit distances could overflow, and saturated on
  // the way back.
  const auto share = [](int64_t way, int64_t rise, int64_t run) {
    return base::Saturate<int64_t>(static_cast<double>(way) * static_cast<double>(rise) / static_cast<double>(run));
  };
  int code_a = code(a), code_b = code(b);
  if (code_a & code_b) return false;
  // Moves an end along the segment to the nearest row inside: (0, -10) towards (20, 10) becomes
  // (10, 0). As x has changed, the left and right bits are computed anew for the second test and
  // for to_column. The divisor is not 0, since the other end is not beyond the same side.
  const auto to_row = [&](Place& p, const Place& other, int& code) {
    if (code < 4) return;
    const int64_t y = code < 8 ? 0 : bottom;
    p.x += share(y - p.y, other.x - p.x, other.y - p.y);
    p.y = y;
    code = sides(p);
  };
  to_row(a, b, code_a);
  to_row(b, a, code_b);
  if (code_a & code_b) return false;
  const auto to_column = [&](Place& p, const Place& other, int code) {
    if (!code) return;
    const int64_t x = code == 1 ? 0 : right;
    p.y += share(x - p.x, other.y - p.y, other.x - p.x);
    p.x = x;
  };
  to_column(a, b, code_a);
  to_column(b, a, code_b);
  return true;
}

// Steps along the longer axis and lets the error decide when to move across. From (0, 0) to (3,
// 1), diagonal steps give 4 pixels: (0, 0), (1, 0), (2, 1), (3, 1). Without them each step changes
// one coordinate, which adds (1, 1) and makes 5.
template <int C>
void DrawLine(const Canvas<C>& canvas, Place a, Place b, bool diagonal_steps) {
  for (Place* p : {&a, &b}) p->x = (p->x + kOne / 2) >> 16;
  if (!ClipSegment(a, b, canvas.width, canvas.height)) return;
  // Going from left to right makes both directions of a side draw the same pixels.
  if (b.x < a.x) std::swap(a, b);
  int64_t length = b.x - a.x, rise = std::abs(b.y - a.y);
  Place along = {1, 0}, across = {0, b.y < a.y ? -1 : 1};
  if (length < rise) {
    std::swap(length, rise);
    std::swap(along, across);
  }
  int64_t error = diagonal_steps ? length - 2 * rise : 0;
  for (int64_t left = length + (diagonal_steps ? 0 : rise); left >= 0; --left) {
    canvas.Fill(a.x, a.x, a.y);
    const bool aside = error < 0, ahead = !aside || diagonal_steps;
    error += (aside ? 2 * length : 0) - (ahead ? 2 * rise : 0);
    a.x += aside * across.x + ahead * along.x;
    a.y += aside * across.y + ahead * along.y;
  }
}

// Weight of a line by its slope, in 1/32: a slanted line is thinner across.
constexpr uint8_t kSlopeWeights[32] = {181, 181, 181, 182, 182, 183, 184, 185, 187, 188, 190, 192, 194, 196, 198, 201,
                                       203, 206, 209, 211, 214, 218, 221, 224, 227, 231, 235, 238, 242, 246, 250, 254};
// How much a pixel gets by its distance from the line, in 1/32 of a pixel, seen from half a pixel before the line.
constexpr uint8_t kFilter[64] = {168, 177, 185, 194, 202, 210, 218, 224, 231, 236, 241, 246, 249, 252, 254, 254,
                                 254, 254, 252, 249, 246, 241, 236, 231, 224, 218, 210, 202, 194, 185, 177, 168,
                                 158, 149, 140, 131, 122, 114, 105, 97,  89,  82,  75,  68,  62,  56,  50,  45,
                                 40,  36,  32,  28,  25,  22,  19,  16,  14,  12,  11,  9,   8,   7,   5,   5};

template <int C>
void DrawSmoothLine(const Canvas<C>& canvas, Place a, Place b) {
  // Three pixels across and the ends need room: the line is moved and clipped by two pixels, and drawn back there.
  constexpr int64_t kRoom = 2;
  for (Place* p : {&a, &b}) *p = {p->x - kRoom * kOne, (p->y - kRoom) * kOne};
  // The limits leave space for the extra pixel at the end and for the neighbours across. Images
  // below 5 pixels in either direction get no smooth line.
  if (!ClipSegment(a, b, (canvas.width - 5) * kOne + 1, (canvas.height - 5) * kOne + 1)) return;
  const bool flat = std::abs(b.x - a.x) > std::abs(b.y - a.y);
  if (!flat) {  // from here on x is the longer way
    std::swap(a.x, a.y);
    std::swap(b.x, b.y);
  }
  if (b.x < a.x) std::swap(a, b);
  // Or-ing 1 avoids a division by 0 when both ends coincide.
  const int64_t slope = (b.y - a.y) * kOne / ((b.x - a.x) | 1);
  // Takes the line back to the whole position at or before its start, then adds half a pixel so
  // that the shift below picks the nearest row.
  int64_t across = a.y + (-((a.x & 65535) * slope) >> 16) + kOne / 2;
  b.x += kOne;
  const int64_t first = a.x >> 16, steps = (b.x >> 16) - first;
  const int begin = a.x >> 9 & 120, end = b.x >> 9 & 120;  // the fractions of both ends

  // The slope in 1/32, with the bits of a negative one flipped to give its size. An exact rising
  // diagonal gives 32, just past the table, and takes the full 256.
  const int tilt = (slope >> 11 & 63) ^ (slope < 0 ? 63 : 0), weight = tilt < 32 ? kSlopeWeights[tilt] : 256;
  // By how far the pixel is from the first and from the last one: 0, 1, or more.
  const int short_weight = ((((end - begin) & 120) | 4) * weight) >> 8;
  // Ends fade by their fractions. A level line of weight 181 that starts on a whole pixel gets 87,
  // 178 and then 181. The 0 is never picked, because the added pixel makes steps at least 1.
  const int weights[3][3] = {
      {0, short_weight, (((120 - begin) | 4) * weight) >> 8},
      {short_weight, ((end - begin + 132) * weight) >> 8, (((120 - begin) | 4) * weight + 128 * weight) >> 8},
      {((end | 4) * weight) >> 8, ((end | 4) * weight + 128 * weight) >> 8, weight}};

  for (int64_t step = 0; step <= steps; ++step, across += slope) {
    const int part = weights[std::min<int64_t>(step, 2)][std::min<int64_t>(steps - step, 2)];
    const int fraction = across >> 11 & 31;
    // Shares of the pixels before, on and after the line. Exactly on a row the fraction is 16,
    // which gives 40, 254 and 45.
    const int filter[3] = {kFilter[fraction + 32], kFilter[fraction], kFilter[63 - fraction]};
    for (int i = 0; i < 3; ++i) {
      const int64_t x = first + step + kRoom, y = (across >> 16) + i - 1 + kRoom;
      canvas.Blend(flat ? x : y, flat ? y : x, ((part * filter[i]) >> 8) & 255);
    }
  }
}

struct Edge {
  int64_t top, bottom;  // rows; the bottom one is not covered
  int64_t x, dx;        // at the current row, and to the next one
};

// Keeps the edges that cross the current row sorted by x. The list is taken by value because it is
// cut and sorted here.
template <int C>
void FillEdges(const Canvas<C>& canvas, std::vector<Edge> edges) {
  std::erase_if(edges, [](const Edge& edge) { return edge.bottom <= 0; });
  for (Edge& edge : edges)  // a vertex far above costs nothing
    if (edge.top < 0) {
      edge.x -= edge.dx * edge.top;
      edge.top = 0;
    }
  // Edges that start at one point are ordered by dx, the order in which they spread apart.
  std::sort(edges.begin(), edges.end(),
            [](const Edge& a, const Edge& b) { return std::tie(a.top, a.x, a.dx) < std::tie(b.top, b.x, b.dx); });
  const auto by_x = [](const Edge& a, const Edge& b) { return a.x < b.x; };
  std::vector<Edge> active, merged;
  auto next = edges.begin();
  for (int64_t y = next == edges.end() ? canvas.height : next->top; y < canvas.height; ++y) {
    // Finished edges leave before new ones enter, so a vertex between two sides counts once and
    // the number of active edges stays even.
    std::erase_if(active, [y](const Edge& edge) { return edge.bottom <= y; });
    const auto begin = next;
    while (next != edges.end() && next->top == y) ++next;
    if (begin != next) {
      merged.clear();
      std::merge(begin, next, active.begin(), active.end(), std::back_inserter(merged), by_x);
      active.swap(merged);
    }
    if (active.empty() && next == edges.end()) return;
    for (size_t i = 0; i + 1 < active.size(); i += 2) {
      const auto [left, right] = std::minmax(active[i].x, active[i + 1].x);
      // Rounds inwards: 1.25 to 3.75 fills pixels 2 and 3. The outline has already covered the
      // border.
      canvas.Fill(std::max<int64_t>((left + kOne - 1) >> 16, 0), std::min<int64_t>(right >> 16, canvas.width - 1), y);
    }
    for (Edge& edge : active) edge.x += edge.dx;
    // Sides may cross between rows, so the order is restored before the next merge and pairing.
    std::stable_sort(active.begin(), active.end(), by_x);
  }
}

}  // namespace

template <int C>
void FillPolygon(int height, int width, int, uint8_t* data, const Point* const* contours, const int* counts,
                 int contourCount, const int* color, int lineType, int shift, Point offset) {
  if (shift < 0 || shift > 16 || height < 1 || width < 1) return;
  Canvas<C> canvas{height, width, data, {}};
  std::transform(color, color + C, canvas.colour.begin(), [](int value) { return base::Saturate<uint8_t>(value); });
  const int64_t half = (int64_t{1} << shift) >> 1;
  // Points and offset share the same fractional bits. With shift 2, the point (6, 6) stands for
  // 1.5: x becomes 98304, which is 1.5 * 65536, and y rounds to row 2.
  const auto place = [&](Point p) {
    return Place{(int64_t{p.x} + offset.x) * (kOne >> shift), (int64_t{p.y} + offset.y + half) >> shift};
  };

  std::vector<Edge> edges;
  for (int i = 0; i < contourCount; ++i)
    for (int n = 0; n < counts[i]; ++n) {
      // The first point is joined to the last, which closes the contour.
      const Place a = place(contours[i][n > 0 ? n - 1 : counts[i] - 1]), b = place(contours[i][n]);
      if (lineType >= 16)
        DrawSmoothLine(canvas, a, b);
      else
        DrawLine(canvas, a, b, lineType == 0 || lineType == 8);
      // Level sides bound no rows and would divide by 0 below; their outline is already drawn.
      if (a.y == b.y) continue;
      const auto& [upper, lower] = a.y < b.y ? std::tie(a, b) : std::tie(b, a);
      edges.push_back({upper.y, lower.y, upper.x, (lower.x - upper.x) / (lower.y - upper.y)});
    }
  // Filling comes last so that solid colour replaces the blended pixels inside.
  FillEdges(canvas, std::move(edges));
}

INSTANTIATE(FillPolygon<1>)
INSTANTIATE(FillPolygon<3>)

}  // namespace vrk::cv::arm
