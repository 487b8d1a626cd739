// The pixels of lines, circles, ovals and polygons. Coordinates may be any 32-bit values. Lists,
// ovals and polygons throw when memory is short.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <span>
#include <vector>

#include "ovra/types.h"
#include "platform/function_ref.h"
#include "platform/kernels/kernel.h"

// A pixel centre this close to the edge of a shape lies on it.
inline constexpr double kEdgeTolerance = 1e-6;

// Halves away from zero; beyond 32 bits the end of the range.
Point_struct NearestPixel(PointDouble point);
inline bool SamePixel(Point_struct a, Point_struct b) { return a.x == b.x && a.y == b.y; }

// Receives the columns [first, end) of row y; never an empty span.
using SpanSink = FunctionRef<void(int y, int first, int end)>;

// The 8-connected pixels from `start` to `end`, both included.
struct RasterLine {
  Point_struct start, end;

  uint64_t size() const { return std::max(Distance(start.x, end.x), Distance(start.y, end.y)) + 1; }
  Point_struct operator[](uint64_t k) const {
    return {Along(start.x, end.x, k), Along(start.y, end.y, k)};
  }

 private:
  static uint64_t Distance(int32_t a, int32_t b) { return std::abs(int64_t{b} - a); }
  int32_t Along(int32_t from, int32_t to, uint64_t k) const {
    const uint64_t steps = size() - 1, distance = Distance(from, to);
    const int64_t moved = distance == steps ? k : (k * distance + steps / 2) / steps;
    return int32_t(to < from ? from - moved : from + moved);
  }
};

// Cuts the line to the image and keeps its direction. False when nothing of it lies there.
bool ClipLine(const ImageInfo* image, RasterLine& line);
// One element for each pixel: its position, or the step to it from the pixel before, the first
// step being (0, 0).
enum class BresenhamMode { kPoints, kSteps };
// Fills `path`, which has room for line.size() elements.
void BuildBresenham(const RasterLine& line, Point_struct* path,
                    BresenhamMode mode = BresenhamMode::kPoints);
std::vector<Point_struct> BuildBresenham(const RasterLine& line,
                                         BresenhamMode mode = BresenhamMode::kPoints);
// Those pixels of the whole line that lie within `clip`.
void ForEachLineSpan(const RasterLine& line, const RectBounds& clip, SpanSink sink);
// Sets those that lie in the plane; T is an unsigned integer.
template <class T>
void FillLine(const RasterLine& line, Plane<T> pixels, T value);

// The outline of the ellipse that touches the box, whose right and bottom are *inclusive* here:
// 8-connected, counter-clockwise on the screen from the right end, the last next to the first.
// More than 2^24 points, which is a radius of about three million, are kOutOfMemory.
std::vector<Point_struct> GetOvalCoordinates(int left, int top, int right, int bottom);
// The same points, index for index, before they are rounded.
std::vector<PointFloat> GetOvalCoordinatesFloat(int left, int top, int right, int bottom);
// That outline and all inside it, for a box with right and bottom outside.
void ForEachOvalSpan(const RectBounds& box, const RectBounds& clip, SpanSink sink);
// The outline about (0, 0), each pixel once; none for a negative radius.
std::vector<Point_struct> GetBresenhamCircle(int radius);

// The outline, closed if it is not, and the even-odd inside; some pixels come more than once.
void ForEachPolygonSpan(std::span<const Point_struct> corners, const RectBounds& clip,
                        SpanSink sink);

struct RowSpan {
  int32_t first, end;  // equal in a row without pixels
};
struct PolygonRows {
  int32_t firstRow = 0;
  std::vector<RowSpan> spans;
};
// The pixel centres inside or on a convex polygon of either sense, row by row.
PolygonRows CalculateEdges(std::span<const PointDouble> polygon);
