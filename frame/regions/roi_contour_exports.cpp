/*
 * C entry points that build, read, fill and destroy region contours, plus a few helpers for boxes
 * and arrays. The constructors pass their values to Construct, which stores them as 32-bit words
 * whose meaning depends on the kind. Boxes are stored by their edges and angles in thousandths of
 * a degree, so constructors and accessors convert in opposite directions. The accessors of single
 * values index the words directly and check neither pointer nor kind: they need a contour laid out
 * as their constructor does it.
 */
#include <bit>
#include <vector>

#include "frame/calls/export.h"
#include "frame/regions/roi_regions.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/roi_shapes.h"
#include "platform/services/runtime/arrays.h"
#include "platform/services/runtime/errors.h"
#include "platform/services/runtime/threads.h"
#include "private/contours.h"

namespace {

// Construct reports a failed allocation under this id, and Ord_151 hands it to CCall.
constexpr uint32_t kPrivateCallId = 40181;

// The default of `name` is evaluated where Construct is called, so an error carries the name of
// the entry point. Without memory the error is reported and the result is null. Otherwise the
// caller owns the contour until it goes to Ord_36.
ROIContour_struct* Construct(uint32_t kind, uint32_t colour, int32_t included,
                             std::initializer_list<int32_t> words,
                             const char* name = __builtin_FUNCTION()) {
  SetThreadCore(ThreadTag::kC);
  ROIContour_struct* contour = CreateROIContour(kind, uint32_t(words.size()));
  if (!contour) return QBX_ProcessError(kOutOfMemory, kPrivateCallId, name), nullptr;
  // The flag is stored the other way round, and whatever is not 0 counts as included.
  contour->excluded = !included;
  contour->colour = std::bit_cast<RGB_struct>(colour);
  std::ranges::copy(words, contour->words);
  return contour;
}

// The sum is taken in 64 bits, so it is limited rather than wrapped: 2147483640 + 100 becomes
// 2147483647, and Size then reads 7.
int32_t Far(int32_t near, int32_t size) { return Saturate<int32_t>(int64_t{near} + size); }
// Unlike AngleWord, this stores a negative angle some 0.001 degree too high.
int32_t Thousandths(double degrees) {
  // The conversion cuts towards 0 after the half is added: 12.3456 becomes 12346, but -1.5 becomes
  // -1499.
  return Saturate<int32_t>(degrees * kAngleWordsPerDegree + 0.5);
}

// `axis` is 0 for x and 1 for y.
int32_t Size(const ROIContour_struct* box, int axis) {
  // Edges near opposite ends of the range lie further apart than 32 bits can hold.
  return Saturate<int32_t>(int64_t{box->words[axis + 2]} - box->words[axis]);
}
// Adding as double avoids overflow and keeps the half: edges 1 and 4 give 2.5.
float Middle(const ROIContour_struct* box, int axis) {
  return float((double(box->words[axis]) + box->words[axis + 2]) / 2);
}

// Points are stored as x, y, x, y, so `axis` picks every second word. Returns how many values were
// written.
int32_t CopyCoordinates(const ROIContour_struct* contour, int axis, int32_t* values,
                        int32_t count) {
  SetThreadCore(ThreadTag::kC);
  // A negative count becomes 0, and one beyond the stored points is cut to their number.
  count = std::clamp(count, 0, int32_t(GetROIContourCoordinateCount(contour)));
  // The 64-bit index keeps 2 * i from overflowing.
  for (int64_t i = 0; i < count; ++i) values[i] = contour->words[2 * i + axis];
  // A box from 10 with width 5 is stored as 10 and 15 but read as 10 and 14. With room for one
  // value there is no second to adjust. The contour itself keeps its edge.
  if (count >= 2 && (contour->kind == OVRA_CONTOUR_RECT || contour->kind == OVRA_CONTOUR_OVAL))
    values[1] = Far(values[1], -1);  // the last column or row, not the edge beyond it
  return count;
}

}  // namespace

// The contour can get its kind and points from Ord_151, and goes to Ord_36 in the end.
extern "C" ROIContour_struct* Ord_79() {
  SetThreadCore(ThreadTag::kC);
  return CreateEmptyROIContour();
}

extern "C" void Ord_36(ROIContour_struct* contour) {
  SetThreadCore(ThreadTag::kC);
  DestroyROIContour(contour);
}

extern "C" uint32_t Ord_38(const ROIContour_struct* contour) { return GetROIType(contour); }

// Counts points without the repeated one at the end: a triangle stored as four points gives 3. The
// test for 0 keeps an empty closed contour from wrapping round. Ord_41 and Ord_42 do not leave the
// closing point out.
extern "C" uint32_t Ord_37(const ROIContour_struct* contour) {
  SetThreadCore(ThreadTag::kC);
  const uint32_t count = GetROIContourCoordinateCount(contour);
  return count > 0 && HasClosingPoint(contour->kind) ? count - 1 : count;
}

extern "C" int32_t Ord_41(const ROIContour_struct* contour, int32_t* xs, int32_t count) {
  return CopyCoordinates(contour, 0, xs, count);
}
extern "C" int32_t Ord_42(const ROIContour_struct* contour, int32_t* ys, int32_t count) {
  return CopyCoordinates(contour, 1, ys, count);
}

// Replaces kind and points of an existing contour. Callers pass closed shapes without the closing
// point. Null points are accepted if the count is 0, which empties the contour.
extern "C" int Ord_151(ROIContour_struct* contour, uint32_t kind, const Point_struct* points,
                       int32_t count) {
  return CCall(kPrivateCallId,
               {NotNull(contour), Require(count >= 0, kBadRegion),
                Require(points || count == 0, kNullPointer)},
               [&] {
                 // A copy, as the closing point has to be appended and the caller's array is
                 // const.
                 std::vector<Point_struct> stored(points, points + count);
                 // Without points there is no first one to repeat.
                 if (count > 0 && HasClosingPoint(kind)) stored.push_back(points[0]);
                 return SetROIContourPoints(contour, kind, stored);
               });
}

extern "C" ROIContour_struct* Ord_113(uint32_t colour, int32_t included, int32_t x, int32_t y) {
  return Construct(OVRA_CONTOUR_POINT, colour, included, {x, y});
}
extern "C" int32_t Ord_115(const ROIContour_struct* contour) { return contour->words[0]; }
extern "C" int32_t Ord_117(const ROIContour_struct* contour) { return contour->words[1]; }

extern "C" ROIContour_struct* Ord_95(uint32_t colour, int32_t included, int32_t x1, int32_t y1,
                                     int32_t x2, int32_t y2) {
  return Construct(OVRA_CONTOUR_LINE, colour, included, {x1, y1, x2, y2});
}
extern "C" int32_t Ord_97(const ROIContour_struct* contour) { return contour->words[0]; }
extern "C" int32_t Ord_99(const ROIContour_struct* contour) { return contour->words[1]; }
extern "C" int32_t Ord_101(const ROIContour_struct* contour) { return contour->words[2]; }
extern "C" int32_t Ord_103(const ROIContour_struct* contour) { return contour->words[3]; }

// Takes a size but stores the far edges: 1, 2, 3, 4 becomes 1, 2, 4, 6.
extern "C" ROIContour_struct* Ord_118(uint32_t colour, int32_t included, int32_t left, int32_t top,
                                      int32_t width, int32_t height) {
  return Construct(OVRA_CONTOUR_RECT, colour, included,
                   {left, top, Far(left, width), Far(top, height)});
}
extern "C" int32_t Ord_120(const ROIContour_struct* contour) { return contour->words[0]; }
extern "C" int32_t Ord_122(const ROIContour_struct* contour) { return contour->words[1]; }
// Width and height come back as differences of edges, so they differ from what was passed if Far
// had to limit an edge.
extern "C" int32_t Ord_124(const ROIContour_struct* contour) { return Size(contour, 0); }
extern "C" int32_t Ord_126(const ROIContour_struct* contour) { return Size(contour, 1); }

// Same words as a rectangle; the kind alone tells them apart.
extern "C" ROIContour_struct* Ord_104(uint32_t colour, int32_t included, int32_t left, int32_t top,
                                      int32_t width, int32_t height) {
  return Construct(OVRA_CONTOUR_OVAL, colour, included,
                   {left, top, Far(left, width), Far(top, height)});
}
extern "C" int32_t Ord_106(const ROIContour_struct* contour) { return contour->words[0]; }
extern "C" int32_t Ord_108(const ROIContour_struct* contour) { return contour->words[1]; }
extern "C" int32_t Ord_110(const ROIContour_struct* contour) { return Size(contour, 0); }
extern "C" int32_t Ord_112(const ROIContour_struct* contour) { return Size(contour, 1); }

// The first four words are the box before it is turned; the angle follows as the fifth.
extern "C" ROIContour_struct* Ord_127(uint32_t colour, int32_t included, int32_t left, int32_t top,
                                      int32_t width, int32_t height, double angle) {
  return Construct(OVRA_CONTOUR_ROTATED_RECT, colour, included,
                   {left, top, Far(left, width), Far(top, height), Thousandths(angle)});
}
// The sides of the unturned box, whatever the angle.
extern "C" int32_t Ord_133(const ROIContour_struct* contour) { return Size(contour, 0); }
extern "C" int32_t Ord_135(const ROIContour_struct* contour) { return Size(contour, 1); }
extern "C" double Ord_137(const ROIContour_struct* contour) {
  return AngleDegrees(contour->words[4]);
}
// The position is read as the centre, not as the left and top that the constructor took.
extern "C" float Ord_139(const ROIContour_struct* contour) { return Middle(contour, 0); }
extern "C" float Ord_141(const ROIContour_struct* contour) { return Middle(contour, 1); }

// Words 2 and 3 are radii here, not edges, so they are stored as given and need no Far.
extern "C" ROIContour_struct* Ord_82(uint32_t colour, int32_t included, int32_t centreX,
                                     int32_t centreY, int32_t innerRadius, int32_t outerRadius,
                                     double startAngle, double endAngle) {
  return Construct(
      OVRA_CONTOUR_ANNULUS, colour, included,
      {centreX, centreY, innerRadius, outerRadius, Thousandths(startAngle), Thousandths(endAngle)});
}
extern "C" int32_t Ord_84(const ROIContour_struct* contour) { return contour->words[0]; }
extern "C" int32_t Ord_86(const ROIContour_struct* contour) { return contour->words[1]; }
extern "C" int32_t Ord_88(const ROIContour_struct* contour) { return contour->words[2]; }
extern "C" int32_t Ord_90(const ROIContour_struct* contour) { return contour->words[3]; }
// Comes back rounded to thousandths: 12.3456 is read as 12.346.
extern "C" double Ord_92(const ROIContour_struct* contour) {
  return AngleDegrees(contour->words[4]);
}
extern "C" double Ord_94(const ROIContour_struct* contour) {
  return AngleDegrees(contour->words[5]);
}

// The four kinds from here on start without points; Ord_151 adds them and needs the kind again.
extern "C" ROIContour_struct* Ord_142(uint32_t colour, int32_t included) {
  return Construct(OVRA_CONTOUR_POLYLINE, colour, included, {});
}
extern "C" ROIContour_struct* Ord_143(uint32_t colour, int32_t included) {
  return Construct(OVRA_CONTOUR_POLYGON, colour, included, {});
}
extern "C" ROIContour_struct* Ord_144(uint32_t colour, int32_t included) {
  return Construct(OVRA_CONTOUR_OPEN_PATH, colour, included, {});
}
extern "C" ROIContour_struct* Ord_145(uint32_t colour, int32_t included) {
  return Construct(OVRA_CONTOUR_CLOSED_PATH, colour, included, {});
}

// Works on plain floats without a contour. The caller must provide five floats to read and four to
// write, since the spans take these lengths on trust.
extern "C" int32_t Ord_196(const float rectangle[5], float box[4]) {
  SetThreadCore(ThreadTag::kC);
  if (!rectangle || !box) return kNullPointer;
  GetRotatedRectBoundingBox(std::span<const float, 5>(rectangle, 5), std::span<float, 4>(box, 4));
  return kSuccess;
}

// The status of the service is passed on unchanged, as in Ord_156.
extern "C" int32_t Ord_159(Array1D* array) {
  SetThreadCore(ThreadTag::kC);
  return InitArray1D(array);
}

extern "C" int32_t Ord_156(Array1D* array) {
  SetThreadCore(ThreadTag::kC);
  return DisposeArray1DBytes(array);
}
