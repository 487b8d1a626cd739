/*
 * Computes the geometry of single contours from their stored words: validity, pixel extents,
 * turned corners and conversions to rectangle and annulus structures. Functions that take a
 * contour validate it before they read its words; those that take a bare word pointer leave that
 * to their callers. Extents of turned boxes, arcs and point lists go through BoundingBox, which
 * collects points in floating point and then rounds to the pixels whose centres lie inside.
 */
#include "platform/services/regions/roi_shapes.h"

#include <cmath>
#include <numbers>

#include "platform/services/regions/angles.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/rectangles.h"

namespace {

constexpr int32_t kQuarterTurn = kAngleWordsPerTurn / 4;

// Into [0, a whole turn).
int32_t Reduced(int64_t angleWord) {
  return int32_t(PositiveRemainder(angleWord, kAngleWordsPerTurn));
}

PointDouble AnnulusPoint(const int32_t* words, double radius, int32_t angleWord) {
  const PointDouble direction = ScreenDirection(AngleDegrees(angleWord));
  return {words[0] + radius * direction.x, words[1] + radius * direction.y};
}

// The smallest box around some points.
struct BoundingBox {
  // Inverted at first, so the first point sets all four sides, and left > right still means that
  // no point came.
  double left = HUGE_VAL, top = HUGE_VAL, right = -HUGE_VAL, bottom = -HUGE_VAL;

  void Add(double x, double y) {
    left = std::min(left, x), right = std::max(right, x);
    top = std::min(top, y), bottom = std::max(bottom, y);
  }
  void Add(PointDouble point) { Add(point.x, point.y); }

  RectBounds PixelCentres() const {
    if (left > right) return {};
    constexpr double kReach = 2 * kEdgeTolerance;  // at a corner the tolerances of two edges meet
    // Edges at 0.5 and 2.5 give 1 and 3, that is, the pixels 1 and 2. The tolerance keeps a pixel
    // whose centre an edge misses by a rounding error.
    const auto first = [](double edge) { return Saturate<int32_t>(std::ceil(edge - kReach)); };
    const auto end = [](double edge) { return Saturate<int32_t>(std::floor(edge + kReach) + 1); };
    return {first(left), first(top), end(right), end(bottom)};
  }
};

RectBounds AnnulusExtents(const int32_t* words) {
  // Also catches a negative outer radius; a negative inner one counts as 0.
  if (words[3] < std::max(words[2], 0)) return {};
  const double inner = std::max(words[2] - 0.5, 0.0), outer = words[3] + 0.5;
  BoundingBox box;
  for (const int32_t end : {words[4], words[5]}) {
    box.Add(AnnulusPoint(words, inner, end));
    box.Add(AnnulusPoint(words, outer, end));
  }
  for (int32_t axis = 0; axis < kAngleWordsPerTurn; axis += kQuarterTurn) {
    // The outer arc can reach farther than its ends where it crosses an axis. From 10 to 100
    // degrees, the axis at 90 is 80 past the start and within the sweep of 90, while the axis at 0
    // is 350 past it and left out.
    if (AngleDegrees(Reduced(int64_t{axis} - words[4])) <= AnnulusSweepDegrees(words))
      box.Add(AnnulusPoint(words, outer, axis));
  }
  return box.PixelCentres();
}

RectBounds RotatedRectExtents(const int32_t* words) {
  // Must come before the inclusive box: edges 5 and 5 would become 5 and 4, and the box around
  // those corners would no longer be empty.
  if (IsEmpty({words[0], words[1], words[2], words[3]})) return {};
  const ROIRotatedGeometry shape = ComputeInclusiveRotatedRectangle(words);
  return BoundingBox{shape.left, shape.top, shape.right, shape.bottom}.PixelCentres();
}

RectBounds ExtentsOf(std::span<const Point_struct> points) {
  BoundingBox box;
  for (const auto [x, y] : points) box.Add(x, y);
  return box.PixelCentres();
}

bool IsRectangle(const ROIContour_struct* contour) {
  return contour->kind == OVRA_CONTOUR_RECT || contour->kind == OVRA_CONTOUR_ROTATED_RECT;
}

}  // namespace

int32_t AngleWord(double degrees) {
  // 3600090 degrees would not fit the word, so it becomes 90 and is stored as 90000.
  if (std::abs(degrees) >= INT32_MAX / kAngleWordsPerDegree) degrees = std::fmod(degrees, 360);
  return Saturate<int32_t>(std::round(degrees * kAngleWordsPerDegree));
}

PointDouble ScreenDirection(double degrees) {
  int quarters = 0;
  // The remainder is at most 45 degrees either way and exactly 0 at a quarter turn, which makes
  // those exact. The low two bits of the quotient select the quadrant, for negative angles too:
  // -90 gives -1, index 3 and the vector (0, 1), straight down.
  const double rest = std::remquo(degrees, 90, &quarters) / 180 * std::numbers::pi;
  const double cosine = std::cos(rest), sine = std::sin(rest);
  const PointDouble turned[] = {{cosine, -sine}, {-sine, -cosine}, {-cosine, sine}, {sine, cosine}};
  return turned[quarters & 3];
}

int MinimumWordCount(uint32_t kind) {
  // Indexed by kind. 0 marks the kinds that are point lists of any length, even empty.
  constexpr int kWords[] = {-1, 2, 4, 4, 4, 0, 0, 6, -1, -1, 0, 0, 5};
  return kind < std::size(kWords) ? kWords[kind] : -1;
}

Status ValidateROIContour(const ROIContour_struct* contour, bool strict) {
  if (!contour) return kNullPointer;
  if (contour->kind == 8 || contour->kind == 9) return kSuccess;  // hosts know them; we skip them
  const int needed = MinimumWordCount(contour->kind);
  const auto words = ContourWords(contour);
  if (needed < 0 || words.size() < std::max<size_t>(needed, contour->wordCount)) return kBadRegion;
  const bool reversed = IsRectangle(contour) && (words[0] > words[2] || words[1] > words[3]);
  return strict && reversed ? kBadRegion : kSuccess;
}

Status CalcROIContourExtents(const ROIContour_struct* contour, RectBounds* extents) {
  *extents = {};
  // Has to precede the validation, which rejects unknown kinds; the kinds 8 and 9 leave here as
  // well, with empty extents.
  if (MinimumWordCount(contour->kind) < 0) return kSuccess;
  if (const Status status = ValidateROIContour(contour)) return status;
  const int32_t* words = contour->words;
  switch (contour->kind) {
    case OVRA_CONTOUR_POINT:
    case OVRA_CONTOUR_LINE:
      *extents = ExtentsOf(ContourPoints(contour).first(MinimumWordCount(contour->kind) / 2));
      break;
    case OVRA_CONTOUR_RECT:
    case OVRA_CONTOUR_OVAL:
      *extents = {words[0], words[1], words[2], words[3]};
      break;
    case OVRA_CONTOUR_ANNULUS:
      *extents = AnnulusExtents(words);
      break;
    case OVRA_CONTOUR_ROTATED_RECT:
      *extents = RotatedRectExtents(words);
      break;
    default:
      *extents = ExtentsOf(ContourPoints(contour));
  }
  return kSuccess;
}

ROIRotatedRect ROIRotatedRectOf(const int32_t* words) {
  return {double(words[0]), double(words[1]), double(words[2]), double(words[3]),
          AngleDegrees(words[4]) / kDecimalDegreesPerRadian};
}

ROIRotatedGeometry ConvertToROIRotatedRectangle(const ROIRotatedRect& rect) {
  const PointDouble centre{(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
  const double cosine = std::cos(rect.angle), sine = std::sin(rect.angle);
  BoundingBox box;
  const auto turned = [&](double x, double y) {
    const double dx = x - centre.x, dy = y - centre.y;
    // With y down this turns counter-clockwise on the screen: at 90 degrees a corner 1 to the
    // right of the centre goes 1 above it.
    const PointDouble corner{centre.x + dx * cosine + dy * sine,
                             centre.y - dx * sine + dy * cosine};
    box.Add(corner);
    return corner;
  };
  // A braced list is evaluated from left to right, so all four corners are in the box before its
  // sides are read.
  return {{turned(rect.left, rect.top), turned(rect.right, rect.top),
           turned(rect.left, rect.bottom), turned(rect.right, rect.bottom)},
          box.left,
          box.top,
          box.right,
          box.bottom,
          centre,
          rect.angle};
}

ROIRotatedGeometry ComputeInclusiveRotatedRectangle(const int32_t* words) {
  ROIRotatedRect rect = ROIRotatedRectOf(words);
  --rect.right, --rect.bottom;
  return ConvertToROIRotatedRectangle(rect);
}

Status ConvertContourToRotatedRect(const ROIContour_struct* contour, RotatedRect* rect) {
  if (const Status status = ValidateROIContour(contour)) return status;
  if (!IsRectangle(contour)) return kBadRegion;
  // The result runs top, left, height, width. The 64-bit differences cannot overflow before they
  // are saturated, and the angle of a plain rectangle is not read, as that kind needs just four
  // words.
  const int32_t* words = contour->words;
  *rect = {words[1], words[0], Saturate<int32_t>(int64_t{words[3]} - words[1]),
           Saturate<int32_t>(int64_t{words[2]} - words[0]),
           contour->kind == OVRA_CONTOUR_RECT ? 0 : AngleDegrees(words[4])};
  return kSuccess;
}

ROIAnnulus ConvertToROIAnnulus(const int32_t* words) {
  const auto radians = [](int32_t angle) {
    return AngleDegrees(Reduced(angle)) / kDecimalDegreesPerRadian;
  };
  const auto corner = [&](int32_t radius, int32_t angle) {
    return NearestPixel(AnnulusPoint(words, radius, angle));
  };
  const int32_t inner = words[2], outer = words[3], start = words[4], end = words[5];
  return {{words[0], words[1]},
          inner,
          outer,
          radians(start),
          radians(end),
          corner(inner, start),
          corner(inner, end),
          corner(outer, start),
          corner(outer, end)};
}

double AnnulusSweepDegrees(const int32_t* words) {
  // From -270000 to 180000 the difference 450000 reduces to 90000, a quarter. A difference of 0 or
  // of whole turns means the full ring.
  const int32_t sweep = Reduced(int64_t{words[5]} - words[4]);
  return AngleDegrees(sweep ? sweep : kAngleWordsPerTurn);
}

Status ConvertContourToAnnulus(const ROIContour_struct* contour, Annulus* annulus) {
  if (const Status status = ValidateROIContour(contour)) return status;
  if (contour->kind != OVRA_CONTOUR_ANNULUS) return kBadRegion;
  const int32_t* words = contour->words;
  *annulus = {
      {words[0], words[1]}, words[2], words[3], AngleDegrees(words[4]), AngleDegrees(words[5])};
  return kSuccess;
}
